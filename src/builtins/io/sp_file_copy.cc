// FILE_COPY, FILE_LINK and FILE_MOVE, which check their arguments and are not available.
#include "builtins/io/tq_files.h"

namespace tq {

TQ_KEYWORDS(sp_file_copy, allow_same, noexpand_path, overwrite, recursive, require_directory, verbose);
TQ_KEYWORDS(sp_file_link, allow_same, hardlink, noexpand_path, verbose);
TQ_KEYWORDS(sp_file_move, allow_same, noexpand_path, overwrite, require_directory, verbose);

static void refuse(const s_arg& a, const char* program) {
  texts_arg(a, 0);
  texts_arg(a, 1);
  throw c_error(err_not_implemented, std::string("use SPAWN with ") + program);
}

void sp_file_copy(const s_arg& a) { refuse(a, "cp"); }
void sp_file_link(const s_arg& a) { refuse(a, "ln"); }
void sp_file_move(const s_arg& a) { refuse(a, "mv"); }

}  // namespace tq
