// FILE_EXPAND_PATH: the absolute form of a path, which need not exist.
#include "builtins/io/tq_files.h"

namespace tq {

void sf_file_expand_path(const s_arg& a) {
  const std::string& path = text_arg(a, 0);
  a.result->set_sg(path.empty() ? c_osdep::getcwd() : c_osdep::get_abs_path(path));
}

}  // namespace tq
