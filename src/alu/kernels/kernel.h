// Templates of the element work of all operators: the loops, the rules for result types, and the tables of both by type
// pair. An operator is a functor of a few lines; its own file alone instantiates it and exports its record.
//
// A binary functor has a static rule(left, right), which gives the result type and the types in which the operands
// reach it, and a call operator for every such pair. `exact` tells that scalar integers meet real numbers unrounded.
#pragma once
#include <type_traits>
#include <utility>
#include "alu/tq_alu.h"
#include "convert/tq_convert.h"

namespace tq::alu {

// ---- types ----

constexpr bool is_numeric(e_type t) { return t <= c_data::DCOMPLEX; }
constexpr bool is_complex(e_type t) { return t == c_data::COMPLEX || t == c_data::DCOMPLEX; }
constexpr bool is_real(e_type t) { return t <= c_data::LONG64; }
constexpr bool is_integer(e_type t) { return is_real(t) && t != c_data::FLOAT && t != c_data::DOUBLE; }

template <class T> constexpr bool is_cplx = false;
template <class T> constexpr bool is_cplx<std::complex<T>> = true;

struct s_rule { e_type res, left, right; };
constexpr s_rule refused{c_data::UNDEFINED, c_data::UNDEFINED, c_data::UNDEFINED};
constexpr bool accepted(const s_rule& r) { return r.res != c_data::UNDEFINED; }

constexpr int rank(e_type t) {
  constexpr int ranks[] = {1, 1, 2, 2, 3, 3, 5, 6, 4, 4, 7, 8};
  return ranks[t];
}

// The common type of two numbers: that of the higher rank, at equal rank the left one's.
constexpr e_type promote(e_type l, e_type r) {
  if ((l == c_data::COMPLEX && r == c_data::DOUBLE) || (l == c_data::DOUBLE && r == c_data::COMPLEX))
    return c_data::DCOMPLEX;
  return rank(l) >= rank(r) ? l : r;
}

// How a number takes part in a result of type res: a real one stays real beside a complex one.
constexpr e_type operand_type(e_type t, e_type res) {
  if (!is_real(t)) return res;
  return res == c_data::COMPLEX ? c_data::FLOAT : res == c_data::DCOMPLEX ? c_data::DOUBLE : res;
}

// Of + - * / and their kin. A text beside a number is read as a number of that type.
constexpr s_rule arithmetic_rule(e_type l, e_type r) {
  if (l == c_data::STRING && is_numeric(r)) return {r, r, r};
  if (r == c_data::STRING && is_numeric(l)) return {l, l, l};
  if (!is_numeric(l) || !is_numeric(r)) return refused;
  const e_type res = promote(l, r);
  return {res, operand_type(l, res), operand_type(r, res)};
}
constexpr s_rule real_rule(e_type l, e_type r) {
  return is_complex(l) || is_complex(r) ? refused : arithmetic_rule(l, r);
}
constexpr s_rule text_rule(e_type l, e_type r) {
  return l == c_data::STRING && r == l ? s_rule{l, l, l} : arithmetic_rule(l, r);
}
constexpr s_rule to_byte(s_rule r) {
  if (accepted(r)) r.res = c_data::BYTE;
  return r;
}

// ---- element work ----

// Integer arithmetic wraps, so it is done in an unsigned type that no operand outgrows by promotion.
template <class T>
using wrap_t = std::conditional_t<(sizeof(T) < 4), uint32_t,
                                  std::make_unsigned_t<std::conditional_t<std::is_integral_v<T>, T, int>>>;

template <class T, class V>
T number(const V& v) {
  if constexpr (is_cplx<T> && is_cplx<V>) return T(typename T::value_type(v.real()), typename T::value_type(v.imag()));
  else if constexpr (is_cplx<T>) return T(typename T::value_type(v));
  else if constexpr (is_cplx<V>) return number<T>(v.real());
  else if constexpr (std::is_integral_v<T> && std::is_floating_point_v<V>) return real_to_int<T>(v);
  else return T(v);
}

// Functors with a record of functions are made from the step's argument.
template <class F>
F functor(const s_chunk* c) {
  if constexpr (std::is_constructible_v<F, const void*>) return F(c->arg);
  else return F();
}

// Each element is read before the same element of the result is written, so a result may lie over an operand.
template <class F, class L, class R, class D, e_shape S>
[[gnu::always_inline]] inline void binary_loop(s_chunk* c) {
  const F f = functor<F>(c);
  const int32_t n = c->count;
  const L* l = reinterpret_cast<const L*>(c->ptr[0]);
  const R* r = reinterpret_cast<const R*>(c->ptr[1]);
  D* d = reinterpret_cast<D*>(c->ptr[2]);
  if constexpr (S == array_scalar && requires { f.array_scalar(l, *r, d, n); }) {
    f.array_scalar(l, *r, d, n);
  } else if constexpr (S == array_scalar) {
    const R s = *r;
#pragma GCC ivdep
    for (int32_t i = 0; i < n; ++i) d[i] = f(l[i], s);
  } else if constexpr (S == scalar_array && requires { f.scalar_array(*l, r, d, n); }) {
    f.scalar_array(*l, r, d, n);
  } else if constexpr (S == scalar_array) {
    const L s = *l;
#pragma GCC ivdep
    for (int32_t i = 0; i < n; ++i) d[i] = f(s, r[i]);
  } else if constexpr (requires { f.array_array(l, r, d, n); }) {
    f.array_array(l, r, d, n);
  } else {
#pragma GCC ivdep
    for (int32_t i = 0; i < n; ++i) d[i] = f(l[i], r[i]);
  }
}

template <class F, class A, class D>
[[gnu::always_inline]] inline void unary_loop(s_chunk* c) {
  const F f = functor<F>(c);
  const int32_t n = c->count;
  const A* a = reinterpret_cast<const A*>(c->ptr[0]);
  D* d = reinterpret_cast<D*>(c->ptr[1]);
  if constexpr (requires { f.array(a, d, n); }) return f.array(a, d, n);
#pragma GCC ivdep
  for (int32_t i = 0; i < n; ++i) d[i] = f(a[i]);
}

// Every loop is compiled for any processor, and once more for those with vectors of 32 bytes, unless its functor calls
// a function for each element. Results are the same: no operation is fused with another.
struct s_one_by_one {};
template <class F, class... T>
constexpr bool has_wide = !std::is_base_of_v<s_one_by_one, F> && (std::is_arithmetic_v<T> && ...);

template <class F, class L, class R, class D, e_shape S>
void binary_kernel(s_chunk* c) { binary_loop<F, L, R, D, S>(c); }
template <class F, class L, class R, class D, e_shape S>
[[gnu::target("avx2")]] void binary_wide(s_chunk* c) { binary_loop<F, L, R, D, S>(c); }
template <class F, class A, class D>
void unary_kernel(s_chunk* c) { unary_loop<F, A, D>(c); }
template <class F, class A, class D>
[[gnu::target("avx2")]] void unary_wide(s_chunk* c) { unary_loop<F, A, D>(c); }

template <class F, class L, class R, class D, e_shape S>
constexpr s_kernel binary_kernels() {
  if constexpr (has_wide<F, L, R, D>) return {binary_kernel<F, L, R, D, S>, binary_wide<F, L, R, D, S>};
  else return {binary_kernel<F, L, R, D, S>, binary_kernel<F, L, R, D, S>};
}
template <class F, class A, class D>
constexpr s_kernel unary_kernels() {
  if constexpr (has_wide<F, A, D>) return {unary_kernel<F, A, D>, unary_wide<F, A, D>};
  else return {unary_kernel<F, A, D>, unary_kernel<F, A, D>};
}

// ---- pairs of scalars ----

// A scalar integer takes part with its exact value, for which the real type that it meets may be too narrow. (ULONG64
// is rounded to that type first.) The pair is then computed in the widest type, and the result rounded once.
template <e_type T, class Operand>
constexpr bool is_too_wide =
    std::is_floating_point_v<Operand> &&
    (T == c_data::LONG64 || (sizeof(Operand) == 4 && (T == c_data::LONG || T == c_data::ULONG)));

template <e_type T, class Operand>
auto widen(const el_t<T>& v) {
  if constexpr (is_cplx<Operand>) return number<std::complex<long double>>(number<Operand>(v));
  else if constexpr (is_too_wide<T, Operand>) return (long double)(v);
  else return (long double)(number<Operand>(v));
}

template <class F, e_type L, e_type R>
auto compute_pair(const el_t<L>& l, const el_t<R>& r) {
  constexpr s_rule rule = F::rule(L, R);
  using A = el_t<rule.left>;
  using B = el_t<rule.right>;
  if constexpr (F::exact && (is_too_wide<L, A> || is_too_wide<R, B>)) return F()(widen<L, A>(l), widen<R, B>(r));
  else return F()(number<A>(l), number<B>(r));
}

template <class F, e_type L, e_type R>
void pair(const c_data* left, const c_data* right, c_data* result) {
  constexpr s_rule rule = F::rule(L, R);
  if constexpr (!accepted(rule)) {
    refuse(left, right);
  } else {
    const auto v = number<el_t<rule.res>>(compute_pair<F, L, R>(*reinterpret_cast<const el_t<L>*>(&left->value),
                                                                *reinterpret_cast<const el_t<R>*>(&right->value)));
    std::memcpy(&result->value, &v, sizeof v);  // first, since sums in loops wait for it
    set_type(result, rule.res);
  }
}

// ---- tables ----

template <class F, e_type L, e_type R>
constexpr s_bin_def binary_def() {
  constexpr s_rule rule = F::rule(L, R);
  if constexpr (!accepted(rule)) {
    return {rule.res, rule.left, rule.right, {}};
  } else {
    using A = el_t<rule.left>;
    using B = el_t<rule.right>;
    using D = el_t<rule.res>;
    return {rule.res, rule.left, rule.right,
            {binary_kernels<F, A, B, D, array_scalar>(), binary_kernels<F, A, B, D, scalar_array>(),
             binary_kernels<F, A, B, D, array_array>()}};
  }
}

template <class F>
constexpr t_bin_table bin_table = []<size_t... I>(std::index_sequence<I...>) {
  return t_bin_table{binary_def<F, e_type(I / c_data::n_types), e_type(I % c_data::n_types)>()...};
}(std::make_index_sequence<c_data::n_types * c_data::n_types>());

template <class F>
constexpr t_pair_table pair_table = []<size_t... I>(std::index_sequence<I...>) {
  return t_pair_table{pair<F, e_type(I / 12), e_type(I % 12)>...};
}(std::make_index_sequence<12 * 12>());

// A unary functor has a static rule(type) with the result type and the type in which the operand reaches it.
struct s_una_rule { e_type res, arg; };
constexpr s_una_rule una_refused{c_data::UNDEFINED, c_data::UNDEFINED};

template <class F, e_type T>
constexpr s_una_def unary_def() {
  constexpr s_una_rule rule = F::rule(T);
  if constexpr (rule.res == c_data::UNDEFINED) return {rule.res, rule.arg, {}};
  else return {rule.res, rule.arg, unary_kernels<F, el_t<rule.arg>, el_t<rule.res>>()};
}

template <class F>
constexpr t_una_table una_table = []<size_t... I>(std::index_sequence<I...>) {
  return t_una_table{unary_def<F, e_type(I)>()...};
}(std::make_index_sequence<c_data::n_types>());

}  // namespace tq::alu
