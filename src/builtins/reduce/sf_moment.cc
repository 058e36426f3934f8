// MOMENT: mean, variance, skewness and kurtosis of an array; MEAN, STDDEV, SKEWNESS and KURTOSIS return one of them.
// All steps are taken in double precision, and only the results are rounded.
#include "builtins/reduce/tq_fold.h"
#include "session/tq_session.h"

namespace tq {

TQ_KEYWORDS(sf_moment, double, maxmoment, mdev, nan, sdev);
TQ_KEYWORDS(sf_mean, double, nan);
TQ_KEYWORDS(sf_stddev, double, nan);
TQ_KEYWORDS(sf_skewness, double, nan);
TQ_KEYWORDS(sf_kurtosis, double, nan);

namespace {

template <class W>
struct s_moments {
  W mean, variance, skewness, kurtosis;
  W sdev;       // the standard deviation
  double mdev;  // the mean absolute deviation
};

// The first n moments of the elements, of which `used` count.
template <bool skip_nan, class T>
s_moments<work_t<T>> find_moments(const T* x, int32_t n_elems, int32_t used, int n, bool with_mdev) {
  using W = work_t<T>;
  s_moments<W> m{};
  m.mean = fold_all<s_sum, skip_nan>(x, n_elems, [](const T& v) { return W(v); }) / double(used);
  const auto average = [&](int32_t count, auto&& of_deviation) {
    return fold_all<s_sum, skip_nan>(x, n_elems, [&](const T& v) { return of_deviation(W(v) - m.mean); }) /
           double(count);
  };
  if (with_mdev) m.mdev = average(used, [](const W& d) { return std::abs(d); });
  if (n < 2) return m;
  m.variance = average(std::max(used - 1, 0), [](const W& d) { return d * d; });  // no values have none either
  m.sdev = std::sqrt(m.variance);
  if (n < 3) return m;
  if (m.sdev == W(0)) {
    m.skewness = m.kurtosis = 1.0 / m.sdev;
    return m;
  }
  // The order of the divisions decides the rounding.
  m.skewness = average(used, [](const W& d) { return d * (d * d); }) / m.sdev / m.variance;
  if (n < 4) return m;
  m.kurtosis = average(used, [](const W& d) { return (d * d) * (d * d); }) / m.variance / m.variance - 3.0;
  return m;
}

// Hands the first n moments to use(moments, single), where `single` asks for results in single precision.
template <class F>
void with_moments(const s_arg& a, const c_data* is_double, bool skip_nan, int n, bool with_mdev, F&& use) {
  const c_data* const x = a.args[0];
  const int32_t used = count_used(s_fold_args(a, false, skip_nan));
  with_type(x->type, [&](auto e) {
    using T = decltype(e);
    if constexpr (!std::is_same_v<T, std::string>) {
      const bool single = is_double ? !is_double->key_set() : sizeof(T) < sizeof(work_t<T>) || std::is_integral_v<T>;
      const T* const v = x->elems<T>();
      if (skip_nan && !std::is_integral_v<T>) use(find_moments<true>(v, x->nelem(), used, n, with_mdev), single);
      else use(find_moments<false>(v, x->nelem(), used, n, with_mdev), single);
    }
  });
}

void check_elements(const s_arg& a, int fewest) {
  a.args[0]->check_array(s_arg::pos(0));
  a.args[0]->check_num(s_arg::pos(0));
  if (a.args[0]->nelem() < fewest) throw c_error(err_size_mismatch, s_arg::pos(0));
}

void set(c_data* to, double v, bool single) { single ? to->set_f4(float(v)) : to->set_f8(v); }
void set(c_data* to, const std::complex<double>& v, bool single) {
  single ? to->set_c4(std::complex<float>(v)) : to->set_c8(v);
}

// MEAN and its kin, whose keywords are the same: computes the first n moments and returns what pick(moments) chooses.
template <class F>
void one_moment(const s_arg& a, int n, F&& pick) {
  check_elements(a, std::min(n, 2));
  with_moments(a, a.key(sf_mean_key::k_double), a.key_set(sf_mean_key::k_nan), n, false,
               [&](const auto& m, bool single) { set(a.result, pick(m), single); });
}

}  // namespace

void sf_moment(const s_arg& a) {
  check_elements(a, 2);
  const int n = int_key(a, k_maxmoment, 4);
  if (n < 1 || n > 4) throw c_error(err_range, s_arg::key_pos(k_maxmoment));
  const int computed = a.key(k_sdev) ? std::max(n, 2) : n;
  with_moments(a, a.key(sf_moment_key::k_double), a.key_set(sf_moment_key::k_nan), computed, a.key(k_mdev),
               [&](const auto& m, bool single) {
    const double nan = single ? *static_cast<float*>(a.session->get_sysvar_field("VALUES", "F_NAN"))
                              : *static_cast<double*>(a.session->get_sysvar_field("VALUES", "D_NAN"));
    auto missing = m.mean;
    if constexpr (is_complex<decltype(missing)>) missing = {nan, nan};
    else missing = nan;
    c_data mdev, sdev, moment;
    int i = 0;
    for (const auto& v : {m.mean, m.variance, m.skewness, m.kurtosis}) {
      set(&moment, i < n ? v : missing, single);
      const int size = c_data::ms_types[moment.type].size;
      if (!i) a.result->create_vector(moment.type, 4, c_data::no_zero);
      std::memcpy(a.result->elems<char>() + i++ * size, moment.data(), size);
    }
    set(&mdev, m.mdev, single);
    set(&sdev, m.sdev, single);
    a.put({{a.key(k_mdev), &mdev}, {a.key(k_sdev), &sdev}});
  });
}

void sf_mean(const s_arg& a) { one_moment(a, 1, [](const auto& m) { return m.mean; }); }
void sf_stddev(const s_arg& a) { one_moment(a, 2, [](const auto& m) { return m.sdev; }); }
void sf_skewness(const s_arg& a) { one_moment(a, 3, [](const auto& m) { return m.skewness; }); }
void sf_kurtosis(const s_arg& a) { one_moment(a, 4, [](const auto& m) { return m.kurtosis; }); }

}  // namespace tq
