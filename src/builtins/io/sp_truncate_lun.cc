// TRUNCATE_LUN, units: cuts their files at the current position.
#include "builtins/tq_args.h"

namespace tq {

void sp_truncate_lun(const s_arg& a) {
  for (int i = 0; i < a.count; ++i) {
    const c_data* v = a.args[i];
    v->check_def(s_arg::pos(i));
    v->check_num(s_arg::pos(i));
    std::vector<int32_t> units(v->nelem());
    c_data::cvt(v->nelem(), v->type, 0, v->data(), c_data::LONG, 0, units.data());
    for (int unit : units) a.session->get_file_unit(unit)->truncate_file();
  }
}

}  // namespace tq
