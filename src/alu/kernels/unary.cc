// Operators with one operand: signs, complements, and the parts of complex numbers.
#include <bit>
#include <cmath>
#include <limits>
#include "alu/kernels/kernel.h"

namespace tq::alu {

constexpr e_type part_type(e_type t) {  // of the parts of a complex number
  return t == c_data::COMPLEX ? c_data::FLOAT : t == c_data::DCOMPLEX ? c_data::DOUBLE : t;
}

// A text is negated as FLOAT; all numeric types keep their type, unsigned ones included.
struct c_neg {
  static constexpr s_una_rule rule(e_type t) {
    if (t == c_data::STRING) t = c_data::FLOAT;
    return is_numeric(t) ? s_una_rule{t, t} : una_refused;
  }
  template <class T>
  T operator()(const T& v) const {
    // Negating in wrap_t keeps overflow defined: the smallest signed number gives itself, and an
    // unsigned 1 gives the largest number.
    if constexpr (std::is_integral_v<T>) return T(-wrap_t<T>(v));
    else return -v;
  }
};

struct c_bit_not {
  static constexpr s_una_rule rule(e_type t) { return is_real(t) ? s_una_rule{t, t} : una_refused; }
  template <class T>
  T operator()(T v) const {
    // Integers have their bits flipped, so a signed 5 gives -6. FLOAT and DOUBLE have no such
    // complement and give 1 for zero, else 0.
    if constexpr (std::is_integral_v<T>) return T(~v);
    else return v == 0;
  }
};

struct c_log_not {
  // Relies on the order of e_type: whatever comes after STRING is refused. A text stays a text
  // here, so "0" is not empty and gives 0.
  static constexpr s_una_rule rule(e_type t) {
    return t <= c_data::STRING ? s_una_rule{c_data::BYTE, t} : una_refused;
  }
  template <class T>
  bool operator()(const T& v) const {
    if constexpr (std::is_same_v<T, std::string>) return v.empty();
    else if constexpr (is_cplx<T>) return v.real() == 0;
    else return v == 0;
  }
};

struct c_abs {
  static constexpr s_una_rule rule(e_type t) {
    if (t == c_data::STRING) t = c_data::FLOAT;
    return is_numeric(t) ? s_una_rule{part_type(t), t} : una_refused;
  }
  template <class T>
  auto operator()(const T& v) const {
    // The size of a complex number is real, which is why the rule names part_type as the result:
    // (3, 4) gives 5.
    if constexpr (is_cplx<T>) return std::abs(v);
    else if constexpr (std::is_unsigned_v<T>) return v;
    else if constexpr (std::is_integral_v<T>) return v < 0 ? c_neg()(v) : v;
    else return real_size(v);
  }

private:
  // Zero and what is no number stay as they are. Bits are compared, since comparing the latter would count as an invalid
  // operation.
  template <class T>
  static T real_size(T v) {
    using B = std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>;
    // The shift binds tighter than the &, so the mask is all bits but the sign.
    const B bits = std::bit_cast<B>(v), size = bits & ~B(0) >> 1;
    // For zero, size - 1 wraps to the largest B and fails the test, so -0 keeps its sign. Infinity
    // passes by one, and a NaN lies above it and fails.
    return std::bit_cast<T>(size - 1 < std::bit_cast<B>(std::numeric_limits<T>::infinity()) ? size : bits);
  }
};

// The result is complex even for real operands: DOUBLE widens to DCOMPLEX, while integers and
// texts go through FLOAT to COMPLEX.
struct c_conj {
  static constexpr s_una_rule rule(e_type t) {
    if (is_complex(t)) return {t, t};
    if (t == c_data::DOUBLE) return {c_data::DCOMPLEX, t};
    return t <= c_data::STRING ? s_una_rule{c_data::COMPLEX, c_data::FLOAT} : una_refused;
  }
  template <class T>
  auto operator()(const T& v) const {
    if constexpr (is_cplx<T>) return std::conj(v);
    else return std::complex<T>(v);
  }
};

constexpr s_una_rule part_rule(e_type t) {
  // A text is read as COMPLEX, so that it can supply an imaginary part as well.
  if (t == c_data::STRING) return {c_data::FLOAT, c_data::COMPLEX};
  if (is_complex(t) || t == c_data::DOUBLE) return {part_type(t), t};
  return is_real(t) ? s_una_rule{c_data::FLOAT, c_data::FLOAT} : una_refused;
}

struct c_real_part {
  static constexpr s_una_rule rule(e_type t) { return part_rule(t); }
  template <class T> auto operator()(const T& v) const { return std::real(v); }
};

struct c_imaginary {
  static constexpr s_una_rule rule(e_type t) { return part_rule(t); }
  // For a real operand std::imag gives 0.
  template <class T> auto operator()(const T& v) const { return std::imag(v); }
};

const t_una_table una_neg = una_table<c_neg>;
const t_una_table una_bit_not = una_table<c_bit_not>;
const t_una_table una_log_not = una_table<c_log_not>;
const t_una_table una_abs = una_table<c_abs>;
const t_una_table una_conj = una_table<c_conj>;
const t_una_table una_real_part = una_table<c_real_part>;
const t_una_table una_imaginary = una_table<c_imaginary>;

}  // namespace tq::alu
