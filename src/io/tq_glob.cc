// The walk of c_glob through the directories, segment by segment, and the comparison of one name with one segment.
#include "io/tq_glob.h"
#include <pwd.h>
#include <unistd.h>
#include "core/tq_error.h"
#include "core/tq_osdep.h"

namespace tq {

static constexpr size_t max_pattern = 4096;
static constexpr size_t npos = std::string_view::npos;

// The "]" that closes the set whose "[" is at i, or npos: then the "[" is an ordinary character. Directly after the
// beginning a "]" is a member.
static size_t set_end(std::string_view p, size_t i) {
  ++i;
  if (i < p.size() && (p[i] == '!' || p[i] == '^')) ++i;
  return i < p.size() ? p.find(']', i + 1) : npos;
}

// `set` is the text between the brackets.
static bool in_set(std::string_view set, unsigned char c) {
  const bool negated = set[0] == '!' || set[0] == '^';
  for (size_t i = negated; i < set.size(); ++i) {
    const unsigned char first = set[i];
    const bool is_range = i + 2 < set.size() && set[i + 1] == '-';
    if (is_range) i += 2;
    if (first <= c && c <= static_cast<unsigned char>(set[i])) return !negated;
  }
  return negated;
}

// The length of the pattern's element at i when it matches c, else 0.
static size_t match_one(std::string_view p, size_t i, char c) {
  if (p[i] == '?') return 1;
  const size_t end = p[i] == '[' ? set_end(p, i) : npos;
  if (end == npos) return p[i] == c;
  return in_set(p.substr(i + 1, end - i - 1), static_cast<unsigned char>(c)) ? end + 1 - i : 0;
}

// Of several "*" only the last one ever has to take more characters.
static bool matches(std::string_view p, std::string_view name) {
  size_t i = 0, k = 0, star = npos, taken = 0;
  while (k < name.size()) {
    if (i < p.size() && p[i] == '*') {
      star = ++i;
      taken = k;
    } else if (const size_t n = i < p.size() ? match_one(p, i, name[k]) : 0) {
      i += n;
      ++k;
    } else if (star != npos) {
      i = star;
      k = ++taken;
    } else {
      return false;
    }
  }
  return p.find_first_not_of('*', i) == npos;
}

static bool has_wildcard(std::string_view segment) {
  for (size_t i = 0; i < segment.size(); ++i)
    if (segment[i] == '*' || segment[i] == '?' || (segment[i] == '[' && set_end(segment, i) != npos)) return true;
  return false;
}

static std::string home_of(const std::string& user) {
  if (user.empty())
    if (std::string home = c_osdep::get_home(); !home.empty()) return home;
  const passwd* entry = user.empty() ? getpwuid(getuid()) : getpwnam(user.c_str());
  return entry ? entry->pw_dir : "";
}

std::string c_glob::expand_home(const std::string& path) {
  if (path[0] != '~') return path;
  const size_t end = std::min(path.find('/'), path.size());
  const std::string home = home_of(path.substr(1, end - 1));
  return home.empty() ? path : home + path.substr(end);
}

c_glob::c_glob(const std::string& pattern, int flags, const std::string& directory)
    : m_flags(flags), m_directory(directory) {
  if (pattern.size() >= max_pattern) throw c_error(err_string_too_long);
  if (flags & brace) expand_braces(pattern);
  else expand(pattern);
}

// Sets in brackets are passed over whole.
static size_t skip_set(std::string_view p, size_t i) {
  const size_t end = p[i] == '[' ? set_end(p, i) : npos;
  return end == npos ? i : end;
}

void c_glob::expand_braces(const std::string& pattern) {
  const size_t open = pattern.find('{');
  if (open == npos || pattern == "{}") return expand(pattern);
  std::vector<size_t> breaks = {open};  // the brace, the commas that belong to it, and its end
  int depth = 1;
  for (size_t i = open + 1; i < pattern.size() && depth; ++i) {
    i = skip_set(pattern, i);
    if (pattern[i] == '{') ++depth;
    if (pattern[i] == '}') --depth;
    if (depth == 0 || (depth == 1 && pattern[i] == ',')) breaks.push_back(i);
  }
  const std::string before = pattern.substr(0, open);
  if (depth) return expand(before);
  for (size_t k = 1; k < breaks.size(); ++k) {
    const size_t begin = breaks[k - 1] + 1;
    expand_braces(before + pattern.substr(begin, breaks[k] - begin) + pattern.substr(breaks.back() + 1));
  }
}

void c_glob::expand(const std::string& pattern) {
  const size_t found = results.size();
  walk(m_directory, m_flags & tilde && m_directory.empty() ? expand_home(pattern) : pattern);
  if (results.size() > found) return;
  if (m_flags & no_check || (m_flags & no_magic && !has_wildcard(pattern))) results.push_back(m_directory + pattern);
}

void c_glob::add(std::string path) {
  const s_file_info info(path);
  if (!info.exists) return;
  if (m_flags & mark && info.directory && path.back() != '/') path += '/';
  results.push_back(std::move(path));
}

// `path` is what has been matched so far, up to and with its "/".
void c_glob::walk(const std::string& path, std::string_view pattern) {
  size_t begin = 0, end = 0;
  for (;; begin = end) {
    if (begin == pattern.size()) return add(path + std::string(pattern));
    end = std::min(pattern.find('/', begin), pattern.size());
    if (has_wildcard(pattern.substr(begin, end - begin))) break;
    end = std::min(pattern.find_first_not_of('/', end), pattern.size());
  }
  const std::string_view segment = pattern.substr(begin, end - begin), rest = pattern.substr(end);
  const std::string directory = path + std::string(pattern.substr(0, begin));
  c_dir listing(directory.empty() ? "." : directory, c_dir::unchecked);
  for (std::string name = listing.next(); !name.empty(); name = listing.next()) {
    if (name[0] == '.' && segment[0] != '.') continue;
    if (matches(segment, name)) walk(directory + name, rest);
  }
}

}  // namespace tq
