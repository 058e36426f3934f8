// Numbers that a program gives for the elements of an array, whose type may be too narrow for them.
#pragma once
#include <cmath>
#include "core/tq_data.h"

namespace tq {

struct s_arg;

// Whether an element holds the number from which it was converted: integers only lose a fraction, and no finite number
// becomes infinite.
inline bool holds(c_data::e_type t, const void* element, const c_data* number) {
  double found, wanted;
  c_data::cvt(t, 0, element, c_data::DOUBLE, 0, &found);
  c_data::cvt(number->type, int(number->kind), number->data(), c_data::DOUBLE, 0, &wanted);
  return c_data::ms_types[t].is_integer ? std::abs(found - wanted) < 1 : std::isinf(found) == std::isinf(wanted);
}

// The same for all finite numbers of a value.
bool holds_all(c_data::e_type t, const c_data* numbers);

// Whether integers would lose something of the numbers of a value.
bool has_fractions(const c_data* numbers);

// Warns a program whose numbers are written to a data file as elements of type t. Where only the sign differs, as that
// of 65535 and -1, readers can restore them; files know bytes with and without a sign, the language's have none.
void warn_of_lost_numbers(const s_arg& a, const c_data* numbers, c_data::e_type t);

}  // namespace tq
