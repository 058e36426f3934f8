// PATH_SEP: the separators of paths and search paths, and the name of the parent directory.
#include "builtins/io/tq_files.h"
#include "builtins/tq_excluded.h"

namespace tq {

TQ_KEYWORDS(sf_path_sep, parent_directory, search_path);

void sf_path_sep(const s_arg& a) {
  static constexpr const char* answers[] = {"/", "..", ":"};
  const bool parent = a.key_set(k_parent_directory), search = a.key_set(k_search_path);
  if (parent && search) throw excluded_keys(a, {k_parent_directory, k_search_path});
  a.result->set_sg(answers[parent ? 1 : search ? 2 : 0]);
}

}  // namespace tq
