// POINT_LUN, unit, position: moves to it; with a negative unit number, stores the position of the unit.
#include <climits>

#include "builtins/tq_args.h"
#include "io/tq_io.h"
#include "session/tq_session.h"

namespace tq {

void sp_point_lun(const s_arg& a) {
  const int number = int_arg(a, 0);
  if (number == 0) throw c_error(err_range, s_arg::pos(0));
  if (number > 0) {
    const int64_t position = long64_arg(a, 1);
    if (position < 0) throw c_error(err_range, s_arg::pos(1));
    a.session->get_file_unit(number)->set_pos(position);
    return;
  }
  check_target(a, 1);
  if (number == INT_MIN) throw c_error(err_range, s_arg::pos(0));
  const int64_t position = a.session->get_file_unit(-number)->get_pos();
  if (position > INT_MAX) a.args[1]->set_i8(position);
  else a.args[1]->set_i4(int(position));
}

}  // namespace tq
