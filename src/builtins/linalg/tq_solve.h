// What the solvers of linear systems share, whatever the factors are: pivots and the refinement of solutions.
#pragma once
#include "builtins/linalg/tq_linalg.h"

namespace tq::linalg {

// The rows that a factorization has exchanged, counted from 1: row i with itself or one of the next `reach` rows. They
// come from the caller, and LAPACK believes them.
class c_pivots : public c_columns<int32_t> {
public:
  c_pivots(const s_arg& a, int i, int32_t reach) : c_columns(a.args[i]) {
    for (int64_t k = 0; k < rows; ++k)
      if (data()[k] <= k || data()[k] > std::min<int64_t>(rows, k + 1 + reach)) throw c_error(err_range, s_arg::pos(i));
  }
};

// Right-hand sides and solutions that are to be improved, with the bounds of their errors.
template <class T>
class c_refinement {
public:
  const c_columns<T> b, x;

  c_refinement(const c_data* b, const c_data* x) : b(b), x(x) {
    for (c_data* bounds : {&m_forward, &m_backward}) {
      if (this->b.columns == 1) bounds->create_scalar(type_of<real_of<T>>());
      else bounds->create_vector(type_of<real_of<T>>(), this->b.columns, c_data::no_zero);
    }
  }

  // f calls one of the ?..rfs routines with what these take before the right-hand sides, and with the rest.
  template <class F>
  int run(F&& f) {
    const int64_t n = x.rows;
    const c_scratch<T> work(3 * n);
    const c_scratch<std::conditional_t<is_complex<T>, real_of<T>, int32_t>> more(n);
    return f(b, b.rows, x, x.rows, m_forward.elems<real_of<T>>(), m_backward.elems<real_of<T>>(), work, more);
  }

  void store(const s_arg& a, const c_array_desc* shape, int forward_key, int backward_key) {
    x.store(a.result, shape);
    s_arg::put({{a.key(backward_key), &m_backward}, {a.key(forward_key), &m_forward}});
  }

private:
  c_data m_forward, m_backward;
};

}  // namespace tq::linalg
