// WRITEU, unit, values: the bytes of their elements.
#include "builtins/io/tq_unit_args.h"

namespace tq {

TQ_KEYWORDS(sp_writeu, transfer_count);

void sp_writeu(const s_arg& a) {
  count_transfer(a.key(k_transfer_count), [&](c_file_unit*& unit) {
    for (int i = 1; i < a.count; ++i) a.args[i]->check_def(s_arg::pos(i));
    unit = unit_arg(a, 0);
    unit->transfer_count = 0;
    unit->write(a.count - 1, a.args + 1);
  });
}

}  // namespace tq
