// For those who store elements where there must be as many of them.
#pragma once
#include <cstdint>
#include "core/tq_error.h"

namespace tq {

// A size mismatch that tells both numbers.
inline c_error wrong_count(int64_t given, int64_t wanted) {
  return c_error(err_size_mismatch,
                 std::to_string(given) + (given == 1 ? " element for " : " elements for ") + std::to_string(wanted));
}

}  // namespace tq
