// Numbers to text and back. All of it is free of the locale and may run on worker threads.
#pragma once
#include <emmintrin.h>
#include <cfenv>
#include <complex>
#include <cstdint>
#include <string>
#include <type_traits>
#include <utility>
#include "core/tq_data.h"
#include "core/tq_thread.h"

namespace tq {

// The kernel that converts contiguous elements, for chains of work: ptr[0] is the source, ptr[1] the result, which
// may not overlap. Null where the types have no conversion (only numbers and STRING have one).
t_kernel cvt_kernel(c_data::e_type from, c_data::e_type to);

// The type of elements that have this C++ type (numbers and STRING).
template <class T>
constexpr c_data::e_type type_of() {
  constexpr auto find = []<size_t... I>(std::index_sequence<I...>) {
    int found = c_data::UNDEFINED;
    ((std::is_same_v<T, el_t<int(I)>> ? void(found = int(I)) : void()), ...);
    return found;
  };
  return c_data::e_type(find(std::make_index_sequence<13>()));
}

// One item of a compiled format.
struct s_fmt_code {
  enum e_code {
    fmt_i, fmt_b, fmt_o, fmt_z, fmt_f, fmt_d, fmt_e, fmt_g, fmt_a,
    fmt_dollar = 12, fmt_colon, fmt_slash, fmt_open, fmt_close, fmt_text, fmt_x, fmt_none
  };
  int code = fmt_none;
  int repeat = 0;
  int count = 0;      // uses so far in the current repetition
  int width = 0;      // negative when not given; 0: as wide as needed
  int precision = 0;  // digits; negative when not given
  int link = 0;       // closing item: its opening one
  int plus = 0;
  int minus = 0;      // left-justified
  int upper = 0;
  std::string text;
  char pad = ' ';

  // False for infinities and NaN, whose word is stored.
  static bool is_finite(double v, std::string& text);
  static bool is_finite(float v, std::string& text);
  void fill(unsigned n, unsigned has_sign, std::string& text) const;
};

// The format of an element that has none, and what completes items without width or precision.
const s_fmt_code& default_format(c_data::e_type t);
int default_width(c_data::e_type t, int code);
int default_precision(c_data::e_type t);

// The text of one element; a null item stands for the default format of the type.
void num_to_str(const uint8_t* v, std::string& text, const s_fmt_code* item);
void num_to_str(const int8_t* v, std::string& text, const s_fmt_code* item);
void num_to_str(const uint16_t* v, std::string& text, const s_fmt_code* item);
void num_to_str(const int16_t* v, std::string& text, const s_fmt_code* item);
void num_to_str(const uint32_t* v, std::string& text, const s_fmt_code* item);
void num_to_str(const int32_t* v, std::string& text, const s_fmt_code* item);
void num_to_str(const float* v, std::string& text, const s_fmt_code* item);
void num_to_str(const double* v, std::string& text, const s_fmt_code* item);
void num_to_str(const uint64_t* v, std::string& text, const s_fmt_code* item);
void num_to_str(const int64_t* v, std::string& text, const s_fmt_code* item);
void num_to_str(const std::complex<float>* v, std::string& text, const s_fmt_code* item);
void num_to_str(const std::complex<double>* v, std::string& text, const s_fmt_code* item);
void num_to_str(const std::string* v, std::string& text, const s_fmt_code* item);

// Numbers in texts follow one rule, wherever they are read: blanks before them and whatever follows are passed over, "d"
// is a letter of exponents too, and 0x begins hexadecimal digits. Integers are numbers whose decimals are cut off; they
// begin with a digit or point, so that NaN and infinity are none.
class c_cvt_util {
public:
  // Reads one element of any type but STRING and returns its end. Where there is no number that is `text`, and v stays.
  template <class T> static const char* read(const char* text, T& v);
  // Set when a text holds more than the value: an integer too large for its type, a word, two numbers in one column.
  inline static thread_local bool ms_is_cut = false;
  // The same as a conversion: an empty text is 0, and one without a number an error.
  template <class T> static void str_to_num_throw(const char* text, T& v);
};

// Formatted input: one element from the text by a format item. `used` gets the characters taken.
#define TQ_STR_TO_NUM(T) void str_to_num(const std::string& text, T* v, const s_fmt_code& item, int* used);
TQ_STR_TO_NUM(uint8_t) TQ_STR_TO_NUM(int8_t) TQ_STR_TO_NUM(uint16_t) TQ_STR_TO_NUM(int16_t)
TQ_STR_TO_NUM(uint32_t) TQ_STR_TO_NUM(int32_t) TQ_STR_TO_NUM(float) TQ_STR_TO_NUM(double)
TQ_STR_TO_NUM(uint64_t) TQ_STR_TO_NUM(int64_t) TQ_STR_TO_NUM(std::complex<float>)
TQ_STR_TO_NUM(std::complex<double>) TQ_STR_TO_NUM(std::string)
#undef TQ_STR_TO_NUM

// A real number as an integer, the one rule of the system: scalars, kernels, constants and subscripted stores all go
// through here. The number is cut towards zero to a signed integer of 16 (BYTE, SBYTE, INT), 32 (UINT, LONG) or 64 bits
// (ULONG, LONG64); what does not fit there, NaN included, becomes its most negative value and raises the flag for
// invalid operations. The target keeps the low bits. The processor's own conversions give just that.
template <class I>
inline I real_to_int(double v) {
  static_assert(std::is_integral_v<I>);
  if constexpr (std::is_same_v<I, uint64_t>) {
    if (v >= 9223372036854775808.0 && v < 18446744073709551616.0)
      return uint64_t(_mm_cvttsd_si64(_mm_set_sd(v - 9223372036854775808.0))) ^ uint64_t(1) << 63;
    return uint64_t(_mm_cvttsd_si64(_mm_set_sd(v)));
  } else if constexpr (sizeof(I) == 8 || std::is_same_v<I, uint32_t>) {
    return I(_mm_cvttsd_si64(_mm_set_sd(v)));
  } else {
    int32_t t = _mm_cvttsd_si32(_mm_set_sd(v));
    if constexpr (sizeof(I) == 1 || std::is_same_v<I, int16_t>)
      if (t != int16_t(t)) {
        feraiseexcept(FE_INVALID);
        t = -32768;
      }
    return I(t);
  }
}

// A compiled format, walked item by item. Belongs to io/, which compiles it.
class c_format;

}  // namespace tq
