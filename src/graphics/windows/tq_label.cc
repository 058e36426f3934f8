// Texts of programs as the toolkit can show them.
#include "graphics/windows/tq_label.h"

#include <FL/fl_utf8.h>

namespace tq {

static constexpr int longest_line = 1000, longest_label = 10000;

// Calls f with each letter. Bytes that are no UTF-8 count as Latin-1.
template <class F>
static void for_letters(const std::string& text, F&& f) {
  const char* const end = text.data() + text.size();
  for (const char* at = text.data(); at < end;) {
    int length;
    char letter[4];
    const unsigned code = fl_utf8decode(at, end, &length);
    f(std::string(letter, fl_utf8encode(code, letter)));
    at += length;
  }
}

std::string plain_text(const std::string& text, bool has_shortcuts) {
  std::string plain;
  int length = 0;
  for_letters(text.substr(0, longest_label), [&](const std::string& letter) {
    length = letter == "\n" ? 0 : length + 1;
    if (length > longest_line) return;
    plain += letter;
    if (letter == "@" || (letter == "&" && has_shortcuts)) plain += letter;
  });
  return plain;
}

std::string short_lines(const std::string& text) {
  std::string lines;
  int length = 0;
  for_letters(text, [&](const std::string& letter) {
    if (letter == "\n") length = 0;
    else if (++length > longest_line) lines += "\n", length = 1;
    lines += letter;
  });
  return lines;
}

}  // namespace tq
