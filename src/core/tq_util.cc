// Services for names, lines and paths, and prime factors.
#include "core/tq_util.h"
#include <algorithm>
#include <cctype>
#include "core/tq_osdep.h"

namespace tq {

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
    end = std::min(line.find_first_of(delimiters, at), line.size());
    fields.push_back(line.substr(at, end - at));
  }
}

int next_letter(const std::string& text, size_t& place) {
  const uint8_t first = text[place++];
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
    found = found == -1 ? int(i) : -2;
  }
  return found;
}

std::vector<int> c_number_theory::ms_primes;

void c_number_theory::create_primes() {
  if (!ms_primes.empty()) return;
  constexpr int limit = 65536;
  std::vector<char> composite(limit + 1);
  for (int p = 2; p <= limit; ++p) {
    if (composite[size_t(p)]) continue;
    ms_primes.push_back(p);
    for (int k = 2 * p; k <= limit; k += p) composite[size_t(k)] = 1;
  }
}

int c_number_theory::factors(int n, std::vector<int>& out) {
  create_primes();
  out.clear();
  if (n < 2) return 0;
  for (int p : ms_primes) {
    if (int64_t(p) * p > n) break;
    int exponent = 0;
    for (; n % p == 0; n /= p) ++exponent;
    if (exponent) out.insert(out.end(), {p, exponent});
  }
  if (n > 1) out.insert(out.end(), {n, 1});
  return int(out.size() / 2);
}

int c_number_theory::nfactors(int n) {
  std::vector<int> found;
  return factors(n, found);
}

int c_number_theory::max_factor(int n) {
  std::vector<int> found;
  return factors(n, found) ? found[found.size() - 2] : 1;
}

int c_number_theory::is_prime(int n) {
  create_primes();
  if (n < 2) return 0;
  for (int p : ms_primes) {
    if (int64_t(p) * p > n) break;
    if (n % p == 0) return 0;
  }
  return 1;
}

}  // namespace tq
