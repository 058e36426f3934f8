// Data files that an outside library is about to open for a program.
#pragma once
#include "builtins/tq_args.h"
#include "host/tq_examiner.h"

namespace tq {

inline e_file_state check_file(const s_arg& a, e_file_library library, const std::string& name, e_errno error) {
  const e_file_state state = examine_file(library, name);
  if (state == e_file_state::damaged) throw c_error(error, "damaged file");
  if (state == e_file_state::cut_off)
    a.machine->warning(name + " is shorter than its header tells: it has been cut off, or is still being written");
  if (state == e_file_state::unread)
    a.machine->warning("the last values of " + name + " can only be read with NCDF_OPEN: they become 0");
  return state;
}

}  // namespace tq
