// TOTAL: the sum of all elements or of each line, and running sums.
#include "builtins/reduce/tq_fold.h"

namespace tq {

TQ_KEYWORDS(sf_total, count, cumulative, double, nan);

void sf_total(const s_arg& a) {
  const s_fold_args f(a, a.key_set(k_cumulative), a.key_set(k_nan));
  const bool is_double = f.source->type == c_data::DOUBLE || f.source->type == c_data::DCOMPLEX;
  fold<s_sum>(f, a.key(k_double) ? !a.key_set(k_double) : !is_double, a.result);
  if (!a.key(k_count)) return;
  c_data count;
  count.set_i4(count_used(f));
  a.put(a.key(k_count), std::move(count));
}

}  // namespace tq
