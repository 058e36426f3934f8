// Dialogs: windows that wait for an answer.
#pragma once
#include <string>
#include <vector>

namespace tq {

// The text on the button that was pressed: of one, or of OK or YES, CANCEL and NO.
std::string ask(const std::string& text, const std::vector<std::string>& buttons);
std::vector<std::string> pick_files();

// While one of these lives, Ctrl-C and the loss of the display end the toolkit's own dialogs and menus, which look at
// neither.
class c_toolkit_wait {
public:
  c_toolkit_wait();
  ~c_toolkit_wait();
};

}  // namespace tq
