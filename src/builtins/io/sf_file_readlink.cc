// FILE_READLINK and FILE_SAME, which exist by name only.
#include "builtins/io/tq_files.h"

namespace tq {

TQ_KEYWORDS(sf_file_readlink, allow_nonexistent, allow_nonsymlink, noexpand_path);
TQ_KEYWORDS(sf_file_same, noexpand_path);

void sf_file_readlink(const s_arg&) { throw c_error(err_not_implemented, "file_readlink"); }
void sf_file_same(const s_arg&) { throw c_error(err_not_implemented, "file_same"); }

}  // namespace tq
