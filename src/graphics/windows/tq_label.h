// Texts of programs as the toolkit can show them. It takes some characters of labels for symbols and shortcuts, and the
// X server ends the connection when a line is too long for one request.
#pragma once
#include <string>

namespace tq {

constexpr size_t longest_line = 10000;

// Of a label, what has a chance to be seen. Shortcuts are known to buttons and menus only.
inline std::string plain_text(const std::string& text, bool has_shortcuts = false) {
  std::string plain;
  for (const char c : text.substr(0, longest_line)) plain.append(c == '@' || (c == '&' && has_shortcuts) ? 2 : 1, c);
  return plain;
}

// A text of many lines, where long ones go on in the next.
inline std::string short_lines(const std::string& text) {
  std::string lines;
  size_t length = 0;
  for (const char c : text) {
    const bool begins_letter = (c & 0xC0) != 0x80;
    if (length >= longest_line && c != '\n' && begins_letter) lines += '\n', length = 0;
    length = c == '\n' ? 0 : length + 1;
    lines += c;
  }
  return lines;
}

}  // namespace tq
