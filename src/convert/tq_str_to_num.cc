// Numbers from text: as conversions and free-format input read them, and by the items of a format.
#include <algorithm>
#include <array>
#include <cerrno>
#include <charconv>
#include <clocale>
#include <cstdlib>
#include <cstring>
#include "convert/tq_convert.h"

namespace tq {

namespace {

// The system's reader in the locale "C": libraries may have set another one for the process.
double read_c_locale(const char* text, const char** end) {
  static const locale_t c_locale = newlocale(LC_ALL_MASK, "C", nullptr);
  char* at;
  double v = strtod_l(text, &at, c_locale);
  *end = at;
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

e_errno outcome(const char* text, const char* end, int* used) {
  if (end == text) return err_invalid_conversion;
  if (used) *used = int(end - text);
  return err_last;
}

// A number, or a pair in parentheses whose comma may be missing.
template <class T>
e_errno read_complex(const char* text, std::complex<T>& v, int* used) {
  const char* at = skip_blanks(text);
  bool pair = *at == '(';
  if (pair) ++at;
  const char* end;
  double re = read_with_d(at, &end), im = 0;
  if (end == at) return err_invalid_conversion;
  if (pair) {
    at = skip_blanks(end);
    if (*at == ',') at = skip_blanks(at + 1);
    im = read_with_d(at, &end);
    if (end == at || *skip_blanks(end) != ')') return err_invalid_conversion;
  }
  v = {T(re), T(im)};
  return outcome(text, end, used);
}

// Any element type but STRING.
template <class T>
e_errno read_element(const char* text, T& v, int base, int* used) {
  if constexpr (std::is_integral_v<T>) {
    char* end;
    if constexpr (std::is_same_v<T, int64_t>) v = strtoll(text, &end, base);
    else if constexpr (std::is_same_v<T, uint64_t>) v = strtoull(text, &end, base);
    else if constexpr (std::is_signed_v<T>) v = T(c_cvt_util::read_i4(text, &end, base));
    else v = T(c_cvt_util::read_u4(text, &end, base));
    return outcome(text, end, used);
  } else {
    return c_cvt_util::str_to_num(text, v, used);
  }
}

}  // namespace

int32_t c_cvt_util::read_i4(const char* text, char** end, int base) {
  return int32_t(std::clamp<long long>(strtoll(text, end, base), INT32_MIN, INT32_MAX));
}

// A minus sign negates the number once it has been limited.
uint32_t c_cvt_util::read_u4(const char* text, char** end, int base) {
  int before = errno;
  errno = 0;
  unsigned long long v = strtoull(text, end, base);
  bool too_big = errno == ERANGE;
  errno = before;
  bool negative = *skip_blanks(text) == '-';
  if (negative) v = -v;
  if (too_big || v > UINT32_MAX) return UINT32_MAX;
  return negative ? -uint32_t(v) : uint32_t(v);
}

e_errno c_cvt_util::str_to_num(const char* text, double& v, int* used) {
  const char* end;
  v = read_with_d(text, &end);
  return outcome(text, end, used);
}

e_errno c_cvt_util::str_to_num(const char* text, float& v, int* used) {
  const char* end;
  v = float(read_with_d(text, &end));
  return outcome(text, end, used);
}

e_errno c_cvt_util::str_to_num(const char* text, int64_t& v, int base, int* used) {
  return read_element(text, v, base, used);
}

e_errno c_cvt_util::str_to_num(const char* text, int32_t& v, int base, int* used) {
  return read_element(text, v, base, used);
}

e_errno c_cvt_util::str_to_num(const char* text, std::complex<double>& v, int* used) {
  return read_complex(text, v, used);
}

e_errno c_cvt_util::str_to_num(const char* text, std::complex<float>& v, int* used) {
  return read_complex(text, v, used);
}

template <class T>
void c_cvt_util::str_to_num_throw(const char* text, T& v, int base, int* used) {
  if (!*text) {
    v = T();
    if (used) *used = 0;
    return;
  }
  T number;  // v keeps its value where there is none
  const e_errno code = read_element(text, number, base, used);
  if (code != err_last) throw c_error(code, std::string(text, strnlen(text, 60)));
  v = number;
}

namespace {

template <class T>
void convert(const T& read, c_data::e_type to, void* v) {
  c_data::cvt(type_of<T>(), 0, &read, to, 0, v);
}

// By the item the text is read as an integer of 64 bits, DOUBLE or STRING, and the result converted. Text without a
// number is 0.
void read_item(const std::string& text, c_data::e_type to, void* v, const s_fmt_code& item, int* used) {
  int taken = 0;
  switch (item.code) {
    case s_fmt_code::fmt_i: {
      const auto read = [&](auto n) {
        read_element(text.c_str(), n, 10, &taken);
        convert(n, to, v);
      };
      if (to == c_data::ULONG64) read(uint64_t());
      else read(int64_t());
      break;
    }
    case s_fmt_code::fmt_f: case s_fmt_code::fmt_d: case s_fmt_code::fmt_e: case s_fmt_code::fmt_g: {
      double n;
      c_cvt_util::str_to_num(text.c_str(), n, &taken);
      convert(n, to, v);
      break;
    }
    case s_fmt_code::fmt_a:
      taken = int(text.size());
      convert(item.width > 0 ? text.substr(0, size_t(item.width)) : text, to, v);
      break;
    default: throw c_error(err_internal);
  }
  *used = item.width > 0 ? item.width : taken;
}

template <class T>
void read_formatted(const std::string& text, T* v, const s_fmt_code* item, int* used) {
  if (item) return read_item(text, type_of<T>(), v, *item, used);
  if constexpr (std::is_same_v<T, std::string>) *v = text;
  else if (read_element(text.c_str(), *v, 10, used) != err_last) throw c_error(err_read_error);
}

}  // namespace

#define TQ_READER(T) \
  template void c_cvt_util::str_to_num_throw(const char*, T&, int, int*); \
  void str_to_num(const std::string& text, T* v, s_fmt_code* item, int* used) { read_formatted(text, v, item, used); }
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

void str_to_num(const std::string& text, std::string* v, s_fmt_code* item, int* used) {
  read_formatted(text, v, item, used);
}

}  // namespace tq
