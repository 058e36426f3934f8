// Values of CDF variables: hyperslabs between memory and the records of the file, which are written as they come, or
// kept as a block in memory where the variable is compressed.
#include <algorithm>
#include <cstring>
#include "formats/cdf/tq_cdf_file.h"

namespace tq {

static constexpr int64_t chunk = 1 << 20;           // bytes that are converted or gathered at a time
static constexpr int64_t max_record = int64_t(1) << 40;

int64_t s_cdf_variable::record_bytes() const {
  int64_t n = value_bytes();
  for (size_t i = 0; i < dims.size(); ++i) {
    if (dim_varies[i]) n *= dims[i];
    if (n > max_record) return 0;
  }
  return n;
}

// ---- byte order ----

bool c_cdf_file::is_big_endian() const {
  switch (encoding) {
    case 1: case 2: case 5: case 7: case 9: case 11: case 12: case 18: return true;
    case 4: case 6: case 13: case 16: case 17: case 19: return false;
    default: cdf_fail(cdf_bad_encoding);
  }
}

template <class T>
static void swap_bytes(char* values, int64_t n_bytes) {
  for (char* p = values; p < values + n_bytes; p += sizeof(T)) {
    T v;
    memcpy(&v, p, sizeof v);
    if constexpr (sizeof v == 2) v = __builtin_bswap16(v);
    else if constexpr (sizeof v == 4) v = __builtin_bswap32(v);
    else v = __builtin_bswap64(v);
    memcpy(p, &v, sizeof v);
  }
}

// Between this machine's byte order and the file's.
void c_cdf_file::convert(int type, char* values, int64_t n_bytes) const {
  if (!is_big_endian()) return;
  switch (cdf_type_size(type)) {
    case 2: return swap_bytes<uint16_t>(values, n_bytes);
    case 4: return swap_bytes<uint32_t>(values, n_bytes);
    case 8: case 16: return swap_bytes<uint64_t>(values, n_bytes);
  }
}

std::string c_cdf_file::converted(int type, std::string values) const {
  convert(type, values.data(), int64_t(values.size()));
  return values;
}

template <class T>
static void clear_negative_zeros(char* values, int64_t n_bytes) {
  for (char* p = values; p < values + n_bytes; p += sizeof(T)) {
    T v;
    memcpy(&v, p, sizeof v);
    if (v == 0) memset(p, 0, sizeof v);
  }
}

static void clear_negative_zeros(int type, char* values, int64_t n_bytes) {
  if (type == cdf_real4 || type == cdf_float) clear_negative_zeros<float>(values, n_bytes);
  else if (type == cdf_real8 || type == cdf_double) clear_negative_zeros<double>(values, n_bytes);
}

template <class T>
static std::string bytes_of(T v) {
  return std::string(reinterpret_cast<const char*>(&v), sizeof v);
}

// Values that hardly occur, and blanks in texts.
std::string cdf_default_pad(int type) {
  switch (type) {
    case 1: case 41: return bytes_of(int8_t(-127));
    case 2: return bytes_of(int16_t(-32767));
    case 4: return bytes_of(int32_t(-2147483647));
    case 11: return bytes_of(uint8_t(254));
    case 12: return bytes_of(uint16_t(65534));
    case 14: return bytes_of(uint32_t(4294967294));
    case 8: case 33: return bytes_of(INT64_MIN + 1);
    case cdf_real4: case cdf_float: return bytes_of(-1e30f);
    case cdf_real8: case cdf_double: return bytes_of(-1e30);
    case cdf_char: case cdf_uchar: return " ";
    default: return std::string(size_t(cdf_type_size(type)), '\0');  // times: the beginning of year 0
  }
}

void s_cdf_variable::fill(char* values, int64_t n_bytes) const {
  const int64_t size = int64_t(pad.size());
  for (int64_t at = 0; at < n_bytes; at += size) memcpy(values + at, pad.data(), size_t(size));
}

// ---- hyperslabs ----

// The box that a hyperslab cuts out of each record, its dimensions from the slowest to the fastest. Level k stands for
// the part of it below dimension k; the last level is one value.
class c_cdf_file::c_box {
public:
  c_box(const s_cdf_variable& v, const s_cdf_slab& slab, bool row_major) {
    n = int(v.dims.size());
    bytes[n] = span[n] = v.value_bytes();
    whole[n] = true;
    int64_t stride = bytes[n];
    for (int k = n - 1; k >= 0; --k) {
      const size_t d = size_t(row_major ? k : n - 1 - k);
      const int64_t index = slab.index[d], interval = slab.interval[d];
      count[k] = slab.count[d];
      cdf_require(index >= 0 && index < v.dims[d], cdf_bad_dim_index);
      cdf_require(count[k] >= 1 && interval >= 1 && (count[k] - 1) <= (v.dims[d] - 1 - index) / interval,
                  cdf_bad_dim_count);
      step[k] = v.dim_varies[d] ? interval * stride : 0;
      if (v.dim_varies[d]) start += index * stride;
      if (v.dim_varies[d]) stride *= v.dims[d];
      bytes[k] = count[k] * bytes[k + 1];
      span[k] = (count[k] - 1) * step[k] + span[k + 1];
      whole[k] = whole[k + 1] && (count[k] == 1 || step[k] == bytes[k + 1]);
    }
    is_record = whole[0] && bytes[0] == stride;
  }

  // Between the values in memory and the place of level k in a record that is in memory too.
  void copy(int k, char* record, char* values, bool writing) const {
    if (whole[k]) {
      memcpy(writing ? record : values, writing ? values : record, size_t(bytes[k]));
      return;
    }
    for (int64_t i = 0; i < count[k]; ++i) copy(k + 1, record + i * step[k], values + i * bytes[k + 1], writing);
  }

  int n;
  int64_t start = 0;  // bytes before it in the record
  int64_t count[cdf_max_dims], step[cdf_max_dims];  // step in bytes of the record
  int64_t bytes[cdf_max_dims + 1], span[cdf_max_dims + 1];  // in memory, and from first to last byte in the record
  bool whole[cdf_max_dims + 1];  // lies in the record as in memory
  bool is_record;
};

// The same between memory and the file, with as few transfers as are sensible.
void c_cdf_file::transfer(const c_box& box, int k, int64_t place, char* values, bool writing) {
  if (box.whole[k]) {
    if (writing) write_at(place, values, box.bytes[k]);
    else read_at(place, values, box.bytes[k]);
    return;
  }
  if (box.span[k] > chunk) {
    for (int64_t i = 0; i < box.count[k]; ++i)
      transfer(box, k + 1, place + i * box.step[k], values + i * box.bytes[k + 1], writing);
    return;
  }
  std::string part(size_t(box.span[k]), 0);
  read_at(place, part.data(), box.span[k]);
  box.copy(k, part.data(), values, writing);
  if (writing) write_at(place, part.data(), box.span[k]);
}

// The extent that holds the record, or the end.
c_cdf_file::t_extent c_cdf_file::find_extent(s_cdf_variable& v, int32_t record) {
  auto e = v.extents.upper_bound(record);
  if (e == v.extents.begin()) return v.extents.end();
  --e;
  return e->second.last >= record ? e : v.extents.end();
}

static void test_records(const s_cdf_slab& slab) {
  cdf_require(slab.rec_start >= 0, cdf_bad_rec_num);
  cdf_require(slab.rec_count >= 1 && slab.rec_interval >= 1, cdf_bad_rec_count);
  cdf_require(slab.rec_count - 1 <= (INT32_MAX - 1 - slab.rec_start) / slab.rec_interval, cdf_bad_rec_num);
}

int c_cdf_file::read(s_cdf_variable& v, const s_cdf_slab& slab, void* values) {
  test_records(slab);
  const c_box box(v, slab, row_major);
  const int64_t record_bytes = v.record_bytes();
  const bool converts = is_big_endian() || m_zero_mode;
  int status = cdf_ok;
  char* out = static_cast<char*>(values);
  for (int32_t i = 0, n; i < slab.rec_count; i += n, out += n * box.bytes[0]) {
    const int32_t record = v.rec_varies ? slab.rec_start + i * slab.rec_interval : 0;
    n = 1;
    const t_extent e = record <= v.max_rec ? find_extent(v, record) : v.extents.end();
    if (e == v.extents.end()) {
      read_missing(v, record, box, out);
      status = cdf_virtual_record;
      continue;
    }
    if (box.is_record && slab.rec_interval == 1 && v.rec_varies) {
      n = std::min({slab.rec_count - i, e->second.last - record + 1, v.max_rec - record + 1});
      if (converts) n = std::min(n, int32_t(std::max<int64_t>(1, chunk / record_bytes)));
    }
    const int64_t at = int64_t(record - e->first) * record_bytes + box.start;
    if (v.compression.type) {
      load_block(v, e);
      if (n > 1) memcpy(out, v.block.data() + at, size_t(n * record_bytes));
      else box.copy(0, v.block.data() + at, out, false);
    } else {
      const int64_t place = e->second.place + m_widths.header() + at;
      if (n > 1) read_at(place, out, n * record_bytes);
      else transfer(box, 0, place, out, false);
    }
    convert(v.type, out, n * box.bytes[0]);
    if (m_zero_mode) clear_negative_zeros(v.type, out, n * box.bytes[0]);
  }
  return status;
}

// Values of a record that was never written.
void c_cdf_file::read_missing(s_cdf_variable& v, int32_t record, const c_box& box, char* values) {
  auto e = v.extents.upper_bound(std::min(record, v.max_rec));
  if (v.repeats_last && record <= v.max_rec && e != v.extents.begin()) {
    --e;
    const int64_t at = int64_t(e->second.last - e->first) * v.record_bytes() + box.start;
    if (v.compression.type) {
      load_block(v, e);
      box.copy(0, v.block.data() + at, values, false);
    } else {
      transfer(box, 0, e->second.place + m_widths.header() + at, values, false);
    }
    return convert(v.type, values, box.bytes[0]);
  }
  v.fill(values, box.bytes[0]);
}

void c_cdf_file::write(s_cdf_variable& v, const s_cdf_slab& slab, const void* values) {
  test_records(slab);
  const c_box box(v, slab, row_major);
  begin_change();
  const int64_t record_bytes = v.record_bytes();
  const bool converts = is_big_endian() || m_zero_mode, is_packed = v.compression.type;
  std::string copy;
  const char* in = static_cast<const char*>(values);
  for (int32_t i = 0, n; i < slab.rec_count; i += n, in += n * box.bytes[0]) {
    const int32_t record = v.rec_varies ? slab.rec_start + i * slab.rec_interval : 0;
    n = box.is_record && slab.rec_interval == 1 && v.rec_varies ? slab.rec_count - i : 1;
    if (converts) n = std::min(n, int32_t(std::max<int64_t>(1, chunk / record_bytes)));
    const t_extent e = is_packed ? provide_block(v, record, n) : provide_records(v, record, n);
    n = std::min(n, e->second.last - record + 1);

    char* from = const_cast<char*>(in);  // what moves values both ways wants them writable
    if (converts) {
      copy.assign(in, size_t(n * box.bytes[0]));
      if (m_zero_mode) clear_negative_zeros(v.type, copy.data(), int64_t(copy.size()));
      convert(v.type, copy.data(), int64_t(copy.size()));
      from = copy.data();
    }
    const int64_t at = int64_t(record - e->first) * record_bytes + box.start;
    if (!is_packed) {
      pad_records(v, v.max_rec + 1, box.is_record ? record - 1 : record);
      const int64_t place = e->second.place + m_widths.header() + at;
      if (n > 1) write_at(place, from, n * record_bytes);
      else transfer(box, 0, place, from, true);
    } else if (n > 1) {
      memcpy(v.block.data() + at, from, size_t(n * record_bytes));
    } else {
      box.copy(0, v.block.data() + at, from, true);
    }
    v.max_rec = std::max(v.max_rec, record + n - 1);
  }
}

}  // namespace tq
