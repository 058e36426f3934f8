// Functions of one and two numbers that built-ins apply to whole arrays. The kernels find them in the step's argument.
#include <algorithm>
#include "alu/kernels/kernel.h"
#include "machine/tq_machine.h"

namespace tq::alu {

// Integers and texts are computed in FLOAT.
constexpr e_type function_type(e_type t) { return is_integer(t) || t == c_data::STRING ? c_data::FLOAT : t; }

// Only the type of the pointer counts: it selects the FLOAT or the DOUBLE entry of a record, so
// one template body serves both.
constexpr auto choose(const float*, auto for_float, auto) { return for_float; }
constexpr auto choose(const double*, auto, auto for_double) { return for_double; }

// Complex decides whether the rule admits complex operands or real ones alone. The base keeps
// has_wide false, since the work is done in functions called through the record.
template <bool Complex>
struct c_fun2 : s_one_by_one {
  const s_fun2& fun;
  explicit c_fun2(const void* f) : fun(*static_cast<const s_fun2*>(f)) {}
  static constexpr s_rule rule(e_type l, e_type r) {
    // Tested before the mapping below, which turns the text into FLOAT and would let the pair
    // through where Complex is set.
    if (l == c_data::STRING && (r == c_data::COMPLEX || r == c_data::DCOMPLEX)) return refused;
    l = function_type(l);
    r = function_type(r);
    if (Complex ? !is_numeric(l) || !is_numeric(r) : !is_real(l) || !is_real(r)) return refused;
    const e_type res = promote(l, r);
    // Both operands are converted to the result type, as the functions take two arguments of one
    // type. Two LONG are computed in FLOAT, but LONG beside DOUBLE in DOUBLE.
    return {res, res, res};
  }
  float operator()(float l, float r) const { return fun.f4(l, r); }
  double operator()(double l, double r) const { return fun.f8(l, r); }
  std::complex<float> operator()(std::complex<float> l, std::complex<float> r) const { return fun.c4(l, r); }
  std::complex<double> operator()(std::complex<double> l, std::complex<double> r) const { return fun.c8(l, r); }

  template <std::floating_point T>
  void array_array(const T* l, const T* r, T* d, int32_t n) const {
    // A record may leave this entry null; the elements are then computed one by one.
    if (const auto many = choose(l, fun.many4, fun.many8)) return many(l, r, d, n);
    for (int32_t i = 0; i < n; ++i) d[i] = (*this)(l[i], r[i]);
  }
  // A scalar takes part as an array of its copies.
  template <std::floating_point T>
  void array_scalar(const T* l, T r, T* d, int32_t n) const {
    // One block of copies serves every tile: 600 elements are passed on as 256, 256 and 88.
    const s_copies<T> copies(r, n);
    for (int32_t i = 0; i < n; i += tile) array_array(l + i, copies.values, d + i, std::min(tile, n - i));
  }
  template <std::floating_point T>
  void scalar_array(T l, const T* r, T* d, int32_t n) const {
    // The copies stay on the left, since the function need not be symmetric.
    const s_copies<T> copies(l, n);
    for (int32_t i = 0; i < n; i += tile) array_array(copies.values, r + i, d + i, std::min(tile, n - i));
  }

private:
  static constexpr int32_t tile = 256;
  template <class T>
  struct s_copies {
    T values[tile];
    // Short arrays fill only the n values that will be read.
    s_copies(T v, int32_t n) { std::fill_n(values, std::min(tile, n), v); }
  };
};

// There is no pair table, because compute_pair makes its functor without an argument and this one
// needs the record.
const s_bin_op bin_fun2{&bin_table<c_fun2<true>>, nullptr};
const s_bin_op bin_real_fun2{&bin_table<c_fun2<false>>, nullptr};

template <bool Complex>
struct c_fun1 : s_one_by_one {
  const s_fun1& fun;
  explicit c_fun1(const void* f) : fun(*static_cast<const s_fun1*>(f)) {}
  static constexpr s_una_rule rule(e_type t) {
    t = function_type(t);
    return Complex ? is_numeric(t) ? s_una_rule{t, t} : una_refused : is_real(t) ? s_una_rule{t, t} : una_refused;
  }
  float operator()(float v) const { return fun.f4(v); }
  double operator()(double v) const { return fun.f8(v); }
  std::complex<float> operator()(std::complex<float> v) const { return fun.c4(v); }
  std::complex<double> operator()(std::complex<double> v) const { return fun.c8(v); }
  // Complex arrays do not match this template, so unary_loop calls the operator for each of their
  // elements.
  template <std::floating_point T>
  void array(const T* v, T* d, int32_t n) const {
    if (const auto many = choose(v, fun.many4, fun.many8)) return many(v, d, n);
    for (int32_t i = 0; i < n; ++i) d[i] = (*this)(v[i]);
  }
};

const t_una_table una_fun1 = una_table<c_fun1<true>>;
const t_una_table una_real_fun1 = una_table<c_fun1<false>>;

// Rounding functions, whose result becomes an integer. Integers stay as they are.
template <e_type Integer>
struct c_round : s_one_by_one {
  // The record holds functions that round whole arrays; the conversion to Integer is done here
  // afterwards.
  const s_round1& round;
  explicit c_round(const void* f) : round(*static_cast<const s_round1*>(f)) {}
  static constexpr s_una_rule rule(e_type t) {
    if (is_integer(t)) return {t, t};
    t = function_type(t);
    return is_real(t) ? s_una_rule{Integer, t} : una_refused;
  }
  // Reached by integers only, since unary_loop prefers the array overloads for FLOAT and DOUBLE.
  template <class T>
  T operator()(T v) const { return v; }
  void array(const float* v, el_t<Integer>* d, int32_t n) const { in_tiles(round.f4, c_data::FLOAT, v, d, n); }
  void array(const double* v, el_t<Integer>* d, int32_t n) const { in_tiles(round.f8, c_data::DOUBLE, v, d, n); }

private:
  // Rounds into a buffer of the operand's type, because d has elements of another type, and then
  // converts the buffer.
  template <class F, class T>
  static void in_tiles(F f, e_type type, const T* v, el_t<Integer>* d, int32_t n) {
    constexpr int32_t tile = 256;
    T whole[tile];
    for (; n > 0; v += tile, d += tile, n -= tile) {
      f(v, whole, std::min(n, tile));
      // Here n is what remains, so a lone last element also takes this way: of 257 elements, cvt
      // converts 256 and real_to_int one.
      if (n == 1) *d = real_to_int<el_t<Integer>>(*whole);
      else c_data::cvt(std::min(n, tile), type, 0, whole, Integer, 0, d);
    }
  }
};

const t_una_table una_round4 = una_table<c_round<c_data::LONG>>;
const t_una_table una_round8 = una_table<c_round<c_data::LONG64>>;

// Questions that are answered with 0 or 1.
struct c_test1 : s_one_by_one {
  const s_test1& test;
  explicit c_test1(const void* t) : test(*static_cast<const s_test1*>(t)) {}
  static constexpr s_una_rule rule(e_type t) {
    // Unlike function_type, this leaves integers as they are, so that the call operator can answer
    // for them without looking at the value.
    if (t == c_data::STRING) t = c_data::FLOAT;
    return is_numeric(t) ? s_una_rule{c_data::BYTE, t} : una_refused;
  }
  void array(const float* v, uint8_t* answers, int32_t n) const { test.f4(v, answers, n); }
  void array(const double* v, uint8_t* answers, int32_t n) const { test.f8(v, answers, n); }
  void array(const std::complex<float>* v, uint8_t* answers, int32_t n) const { test.c4(v, answers, n); }
  void array(const std::complex<double>* v, uint8_t* answers, int32_t n) const { test.c8(v, answers, n); }
  template <class T>
  uint8_t operator()(const T& v) const {
    // The record has one fixed answer for all integers. Other values overwrite it through the
    // array overload of their type, as an array of one element.
    uint8_t answer = test.integers;
    if constexpr (!std::is_integral_v<T>) array(&v, &answer, 1);
    return answer;
  }
};

const t_una_table una_test1 = una_table<c_test1>;

}  // namespace tq::alu
