// Elements as text, by a format item or by the default format of their type.
#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include "convert/tq_convert.h"

namespace tq {

namespace {

using t_code = s_fmt_code;

s_fmt_code make_default(int code, int width, int precision) {
  s_fmt_code item;
  item.code = code;
  item.width = width;
  item.precision = precision;
  return item;
}

// By type and by the codes I, B, O, Z, F, D, E, G and A.
constexpr int widths[13][9] = {
  {7, 8, 7, 7, 25, 25, 25, 25, 0},     {7, 8, 7, 7, 25, 25, 25, 25, 0},      // BYTE, SBYTE
  {7, 16, 7, 7, 25, 25, 25, 25, 0},    {7, 16, 7, 7, 25, 25, 25, 25, 0},     // UINT, INT
  {12, 32, 12, 12, 25, 25, 25, 25, 0}, {12, 32, 12, 12, 25, 25, 25, 25, 0},  // ULONG, LONG
  {12, 32, 12, 12, 15, 15, 15, 15, 0}, {12, 32, 12, 12, 25, 25, 25, 25, 0},  // FLOAT, DOUBLE
  {22, 64, 22, 22, 25, 25, 25, 25, 0}, {22, 64, 22, 22, 25, 25, 25, 25, 0},  // ULONG64, LONG64
  {}, {},                                                                    // complex numbers print as their parts
  {12, 32, 12, 12, 25, 25, 25, 25, 0},                                       // STRING, read as a number
};

// What the codes show of an element.
struct s_number {
  c_data::e_type type;
  int64_t integer = 0;     // I; unsigned numbers as their bits
  bool is_unsigned = false;
  bool may_plus = true;
  uint64_t binary = 0;     // B
  uint64_t bits = 0;       // O and Z
};

void digits(uint64_t v, int base, std::string& text) {
  char buffer[64];
  text.assign(buffer, std::to_chars(buffer, buffer + 64, v, base).ptr);
}

bool has_sign(const std::string& text) { return !text.empty() && (text[0] == '-' || text[0] == '+'); }

// Brings a text to the width of its field; one that is too long becomes asterisks.
void fit(const s_fmt_code& item, int width, bool sign, std::string& text) {
  int missing = width - int(text.size());
  if (missing > 0) item.fill(unsigned(missing), sign, text);
  else if (width && missing < 0) text.assign(size_t(width), '*');
}

void format_integer(const s_number& v, const s_fmt_code& item, std::string& text) {
  int width = item.width < 0 ? default_width(v.type, item.code) : item.width;
  bool negative = false;
  switch (item.code) {
    case t_code::fmt_i:
      negative = !v.is_unsigned && v.integer < 0;
      digits(negative ? -uint64_t(v.integer) : uint64_t(v.integer), 10, text);
      break;
    case t_code::fmt_b: digits(v.binary, 2, text); break;
    case t_code::fmt_o: digits(v.bits, 8, text); break;
    default:
      digits(v.bits, 16, text);
      if (item.upper) c_util::str_upper(text);
  }
  if (int(text.size()) < item.precision) text.insert(0, size_t(item.precision) - text.size(), '0');
  if (negative) text.insert(0, 1, '-');
  else if (item.plus && v.may_plus && item.code == t_code::fmt_i) text.insert(0, 1, '+');
  fit(item, width, has_sign(text), text);
}

// "d.ddde+xx", the point always there.
void exponential(double v, int precision, std::string& text) {
  text.resize(size_t(precision) + 12);
  char* end = std::to_chars(text.data(), text.data() + text.size(), v, std::chars_format::scientific, precision).ptr;
  text.resize(size_t(end - text.data()));
  if (!precision) text.insert(text.find('e'), 1, '.');
}

void fixed(double v, int precision, std::string& text) {
  text.resize(size_t(precision) + (std::fabs(v) < 1e15 ? 20 : 312));
  char* end = std::to_chars(text.data(), text.data() + text.size(), v, std::chars_format::fixed, precision).ptr;
  text.resize(size_t(end - text.data()));
  if (!precision) text += '.';
}

// The shorter of both forms for `precision` significant digits, all of which are shown.
void general(double v, int precision, std::string& text) {
  precision = std::max(precision, 1);
  exponential(v, precision - 1, text);
  size_t e = text.rfind('e');
  int exponent = 0;
  for (size_t i = e + 2; i < text.size(); ++i) exponent = exponent * 10 + text[i] - '0';
  if (text[e + 1] == '-') exponent = -exponent;
  if (exponent < -4 || exponent >= precision) return;
  // The digits are right; the point moves.
  text.resize(e);
  size_t first = text[0] == '-';
  text.erase(first + 1, 1);
  if (exponent >= 0) text.insert(first + size_t(exponent) + 1, 1, '.');
  else text.insert(first, "0.0000", size_t(1 - exponent));
}

void format_finite(double v, c_data::e_type type, const s_fmt_code& item, std::string& text) {
  int precision = item.precision;
  if (precision < 0 && item.width == 0) {
    precision = 6;
    if (item.code == t_code::fmt_g) {  // no zeros at the end
      char buffer[32];
      text.assign(buffer, std::to_chars(buffer, buffer + 32, v, std::chars_format::general, precision).ptr);
      return;
    }
  }
  if (precision < 0) precision = default_precision(type);
  switch (item.code) {
    case t_code::fmt_i: fixed(v, 0, text); return text.pop_back();
    case t_code::fmt_e: return exponential(v, precision, text);
    case t_code::fmt_g: return general(v, precision, text);
    default: return fixed(v, precision, text);
  }
}

template <class T>
void format_real(T v, c_data::e_type type, const s_fmt_code& item, std::string& text) {
  int width = item.width < 0 ? default_width(type, item.code) : item.width;
  if (s_fmt_code::is_finite(v, text)) {
    format_finite(v, type, item, text);
    if (item.plus && text[0] != '-') text.insert(0, 1, '+');
  }
  fit(item, width, has_sign(text), text);
}

void format_text(const s_fmt_code& item, std::string& text) {
  if (item.width < 1) return;
  size_t width = size_t(item.width), have = text.size();
  if (have >= width) text.resize(width);
  else text.insert(item.minus ? have : 0, width - have, ' ');
}

// The text of a number, which is not cut: where it is too long the blanks before it go first.
void format_number_text(const s_fmt_code& item, std::string& text) {
  const size_t width = size_t(std::max(item.width, 0));
  if (width && text.size() > width) text.erase(0, text.find_first_not_of(' '));
  if (width && text.size() > width) text.assign(width, '*');
  format_text(item, text);
}

void check_code(const s_fmt_code& item) {
  if (item.code < t_code::fmt_i || item.code > t_code::fmt_a) throw c_error(err_internal);
}

template <class T>
void format_element(const T& v, std::string& text, const s_fmt_code* given) {
  constexpr c_data::e_type type = type_of<T>();
  const s_fmt_code& item = given ? *given : default_format(type);
  check_code(item);
  if (item.code == t_code::fmt_a) {
    format_element(v, text, nullptr);
    return format_number_text(item, text);
  }
  if (item.code >= t_code::fmt_f) {
    if constexpr (std::is_same_v<T, float>) return format_real(v, type, item, text);
    else return format_real(double(v), type, item, text);
  }
  s_number n{type};
  if constexpr (std::is_floating_point_v<T>) {
    if (item.code == t_code::fmt_i && !(std::fabs(v) < 0x1p63)) {  // too large for integers, or no number
      s_fmt_code wide = item;
      if (wide.width < 0) wide.width = default_width(type, t_code::fmt_f);
      return format_real(v, type, wide, text);
    }
    n.integer = real_to_int<int64_t>(v);
    n.binary = n.bits = uint64_t(n.integer);
  } else {
    n.integer = int64_t(v);
    n.is_unsigned = std::is_unsigned_v<T>;
    n.may_plus = type != c_data::ULONG && type != c_data::ULONG64;
    n.binary = n.bits = std::make_unsigned_t<T>(v);
    if (type == c_data::SBYTE) n.bits = uint32_t(v);
  }
  format_integer(n, item, text);
}

template <class T>
void format_complex(const std::complex<T>& v, std::string& text, const s_fmt_code* item) {
  if (item) return;
  T re = v.real(), im = v.imag();
  std::string part;
  num_to_str(&re, part, nullptr);
  text.assign(1, '(').append(part).append(1, ',');
  num_to_str(&im, part, nullptr);
  text.append(part).append(1, ')');
}

template <class T>
bool is_finite_or_word(T v, const char* infinity, std::string& text) {
  if (std::isfinite(v)) return true;
  if (std::isnan(v)) text = "NaN";
  else text.assign(v < 0 ? "-" : "").append(infinity);
  return false;
}

}  // namespace

const s_fmt_code& default_format(c_data::e_type t) {
  using f = s_fmt_code;
  static const s_fmt_code items[13] = {
    make_default(f::fmt_i, 4, 0),  make_default(f::fmt_i, 4, 0),    // BYTE, SBYTE
    make_default(f::fmt_i, 8, 0),  make_default(f::fmt_i, 8, 0),    // UINT, INT
    make_default(f::fmt_i, 12, 0), make_default(f::fmt_i, 12, 0),   // ULONG, LONG
    make_default(f::fmt_g, 13, 6), make_default(f::fmt_g, 16, 8),   // FLOAT, DOUBLE
    make_default(f::fmt_i, 22, 0), make_default(f::fmt_i, 22, 0),   // ULONG64, LONG64
  };
  return items[t];
}

int default_width(c_data::e_type t, int code) { return widths[t][code]; }

int default_precision(c_data::e_type t) { return t == c_data::FLOAT || t == c_data::COMPLEX ? 7 : 16; }

bool s_fmt_code::is_finite(double v, std::string& text) { return is_finite_or_word(v, "Infinity", text); }
bool s_fmt_code::is_finite(float v, std::string& text) { return is_finite_or_word(v, "Inf", text); }

void s_fmt_code::fill(unsigned n, unsigned has_sign, std::string& text) const {
  if (minus) text.append(n, ' ');
  else text.insert(has_sign && pad == '0' ? 1 : 0, n, pad);
}

#define TQ_NUM_TO_STR(T) \
  void num_to_str(const T* v, std::string& text, const s_fmt_code* item) { format_element(*v, text, item); }
TQ_NUM_TO_STR(uint8_t)
TQ_NUM_TO_STR(int8_t)
TQ_NUM_TO_STR(uint16_t)
TQ_NUM_TO_STR(int16_t)
TQ_NUM_TO_STR(uint32_t)
TQ_NUM_TO_STR(int32_t)
TQ_NUM_TO_STR(float)
TQ_NUM_TO_STR(double)
TQ_NUM_TO_STR(uint64_t)
TQ_NUM_TO_STR(int64_t)
#undef TQ_NUM_TO_STR

void num_to_str(const std::complex<float>* v, std::string& text, const s_fmt_code* item) {
  format_complex(*v, text, item);
}
void num_to_str(const std::complex<double>* v, std::string& text, const s_fmt_code* item) {
  format_complex(*v, text, item);
}

// Under numeric codes the text is read as a number; where there is none it is 0.
void num_to_str(const std::string* v, std::string& text, const s_fmt_code* item) {
  if (!item) {
    text = *v;
    return;
  }
  check_code(*item);
  if (item->code == t_code::fmt_a) {
    text = *v;
    return format_text(*item, text);
  }
  if (item->code >= t_code::fmt_f) {
    double real = 0;
    c_cvt_util::read(v->c_str(), real);
    return format_real(real, c_data::STRING, *item, text);
  }
  int64_t integer = 0;
  c_cvt_util::read(v->c_str(), integer);
  // Numbers of up to 32 bits show as many.
  const uint64_t bits = integer == int32_t(integer) ? uint32_t(integer) : uint64_t(integer);
  format_integer({c_data::STRING, integer, false, true, bits, bits}, *item, text);
}

}  // namespace tq
