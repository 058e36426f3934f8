// Dates are of the Gregorian calendar, also before it was introduced.
#include "formats/cdf/tq_cdf_epoch.h"
#include <strings.h>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstring>

namespace tq {

using namespace std::chrono;

// Positions in a t_cdf_date and also in the string of letters below. The loops that end at pico_at
// and the comparisons in width() depend on this order.
enum e_field { year_at, month_at, day_at, hour_at, minute_at, second_at, milli_at, micro_at, nano_at, pico_at };

static constexpr sys_days origin = year(0) / 1 / 1;
static constexpr int64_t day_seconds = 86400, pico = 1000000000000;
// The first second past year 9999: 3652425 days of 86400 seconds are 315569520000, which a double
// holds exactly.
static constexpr double end_seconds = double((sys_days(year(10000) / 1 / 1) - origin).count() * day_seconds);
static const char* const months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                     "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

// Expects less than a day of seconds and less than a second of picoseconds, as nothing is carried
// into the date. 45296 seconds become 12:34:56. The loop takes off three digits at a time,
// picoseconds first.
static void set_time(t_cdf_date& d, int64_t seconds, int64_t picoseconds) {
  d[hour_at] = seconds / 3600;
  d[minute_at] = seconds / 60 % 60;
  d[second_at] = seconds % 60;
  for (int i = pico_at; i >= milli_at; --i, picoseconds /= 1000) d[size_t(i)] = picoseconds % 1000;
}

t_cdf_date cdf_break_down(s_cdf_epoch16 epoch) {
  // NaN fails these comparisons too, so the conversions to int64_t below only meet values that
  // fit.
  const bool has_date = epoch.seconds >= 0 && epoch.seconds < end_seconds && epoch.picoseconds >= 0 &&
                        epoch.picoseconds < double(pico);
  if (!has_date) epoch = {end_seconds - 1, double(pico - 1)};
  const int64_t seconds = int64_t(epoch.seconds);
  const year_month_day date = origin + days(seconds / day_seconds);
  t_cdf_date d{int(date.year()), unsigned(date.month()), unsigned(date.day())};
  set_time(d, seconds % day_seconds, int64_t(epoch.picoseconds));
  return d;
}

t_cdf_date cdf_break_down(double epoch) {
  const double seconds = std::floor(epoch / 1000);
  // A negative or NaN epoch gives such seconds too, and is caught there. 1500.7 gives 1 second and
  // 500 * 1e9 picoseconds.
  t_cdf_date d = cdf_break_down(s_cdf_epoch16{seconds, std::floor(epoch - seconds * 1000) * 1e9});
  // This matters for times without a date: their substitute has 999 in these fields, and an EPOCH
  // ends with the milliseconds.
  for (int i = micro_at; i <= pico_at; ++i) d[size_t(i)] = 0;
  return d;
}

std::optional<s_cdf_epoch16> cdf_compute_epoch16(const t_cdf_date& d) {
  // Exclusive limits in the order of e_field. Days go up to 366 for the sake of month 0.
  static constexpr int64_t limits[] = {10000, 13, 367, 24, 60, 60, 1000, 1000, 1000, 1000};
  const bool in_day = !d[hour_at] && !d[minute_at] && !d[second_at];
  for (size_t i = 0; i < d.size(); ++i)
    if (d[i] < 0 || d[i] >= (i == milli_at && in_day ? day_seconds * 1000 + 1 : limits[i])) return {};

  sys_days date;
  const year y{int(d[year_at])};
  if (d[month_at]) {
    const year_month_day ymd{y, month(unsigned(d[month_at])), day(unsigned(d[day_at]))};
    if (!ymd.ok()) return {};
    date = ymd;
  } else {
    if (d[day_at] < 1 || d[day_at] > (y.is_leap() ? 366 : 365)) return {};
    date = sys_days(y / 1 / 1) + days(d[day_at] - 1);
  }
  const int64_t seconds = (date - origin).count() * day_seconds + d[hour_at] * 3600 + d[minute_at] * 60 + d[second_at];
  // Whole seconds among the milliseconds are left out here and added to the seconds below:
  // 86400000 give 0 picoseconds and 86400 seconds, the next midnight.
  const int64_t picos = ((d[milli_at] % 1000 * 1000 + d[micro_at]) * 1000 + d[nano_at]) * 1000 + d[pico_at];
  return s_cdf_epoch16{double(seconds + d[milli_at] / 1000), double(picos)};
}

std::optional<double> cdf_compute_epoch(const t_cdf_date& d) {
  const auto epoch = cdf_compute_epoch16(d);
  if (!epoch) return {};
  // Microseconds and less are cut off, not rounded.
  return epoch->seconds * 1000 + std::floor(epoch->picoseconds / 1e9);
}

// ---- texts ----

// In a form, the small letters of the table below stand for the fields, "n" for the month's name and "f" for the part of
// the day that has passed; all else stands for itself.
static const char* const forms[] = {"d-n-y h:m:s.c", "yod.f", "yodhms", "y-o-dTh:m:s.cZ"};
static const char* const forms16[] = {"d-n-y h:m:s.c.i.a.p", "yod.f", "yodhms", "y-o-dTh:m:s.c.i.a.pZ"};
static constexpr char letters[] = "yodhmsciap";
static constexpr int width(e_field field) { return field == year_at ? 4 : field < milli_at ? 2 : 3; }

static int64_t power(int n) { return n ? 10 * power(n - 1) : 1; }

// Each value must fit its width, or the number of zeros to add would wrap around. Dates from
// cdf_break_down do, and their month is never 0, which the index into months relies on.
static std::string encode(const t_cdf_date& d, const char* form, int fraction_digits) {
  std::string text;
  const auto add = [&](int64_t value, int digits) {
    const std::string s = std::to_string(value);
    text.append(size_t(digits) - s.size(), '0') += s;
  };
  for (; *form; ++form) {
    if (const char* letter = strchr(letters, *form)) {
      add(d[size_t(letter - letters)], width(e_field(letter - letters)));
    } else if (*form == 'n') {
      text += months[d[month_at] - 1];
    } else if (*form == 'f') {
      __int128 passed = d[hour_at] * 3600 + d[minute_at] * 60 + d[second_at];
      for (size_t i = milli_at; i <= pico_at; ++i) passed = passed * 1000 + d[i];
      // The product can come near 8.64e31, hence the 128 bits. Cutting instead of rounding keeps
      // the last moment of a day below 1, within its digits. Noon in 7 digits: 4.32e16 * 1e7 /
      // 8.64e16 = 5000000.
      add(int64_t(passed * power(fraction_digits) / (day_seconds * pico)), fraction_digits);
    } else {
      text += *form;
    }
  }
  return text;
}

std::string cdf_encode_epoch(double epoch, int form) { return encode(cdf_break_down(epoch), forms[form], 7); }
std::string cdf_encode_epoch(s_cdf_epoch16 epoch, int form) { return encode(cdf_break_down(epoch), forms16[form], 15); }

// Reads 1 to max_digits digits; returns their number.
static int parse_number(const char*& text, int max_digits, int64_t& value) {
  int n = 0;
  // The limit on digits is what splits fields that have nothing between them: 20000101 is read as
  // 2000, 01, 01.
  for (value = 0; n < max_digits && *text >= '0' && *text <= '9'; ++n) value = value * 10 + *text++ - '0';
  return n;
}

static std::optional<t_cdf_date> parse(const char* text, const char* form) {
  t_cdf_date d{};
  for (; *form; ++form) {
    if (const char* letter = strchr(letters, *form)) {
      const e_field field = e_field(letter - letters);
      const int digits = parse_number(text, width(field), d[field]);
      if (!digits) return {};
      // Only where no microseconds follow are the digits a decimal fraction. In the EPOCH16 forms,
      // a 5 before the next point stays 5 milliseconds.
      if (field == milli_at && form[1] != '.') d[field] *= power(width(field) - digits);  // .25 are 250 milliseconds
    } else if (*form == 'n') {
      for (int i = 0; i < 12; ++i)
        if (!strncasecmp(text, months[i], 3)) d[month_at] = i + 1;
      if (!d[month_at]) return {};
      text += 3;
    } else if (*form == 'f') {
      int64_t fraction;
      const int digits = parse_number(text, 15, fraction);
      if (!digits) return {};
      // The fraction is below 1, so this stays below a day, as set_time needs. For .5 it is 5 *
      // 8.64e16 / 10 = 4.32e16 picoseconds, or 43200 seconds.
      const int64_t passed = int64_t(__int128(fraction) * day_seconds * pico / power(digits));
      set_time(d, passed / pico, passed % pico);
    } else if (*text++ != *form) {
      return {};
    }
  }
  // Text left over means that another form may fit, so the callers go on to the next one.
  if (*text) return {};
  return d;
}

std::optional<double> cdf_parse_epoch(const std::string& text) {
  // The first form that fits decides: if its date doesn't exist, the result is empty and no other
  // form is tried.
  for (const char* form : forms)
    if (const auto date = parse(text.c_str(), form)) return cdf_compute_epoch(*date);
  return {};
}

std::optional<s_cdf_epoch16> cdf_parse_epoch16(const std::string& text) {
  for (const char* form : forms16)
    if (const auto date = parse(text.c_str(), form)) return cdf_compute_epoch16(*date);
  return {};
}

}  // namespace tq
