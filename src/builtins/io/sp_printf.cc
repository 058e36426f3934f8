// PRINTF, unit, values: as text to a unit.
#include "builtins/io/tq_unit_args.h"

namespace tq {

TQ_KEYWORDS(sp_printf, format, transfer_count);

void sp_printf(const s_arg& a) {
  count_transfer(a.key(k_transfer_count), [&](c_file_unit*& unit) {
    unit = unit_arg(a, 0);
    print_values(a, unit, 1, k_format);
  });
}

}  // namespace tq
