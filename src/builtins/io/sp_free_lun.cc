// FREE_LUN, units: closes those that are open.
#include "builtins/io/tq_unit_args.h"

namespace tq {

TQ_KEYWORDS(sp_free_lun, force);

void sp_free_lun(const s_arg& a) {
  for (int i = 0; i < a.count; ++i) {
    c_file_unit* unit = unit_arg(a, i);
    if (unit->is_open()) unit->close();
  }
}

}  // namespace tq
