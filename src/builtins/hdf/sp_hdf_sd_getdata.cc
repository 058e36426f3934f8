// HDF_SD_GETDATA and HDF_SD_ADDDATA read and write a data set of an HDF file, or a regular section of it.
#include <algorithm>
#include "builtins/hdf/tq_hdf.h"

namespace tq {

#define TQ_SECTION_KEYS count, noreverse, start, stride
TQ_KEYWORDS(sp_hdf_sd_getdata, TQ_SECTION_KEYS);
namespace {
using namespace sp_hdf_sd_getdata_key;
}
extern const char* const sp_hdf_sd_adddata_keys[] = {TQ_FOR_EACH(TQ_KEYWORD_TEXT, TQ_SECTION_KEYS) nullptr};

// The section that the keywords choose, in the library's order of dimensions.
class c_section {
public:
  c_section(const s_arg& a, const std::vector<int32>& dims, const std::vector<int32>& count)
      : start(dims.size(), 0), stride(dims.size(), 1), count(count), m_a(a), m_dims(dims) {}

  void read_keys() {
    read(k_start, start, [&](size_t i) { return start[i] >= 0 && start[i] < m_dims[i]; });
    if (read(k_stride, stride, [&](size_t i) { return stride[i] >= 1; }))
      for (size_t i = 0; i < m_dims.size(); ++i) count[i] = (m_dims[i] - 1 - start[i]) / stride[i] + 1;
    read(k_count, count, [&](size_t i) {
      return count[i] >= 1 && start[i] + (int64_t(count[i]) - 1) * stride[i] < m_dims[i];
    });
  }
  // Whether it has at most n elements.
  bool fits(int64_t n) const {
    int64_t elements = 1;
    for (const int32 c : count)
      if (__builtin_mul_overflow(elements, c, &elements)) return false;
    return elements <= n;
  }

  std::vector<int32> start, stride, count;

private:
  template <class F>
  bool read(int key, std::vector<int32>& numbers, F&& holds) {
    const c_data* k = m_a.key(key);
    if (!k) return false;
    k->check_def(s_arg::key_pos(key));
    k->check_size(int(m_dims.size()), s_arg::key_pos(key));
    numbers = numbers_of<int32>(k);
    if (!m_a.key_set(k_noreverse)) std::reverse(numbers.begin(), numbers.end());
    for (size_t i = 0; i < numbers.size(); ++i)
      if (!holds(i)) throw c_error(err_range, s_arg::key_pos(key));
    return true;
  }

  const s_arg& m_a;
  const std::vector<int32>& m_dims;
};

void sp_hdf_sd_getdata(const s_arg& a) {
  const s_hdf_set set(c_hdf4::id_arg(a));
  c_section section(a, set.dims, set.dims);
  section.read_keys();
  std::vector<int32> extents = section.count;
  if (!a.key_set(k_noreverse)) std::reverse(extents.begin(), extents.end());
  c_data values;
  c_hdf4::alloc(&values, set.type == DFNT_CHAR8 ? DFNT_UINT8 : set.type, extents);
  c_hdf4::check(
      SDreaddata(set.id, section.start.data(), section.stride.data(), section.count.data(), values.data()));
  if (set.type != DFNT_CHAR8) return a.put(a.args[1], std::move(values));
  c_data texts;
  c_data::cvt_to_string(&values, &texts);
  a.put(a.args[1], std::move(texts));
}

void sp_hdf_sd_adddata(const s_arg& a) {
  const int32 id = c_hdf4::id_arg(a);
  c_hdf_values values(a.args[1], s_arg::pos(1));
  const s_hdf_set set(id);
  void* const elements = values.as(set.type);

  // The last dimension of the data is the first of the library.
  std::vector<int32> count(set.dims.size(), 1);
  if (const c_array_desc* shape = values.value()->shape()) {
    if (shape->ndim > count.size()) throw c_error(err_too_many_dims, s_arg::pos(1));
    std::reverse_copy(shape->dims.begin(), shape->dims.begin() + shape->ndim, count.begin());
  }
  for (size_t i = 0; i < count.size() && !a.key(k_count); ++i)
    if (count[i] > set.dims[i]) throw c_error(err_range, s_arg::pos(1));
  c_section section(a, set.dims, count);
  section.read_keys();
  if (!section.fits(values.value()->nelem())) throw c_error(err_size_mismatch);
  c_hdf4::check_writing(id);
  c_hdf4::check(SDwritedata(id, section.start.data(), section.stride.data(), section.count.data(), elements));
}

}  // namespace tq
