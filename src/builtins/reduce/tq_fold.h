// What TOTAL and PRODUCT share: everything but the operation; MOMENT takes its sums here, too. Elements are joined in
// double precision, parts of large arrays in a fixed order.
#pragma once
#include "builtins/reduce/tq_lines.h"
#include "builtins/tq_args.h"

namespace tq {

template <class T> constexpr bool is_complex = false;
template <class T> constexpr bool is_complex<std::complex<T>> = true;
template <class T> using work_t = std::conditional_t<is_complex<T>, std::complex<double>, double>;

struct s_sum {
  static constexpr double identity = 0;
  template <class A> A operator()(const A& a, const A& b) const { return a + b; }
};

// Joins elements of type T to a result of type R. Op has an identity and a call operator.
template <class Op, class T, class R, bool skip_nan>
struct s_fold {
  using t_work = work_t<T>;
  t_work all;

  // Where a single-precision result was asked for, lines and running results take their elements in that precision.
  static t_work element(const T& v) {
    if constexpr (is_complex<T> && sizeof(R) < sizeof(T)) {
      // g++ 12 drops the conversion of two numbers to single precision and back, unless it has to store them.
      const volatile float re = float(v.real()), im = float(v.imag());
      return {re, im};
    } else if constexpr (!std::is_integral_v<T> && sizeof(R) < sizeof(T)) {
      return t_work(R(v));
    } else {
      return t_work(v);
    }
  }
  void start(const T& v, int32_t place) {
    all = Op::identity;
    add(v, place);
  }
  void add(const T& v, int32_t) {
    if (skip_nan && !is_finite(v)) return;
    all = Op()(all, element(v));
  }
};

// Joins what `value` makes of the elements, in groups of four, which makes the sum of many more accurate.
template <class Op, bool skip_nan, class T, class F>
auto fold_block(const T* v, int32_t n, const F& value) {
  decltype(value(*v)) all = Op::identity;
  int32_t i = 0;
  if constexpr (!skip_nan)
    for (; i < n - 3; i += 4)
      all = Op()(all, Op()(Op()(Op()(value(v[i]), value(v[i + 1])), value(v[i + 2])), value(v[i + 3])));
  for (; i < n; ++i)
    if (!skip_nan || is_finite(v[i])) all = Op()(all, value(v[i]));
  return all;
}

template <class Op, bool skip_nan, class T, class F>
auto fold_all(const T* v, int32_t n, const F& value) {
  constexpr int32_t parallel_from = 200000;
  const int32_t block = n < parallel_from ? n : 1 << 16;
  std::vector<decltype(value(*v))> parts((n - 1) / block + 1);
  run_blocks(n, block, parallel_from, [&](int32_t number, int32_t first, int32_t count) {
    parts[number] = fold_block<Op, skip_nan>(v + first, count, value);
  });
  for (size_t k = 1; k < parts.size(); ++k) parts[0] = Op()(parts[0], parts[k]);
  return parts[0];
}

// Every element joined with all before it in its line. What is stored is rounded to R, what goes on is not.
template <class Op, class T, class R, bool skip_nan>
void run_along(const s_lines& l, const T* v, R* to) {
  using t_fold = s_fold<Op, T, R, skip_nan>;
  std::vector<work_t<T>> running(l.inner);
  for (int32_t o = 0; o < l.outer; ++o)
    for (int32_t t = 0; t < l.n; ++t)
      for (auto& all : running) {
        const bool counts = !skip_nan || is_finite(*v);
        if (!t) all = counts ? t_fold::element(*v) : Op::identity;
        else if (counts) all = Op()(all, t_fold::element(*v));
        *to++ = R(all);
        ++v;
      }
}

struct s_fold_args {
  const c_data* source;
  unsigned dim = 0;  // from 1; 0 for the whole array
  bool cumulative, skip_nan;

  // Positional arguments are the value and the dimension.
  s_fold_args(const s_arg& a, bool cumulative, bool skip_nan)
      : source(a.args[0]), cumulative(cumulative), skip_nan(skip_nan) {
    source->check_def(s_arg::pos(0));
    source->check_num(s_arg::pos(0));
    if (a.count < 2) return;
    a.args[1]->check_scalar(s_arg::pos(1));
    const unsigned ndim = source->is_array() ? source->desc->ndim : 1;
    dim = unsigned(a.args[1]->cvt_i4());
    if (dim > ndim) throw c_error(err_range, s_arg::pos(1));
    if (ndim == 1) dim = 0;
  }
};

// The result gets the type t, whose elements are R.
template <class Op, class T, class R, bool skip_nan>
void fold(const s_fold_args& f, c_data::e_type t, c_data* result) {
  const T* v = f.source->elems<T>();
  if (!f.dim && !f.cumulative) {
    result->create_scalar(t);
    *result->elems<R>() = R(fold_all<Op, skip_nan>(v, f.source->nelem(), [](const T& x) { return work_t<T>(x); }));
    return;
  }
  c_array_desc shape;
  const int32_t n = f.source->nelem();
  shape.reform(1, &n, n);
  const s_lines lines(f.dim ? *f.source->desc : shape, f.dim ? f.dim - 1 : 0);
  if (f.cumulative) {
    result->create_array(t, f.source->is_array() ? f.source->desc : &shape, c_data::no_zero);
    return run_along<Op, T, R, skip_nan>(lines, v, result->elems<R>());
  }
  shape.init(f.source->desc, f.dim - 1);
  result->create_array(t, shape.ndim, shape.dims.data(), c_data::no_zero);
  R* const to = result->elems<R>();
  fold_lines<s_fold<Op, T, R, skip_nan>>(lines, v, [to](int32_t k, const auto& a) { to[k] = R(a.all); });
}

// single: results in single precision.
template <class Op>
void fold(const s_fold_args& f, bool single, c_data* result) {
  with_type(f.source->type, [&](auto e) {
    using T = decltype(e);
    if constexpr (!std::is_same_v<T, std::string>) {
      constexpr bool pair = is_complex<T>;
      using t_single = std::conditional_t<pair, std::complex<float>, float>;
      using t_double = std::conditional_t<pair, std::complex<double>, double>;
      const c_data::e_type types[] = {c_data::DOUBLE, c_data::FLOAT, c_data::DCOMPLEX, c_data::COMPLEX};
      const c_data::e_type t = types[2 * pair + single];
      if (single && f.skip_nan) fold<Op, T, t_single, true>(f, t, result);
      else if (single) fold<Op, T, t_single, false>(f, t, result);
      else if (f.skip_nan) fold<Op, T, t_double, true>(f, t, result);
      else fold<Op, T, t_double, false>(f, t, result);
    }
  });
}

// How many elements take part.
int32_t count_used(const s_fold_args& f);

}  // namespace tq
