// Small services for text, paths and numbers that everybody shares.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "core/tq_memory.h"

namespace tq {

inline std::string upper(std::string s) { c_util::str_upper(s); return s; }
inline std::string lower(std::string s) { c_util::str_lower(s); return s; }

// The fields of a line: maximal runs of characters that are no delimiters.
void split_line(const std::string& line, std::vector<std::string>& fields, const char* delimiters);

// The letter at this place of a text, and the next place. Texts are UTF-8; bytes that are none count as Latin-1.
int next_letter(const std::string& text, size_t& place);

// Some editors mark UTF-8 files by three bytes, which are no part of the first line.
inline void drop_mark(std::string& first_line) {
  if (first_line.starts_with("\xef\xbb\xbf")) first_line.erase(0, 3);
}

// The first readable file `name` along the ":"-separated directories, or the empty string.
std::string file_which(const std::string& path_list, const std::string& name, int try_bare);

// Matches a word against names: the index of the exact name or of the only one that begins with it, -1 for none,
// -2 when several begin with it. Word and names are in one case.
int keyword_match(const std::string& word, const std::vector<std::string>& names);

}  // namespace tq
