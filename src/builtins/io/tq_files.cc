// Names of files from arguments, and the search for files by patterns and through directory trees.
#include "builtins/io/tq_files.h"
#include "core/tq_signal.h"
#include "io/tq_io.h"
#include <algorithm>

namespace tq {

// The name of a file that exists means that file, also if it would match others.
std::vector<std::string> find_files(const std::vector<std::string>& names, bool as_is) {
  // Taken literally, the names are not even checked for existence.
  if (as_is) return names;
  std::vector<std::string> found;
  for (const std::string& name : names) {
    if (!name.empty() && s_file_info(name).exists) found.push_back(name);
    else std::ranges::move(c_glob(name, c_glob::tilde).results, std::back_inserter(found));
  }
  // The order of the names is kept, and a file found twice stays twice; callers that mind use
  // sort_unique.
  return found;
}

// std::unique drops only equal neighbours, so the sort must come first: b, a, b becomes a, b, b
// and then a, b.
void sort_unique(std::vector<std::string>& names) {
  std::sort(names.begin(), names.end());
  names.erase(std::unique(names.begin(), names.end()), names.end());
}

// A test that is not asked for counts as met, but existence is required even when none is.
bool s_file_tests::pass(const std::string& path) const {
  const s_file_info info(path);
  return info.exists && (info.directory || !directory) && (info.read || !read) && (info.regular || !regular) &&
         (info.write || !write);
}

std::vector<std::string> search_files(const std::vector<std::string>& patterns, const s_file_tests& tests) {
  std::vector<std::string> found;
  for (const std::string& pattern : patterns)
    std::ranges::move(c_glob(pattern, c_glob::tilde | c_glob::no_check).results, std::back_inserter(found));
  std::erase_if(found, [&](const std::string& path) { return !tests.pass(path); });
  sort_unique(found);
  return found;
}

// The directory must not be empty, since back() needs a character; search_trees turns empty names
// into a dot beforehand. "src" becomes "src/", while "/" stays.
static std::string with_slash(const std::string& directory) {
  return directory.back() == '/' ? directory : directory + "/";
}

// Appends the directories below those in the list. Links are not followed, so the walk ends.
static void add_subdirectories(std::vector<std::string>& directories) {
  // The list grows during the walk, so directories found here are listed in their turn. An index
  // survives the reallocation by push_back, an iterator would not.
  for (size_t i = 0; i < directories.size(); ++i) {
    check_interrupt();
    const std::string path = with_slash(directories[i]);
    c_dir listing(directories[i], c_dir::unchecked);
    for (std::string name = listing.next(); !name.empty(); name = listing.next()) {
      // Without leaving out the two dot entries the walk would add src/., src/./. and so on
      // without end.
      if (!listing.may_be_directory() || name == "." || name == "..") continue;
      const s_file_info info(path + name);
      if (info.directory && !info.symlink) directories.push_back(path + name);
    }
  }
}

// Collects the tops and the directories below them first, then applies the pattern inside each
// one.
std::vector<std::string> search_trees(const std::vector<std::string>& tops, const std::string& pattern,
                                      const s_file_tests& tests) {
  std::vector<std::string> names = tops;
  std::ranges::replace(names, std::string(), std::string("."));
  std::vector<std::string> directories = find_files(names, false);
  std::erase_if(directories, [](const std::string& path) { return !s_file_info(path).directory; });
  add_subdirectories(directories);
  // Tops may overlap: src and src/io both lead to src/io, which is then searched once.
  sort_unique(directories);

  std::vector<std::string> found;
  const bool any = !tests.directory && !tests.read && !tests.regular && !tests.write;
  if (any || tests.directory) found = directories;
  for (const std::string& directory : directories) {
    check_interrupt();
    for (std::string& path : c_glob(pattern.empty() ? "*" : pattern, 0, with_slash(directory)).results)
      if (any || tests.pass(path)) found.push_back(std::move(path));
  }
  // A subdirectory can come in twice, from the list of directories and as a match of the pattern
  // in its parent.
  sort_unique(found);
  return found;
}

void change_directory(const std::string& directory) {
  // An empty name means the home directory; if that is empty too, the error comes before any
  // change.
  const std::string target = directory.empty() ? c_osdep::get_home() : directory;
  if (target.empty()) throw c_error(err_empty_string);
  c_osdep::chdir(target);
}

}  // namespace tq
