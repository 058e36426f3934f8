// FILE_CHMOD: gives files exactly the permissions that the keywords name.
#include "builtins/io/tq_files.h"

namespace tq {

// Joins the bits of the keywords that are set into one mode and applies it to the paths from
// find_files; as the mode starts from 0 and not from the present one, permissions that are not
// named are taken away.
TQ_KEYWORDS(sp_file_chmod, a_execute, a_read, a_write, g_execute, g_read, g_write, noexpand_path,
            o_execute, o_read, o_write, setgid, setuid, sticky_bit, u_execute, u_read, u_write);

void sp_file_chmod(const s_arg& a) {
  static constexpr struct { int key; unsigned bits; } permissions[] = {
      {k_a_execute, 0111}, {k_a_read, 0444}, {k_a_write, 0222}, {k_g_execute, 0010}, {k_g_read, 0040},
      {k_g_write, 0020}, {k_o_execute, 0001}, {k_o_read, 0004}, {k_o_write, 0002}, {k_setgid, 02000},
      {k_setuid, 04000}, {k_sticky_bit, 01000}, {k_u_execute, 0100}, {k_u_read, 0400}, {k_u_write, 0200}};
  const std::vector<std::string> names = texts_arg(a, 0);
  unsigned mode = 0;
  // A_READ with U_WRITE gives 0444 | 0200 = 0644.
  for (const auto& p : permissions)
    if (a.key_set(p.key)) mode |= p.bits;
  // A mode of 0 is refused before a file is touched, so a call without keywords does not strip all
  // permissions.
  if (!mode) throw c_error(err_not_implemented, "permissions without keywords");
  for (const std::string& path : find_files(names, a.key_set(k_noexpand_path))) c_osdep::chmod(path, mode);
}

}  // namespace tq
