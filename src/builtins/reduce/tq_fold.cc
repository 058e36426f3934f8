// Counts the elements that TOTAL and PRODUCT use.
#include "builtins/reduce/tq_fold.h"
#include <atomic>

namespace tq {

// Without skipping, or for integers, the element count is the answer; otherwise each block counts
// its finite elements and adds them to a shared total.
int32_t count_used(const s_fold_args& f) {
  const int32_t n = f.source->nelem();
  if (!f.skip_nan || c_data::ms_types[f.source->type].is_integer) return n;
  std::atomic<int32_t> used = 0;
  with_type(f.source->type, [&](auto e) {
    using T = decltype(e);
    if constexpr (!std::is_same_v<T, std::string>)
      run_blocks(n, 1 << 16, 200000, [&, v = f.source->elems<T>()](int32_t, int32_t first, int32_t count) {
        // Infinities drop out like NaNs, matching the folds, and a complex number needs both parts
        // finite. One atomic addition per block suffices, as sums of counts do not depend on
        // order.
        used += int32_t(std::count_if(v + first, v + first + count, [](const T& x) { return is_finite(x); }));
      });
  });
  return used;
}

}  // namespace tq
