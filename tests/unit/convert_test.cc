// Numbers as text and back, and conversions at the limits of each type: tables of what a program would see.
#include "convert/tq_convert.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <clocale>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <limits>
#include <string>

using namespace tq;
using f = s_fmt_code;

namespace {

// Compares conversions with tables of expected results, from numbers to text, from text to
// numbers, and between numeric types. Small helpers hide the calls of the library, so that a table
// row holds just an input and its result. The format item below is built in place within the rows,
// and its with_ methods can be chained because they hand back the changed item. One test changes
// the locale of the whole process and puts it back at its end.
struct s_item : s_fmt_code {
  s_item(int c, int w = -1, int p = -1) {
    code = c;
    width = w;
    // Codes below fmt_f get precision 0 when none is given; for the others -1 remains, which
    // stands for not given.
    precision = p < 0 && c < fmt_f ? 0 : p;
  }
  s_item with_plus() { plus = 1; return *this; }
  s_item with_minus() { minus = 1; return *this; }
  s_item with_upper() { upper = 1; return *this; }
  s_item with_zeros() { pad = '0'; return *this; }
};

template <class T>
std::string text(T v, const s_fmt_code* item = nullptr) {
  std::string s;
  num_to_str(&v, s, item);
  return s;
}

template <class T>
std::string text(T v, const s_item& item) { return text(v, static_cast<const s_fmt_code*>(&item)); }

// Converts the value alone and as an array of seven, and requires the same result from both calls.
// Bytes are compared because NaN is unequal to itself, while 0 and -0 would pass as equal.
template <class T, class S>
T as(S v) {
  T one, many[7];
  S source[7] = {v, v, v, v, v, v, v};
  c_data::cvt(type_of<S>(), 0, &v, type_of<T>(), 0, &one);
  c_data::cvt(7, type_of<S>(), 0, source, type_of<T>(), 0, many);
  for (T& m : many) EXPECT_EQ(memcmp(&one, &m, sizeof(T)), 0) << double(v);
  return one;
}

template <class T>
T number(const char* s) {
  T v{};
  c_cvt_util::str_to_num_throw(s, v);
  return v;
}

constexpr double inf = std::numeric_limits<double>::infinity(), not_a_number = std::numeric_limits<double>::quiet_NaN();

}  // namespace

TEST(NumberText, DefaultFormats) {
  // The default width depends on the type: 4 for the 8-bit types, 8 for int16_t, 12 for int32_t
  // and 22 for the 64-bit ones.
  EXPECT_EQ(text(uint8_t(7)), "   7");
  EXPECT_EQ(text(int8_t(-128)), "-128");
  EXPECT_EQ(text(int16_t(-32768)), "  -32768");
  EXPECT_EQ(text(INT32_MIN), " -2147483648");
  EXPECT_EQ(text(INT64_MIN), "  -9223372036854775808");
  EXPECT_EQ(text(UINT64_MAX), "  18446744073709551615");
  // Six significant digits, and the notation is chosen after rounding: 999999.5 becomes
  // 1.00000e+06, while -9.999999e-5 rounds up to -0.0001 and so stays without an exponent.
  const std::pair<float, const char*> floats[] = {
      {1.5f, "1.50000"}, {0.0f, "0.00000"}, {-0.0f, "-0.00000"}, {100000.f, "100000."}, {999999.5f, "1.00000e+06"}, {1e10f, "1.00000e+10"},
      {0.1f, "0.100000"}, {1e-4f, "0.000100000"}, {-9.999999e-5f, "-0.000100000"}, {1e-5f, "1.00000e-05"},
      {-1e38f, "-1.00000e+38"}, {float(-inf), "-Inf"}, {float(not_a_number), "NaN"}};
  for (auto [v, expected] : floats) EXPECT_EQ(text(v), std::string(13 - strlen(expected), ' ') + expected);
  // Eight significant digits in 16 columns. 12345678.5 lies halfway and goes to the even 12345678,
  // while 99999999.5 goes up to 1.0000000e+08.
  const std::pair<double, const char*> doubles[] = {
      {M_PI, "3.1415927"}, {12345678.5, "12345678."}, {99999999.5, "1.0000000e+08"}, {-1e308, "-1.0000000e+308"},
      {5e-324, "4.9406565e-324"}, {inf, "Infinity"}};
  for (auto [v, expected] : doubles) EXPECT_EQ(text(v), std::string(16 - strlen(expected), ' ') + expected);
  EXPECT_EQ(text(std::complex<float>(1, -2)), "(      1.00000,     -2.00000)");
}

TEST(NumberText, FormatItems) {
  // A number that doesn't fit its width gives asterisks, and width 0 takes as much room as needed.
  // An int8_t of -1 is widened to 32 bits in hexadecimal, so its 8 digits overflow the default 7
  // columns, while an int16_t keeps to FFFF. Zeros go between sign and digits, even before
  // Infinity.
  const std::pair<std::string, const char*> cases[] = {
      {text(-7, s_item(f::fmt_i, 5, 3)), " -007"},
      {text(-7, s_item(f::fmt_i, 5).with_zeros()), "-0007"},
      {text(123456, s_item(f::fmt_i, 4)), "****"},
      {text(5, s_item(f::fmt_i, 3).with_plus()), " +5"},
      {text(5u, s_item(f::fmt_i, 3).with_plus()), "  5"},
      {text(uint16_t(5), s_item(f::fmt_i, 3).with_plus()), " +5"},
      {text(5, s_item(f::fmt_i, 3).with_minus()), "5  "},
      {text(uint8_t(5), s_item(f::fmt_b, 8).with_zeros()), "00000101"},
      {text(int16_t(-1), s_item(f::fmt_z).with_upper()), "   FFFF"},
      {text(int8_t(-1), s_item(f::fmt_z)), "*******"},
      {text(int8_t(-1), s_item(f::fmt_o, 0)), "37777777777"},
      {text(-1.0, s_item(f::fmt_z)), "************"},
      {text(-1e10f, s_item(f::fmt_i, 0)), "-10000000000"},
      {text(1e20, s_item(f::fmt_i, 23)), "  100000000000000000000"},
      {text(-1e20, s_item(f::fmt_i, 0)), "-100000000000000000000"},
      {text(std::nan(""), s_item(f::fmt_i, 5)), "  NaN"},
      {text(std::string("3000000000"), s_item(f::fmt_i)), "  3000000000"},
      {text(1234.5678, s_item(f::fmt_f, 10, 2)), "   1234.57"},
      {text(3.0, s_item(f::fmt_f, 5, 0)), "   3."},
      {text(0.000123, s_item(f::fmt_e, 12, 3)), "   1.230e-04"},
      {text(123.0, s_item(f::fmt_g, 10, 0)), "    1.e+02"},
      {text(0.5, s_item(f::fmt_g, 0)), "0.5"},
      {text(1e5, s_item(f::fmt_g, 0)), "100000"},
      {text(1.5, s_item(f::fmt_f, 0)), "1.500000"},
      {text(1.5, s_item(f::fmt_f, 9, 2).with_plus().with_zeros()), "+00001.50"},
      {text(-inf, s_item(f::fmt_f, 12, 1).with_zeros()), "-000Infinity"},
      {text(-inf, s_item(f::fmt_f, 5, 1)), "*****"},
      {text(float(inf), s_item(f::fmt_g, 6)), "   Inf"},
      {text(1.5, s_item(f::fmt_a, 20)), "           1.5000000"},
      {text(1.5, s_item(f::fmt_a, 5)), "*****"},
      {text(-5, s_item(f::fmt_a, 3)), " -5"},
      {text(std::string("0x1F"), s_item(f::fmt_i)), "          31"},
      {text(std::string("08"), s_item(f::fmt_i, 2)), " 8"},
      {text(std::string("-1"), s_item(f::fmt_z, 0)), "ffffffff"},
      {text(std::string("99999999999"), s_item(f::fmt_z, 0)), "174876e7ff"},
      {text(std::string("abc"), s_item(f::fmt_f, 8, 2)), "    0.00"},
      {text(std::string("abc"), s_item(f::fmt_a, 5).with_minus()), "abc  "}};
  for (auto& [have, expected] : cases) EXPECT_EQ(have, expected);
  // 1e308 has 309 digits before the point, and 255 follow it.
  EXPECT_EQ(text(1e308, s_item(f::fmt_f, 0, 255)).size(), 309u + 1 + 255);
  EXPECT_THROW(text(1, s_item(f::fmt_none)), c_error);
}

// A locale with decimal commas, which no machine needs to have.
struct s_german_locale {
  std::string folder = std::filesystem::temp_directory_path() / "tq-locale-XXXXXX";

  s_german_locale() {
    // mkdtemp writes the final name over the X's in the string itself, so folder holds the real
    // path from here on.
    if (!mkdtemp(folder.data())) return;
    // The result of the command is not looked at: if no locale comes of it, setlocale fails in the
    // test.
    std::system(("localedef -i de_DE -f UTF-8 " + folder + "/de_DE.UTF-8").c_str());
    setenv("LOCPATH", folder.c_str(), 1);
  }
  // Runs also when an ASSERT leaves the test early, so that later tests don't inherit the decimal
  // comma.
  ~s_german_locale() {
    setlocale(LC_ALL, "C");
    unsetenv("LOCPATH");
    std::filesystem::remove_all(folder);
  }
};

TEST(NumberText, ReadsNumbersWhateverTheLocale) {
  const s_german_locale german;
  for (const char* name : {"de_DE.UTF-8", "C"}) {
    ASSERT_TRUE(setlocale(LC_ALL, name)) << name;
    // Reading stops at the first character that doesn't fit, so a comma ends the number in both
    // locales. A d starts an exponent only if digits follow, and in 0xd it is a hexadecimal digit.
    // Empty text is 0, but a lone blank is an error.
    const std::pair<const char*, double> reals[] = {
        {"", 0}, {" 42 ", 42}, {"12abc", 12}, {"1d5", 1e5}, {"1.5D-3", 1.5e-3}, {"1d", 1}, {"0xd", 13}, {"0x10", 16}, {"+.5e1x", 5},
        {"1e999", inf}, {"-inf", -inf}, {"4.9406564584124654e-324", 5e-324}, {"1,5", 1}};
    for (auto [s, v] : reals) EXPECT_EQ(number<double>(s), v) << s;
  }
  EXPECT_EQ(number<float>("1d5"), 100000);
  for (const char* s : {" ", "abc", "+-1", "(1,2)", ".", "-"}) EXPECT_THROW(number<double>(s), c_error) << s;
  // Small types are cut from a wider integer that is limited first: 70000 - 65536 = 4464, but
  // 3000000000 becomes INT32_MAX, whose low 16 bits are all ones, hence -1.
  EXPECT_EQ(number<int16_t>("70000"), 4464);
  EXPECT_EQ(number<int16_t>("3000000000"), -1);
  EXPECT_EQ(number<int16_t>("-3000000000"), 0);
  EXPECT_EQ(number<uint16_t>("4294967296"), 65535);
  EXPECT_EQ(number<uint8_t>("-1"), 255);
  EXPECT_EQ(number<int32_t>("99999999999999999999"), INT32_MAX);
  // A minus wraps around: 4294967296 - 4294967295 = 1. A number too large for that gives the
  // maximum instead.
  EXPECT_EQ(number<uint32_t>("-4294967295"), 1u);
  EXPECT_EQ(number<uint32_t>("-99999999999999999999"), UINT32_MAX);
  const std::pair<const char*, int64_t> integers[] = {
      {"", 0}, {" 08x", 8}, {"+.5", 0}, {"-4.9", -4}, {"1e5", 100000}, {"2.5D+2", 250}, {"7e", 7}, {"5e-1", 0}, {"-0x1F", -31},
      {"1-2", 1}, {"9223372036854775807.5", INT64_MAX}, {"-9223372036854775808", INT64_MIN}, {"1e99", INT64_MAX}};
  for (auto [s, v] : integers) {
    EXPECT_EQ(number<int64_t>(s), v) << s;
    // The same table serves 32 bits, where results beyond the range stop at its ends.
    EXPECT_EQ(number<int32_t>(s), std::clamp<int64_t>(v, INT32_MIN, INT32_MAX)) << s;
  }
  // Integers refuse nan and inf, though -inf is fine as a real number above.
  for (const char* s : {"nan", "inf", " ", ".", "-", "- 1", "e5", "x10"}) EXPECT_THROW(number<int32_t>(s), c_error) << s;
  using c = std::complex<double>;
  // The comma between the parts may be missing, and a plain number has imaginary part 0, but an
  // opened parenthesis needs both parts and its end.
  EXPECT_EQ(number<c>(" ( 1d0 2d0 ) x"), c(1, 2));
  EXPECT_EQ(number<c>("3"), c(3, 0));
  for (const char* s : {"(1)", "(1,2", "(", "(,1)"}) EXPECT_THROW(number<c>(s), c_error) << s;
}

TEST(NumberText, FormattedInput) {
  int used = -1;
  auto read = [&used](const char* s, s_item item) {
    // Starts at -1, so the 0 expected for "abc" shows that the reader did store a result.
    double v = -1;
    str_to_num(s, &v, item, &used);
    return v;
  };
  EXPECT_EQ(read("  -12", {f::fmt_i, 5}), -12);
  EXPECT_EQ(used, 5);
  EXPECT_EQ(read("12.7", {f::fmt_i}), 12);
  // The fraction is dropped from the value but still counts as used.
  EXPECT_EQ(used, 4);
  EXPECT_EQ(read("abc", {f::fmt_i}), 0);
  EXPECT_EQ(used, 0);
  EXPECT_EQ(read("0.1", {f::fmt_f}), 0.1);
  EXPECT_EQ(read("1d3", {f::fmt_f}), 1000);
  EXPECT_EQ(read("12345", {f::fmt_a, 3}), 123);
  EXPECT_THROW(read("x", {f::fmt_a}), c_error);
  EXPECT_THROW(read("1", {f::fmt_z}), c_error);
  int32_t v;
  str_to_num("3000000000", &v, s_item(f::fmt_i), &used);
  EXPECT_EQ(v, INT32_MAX);
}

TEST(Conversion, RealNumbersAreCutThroughTheirIntermediateIntegers) {
  struct s_case { double v; uint8_t u1; uint16_t u2; int16_t i2; uint32_t u4; int32_t i4; int64_t i8; };
  // The columns show the way through a wider integer. 300.7 is cut to 300 and gives 300 - 256 = 44
  // as a byte, but 40000 gives 0 and not 64, since it is already out of range at 16 bits and
  // becomes -32768, whose low byte is 0. Likewise uint16_t goes through 32 bits and uint32_t
  // through 64, so -200 turns into 4294967096.
  const s_case cases[] = {
      {300.7, 44, 300, 300, 300, 300, 300},
      {-200.7, 56, 65336, -200, 4294967096, -200, -200},
      {40000.0, 0, 40000, -32768, 40000, 40000, 40000},
      {70000.9, 0, 4464, -32768, 70000, 70000, 70000},
      {-32769.0, 0, 32767, -32768, 4294934527, -32769, -32769},
      {2147483648.0, 0, 0, -32768, 2147483648, INT32_MIN, 2147483648},
      {-4294967296.0, 0, 0, -32768, 0, INT32_MIN, -4294967296},
      {1e20, 0, 0, -32768, 0, INT32_MIN, INT64_MIN},
      {not_a_number, 0, 0, -32768, 0, INT32_MIN, INT64_MIN}};
  for (const s_case& c : cases) {
    EXPECT_EQ(as<uint8_t>(c.v), c.u1) << c.v;
    EXPECT_EQ(as<uint16_t>(c.v), c.u2) << c.v;
    EXPECT_EQ(as<int16_t>(c.v), c.i2) << c.v;
    EXPECT_EQ(as<int16_t>(float(c.v)), c.i2) << c.v;
    EXPECT_EQ(as<uint32_t>(c.v), c.u4) << c.v;
    EXPECT_EQ(as<int32_t>(c.v), c.i4) << c.v;
    EXPECT_EQ(as<int64_t>(c.v), c.i8) << c.v;
  }
  // Above INT64_MAX, so a way through int64_t would lose it.
  EXPECT_EQ(as<uint64_t>(1e19), 10000000000000000000u);
}

TEST(Conversion, LargeIntegersAreRoundedOnce) {
  // Floats are 2^40 apart here, and the value lies 1 above the middle, so it goes up. Rounded to
  // double first, it would lose that 1, and the tie would go down to 2^63.
  EXPECT_EQ(as<float>((uint64_t(1) << 63) + (uint64_t(1) << 39) + 1), 0x1.000002p63f);
  EXPECT_EQ(as<float>(-(int64_t(1) << 62) - (int64_t(1) << 38) - 1), -0x1.000002p62f);
  EXPECT_EQ(as<float>(uint32_t(4294967295)), 4294967296.f);
  // Halfway between two floats, 2^24 + 2 and 2^24 + 4; the one with the even mantissa wins.
  EXPECT_EQ(as<float>((1 << 24) + 3), float((1 << 24) + 4));
  EXPECT_EQ(as<double>(UINT64_MAX), 0x1p64);
  EXPECT_EQ(as<uint64_t>(int8_t(-1)), UINT64_MAX);
}
