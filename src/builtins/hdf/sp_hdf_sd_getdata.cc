// HDF_SD_GETDATA and HDF_SD_ADDDATA read and write a data set of an HDF file, or a regular section of it.
#include <algorithm>
#include "builtins/hdf/tq_hdf.h"
#include "builtins/tq_holds.h"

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
      : start(dims.size(), 0), stride(dims.size(), 1), count(count), m_a(a), m_dims(dims) {
    // Of a set without dimensions the library wants a start and a count all the same, but no stride.
    start.reserve(1);
    this->count.reserve(1);
  }

  void read_keys() {
    read(k_start, start, [&](size_t i) { return start[i] >= 0 && start[i] < m_dims[i]; });
    if (read(k_stride, stride, [&](size_t i) { return stride[i] >= 1; }))
      for (size_t i = 0; i < m_dims.size(); ++i) count[i] = (m_dims[i] - 1 - start[i]) / stride[i] + 1;
    read(k_count, count, [&](size_t i) {
      return count[i] >= 1 && start[i] + (int64_t(count[i]) - 1) * stride[i] < m_dims[i];
    });
  }
  bool is_whole() const { return count == m_dims; }
  // Copies it out of the elements of the whole set.
  void cut(const char* whole, int size, char* to, size_t dimension = 0, int64_t place = 0) const {
    if (dimension == m_dims.size()) {
      memcpy(to, whole + place * size, size_t(size));
      return;
    }
    int64_t step = size;
    for (size_t i = dimension + 1; i < count.size(); ++i) step *= count[i];
    for (int32 i = 0; i < count[dimension]; ++i)
      cut(whole, size, to + i * step, dimension + 1,
          place * m_dims[dimension] + start[dimension] + int64_t(i) * stride[dimension]);
  }
  int64_t n_elements() const {
    int64_t n = 1;
    for (const int32 c : count)
      if (__builtin_mul_overflow(n, c, &n)) return INT64_MAX;
    return n;
  }

  std::vector<int32> start, stride, count;

private:
  template <class F>
  bool read(int key, std::vector<int32>& numbers, F&& holds) {
    const c_data* k = list_key(m_a, key, int(m_dims.size()));
    if (!k) return false;
    numbers = numbers_of<int32>(k);
    if (!m_a.key_set(k_noreverse)) std::reverse(numbers.begin(), numbers.end());
    for (size_t i = 0; i < numbers.size(); ++i)
      if (!holds(i)) throw c_error(err_range, s_arg::key_pos(key));
    return true;
  }

  const s_arg& m_a;
  const std::vector<int32>& m_dims;
};

// ---- compressed data, which are one stream or divided into chunks ----

static comp_coder_t coder_of(int32 id) {
  comp_coder_t coder = COMP_CODE_NONE;
  return SDgetcomptype(id, &coder) == FAIL ? COMP_CODE_NONE : coder;
}

static bool has_chunks(int32 id) {
  HDF_CHUNK_DEF chunks;
  int32 flags = HDF_NONE;
  return SDgetchunkinfo(id, &chunks, &flags) == FAIL || flags != HDF_NONE;
}

// The library loses its place in some streams: where the file is open for writing, reading a part destroys the rest.
static void read_section(const s_hdf_set& set, c_section& section, int32 type, c_data& values) {
  const comp_coder_t coder = coder_of(set.id);
  const bool is_fragile = coder == COMP_CODE_RLE || coder == COMP_CODE_SKPHUFF;
  if (section.is_whole() || !is_fragile || !c_hdf4::may_change(set.id) || has_chunks(set.id)) {
    c_hdf4::check(SDreaddata(set.id, section.start.data(), section.stride.data(), section.count.data(), values.data()));
    return;
  }
  c_data whole;
  c_hdf4::alloc(&whole, type, set.dims);
  std::vector<int32> start(set.dims.size(), 0), count = set.dims;
  c_hdf4::check(SDreaddata(set.id, start.data(), nullptr, count.data(), whole.data()));
  section.cut(whole.elems<char>(), c_data::ms_types[whole.type].size, values.elems<char>());
}

// Lets compressed data be written, where the library would lose some of them or leave the old ones.
static void prepare_writing(int32 id, const c_section& section) {
  if (coder_of(id) == COMP_CODE_NONE) return;
  intn is_empty = 0;
  if (!section.is_whole() && !has_chunks(id) && SDcheckempty(id, &is_empty) != FAIL && !is_empty)
    throw c_error(err_hdf, "compressed data can only be replaced as a whole");
  c_hdf4::check(SDendaccess(id));  // or it would go on as for reading; the id stays valid
}

// A plain set takes its whole room with the first value. What compressed data and chunks will need nobody knows.
static void check_room(const s_hdf_set& set) {
  int64_t size = c_data::ms_types[c_hdf4::storage(set.type)].size;
  for (const int32 extent : set.dims)
    if (size <= INT32_MAX) size *= extent;
  if (size > INT32_MAX) size = 0;  // larger than any file, it takes only what is written of it
  if (c_hdf4::has_room(set.id, size)) return;
  const bool is_plain = coder_of(set.id) == COMP_CODE_NONE && !has_chunks(set.id);
  int32 compressed = 0, stored = 0;
  if (is_plain) SDgetdatasize(set.id, &compressed, &stored);
  c_hdf4::check(SDendaccess(set.id));  // or the library would write to the wrong place after these questions
  const int64_t more = is_plain ? size - stored : 0;
  if ((is_plain && more <= 0) || c_hdf4::has_room(set.id, more)) return;
  throw c_error(err_hdf, "the file would grow beyond 2 GB, the most that HDF4 files hold");
}

void sp_hdf_sd_getdata(const s_arg& a) {
  check_target(a, 1);
  const s_hdf_set set(c_hdf4::id_arg(a));
  c_section section(a, set.dims, set.dims);
  section.read_keys();
  std::vector<int32> extents = section.count;
  if (!a.key_set(k_noreverse)) std::reverse(extents.begin(), extents.end());
  c_data values;
  const int32 type = c_hdf4::is_text(set.type) ? DFNT_UINT8 : set.type;
  c_hdf4::alloc(&values, type, extents);
  read_section(set, section, type, values);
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

  // The last dimension of the data is the first of the library, but for those of extent 1 that the language drops.
  std::vector<int32> count(set.dims.size(), 1);
  const bool has_size = a.key(k_count) || a.key(k_stride);
  bool is_clear = true;
  if (const c_array_desc* shape = values.value()->shape(); shape && shape->nelem > 1) {
    if (shape->ndim > count.size()) throw c_error(err_too_many_dims, s_arg::pos(1));
    const auto lacking = set.dims.begin() + int(count.size() - shape->ndim);
    const bool are_dropped = std::all_of(set.dims.begin(), lacking, [](int32 size) { return size == 1; });
    std::reverse_copy(shape->dims.begin(), shape->dims.begin() + shape->ndim,
                      count.begin() + (are_dropped ? lacking - set.dims.begin() : 0));
    is_clear = has_size || are_dropped || std::equal(count.begin(), count.begin() + shape->ndim, set.dims.begin());
  }
  for (size_t i = 0; i < count.size() && !a.key(k_count); ++i)
    if (count[i] > set.dims[i]) throw c_error(err_range, s_arg::pos(1));
  c_section section(a, set.dims, count);
  section.read_keys();
  if (section.n_elements() > values.value()->nelem()) throw c_error(err_size_mismatch, s_arg::pos(1));
  c_hdf4::check_writing(id, true);
  prepare_writing(id, section);
  check_room(set);
  warn_of_lost_numbers(a, values.value(), c_hdf4::storage(set.type));
  if (!is_clear) a.machine->warning("the data lie along the last dimensions of the set, COUNT tells where else");
  c_hdf4::check(SDwritedata(id, section.start.data(), section.stride.data(), section.count.data(), elements));
  // Who reads the file meanwhile must find a whole stream: over half of one the library can end the session.
  if (coder_of(id) != COMP_CODE_NONE) c_hdf4::check(SDendaccess(id));
}

}  // namespace tq
