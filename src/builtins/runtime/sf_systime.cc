// SYSTIME([seconds [, time]]): the time as text, in seconds since 1970, or as a Julian date.
#include <ctime>
#include "core/tq_clock.h"
#include "builtins/tq_args.h"

namespace tq {

TQ_KEYWORDS(sf_systime, julian, seconds, utc);

void sf_systime(const s_arg& a) {
  constexpr double seconds_per_day = 86400, julian_1970 = 2440587.5;
  if (a.key_set(k_julian)) return a.result->set_f8(c_clock::wall() / seconds_per_day + julian_1970);
  if (a.key(k_seconds) ? a.key_set(k_seconds) : a.count && a.args[0]->key_set())
    return a.result->set_f8(c_clock::wall());

  time_t time = std::time(nullptr);
  if (a.count > 1) {
    a.args[1]->check_scalar(s_arg::pos(1));
    time = a.args[1]->type == c_data::ULONG ? a.args[1]->value.u4 : a.args[1]->cvt_u4_conv();
  }
  std::string date = std::asctime((a.key_set(k_utc) ? std::gmtime : std::localtime)(&time));  // in the zone of TZ now
  date.pop_back();  // the line end
  a.result->set_sg(date);
}

}  // namespace tq
