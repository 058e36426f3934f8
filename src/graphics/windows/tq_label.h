// Texts of programs as the toolkit can show them. It wants UTF-8 throughout, and takes some characters of labels for
// symbols and shortcuts. Of a line that is too long for the coordinates of the X server nothing would be seen.
#pragma once
#include <string>

namespace tq {

// A label, as far as it has a chance to be seen. Shortcuts are known to buttons and menus only.
std::string plain_text(const std::string& text, bool has_shortcuts = false);
// A text of many lines, where long ones go on in the next.
std::string short_lines(const std::string& text);

}  // namespace tq
