// FILE_DELETE: deletes files; directories and what is missing are passed over.
#include "builtins/io/tq_files.h"

namespace tq {

TQ_KEYWORDS(sp_file_delete, allow_nonexistent, noexpand_path, quiet, recursive, verbose);

void sp_file_delete(const s_arg& a) {
  std::vector<std::string> names;
  for (int i = 0; i < a.count; ++i)
    for (std::string& name : texts_arg(a, i)) names.push_back(std::move(name));
  std::vector<std::string> paths = find_files(names, a.key_set(k_noexpand_path));
  sort_unique(paths);
  for (const std::string& path : paths) {
    const s_file_info info(path);
    if (info.exists && !info.directory) c_osdep::unlink(path);
    // Who asks for a whole directory must learn that it is still there.
    if (info.directory && a.key_set(k_recursive)) a.machine->warning("a directory is not deleted: " + path);
  }
}

}  // namespace tq
