// TRISOL: solves a tridiagonal system by elimination without exchanges.
#include "builtins/linalg/tq_linalg.h"

namespace tq {

TQ_KEYWORDS(sf_trisol, double);

// a, b and c are the diagonals from below, r the right-hand side. The first element of a and the last of c don't count.
template <class T>
static void solve(int32_t n, const T* a, const T* b, const T* c, const T* r, T* x) {
  const linalg::c_scratch<T> g(n);
  const auto pivot = [](T v) {
    if (std::abs(v) == 0) throw c_error(err_internal, "TRISOL failed: it divides by 0, where LA_TRIDC exchanges rows");
    return v;
  };
  T bet = pivot(b[0]);
  x[0] = r[0] / bet;
  for (int32_t j = 1; j < n; ++j) {
    g[j] = c[j - 1] / bet;
    bet = pivot(b[j] - a[j] * g[j]);
    x[j] = (r[j] - a[j] * x[j - 1]) / bet;
  }
  for (int32_t j = n - 2; j >= 0; --j) x[j] -= g[j + 1] * x[j + 1];
}

void sf_trisol(const s_arg& a) {
  using namespace linalg;
  const int32_t n = array_arg(a, 0, 1)->nelem();
  for (int i = 1; i < 4; ++i) check_length(array_arg(a, i, 1), n, s_arg::pos(i));
  c_data** const v = a.args;
  with_precision(working_type(a.key(k_double), {v[0], v[1], v[2], v[3]}), [&]<class T>() {
    const c_columns<T> below(v[0]), diagonal(v[1]), above(v[2]), r(v[3]);
    a.result->create_vector(type_of<T>(), n, c_data::no_zero);
    solve(n, below.data(), diagonal.data(), above.data(), r.data(), a.result->elems<T>());
  });
}

}  // namespace tq
