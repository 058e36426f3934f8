// Dialogs: windows that wait for an answer.
#pragma once
#include <string>
#include <vector>

namespace tq {

// The text on the button that was pressed. The first is the one that Enter presses; up to three, with CANCEL in the
// middle.
std::string ask(const std::string& text, const std::vector<std::string>& buttons);
std::vector<std::string> pick_files();

}  // namespace tq
