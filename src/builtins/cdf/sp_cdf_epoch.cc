// The routines for times of CDF files: between values, dates and texts, and between two values.
// An EPOCH is a DOUBLE; an EPOCH16 is a DCOMPLEX, its real part the seconds and its imaginary part the picoseconds.
#include <cmath>
#include "builtins/cdf/tq_cdf.h"
#include "formats/cdf/tq_cdf_epoch.h"

namespace tq {

// Converts CDF times to and from texts and dates, and subtracts or compares two of them; the
// calendar work is left to the cdf_ functions, while arguments and results are handled here. EPOCH
// and EPOCH16 share templates and helpers, and the overloads of set_epoch pick the type of the
// result. When an epoch is computed, the first argument receives it and the others supply the
// date; a breakdown goes the other way.
TQ_KEYWORDS(sf_cdf_encode_epoch, epoch);
TQ_KEYWORDS(sf_cdf_encode_epoch16, epoch);
TQ_KEYWORDS(sf_cdf_epoch_diff, micro_seconds, milli_seconds);
TQ_KEYWORDS(sp_cdf_epoch, breakdown_epoch, compute_epoch);
TQ_KEYWORDS(sp_cdf_epoch16, breakdown_epoch, compute_epoch);

static s_cdf_epoch16 get_epoch16(const c_data* v) { return {v->elems<double>()[0], v->elems<double>()[1]}; }
static void set_epoch(c_data* v, double epoch) { v->set_f8(epoch); }
static void set_epoch(c_data* v, s_cdf_epoch16 epoch) { v->set_c8({epoch.seconds, epoch.picoseconds}); }

// The type must match exactly, with no conversion, because callers read the memory directly as one
// double or a pair of them.
static void check_epoch(const s_arg& a, c_data::e_type t) {
  a.args[0]->check_def(s_arg::pos(0));
  if (a.args[0]->type != t) throw c_error(err_invalid_type, s_arg::pos(0));
  a.args[0]->check_size_one(s_arg::pos(0));
}

// ---- texts ----

static int form_key(const s_arg& a, int key) { return int_key(a, key, 0, 0, cdf_epoch_forms - 1); }

void sf_cdf_encode_epoch(const s_arg& a) {
  check_epoch(a, c_data::DOUBLE);
  a.result->set_sg(cdf_encode_epoch(*a.args[0]->elems<double>(), form_key(a, sf_cdf_encode_epoch_key::k_epoch)));
}

void sf_cdf_encode_epoch16(const s_arg& a) {
  check_epoch(a, c_data::DCOMPLEX);
  a.result->set_sg(cdf_encode_epoch(get_epoch16(a.args[0]), form_key(a, sf_cdf_encode_epoch16_key::k_epoch)));
}

template <class T>
static void parse_epoch(const s_arg& a, std::optional<T> (*parse)(const std::string&)) {
  a.args[0]->check_sg(s_arg::pos(0));
  a.args[0]->check_size_one(s_arg::pos(0));
  // An empty optional stands for a text that can't be read; the message then shows an epoch of
  // zero in forms 0 and 3 as samples.
  const std::optional<T> epoch = parse(*a.args[0]->elems<std::string>());
  if (!epoch)
    throw c_error(err_message, "illegal epoch string, unlike " + cdf_encode_epoch(T{}, 0) + " and " +
                                   cdf_encode_epoch(T{}, 3));
  set_epoch(a.result, *epoch);
}

void sf_cdf_parse_epoch(const s_arg& a) { parse_epoch(a, cdf_parse_epoch); }
void sf_cdf_parse_epoch16(const s_arg& a) { parse_epoch(a, cdf_parse_epoch16); }

// ---- differences ----

// In milliseconds. Large numbers are subtracted first, so that nothing is lost.
static double difference(const s_arg& a) {
  for (int i = 0; i < 2; ++i) {
    a.args[i]->check_def(s_arg::pos(i));
    a.args[i]->check_size_one(s_arg::pos(i));
  }
  // Each argument fills an item in one of these arrays, by its type, and the formula below takes
  // in both.
  s_cdf_epoch16 fine[2];
  double coarse[2] = {0, 0};
  for (int i = 0; i < 2; ++i) {
    if (a.args[i]->type == c_data::DCOMPLEX) fine[i] = get_epoch16(a.args[i]);
    else if (a.args[i]->type == c_data::DOUBLE) coarse[i] = *a.args[i]->elems<double>();
    else throw c_error(err_invalid_type, s_arg::pos(i));
  }
  // With equal types the seconds are subtracted before they are scaled. With mixed types both
  // sides are brought to milliseconds first: an EPOCH16 of 10 seconds less an EPOCH of 9500 gives
  // 10000 - 9500 = 500.
  const double milliseconds = a.args[0]->type == a.args[1]->type
                                  ? (fine[0].seconds - fine[1].seconds) * 1000 + (coarse[0] - coarse[1])
                                  : (1000 * fine[0].seconds + coarse[0]) - (1000 * fine[1].seconds + coarse[1]);
  // A picosecond is 1e-9 milliseconds, so a difference of 2000000000 adds 2.
  return milliseconds + (fine[0].picoseconds - fine[1].picoseconds) * 1e-9;
}

void sf_cdf_epoch_diff(const s_arg& a) {
  const double milliseconds = difference(a);
  // Without either keyword the result stays in milliseconds.
  const bool micro = chosen_key(a, {k_milli_seconds, k_micro_seconds}) == k_micro_seconds;
  a.result->set_f8(micro ? milliseconds * 1000 : milliseconds);
}

void sf_cdf_epoch_compare(const s_arg& a) {
  const double d = difference(a);
  // The comparison is exact, with no tolerance; 1 means that the first epoch is the later one.
  a.result->set_i2(d == 0 ? 0 : d < 0 ? -1 : 1);
}

// ---- dates ----

static void put_date(const s_arg& a, const t_cdf_date& date) {
  // All arguments are tested before the first is stored, so a bad one leaves none of them changed.
  for (int i = 1; i < a.count; ++i) a.args[i]->check_var(s_arg::pos(i));
  for (int i = 1; i < a.count; ++i) a.args[i]->set_i4(int32_t(date[size_t(i - 1)]));
}

static t_cdf_date get_date(const s_arg& a) {
  a.args[0]->check_var(s_arg::pos(0));
  // Parts of the date that are not given stay 0.
  t_cdf_date date{};
  for (int i = 1; i < a.count; ++i) {
    const c_data* v = a.args[i];
    v->check_num(s_arg::pos(i));
    v->check_size_one(s_arg::pos(i));
    // The conversion cuts a fraction, so 15.25 becomes 15; the value is then read again as a
    // double to see whether a warning is due.
    c_data::cvt(v->type, 0, v->data(), c_data::LONG64, 0, &date[size_t(i - 1)]);
    const double given = numbers_of<double>(v)[0];
    if (given != std::trunc(given))
      a.machine->warning("a fraction is cut, as in 15.25 seconds: milliseconds are an argument of their own");
  }
  return date;
}

// Whether an epoch is to be computed from a date, not broken down into one.
static bool is_computing(const s_arg& a) {
  // Serves sp_cdf_epoch16 too, though the key numbers are those of sp_cdf_epoch: the two keyword
  // lists must stay in the same order.
  const int action = chosen_key(a, {sp_cdf_epoch_key::k_breakdown_epoch, sp_cdf_epoch_key::k_compute_epoch});
  if (action < 0) throw c_error(err_message, "action not specified");
  return action == sp_cdf_epoch_key::k_compute_epoch;
}

template <class T>
static void store_epoch(const s_arg& a, const std::optional<T>& epoch) {
  if (!epoch) throw c_error(err_message, "illegal epoch value");
  set_epoch(a.args[0], *epoch);
}

void sp_cdf_epoch16(const s_arg& a) {
  // Computing doesn't look at the old type of the first argument, which is only overwritten.
  if (is_computing(a)) return store_epoch(a, cdf_compute_epoch16(get_date(a)));
  check_epoch(a, c_data::DCOMPLEX);
  put_date(a, cdf_break_down(get_epoch16(a.args[0])));
}

void sp_cdf_epoch(const s_arg& a) {
  // An epoch and seven parts, from year to milliseconds, make 8 arguments; more of them call for
  // the finer parts of an EPOCH16.
  if (a.count > 8) return sp_cdf_epoch16(a);
  if (is_computing(a)) return store_epoch(a, cdf_compute_epoch(get_date(a)));
  check_epoch(a, c_data::DOUBLE);
  put_date(a, cdf_break_down(*a.args[0]->elems<double>()));
}

}  // namespace tq
