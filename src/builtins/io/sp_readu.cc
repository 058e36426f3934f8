// READU, unit, variables: the bytes of their elements.
#include "builtins/io/tq_unit_args.h"

namespace tq {

TQ_KEYWORDS(sp_readu, transfer_count);

void sp_readu(const s_arg& a) {
  count_transfer(a.key(k_transfer_count), [&](c_file_unit*& unit) {
    unit = unit_arg(a, 0);
    unit->transfer_count = 0;
    c_read_targets targets(a, 1);
    unit->read(targets.size(), targets.cells());
  });
}

}  // namespace tq
