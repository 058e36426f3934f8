// What the built-in routines that work on files share: names in arguments, which are patterns for most of them.
#pragma once
#include <string>
#include <vector>
#include "builtins/tq_args.h"
#include "core/tq_osdep.h"
#include "io/tq_glob.h"

namespace tq {

// What the names match, one after another. With as_is nothing is expanded.
std::vector<std::string> find_files(const std::vector<std::string>& names, bool as_is);

void sort_unique(std::vector<std::string>& names);

// FILE_SEARCH: the files that match any of the patterns, or, when there are directories, those in and below them that
// match the pattern. The TEST_ keywords of FILE_SEARCH are in `tests`.
struct s_file_tests {
  bool directory = false, read = false, regular = false, write = false;
  bool pass(const std::string& path) const;
};
std::vector<std::string> search_files(const std::vector<std::string>& patterns, const s_file_tests& tests);
std::vector<std::string> search_trees(const std::vector<std::string>& tops, const std::string& pattern,
                                      const s_file_tests& tests);

// Makes a directory the current one; an empty name stands for the home directory.
void change_directory(const std::string& directory);

}  // namespace tq
