// What the runtime built-ins share: integers in either width.
#pragma once
#include <algorithm>
#include <limits>
#include "builtins/tq_args.h"

namespace tq {

// A LONG64, or a LONG that stays at the end of its range.
inline void set_integer(c_data* result, int64_t value, bool is_wide) {
  using limits = std::numeric_limits<int32_t>;
  if (is_wide) result->set_i8(value);
  else result->set_i4(int32_t(std::clamp<int64_t>(value, limits::min(), limits::max())));
}

// A vector of such integers.
inline void set_integers(c_data* result, const std::vector<int64_t>& values, bool is_wide) {
  result->create_vector(is_wide ? c_data::LONG64 : c_data::LONG, int32_t(values.size()), c_data::zero);
  for (size_t i = 0; i < values.size(); ++i) {
    if (is_wide) {
      result->elems<int64_t>()[i] = values[i];
    } else {
      c_data v;
      set_integer(&v, values[i], false);
      result->elems<int32_t>()[i] = v.value.i4;
    }
  }
}

}  // namespace tq
