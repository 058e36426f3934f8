// PRODUCT: the product of all elements or of each line, and running products, always in double precision.
#include "builtins/reduce/tq_fold.h"

namespace tq {

TQ_KEYWORDS(sf_product, count, cumulative, nan);

namespace {

struct s_product {
  static constexpr double identity = 1;
  template <class A> A operator()(const A& a, const A& b) const { return a * b; }
};

}  // namespace

void sf_product(const s_arg& a) {
  const s_fold_args f(a, a.key_set(k_cumulative), a.key_set(k_nan));
  fold<s_product>(f, false, a.result);
  if (!a.key(k_count)) return;
  c_data count;
  count.set_i4(count_used(f));
  a.put(a.key(k_count), std::move(count));
}

}  // namespace tq
