// Numbers from text: as conversions and free-format input read them, and by the items of a format.
#include <algorithm>
#include <array>
#include <cerrno>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <string_view>
#include "convert/tq_convert.h"

namespace tq {

namespace {

// The system's reader in the locale "C": libraries may have set another one for the process.
double read_c_locale(const char* text, const char** end) {
  static const locale_t c_locale = newlocale(LC_ALL_MASK, "C", nullptr);
  char* at;
  double v = strtod_l(text, &at, c_locale);
  const bool is_word = !std::isfinite(v) && isalpha(uint8_t(at[-1])) && isalpha(uint8_t(*at));  // "information"
  *end = is_word ? text : at;
  return v;
}

const char* skip_blanks(const char* at) {
  while (*at == ' ' || (*at >= '\t' && *at <= '\r')) ++at;
  return at;
}

constexpr auto number_chars = [] {
  std::array<bool, 256> in{};
  for (const char* c = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ.+-"; *c; ++c) in[size_t(*c)] = true;
  return in;
}();

const char* number_end(const char* at) {
  while (number_chars[static_cast<unsigned char>(*at)]) ++at;
  return at;
}

// Most numbers have few digits and no exponent. The digits and the power of ten are then exact, and so their quotient
// is rounded once, as it should be. False: another case.
bool read_short(const char* at, double& v, const char** end) {
  static constexpr double powers[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15};
  const bool is_negative = *at == '-';
  if (is_negative || *at == '+') ++at;
  uint64_t digits = 0;
  const auto take_digits = [&] {
    const char* const first = at;
    for (; unsigned(*at - '0') < 10; ++at) digits = digits * 10 + unsigned(*at - '0');
    return at - first;
  };
  const auto whole = take_digits();
  const auto decimals = *at == '.' ? ++at, take_digits() : 0;
  const auto n = whole + decimals;
  if (n == 0 || n > 15 || number_chars[static_cast<unsigned char>(*at)]) return false;
  v = double(digits) / powers[decimals];
  if (is_negative) v = -v;
  *end = at;
  return true;
}

// Reads what the system's reader accepts; nothing when *end is the text. Plain decimal numbers take faster ways with
// the same result.
double read_plain(const char* text, const char** end) {
  const char* at = skip_blanks(text);
  if (double v; read_short(at, v, end)) return v;
  const char* first = *at == '+' ? at + 1 : at;
  const char* digit = first + (*at == '-');
  if (*digit >= '0' && *digit <= '9' && digit[1] != 'x' && digit[1] != 'X') {
    double v;
    auto [stop, error] = std::from_chars(first, number_end(first), v);
    if (error == std::errc()) {
      *end = stop;
      return v;
    }
  }
  return read_c_locale(text, end);
}

// The same with "d" as the letter of the exponent.
double read_with_d(const char* text, const char** end) {
  const char* first = skip_blanks(text);
  if (double v; read_short(first, v, end)) return v;
  const char* d = first + strspn(first, "+-.0123456789");
  if (*d != 'd' && *d != 'D') return read_plain(text, end);
  std::string copy(first, number_end(d));
  copy[size_t(d - first)] = 'E';
  const char* stop;
  double v = read_plain(copy.c_str(), &stop);
  *end = stop == copy.c_str() ? text : first + (stop - copy.c_str());
  return v;
}

bool is_digit(char c) { return c >= '0' && c <= '9'; }

// The integer of this size as type T. What does not fit into 64 bits, or 32 for all shorter types, becomes the nearest
// value that does; the shorter types keep its low bits.
template <class T>
T limited(uint64_t size, bool is_negative) {
  using t_word = std::conditional_t<sizeof(T) == 8, T, std::conditional_t<std::is_signed_v<T>, int32_t, uint32_t>>;
  constexpr uint64_t most = std::numeric_limits<t_word>::max();
  if constexpr (std::is_signed_v<T>) size = std::min(size, most + is_negative);
  else if (size > most || size == UINT64_MAX) return T(most);
  return T(is_negative ? -size : size);
}

// An integer that has an exponent or is written in hexadecimal.
const char* read_other_integer(const char* first, uint64_t& size) {
  const char* end;
  const double real = read_with_d(first, &end);
  const bool is_hexadecimal = first[0] == '0' && (first[1] == 'x' || first[1] == 'X');
  const std::string_view exponents = is_hexadecimal ? "pP" : "eEdD";
  if (std::find_first_of(first, end, exponents.begin(), exponents.end()) == end)
    size = strtoull(first, nullptr, is_hexadecimal ? 16 : 10);
  else size = real < 0x1p64 ? uint64_t(real) : UINT64_MAX;
  return end;
}

template <class T>
const char* read_integer(const char* text, T& v) {
  const char* at = skip_blanks(text);
  const bool is_negative = *at == '-';
  if (is_negative || *at == '+') ++at;
  const char* const first = at;
  uint64_t size = 0;
  for (; is_digit(*at); ++at) size = size * 10 + unsigned(*at - '0');
  const auto digits = at - first;
  if (*at == '.')
    for (++at; is_digit(*at);) ++at;
  if (at - first < 1 + (*first == '.')) return text;
  const char letter = char(*at | 0x20);
  if (letter == 'e' || letter == 'd' || letter == 'x') at = read_other_integer(first, size);
  else if (digits > 19) size = strtoull(first, nullptr, 10);
  v = limited<T>(size, is_negative);
  const uint64_t found = uint64_t(int64_t(v));
  if ((is_negative ? -found : found) != size) c_cvt_util::ms_is_cut = true;
  return at;
}

// A number, or a pair in parentheses whose comma may be missing.
template <class T>
const char* read_complex(const char* text, std::complex<T>& v) {
  const char* at = skip_blanks(text);
  const bool is_pair = *at == '(';
  if (is_pair) ++at;
  const char* end;
  double re = read_with_d(at, &end), im = 0;
  if (end == at) return text;
  if (is_pair) {
    at = skip_blanks(end);
    if (*at == ',') at = skip_blanks(at + 1);
    im = read_with_d(at, &end);
    if (end == at) return text;
    end = skip_blanks(end);
    if (*end++ != ')') return text;
  }
  v = {T(re), T(im)};
  return end;
}

}  // namespace

template <class T>
const char* c_cvt_util::read(const char* text, T& v) {
  if constexpr (std::is_integral_v<T>) {
    return read_integer(text, v);
  } else if constexpr (std::is_floating_point_v<T>) {
    const char* end;
    const double real = read_with_d(text, &end);
    if (end != text) v = T(real);
    return end;
  } else {
    return read_complex(text, v);
  }
}

template <class T>
void c_cvt_util::str_to_num_throw(const char* text, T& v) {
  if (!*text) v = T();
  else if (read(text, v) == text) throw c_error(err_invalid_conversion, std::string(text, strnlen(text, 60)));
}

namespace {

template <class T>
void convert(const T& read, c_data::e_type to, void* v) {
  c_data::cvt(type_of<T>(), 0, &read, to, 0, v);
}

// By the item the text is read as an integer, DOUBLE or STRING, and the result converted. Text without a number is 0.
template <class T>
void read_item(const std::string& text, T* v, const s_fmt_code& item, int* used) {
  size_t taken = 0;
  const auto read = [&](auto n) {
    taken = size_t(c_cvt_util::read(text.c_str(), n) - text.c_str());
    convert(n, type_of<T>(), v);
  };
  switch (item.code) {
    case s_fmt_code::fmt_i: read(std::conditional_t<std::is_integral_v<T>, T, int64_t>()); break;
    case s_fmt_code::fmt_f: case s_fmt_code::fmt_d: case s_fmt_code::fmt_e: case s_fmt_code::fmt_g: read(double()); break;
    case s_fmt_code::fmt_a:
      taken = text.size();
      convert(item.width > 0 ? text.substr(0, size_t(item.width)) : text, type_of<T>(), v);
      break;
    default: throw c_error(err_invalid_format, std::string(1, "IBOZ"[item.code]) + " can't be read");
  }
  *used = int(taken);
  if (item.width <= 0) return;
  *used = item.width;
  // A second number in a column is lost: its places were counted wrongly.
  const size_t next = text.find_first_not_of(" \t,+-.", taken);
  if (next != std::string::npos && is_digit(text[next])) c_cvt_util::ms_is_cut = true;
}

}  // namespace

#define TQ_READER(T) \
  template const char* c_cvt_util::read(const char*, T&); \
  template void c_cvt_util::str_to_num_throw(const char*, T&); \
  void str_to_num(const std::string& text, T* v, const s_fmt_code& item, int* used) { read_item(text, v, item, used); }
TQ_READER(uint8_t)
TQ_READER(int8_t)
TQ_READER(uint16_t)
TQ_READER(int16_t)
TQ_READER(uint32_t)
TQ_READER(int32_t)
TQ_READER(float)
TQ_READER(double)
TQ_READER(uint64_t)
TQ_READER(int64_t)
TQ_READER(std::complex<float>)
TQ_READER(std::complex<double>)
#undef TQ_READER

void str_to_num(const std::string& text, std::string* v, const s_fmt_code& item, int* used) {
  read_item(text, v, item, used);
}

}  // namespace tq
