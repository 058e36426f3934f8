// Times as CDF files hold them, and their texts. No file is involved.
// An EPOCH is the milliseconds since the beginning of year 0; an EPOCH16 the seconds, and picoseconds beside them.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>

namespace tq {

struct s_cdf_epoch16 {
  double seconds = 0, picoseconds = 0;
};

// Year, month, day, hour, minute, second, and thousandths of thousandths down to picoseconds.
using t_cdf_date = std::array<int64_t, 10>;

constexpr int cdf_epoch_forms = 4;

t_cdf_date cdf_break_down(double epoch);  // the end of year 9999 for times that have no date
t_cdf_date cdf_break_down(s_cdf_epoch16 epoch);
// Nothing for dates that don't exist. In month 0, days count from the beginning of the year; where hour, minute and
// second are 0, milliseconds may count up to the end of the day.
std::optional<double> cdf_compute_epoch(const t_cdf_date& date);
std::optional<s_cdf_epoch16> cdf_compute_epoch16(const t_cdf_date& date);

// Forms 0 to 3: 01-Jan-2000 12:00:00.000, 20000101.5000000, 20000101120000, 2000-01-01T12:00:00.000Z
std::string cdf_encode_epoch(double epoch, int form);
std::string cdf_encode_epoch(s_cdf_epoch16 epoch, int form);
std::optional<double> cdf_parse_epoch(const std::string& text);  // any of the forms
std::optional<s_cdf_epoch16> cdf_parse_epoch16(const std::string& text);

}  // namespace tq
