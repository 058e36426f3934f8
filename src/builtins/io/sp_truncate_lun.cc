// TRUNCATE_LUN, units: cuts their files at the current position.
#include "builtins/tq_args.h"
#include "io/tq_io.h"
#include "session/tq_session.h"

namespace tq {

void sp_truncate_lun(const s_arg& a) {
  for (int i = 0; i < a.count; ++i) {
    const c_data* v = a.args[i];
    v->check_def(s_arg::pos(i));
    v->check_num(s_arg::pos(i));
    for (int unit : numbers_of<int32_t>(v)) a.session->get_file_unit(unit)->truncate_file();
  }
}

}  // namespace tq
