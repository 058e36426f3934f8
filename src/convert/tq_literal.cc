// Numbers and strings of a program's text as values: the type of a literal, and constants. Also the arrays of
// indices, and any scalar as an integer.
#include <cstdlib>
#include <string_view>
#include "convert/tq_convert.h"
#include "core/tq_data.h"
#include "core/tq_thread.h"

namespace tq {

// The largest literals of each integer type. In base 8 and 16 a literal is a bit pattern, so signed types take as many
// digits there as unsigned ones.
struct s_limits {
  std::string_view octal, decimal, hexadecimal;
};

static const s_limits& limits(c_data::e_type t) {
  static constexpr s_limits table[] = {
      {"377", "255", "ff"},
      {"377", "127", "ff"},
      {"177777", "65535", "ffff"},
      {"177777", "32767", "ffff"},
      {"37777777777", "4294967295", "ffffffff"},
      {"37777777777", "2147483647", "ffffffff"},
      {"1777777777777777777777", "18446744073709551615", "ffffffffffffffff"},
      {"1777777777777777777777", "9223372036854775807", "ffffffffffffffff"},
  };
  return table[t < c_data::FLOAT ? t : t - c_data::ULONG64 + 6];
}

// Digits come without leading zeros and in lower case. Other bases have no limits.
static bool too_big(std::string_view digits, int base, c_data::e_type t) {
  if (base != 8 && base != 10 && base != 16) return false;
  const s_limits& limit = limits(t);
  std::string_view max = base == 8 ? limit.octal : base == 10 ? limit.decimal : limit.hexadecimal;
  return digits.size() != max.size() ? digits.size() > max.size() : digits > max;
}

c_data::e_type c_data::int_type(const char* digits, int len, int base, int is_signed, int start) {
  static constexpr e_type candidates[2][3] = {{UINT, ULONG, ULONG64}, {INT, LONG, LONG64}};
  for (int i = start; i < 3; ++i) {
    const e_type t = candidates[is_signed != 0][i];
    if (!too_big({digits, size_t(len)}, base, t)) return t;
  }
  throw c_error(err_number_too_big, std::string(digits, len));
}

void c_data::add_const(e_type t, const char* text, int len, int base) {
  if (t == STRING) {
    set_sg(std::string(text, len));
    return;
  }
  if (!ms_types[t].is_real) throw c_error(err_invalid_type);
  create_scalar(t);
  value.word[0] = value.word[1] = 0;
  if (t == FLOAT || t == DOUBLE) {
    t == FLOAT ? c_cvt_util::read(text, value.f4) : c_cvt_util::read(text, value.f8);
    return;
  }
  if (too_big({text, size_t(len)}, base, t)) throw c_error(err_number_too_big, std::string(text, len));
  // A literal has no sign, so that every type can be read as its unsigned twin.
  char* end;
  uint64_t v = strtoull(text, &end, base);
  if (len && end == text) throw c_error(err_invalid_conversion);
  if (ms_types[t].size < 8) v = std::min<uint64_t>(v, UINT32_MAX);
  std::memcpy(&value, &v, ms_types[t].size);
}

// ---- index arrays ----

template <class T>
static void indgen_kernel(s_chunk* c) {
  T* p = reinterpret_cast<T*>(c->ptr[0]);
  for (int32_t k = 0; k < c->count; ++k) {
    const int32_t i = c->pos + k;
    if constexpr (std::is_same_v<T, std::string>) num_to_str(&i, p[k], nullptr);
    else if constexpr (std::is_arithmetic_v<T>) p[k] = T(i);
    else p[k] = T(typename T::value_type(i));
  }
}

void c_data::indgen() {
  with_type(type, [&](auto element) {
    using T = decltype(element);
    run_kernel(indgen_kernel<T>, nelem(), data(), sizeof(T));
  });
}

// ---- scalars as integers ----

// The limits are those of real numbers that are cut to an integer of type I; NaN passes them.
template <class I>
static I from_real(const c_data* cell, double v, double low, double high) {
  if (v < low || v > high) throw c_error(err_range, cell);
  return real_to_int<I>(v);
}

// Blank texts are 0 here.
template <class I>
static I from_text(const std::string& text) {
  I v = 0;
  if (text.find_first_not_of(" \t") != text.npos) c_cvt_util::str_to_num_throw(text.c_str(), v);
  return v;
}

int32_t c_data::cvt_i4_conv() const {
  constexpr double low = -2147483648.0, high = 2147483647.0;
  switch (type) {
    case BYTE: return value.u1;
    case SBYTE: return value.i1;
    case UINT: return value.u2;
    case INT: return value.i2;
    case LONG: return value.i4;
    case ULONG: if (value.i4 >= 0) return value.i4; break;
    case ULONG64: if (value.u8 < 0x80000000u) return value.i4; break;
    case LONG64: if (value.i8 == value.i4) return value.i4; break;
    case FLOAT: case COMPLEX: return from_real<int32_t>(this, value.f4, low, high);
    case DOUBLE: case DCOMPLEX: return from_real<int32_t>(this, value.f8, low, high);
    case STRING: return from_text<int32_t>(*value.sg);
    case STRUCT: case POINTER: case OBJREF: throw c_error(err_invalid_type, this);
    case UNDEFINED: throw c_error(err_undefined, this);
  }
  throw c_error(err_range, this);
}

uint32_t c_data::cvt_u4_conv() const {
  constexpr double high = 4294967295.0;
  switch (type) {
    case BYTE: return value.u1;
    case UINT: return value.u2;
    case ULONG: return value.u4;
    case SBYTE: if (value.i1 >= 0) return value.i1; break;
    case INT: if (value.i2 >= 0) return value.i2; break;
    case LONG: if (value.i4 >= 0) return value.i4; break;
    case ULONG64: case LONG64: if (value.u8 >> 32 == 0) return value.u4; break;
    case FLOAT: case COMPLEX: return from_real<uint32_t>(this, value.f4, 0, high);
    case DOUBLE: case DCOMPLEX: return from_real<uint32_t>(this, value.f8, 0, high);
    case STRING: return from_text<uint32_t>(*value.sg);
    case STRUCT: case POINTER: case OBJREF: throw c_error(err_invalid_type, this);
    case UNDEFINED: throw c_error(err_undefined, this);
  }
  throw c_error(err_range, this);
}

int32_t c_data::cvt_i4_conv_and_reset_if_tmp() {
  struct s_release {
    c_data* v;
    ~s_release() { v->reset_if_tmp(); }
  } release{this};
  return cvt_i4_conv();
}

}  // namespace tq
