// PROFILER: switches the counting of calls and times on and off, reports and clears it.
#include "builtins/tq_excluded.h"
#include "core/tq_data.h"

namespace tq {

// Turns the keywords into a kind, an order and a row limit for the machine, which then clears,
// resets or reports. With none of these three set, it switches counting on.
TQ_KEYWORDS(sp_profiler, annotate, clear, data, line, name, output, pathname, report, reset, system,
            time, top);

void sp_profiler(const s_arg& a) {
  const std::string listing = text_key(a, k_annotate);
  const int max_rows = int_key(a, k_top, 100, 0, INT32_MAX);
  // The flags add up as numbers: two of them make 2.
  if (a.key_set(k_report) + a.key_set(k_clear) + a.key_set(k_reset) > 1)
    throw excluded_keys(a, {k_report, k_clear, k_reset});
  // SYSTEM wins over LINE, so ANNOTATE with both of them ends in the error below.
  const int kind = a.key_set(k_system) ? 's' : a.key_set(k_line) ? 'l' : 'm';
  const int by = chosen_key(a, {k_time, k_name});
  const int sort = by == k_time ? 't' : by == k_name ? 'n' : 's';

  if (a.key_set(k_clear)) return a.machine->set_debug(kind, 0);
  if (a.key_set(k_reset)) return a.machine->reset_prof(kind);
  if (!a.key_set(k_report)) return a.machine->set_debug(kind, 1);
  if (!a.key(k_annotate)) return a.machine->print_prof(kind, sort, unsigned(max_rows), a.key_set(k_pathname));
  if (kind != 'l') throw c_error(err_keyword_combination, "ANNOTATE needs LINE");
  a.machine->ann_prof(listing);
}

}  // namespace tq
