// FILE_MKDIR: creates directories, with those above them. The names are no patterns, but for a home directory's.
#include <filesystem>
#include "builtins/io/tq_files.h"

namespace tq {

TQ_KEYWORDS(sp_file_mkdir, noexpand_path);

void sp_file_mkdir(const s_arg& a) {
  std::vector<std::string> names;
  for (int i = 0; i < a.count; ++i)
    for (std::string& name : texts_arg(a, i)) names.push_back(std::move(name));
  for (std::string& name : names) {
    if (name.empty()) throw c_error(err_empty_string);
    if (!a.key_set(k_noexpand_path)) name = c_glob::expand_home(name);
    std::error_code failed;
    std::filesystem::create_directories(name, failed);
    if (!s_file_info(name).directory) throw c_error(err_directory_operation, name);
  }
}

}  // namespace tq
