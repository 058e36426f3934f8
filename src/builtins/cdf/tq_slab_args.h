// Arguments that choose a part of a variable, for the routines that move its values.
// Dimensions are counted in the language's order; row-major files list them the other way round.
#pragma once
#include "builtins/cdf/tq_cdf.h"

namespace tq {

// The parts of a variable that the keywords of one call choose.
class c_slab_args {
public:
  c_slab_args(const s_arg& a, const c_cdf_file& file, const s_cdf_variable& v) : m_a(a), m_file(file), m_v(v) {
    slab.index.assign(v.dims.size(), 0);
    slab.interval.assign(v.dims.size(), 1);
    slab.count.assign(v.dims.size(), 1);
  }

  void read_offset(int key) {
    if (read(key, slab.index)) require(key, [&](size_t i) { return slab.index[i] >= 0 && slab.index[i] < size(i); });
  }
  void read_interval(int key) {
    if (read(key, slab.interval)) require(key, [&](size_t i) { return slab.interval[i] >= 1; });
  }
  void read_count(int key) {
    if (!read(key, slab.count)) return;
    require(key, [&](size_t i) { return slab.count[i] >= 1 && slab.count[i] <= up_to_end(i); });
  }
  // From the offset to the end of dimension i.
  int64_t up_to_end(size_t i) const { return (size(i) - 1 - slab.index[i]) / slab.interval[i] + 1; }

  s_cdf_slab slab;

private:
  int64_t size(size_t i) const { return m_v.dims[i]; }

  // False when the keyword is not given, or the variable has no dimensions.
  bool read(int key, std::vector<int64_t>& numbers) const {
    const c_data* k = m_v.dims.empty() ? nullptr : list_key(m_a, key, int(m_v.dims.size()));
    if (!k) return false;
    numbers = c_cdf::reordered(m_file, numbers_of<int64_t>(k));
    return true;
  }
  template <class F>
  void require(int key, F&& holds) const {
    for (size_t i = 0; i < m_v.dims.size(); ++i)
      if (!holds(i)) throw c_error(err_range, s_arg::key_pos(key));
  }

  const s_arg& m_a;
  const c_cdf_file& m_file;
  const s_cdf_variable& m_v;
};

inline s_cdf_variable& variable_arg(const s_arg& a, c_cdf_file& file, int zvariable) {
  const auto [kind, number] = c_cdf::varnum(file, a.args[1], a.key(zvariable));
  return file.variable(kind, number);
}

// The value of a keyword that must pass a test, or what holds without it.
template <class F>
int32_t record_key(const s_arg& a, int key, int32_t otherwise, F&& holds) {
  const int32_t value = int_key(a, key, otherwise);
  if (a.key(key) && !holds(value)) throw c_error(err_range, s_arg::key_pos(key));
  return value;
}

}  // namespace tq
