// MOMENT: mean, variance, skewness and kurtosis of an array; MEAN, STDDEV, SKEWNESS and KURTOSIS return one of them.
// Composed of whole-array steps, so types and rounding are those of the operators.
#include "builtins/tq_args.h"
#include "session/tq_system.h"

namespace tq {

TQ_KEYWORDS(sf_moment, double, maxmoment, mdev, nan, sdev);
TQ_KEYWORDS(sf_mean, double, nan);
TQ_KEYWORDS(sf_stddev, double, nan);
TQ_KEYWORDS(sf_skewness, double, nan);
TQ_KEYWORDS(sf_kurtosis, double, nan);

void sf_total(const s_arg& a);

namespace {

struct s_moments {
  c_data mean, variance, skewness, kurtosis;
  c_data sdev, mdev;  // deviations: standard and mean absolute
};

class c_moments {
public:
  c_moments(const s_arg& a, c_data* is_double, c_data* skip_nan)
      : m_arg(a), m_machine(a.machine), m_keys{nullptr, nullptr, is_double, skip_nan} {
    a.args[0]->check_array(s_arg::pos(0));
    a.args[0]->check_num(s_arg::pos(0));
    if (a.args[0]->nelem() < 2) throw c_error(err_size_mismatch);
  }

  // The first n moments; the deviations when asked for.
  void compute(int n, bool deviations, s_moments& m) {
    c_data* const x = m_arg.args[0];
    c_data used;
    m_keys[0] = &used;
    sum(x, &m.mean);
    m_keys[0] = nullptr;
    m_machine->bin_minor_div(&m.mean, &used, &m.mean);
    if (n < 2 && !deviations) return;

    c_data d, d2, one_less;
    m_machine->bin_minor_sub(x, &m.mean, &d);
    m_machine->bin_minor_mul(&d, &d, &d2);
    one_less.set_i4(std::max(used.value.i4 - 1, 0));  // no values have no variance either
    average(&d2, &one_less, &m.variance);
    m_machine->una_minor_sqrt(&m.variance, &m.sdev);
    if (deviations) {
      c_data size;
      m_machine->una_minor_abs(&d, &size);
      average(&size, &used, &m.mdev);
    }
    if (n < 3) return;
    if (m.sdev.is_zero()) {
      c_data one;
      one.set_f4(1);
      m_machine->bin_minor_div(&one, &m.sdev, &m.skewness);
      m_machine->bin_minor_div(&one, &m.sdev, &m.kurtosis);
      return;
    }
    // The order of the divisions decides the rounding.
    m_machine->bin_minor_mul(&d, &d2, &d);
    average(&d, &used, &m.skewness);
    m_machine->bin_minor_div(&m.skewness, &m.sdev, &m.skewness);
    m_machine->bin_minor_div(&m.skewness, &m.variance, &m.skewness);
    if (n < 4) return;
    m_machine->bin_minor_mul(&d2, &d2, &d2);
    average(&d2, &used, &m.kurtosis);
    m_machine->bin_minor_div(&m.kurtosis, &m.variance, &m.kurtosis);
    m_machine->bin_minor_div(&m.kurtosis, &m.variance, &m.kurtosis);
    c_data three;
    three.set_f4(3);
    m_machine->bin_minor_sub(&m.kurtosis, &three, &m.kurtosis);
  }

private:
  void sum(c_data* v, c_data* result) {
    s_arg a = m_arg;
    a.count = 1;
    a.args = &v;
    a.keys = m_keys;
    a.n_keys = 4;
    a.result = result;
    sf_total(a);
  }
  void average(c_data* v, c_data* n, c_data* result) {
    sum(v, result);
    m_machine->bin_minor_div(result, n, result);
  }

  const s_arg& m_arg;
  c_machine* m_machine;
  c_data* m_keys[4];  // of TOTAL
};

// The value that stands for moments that were not asked for.
void set_nan(const s_arg& a, c_data::e_type t, c_data* v) {
  const auto f4 = [&] { return *static_cast<float*>(a.session->get_sysvar_field("VALUES", "F_NAN")); };
  const auto f8 = [&] { return *static_cast<double*>(a.session->get_sysvar_field("VALUES", "D_NAN")); };
  switch (t) {
    case c_data::FLOAT: return v->set_f4(f4());
    case c_data::DOUBLE: return v->set_f8(f8());
    case c_data::COMPLEX: return v->set_c4({f4(), f4()});
    default: return v->set_c8({f8(), f8()});
  }
}

// MEAN and its kin, whose keywords are the same: computes the first n moments and returns one value.
void one_moment(const s_arg& a, int n, c_data s_moments::*which) {
  s_moments m;
  c_moments(a, a.key(sf_mean_key::k_double), a.key(sf_mean_key::k_nan)).compute(n, false, m);
  a.result->assign(&(m.*which));
}

}  // namespace

void sf_moment(const s_arg& a) {
  c_moments calculator(a, a.key(sf_moment_key::k_double), a.key(sf_moment_key::k_nan));
  const int n = int_key(a, k_maxmoment, 4);
  if (n < 1 || n > 4) throw c_error(err_range, s_arg::key_pos(k_maxmoment));
  s_moments m;
  calculator.compute(n, a.key(k_mdev) || a.key(k_sdev), m);

  const c_data::e_type t = m.mean.type;
  const int size = c_data::ms_types[t].size;
  a.result->create_vector(t, 4, c_data::no_zero);
  c_data* const moments[] = {&m.mean, &m.variance, &m.skewness, &m.kurtosis};
  for (int i = 0; i < 4; ++i) {
    if (i >= n) set_nan(a, t, moments[i]);
    std::memcpy(a.result->elems<char>() + i * size, moments[i]->data(), size);
  }
  a.put({{a.key(k_mdev), &m.mdev}, {a.key(k_sdev), &m.sdev}});
}

void sf_mean(const s_arg& a) { one_moment(a, 1, &s_moments::mean); }
void sf_stddev(const s_arg& a) { one_moment(a, 2, &s_moments::sdev); }
void sf_skewness(const s_arg& a) { one_moment(a, 3, &s_moments::skewness); }
void sf_kurtosis(const s_arg& a) { one_moment(a, 4, &s_moments::kurtosis); }

}  // namespace tq
