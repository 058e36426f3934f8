// Whether whole values survive the conversion to another type. Serves the routines that write files.
#include "builtins/tq_holds.h"
#include <algorithm>
#include "builtins/reduce/tq_lines.h"
#include "builtins/reduce/tq_minmax.h"
#include "builtins/tq_args.h"

namespace tq {

// Converts the number and compares the result with the original as doubles. For an integer type
// 3.7 becomes 3, which is off by 0.7 and held; 65535 that turns into -1 is off by 65536 and not
// held.
static bool holds_as(c_data::e_type t, const c_data& number) {
  c_data element;
  scalar_as(&number, 0, t, element);
  return holds(t, element.data(), &number);
}

// Whether the least and the greatest finite number of a value pass a test.
template <class F>
static bool are_held(const c_data* numbers, F&& test) {
  // Testing the two ends is enough: what lies between two numbers within the range of a type is
  // within it too.
  c_data ends[2];
  minimaxi(numbers, &ends[0], &ends[1], nullptr, nullptr, 0, true);
  return std::ranges::all_of(ends, test);
}

bool holds_all(c_data::e_type t, const c_data* numbers) {
  if (numbers->type == t || !c_data::ms_types[numbers->type].is_real) return true;
  return are_held(numbers, [&](const c_data& end) { return holds_as(t, end); });
}

static bool are_finite(const c_data* numbers) {
  bool all = true;
  with_type(numbers->type, [&](auto e) {
    using T = decltype(e);
    if constexpr (std::is_floating_point_v<T>)
      all = std::all_of(numbers->elems<T>(), numbers->elems<T>() + numbers->nelem(), [](T v) { return is_finite(v); });
  });
  return all;
}

static bool loses_numbers(const c_data* numbers, c_data::e_type t) {
  const c_data::s_type &from = c_data::ms_types[numbers->type], &to = c_data::ms_types[t];
  // Integers of equal size keep their bits, so 65535 written as -1 causes no warning.
  if (!from.is_real || !to.is_real || (from.is_integer && from.size == to.size)) return false;
  // The test of the ends looks at finite numbers only, so NaN and infinity, which no integer can
  // hold, have to be found separately.
  if (to.is_integer && !are_finite(numbers)) return true;
  const auto fits_byte = [](const c_data& end) { return holds_as(c_data::BYTE, end) || holds_as(c_data::SBYTE, end); };
  // For one byte each end may fit either kind: 200 passes as BYTE, -100 as SBYTE, 300 as neither.
  return to.size == 1 ? !are_held(numbers, fits_byte) : !holds_all(t, numbers);
}

bool has_fractions(const c_data* numbers) {
  // NaN counts as a fraction, because it is unequal even to itself.
  return std::ranges::any_of(numbers_of<double>(numbers), [](double x) { return x != std::trunc(x); });
}

void warn_of_lost_numbers(const s_arg& a, const c_data* numbers, c_data::e_type t) {
  if (loses_numbers(numbers, t))
    a.machine->warning("the variable in the file can't hold some of the numbers, which become others");
}

}  // namespace tq
