// FILE_CHMOD: gives files exactly the permissions that the keywords name.
#include "builtins/io/tq_files.h"

namespace tq {

TQ_KEYWORDS(sp_file_chmod, a_execute, a_read, a_write, g_execute, g_read, g_write, noexpand_path,
            o_execute, o_read, o_write, setgid, setuid, sticky_bit, u_execute, u_read, u_write);

void sp_file_chmod(const s_arg& a) {
  constexpr int k_noexpand_path = 6;
  static constexpr unsigned bits[] = {0111, 0444, 0222, 0010, 0040, 0020, 0,    0001,
                                      0004, 0002, 02000, 04000, 01000, 0100, 0400, 0200};
  const std::vector<std::string> names = texts_arg(a, 0);
  unsigned mode = 0;
  for (int i = 0; i < int(std::size(bits)); ++i)
    if (a.key_set(i)) mode |= bits[i];
  if (!mode) throw c_error(err_not_implemented, "permissions without keywords");
  for (const std::string& path : find_files(names, a.key_set(k_noexpand_path))) c_osdep::chmod(path, mode);
}

}  // namespace tq
