// PRINT, values: as text to the standard output.
#include "builtins/io/tq_unit_args.h"
#include "session/tq_session.h"

namespace tq {

TQ_KEYWORDS(sp_print, format, transfer_count);

void sp_print(const s_arg& a) {
  count_transfer(a.key(k_transfer_count), [&](c_file_unit*& unit) {
    unit = a.session->get_file_unit(-1);
    print_values(a, unit, 0, k_format);
  });
}

}  // namespace tq
