// Parsing of the command line.
#include "session/tq_getopt.h"

#include <algorithm>

#include "convert/tq_convert.h"
#include "core/tq_util.h"

namespace tq {

c_getopt::c_getopt(const std::string& shorts, const std::string& longs, const std::vector<std::string>& words) {
  // All names must be declared before parse runs, since a word that matches none of them ends the
  // parsing. The zeros are what get_int_opt gives for options that weren't named.
  for (char letter : shorts) m_shorts[letter] = 0;
  std::vector<std::string> names;
  split_line(longs, names, ",");
  for (const std::string& name : names) declare(name);
  parse(words);
}

// The name must not be empty. "out=" becomes a text "out", "n:" an integer "n" that wants a value,
// and "print" a flag.
void c_getopt::declare(std::string name) {
  const char mark = name.back();
  if (mark == '=' || mark == ':') {
    name.pop_back();
    m_with_value.push_back(name);
  }
  // The bare subscript enters the name with an empty text, which marks it as declared.
  if (mark == '=') m_strings[name];
  else m_ints[name] = 0;
}

void c_getopt::parse(const std::vector<std::string>& words) {
  for (size_t i = 0; i < words.size(); ++i) {
    const std::string& word = words[i];
    // Tested before the options, or parse_short would read "-arg" as the letters a, r and g. The
    // word behind it is taken even if it starts with a dash.
    if (word == "-arg") {
      if (i + 1 < words.size()) arguments.push_back(words[++i]);
    } else if (word == "-args") {
      arguments.insert(arguments.end(), words.begin() + i + 1, words.end());
      return;
    } else if (word.empty() || word[0] != '-') {
      files.push_back(word);
    } else if (!(word.size() > 2 && word[1] == '-' ? parse_long(words, i) : parse_short(word))) {
      undefined = word;
      return;
    }
  }
}

// Takes the next word too when the option wants a value and has none.
bool c_getopt::parse_long(const std::vector<std::string>& words, size_t& i) {
  std::string name = words[i].substr(2), value;
  if (const size_t equals = name.rfind('='); equals != std::string::npos) {
    value = name.substr(equals + 1);
    name.erase(equals);
  }
  const bool is_int = m_ints.count(name);
  if (!is_int && !m_strings.count(name)) return false;
  const bool wants_value = std::count(m_with_value.begin(), m_with_value.end(), name);
  // Moving i, which belongs to parse, keeps the value from being read again as a file or option.
  // For "--n 5" it ends on the "5".
  if (wants_value && value.empty() && i + 1 < words.size()) value = words[++i];
  // A flag without a value becomes 1, while "--print=0" turns it off.
  if (is_int) m_ints[name] = value.empty() ? 1 : s2i(value);
  else m_strings[name] = value;
  return true;
}

bool c_getopt::parse_short(const std::string& word) {
  // Letters ahead of an unknown one stay set. A lone "-" has no letters and is accepted without
  // effect.
  for (char letter : word.substr(1)) {
    const auto at = m_shorts.find(letter);
    if (at == m_shorts.end()) return false;
    at->second = 1;
  }
  return true;
}

int c_getopt::get_int_opt(const std::string& name) const {
  if (const auto at = m_ints.find(name); at != m_ints.end()) return at->second;
  // Short options are asked for by a name of one letter; a declared long name of that letter comes
  // first.
  if (name.size() == 1)
    if (const auto at = m_shorts.find(name[0]); at != m_shorts.end()) return at->second;
  throw c_error(err_invalid_option2, name);
}

const std::string& c_getopt::get_string_opt(const std::string& name) const {
  // An option that wasn't given yields the empty text; only an undeclared name throws.
  if (const auto at = m_strings.find(name); at != m_strings.end()) return at->second;
  throw c_error(err_invalid_option2, name);
}

int c_getopt::s2i(const std::string& text) {
  int n = 0;
  c_cvt_util::read(text.c_str(), n);
  return n;
}

}  // namespace tq
