// Dialogs: windows that wait for an answer.
#pragma once
#include <string>
#include <vector>

namespace tq {

// The text on the button that was pressed: of one, or of OK or YES, CANCEL and NO.
std::string ask(const std::string& text, const std::vector<std::string>& buttons);
std::vector<std::string> pick_files();

}  // namespace tq
