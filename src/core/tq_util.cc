// Services for names, lines and paths.
#include "core/tq_util.h"
#include <algorithm>
#include <cctype>
#include "core/tq_osdep.h"

namespace tq {

// Only ASCII letters, digits, underscores and dollar signs pass, and no digit or dollar sign comes
// first. The name is raised to upper case before the search, so a reserved word is refused in any
// case.
bool c_util::is_validname(const std::string& name) {
  static constexpr const char* reserved[] = {
#define TQ_WORD(name, text) text,
#include "core/tq_words.def"
#undef TQ_WORD
  };
  auto letter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_'; };
  if (name.empty() || !letter(name[0])) return false;
  for (char c : name)
    if (!letter(c) && !(c >= '0' && c <= '9') && c != '$') return false;
  return std::find(std::begin(reserved), std::end(reserved), upper(name)) == std::end(reserved);
}

// Letters of ASCII only, whatever the locale. Written so that many bytes are changed at once.
void c_util::str_lower(std::string& s) {
  for (char& c : s) c = char(c + (c >= 'A' && c <= 'Z' ? 'a' - 'A' : 0));
}

void c_util::str_upper(std::string& s) {
  for (char& c : s) c = char(c - (c >= 'a' && c <= 'z' ? 'a' - 'A' : 0));
}

void split_line(const std::string& line, std::vector<std::string>& fields, const char* delimiters) {
  fields.clear();
  size_t end = 0;
  for (size_t at; (at = line.find_first_not_of(delimiters, end)) != std::string::npos;) {
    // The last field has no delimiter after it. The search then gives npos, which is cut to the
    // size of the line.
    end = std::min(line.find_first_of(delimiters, at), line.size());
    fields.push_back(line.substr(at, end - at));
  }
}

int next_letter(const std::string& text, size_t& place) {
  const uint8_t first = text[place++];
  // The lead byte tells how many bytes follow. For 0xc3 0xa9, one follows: 0xc3 & 0x1f is 3, and 3
  // << 6 | 0x29 gives 0xe9. A broken sequence returns before the place moves on, so its next byte
  // is read by itself.
  const int more = first < 0xc2 || first > 0xf4 ? 0 : first < 0xe0 ? 1 : first < 0xf0 ? 2 : 3;
  int letter = more ? first & 0x3f >> more : first;
  for (int i = 0; i < more; ++i) {
    if (place + i >= text.size() || (text[place + i] & 0xc0) != 0x80) return first;
    letter = letter << 6 | (text[place + i] & 0x3f);
  }
  place += more;
  return letter;
}

std::string file_which(const std::string& path_list, const std::string& name, int try_bare) {
  auto serves = [](const std::string& path) {
    s_file_info info(path);
    return info.read && !info.directory;
  };
  if (try_bare && serves(name)) return name;
  std::vector<std::string> dirs;
  split_line(path_list, dirs, ":");
  for (const std::string& dir : dirs)
    if (std::string path = dir + "/" + name; serves(path)) return path;
  return std::string();
}

int keyword_match(const std::string& word, const std::vector<std::string>& names) {
  int found = -1;
  for (size_t i = 0; i < names.size(); ++i) {
    if (names[i].compare(0, word.size(), word) != 0) continue;
    if (names[i].size() == word.size()) return int(i);
    // A second match turns the index into -2, which stays. The loop goes on nevertheless, because
    // an exact name may follow: "X" against XSIZE, XOFF, X gives 2.
    found = found == -1 ? int(i) : -2;
  }
  return found;
}

}  // namespace tq
