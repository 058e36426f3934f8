// Whether whole values survive the conversion to another type. Serves the routines that write files.
#include "builtins/tq_holds.h"
#include <algorithm>
#include "builtins/reduce/tq_minmax.h"
#include "builtins/tq_args.h"

namespace tq {

bool holds_all(c_data::e_type t, const c_data* numbers) {
  if (numbers->type == t || !c_data::ms_types[numbers->type].is_real) return true;
  c_data ends[2], element;
  minimaxi(numbers, &ends[0], &ends[1], nullptr, nullptr, 0, true);
  return std::ranges::all_of(ends, [&](const c_data& end) {
    scalar_as(&end, 0, t, element);
    return holds(t, element.data(), &end);
  });
}

bool has_fractions(const c_data* numbers) {
  return std::ranges::any_of(numbers_of<double>(numbers), [](double x) { return x != std::trunc(x); });
}

void warn_of_lost_numbers(const s_arg& a, const c_data* numbers, c_data::e_type t) {
  const c_data::s_type &from = c_data::ms_types[numbers->type], &to = c_data::ms_types[t];
  const bool keeps_bits = to.size == 1 || (from.is_integer && from.size == to.size);
  if (!keeps_bits && !holds_all(t, numbers))
    a.machine->warning("the variable in the file can't hold some of the numbers, which become others");
}

}  // namespace tq
