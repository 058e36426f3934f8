// FILE_BASENAME and FILE_DIRNAME: the last component of paths, and what stands before it.
#include "builtins/io/tq_files.h"

namespace tq {

// Cuts paths as text, without a look at the files they name. Both functions hand a lambda to
// map_names, which applies it to each string of the argument; one strips a suffix from the base
// name, the other keeps what precedes the last component.
TQ_KEYWORDS(sf_file_basename, fold_case);
TQ_KEYWORDS(sf_file_dirname, mark_directory);

// Gives the result the texts of argument 1, each changed by f.
template <class F>
static void map_names(const s_arg& a, F&& f) {
  a.args[0]->check_def(s_arg::pos(0));
  a.args[0]->check_sg(s_arg::pos(0));
  a.result->assign(a.args[0]);
  std::string* name = a.result->elems<std::string>();
  for (int i = 0, n = a.result->nelem(); i < n; ++i) name[i] = f(name[i]);
}

static std::string without_suffix(const std::string& name, const std::string& suffix, bool fold_case) {
  // A suffix as long as the whole name is not removed: ".pro" stays ".pro", while "a.pro" becomes
  // "a".
  if (name.size() <= suffix.size()) return name;
  const size_t rest = name.size() - suffix.size();
  const std::string end = name.substr(rest);
  const bool is_same = fold_case ? upper(end) == upper(suffix) : end == suffix;
  return is_same ? name.substr(0, rest) : name;
}

void sf_file_basename(const s_arg& a) {
  const std::string suffix = a.count > 1 ? text_arg(a, 1) : "";
  map_names(a, [&](const std::string& path) {
    return without_suffix(c_osdep::basename(path), suffix, a.key_set(k_fold_case));
  });
}

static std::string directory_of(const std::string& path) {
  // Slashes at the end don't count: "/a/b/" gives "/a", "/a" gives "/", "a" gives "." and "///"
  // gives "/".
  const size_t last = path.find_last_not_of('/');
  if (last == std::string::npos) return path.empty() ? "." : "/";
  const size_t slash = path.rfind('/', last);
  return slash == std::string::npos ? "." : slash == 0 ? "/" : path.substr(0, slash);
}

void sf_file_dirname(const s_arg& a) {
  const bool is_marked = a.key_set(k_mark_directory);
  map_names(a, [&](const std::string& path) {
    const std::string directory = directory_of(path);
    // The root already ends in a slash. back() is valid since directory_of gives at least one
    // character.
    return is_marked && directory.back() != '/' ? directory + '/' : directory;
  });
}

}  // namespace tq
