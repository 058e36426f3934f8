// FILE_WHICH: the first readable file of a name along a list of directories, which is !PATH unless given.
#include "core/tq_util.h"
#include "builtins/io/tq_files.h"
#include "session/tq_session.h"

namespace tq {

TQ_KEYWORDS(sf_file_which, include_current_dir);

void sf_file_which(const s_arg& a) {
  const std::string directories = a.count > 1 ? text_arg(a, 0) : a.session->get_sysvar_string("PATH");
  const std::string& file = text_arg(a, a.count - 1);
  a.result->set_sg(file_which(directories, file, a.key_set(k_include_current_dir)));
}

}  // namespace tq
