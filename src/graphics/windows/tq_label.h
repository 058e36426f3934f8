// The toolkit takes some characters of labels for symbols and shortcuts. Programs want their texts shown as they are.
#pragma once
#include <string>

namespace tq {

// Shortcuts are known to buttons and menus only.
inline std::string plain_text(const std::string& text, bool has_shortcuts = false) {
  std::string plain;
  for (const char c : text) plain.append(c == '@' || (c == '&' && has_shortcuts) ? 2 : 1, c);
  return plain;
}

}  // namespace tq
