// Reads what describes a CDF file: records that refer to each other by their places in the file.
// No two records of a sound file overlap, so all that are visited are together no larger than the file. That bounds the
// memory that is taken, and ends every list that leads back into itself.
#include <algorithm>
#include "formats/cdf/tq_cdf_file.h"

namespace tq {

// Loading starts in load(), which follows the file's references from the descriptor to variables
// and attributes and fills the members that hold them. Each record that is followed passes
// load_header(), which checks that it lies in the file, takes its size from m_unread and notes its
// place in m_found. The widths must be settled before the first offset is read, and r_dims before
// the variables that copy it. find_gaps() comes last, as it needs all of m_found. cdf_type_size()
// gives 0 for an unknown type, which the loaders refuse as damage.
int cdf_type_size(int type) {
  switch (type) {
    case 1: case 11: case 41: case cdf_char: case cdf_uchar: return 1;
    case 2: case 12: return 2;
    case 4: case 14: case cdf_real4: case cdf_float: return 4;
    case 8: case 33: case cdf_real8: case cdf_epoch: case cdf_double: return 8;  // 33: nanoseconds, type TT2000
    case cdf_epoch16: return 16;
    default: return 0;
  }
}

void c_cdf_file::load() {
  std::string magic(8, 0);
  m_end = lseek(m_fd, 0, SEEK_END);
  m_unread = m_end;
  read_at(0, magic.data(), 8);
  c_cdf_reader r(magic, m_widths);
  const uint32_t format = uint32_t(r.number()), storage = uint32_t(r.number());
  cdf_require(format == 0xcdf30001 || format == 0xcdf26002, cdf_not_a_cdf);
  cdf_require(storage == 0x0000ffff || storage == 0xcccc0001, cdf_damaged);
  // Must come before any record is read, since offsets and names change width with it; the two
  // magic numbers take 4 bytes each either way.
  if (format == 0xcdf26002) m_widths = cdf_version2;
  if (storage == 0xcccc0001) {
    unpack_file();
    // The limits are taken again from the unpacked data, and places noted until now are dropped,
    // as they do not apply to it.
    m_end = lseek(m_fd, 0, SEEK_END);
    m_unread = m_end;
    m_found.clear();
    m_outdated.clear();
  }

  c_cdf_reader global = load_record(load_descriptor(), cdf_global_descriptor);
  // Braced initialisers are evaluated from left to right, so the two offsets are taken in the
  // order of the record.
  const int64_t variables[2] = {global.offset(), global.offset()}, attributes = global.offset();
  global.offset();  // end of the file
  const int32_t n_r = global.number(), n_attributes = global.number();
  global.skip(1);
  const int32_t n_dims = global.number(), n_z = global.number();
  global.offset();  // unused records
  global.skip(1);
  m_leap_seconds = global.number();
  global.skip(1);
  cdf_require(n_dims >= 0 && n_dims <= cdf_max_dims, cdf_damaged);
  for (int i = 0; i < n_dims; ++i) {
    r_dims.push_back(global.number());
    cdf_require(r_dims.back() >= 1, cdf_damaged);
  }
  load_variables(variables[cdf_r], n_r, cdf_r);
  load_variables(variables[cdf_z], n_z, cdf_z);
  load_attributes(attributes, n_attributes);
  find_gaps();
}

// Size and type of the record at a place, all of which must lie in the file.
int64_t c_cdf_file::load_header(int64_t place, int32_t& type) {
  const int header = m_widths.header();
  // The magic numbers fill the first 8 bytes. A place of 0, where a list ends before its count is
  // reached, fails here too.
  cdf_require(place >= 8 && place <= m_end - header, cdf_damaged);
  std::string bytes(size_t(header), 0);
  read_at(place, bytes.data(), header);
  c_cdf_reader r(bytes, m_widths);
  const int64_t size = r.offset();
  type = r.number();
  // A size below the header would give load_record() a negative payload. Comparing with m_end -
  // place avoids a sum that a huge size could overflow.
  cdf_require(size >= header && size <= m_end - place, cdf_damaged);
  cdf_require(size <= m_unread, cdf_damaged);
  // Each visit costs at least a header, so a circular list runs out: in a file of 1000 bytes a
  // record of 300 can be visited three times at most.
  m_unread -= size;
  m_found.push_back({place, size});
  const bool lasts = type == cdf_values || type == cdf_compressed_values;
  if (!lasts) m_outdated.push_back({place, size});
  return size;
}

c_cdf_reader c_cdf_file::load_record(int64_t place, int32_t type) {
  int32_t found;
  const int64_t size = load_header(place, found);
  cdf_require(found == type, cdf_damaged);
  // Holds only what follows size and type, so the caller's first read gives the field after them.
  std::string bytes(size_t(size - m_widths.header()), 0);
  read_at(place + m_widths.header(), bytes.data(), int64_t(bytes.size()));
  return c_cdf_reader(std::move(bytes), m_widths);
}

// Returns where the global descriptor is.
int64_t c_cdf_file::load_descriptor() {
  c_cdf_reader r = load_record(8, cdf_descriptor);
  const int64_t next = r.offset();
  version = r.number();
  release = r.number();
  encoding = r.number();
  const int32_t flags = r.number();
  r.skip(2);
  increment = r.number();
  r.skip(2);
  copyright = r.text(256);
  row_major = flags & 1;
  cdf_require(flags & 2, cdf_bad_format);
  is_big_endian();  // refuses encodings that are unknown or not supported
  return next;
}

void c_cdf_file::load_attributes(int64_t place, int32_t n) {
  // The count decides how many records are followed, and each must carry its position in the list
  // as its number.
  for (int32_t i = 0; i < n; ++i) {
    c_cdf_reader r = load_record(place, cdf_attribute);
    place = r.offset();
    const int64_t gr_entries = r.offset();
    const int32_t scope = r.number();
    cdf_require(r.number() == i, cdf_damaged);
    r.skip(3);
    const int64_t z_entries = r.offset();
    r.skip(3);
    s_cdf_attribute& a = m_attributes.emplace_back();
    a.name = r.name();
    a.is_global = scope == 1 || scope == 3;  // 3 and 4: only assumed
    load_entries(gr_entries, i, a, cdf_r);
    load_entries(z_entries, i, a, cdf_z);
  }
}

void c_cdf_file::load_entries(int64_t place, int32_t number, s_cdf_attribute& a, e_cdf_kind kind) {
  // Unlike the attributes, entries come without a count here: a place of 0 or less ends the list.
  while (place > 0) {
    c_cdf_reader r = load_record(place, kind == cdf_z ? cdf_z_entry : cdf_gr_entry);
    place = r.offset();
    cdf_require(r.number() == number, cdf_damaged);
    s_cdf_entry e;
    e.type = r.number();
    const int32_t entry = r.number();
    e.n_elems = r.number();
    r.skip(5);
    // Text may be empty; other types need an element. The product below is at most 16 times an
    // int32, which 64 bits hold.
    cdf_require(entry >= 0 && cdf_type_size(e.type) && e.n_elems >= (cdf_is_text(e.type) ? 0 : 1), cdf_damaged);
    const int64_t size = int64_t(e.n_elems) * cdf_type_size(e.type);
    e.value = converted(e.type, std::string(r.bytes(size), size_t(size)));
    // emplace() reports a number that is already there, so each entry number can occur once per
    // kind.
    cdf_require(a.entries[kind].emplace(entry, std::move(e)).second, cdf_damaged);
  }
}

void c_cdf_file::load_variables(int64_t place, int32_t n, e_cdf_kind kind) {
  std::map<int32_t, s_cdf_variable> found;
  for (int32_t i = 0; i < n; ++i) {
    int32_t number;
    c_cdf_reader r = load_record(place, kind == cdf_z ? cdf_z_variable : cdf_r_variable);
    s_cdf_variable v = load_variable(r, kind, place, number);
    // If n numbers are distinct and within 0 to n - 1, none is missing. The map sorts them, so a
    // variable's index is its number: 2, 0, 1 are stored as 0, 1, 2.
    cdf_require(number >= 0 && number < n && found.emplace(number, std::move(v)).second, cdf_damaged);
  }
  for (auto& [number, v] : found) m_variables[kind].push_back(std::move(v));
}

// Takes the fields strictly in the order of the record, as the reader only moves forward. `next`
// is the caller's place, which is thereby moved on to the following variable.
s_cdf_variable c_cdf_file::load_variable(c_cdf_reader& r, e_cdf_kind kind, int64_t& next, int32_t& number) {
  s_cdf_variable v;
  next = r.offset();
  v.type = r.number();
  // -1 stands for no records; lower numbers are raised to it.
  v.max_rec = std::max(r.number(), -1);
  v.n_opened = v.max_rec + 1;
  const int64_t index = r.offset();
  r.offset();  // last index record
  const int32_t flags = r.number(), sparse = r.number();
  r.skip(3);
  v.n_elems = r.number();
  number = r.number();
  const int64_t method = r.offset();
  v.blocking = std::max(r.number(), 0);
  v.name = r.name();
  // The limit keeps the bytes of a value within an int32 even for 16-byte elements: 134217727 * 16
  // = 2147483632.
  cdf_require(cdf_type_size(v.type) && v.n_elems >= 1 && v.n_elems <= INT32_MAX / 16, cdf_damaged);

  if (kind == cdf_r) v.dims = r_dims;
  // A z variable brings its own count and sizes; an r variable shares r_dims, and its record holds
  // only which dimensions vary.
  const int32_t n_dims = kind == cdf_z ? r.number() : int32_t(r_dims.size());
  cdf_require(n_dims >= 0 && n_dims <= cdf_max_dims, cdf_damaged);
  for (int i = 0; kind == cdf_z && i < n_dims; ++i) v.dims.push_back(r.number());
  for (int i = 0; i < n_dims; ++i) v.dim_varies.push_back(r.number());
  for (int32_t size : v.dims) cdf_require(size >= 1, cdf_damaged);
  // load_extent() and the code that makes room divide by this.
  cdf_require(v.record_bytes() > 0, cdf_damaged);

  v.rec_varies = flags & 1;
  v.repeats_last = sparse == 2;
  if (flags & 2) v.pad = converted(v.type, std::string(r.bytes(v.value_bytes()), size_t(v.value_bytes())));
  else v.pad = cdf_default_pad(v.type);
  // Has to precede the index, because load_extent() judges packed extents by v.compression.
  if (flags & 4) v.compression = load_compression(method);
  if (index > 0) load_index(index, v);
  return v;
}

s_cdf_compression c_cdf_file::load_compression(int64_t place) {
  c_cdf_reader r = load_record(place, cdf_compression_parameters);
  s_cdf_compression how;
  how.type = r.number();
  r.skip(1);
  const bool has_level = r.number() > 0 && how.type == s_cdf_compression::gzip;
  // A level outside the range is clamped, so 0 becomes 1 and 12 becomes 9; without a parameter it
  // is 5.
  if (has_level) how.level = std::clamp(r.number(), 1, 9);
  else if (how.type == s_cdf_compression::gzip) how.level = 5;
  cdf_require(how.type == s_cdf_compression::rle || how.type == s_cdf_compression::gzip, cdf_unknown_compression);
  return how;
}

// The places of a variable's records: lists of index records, which may lead to further ones.
void c_cdf_file::load_index(int64_t place, s_cdf_variable& v) {
  // A stack in place of recursion, so deep trees cannot exhaust the call stack. The order of
  // visits doesn't matter, since v.extents sorts by first record.
  std::vector<int64_t> pending{place};
  while (!pending.empty()) {
    place = pending.back();
    pending.pop_back();
    c_cdf_reader r = load_record(place, cdf_index);
    ++v.n_index_records;
    if (const int64_t next = r.offset(); next > 0) pending.push_back(next);
    const int32_t n = r.number(), n_used = r.number();
    cdf_require(n_used >= 0 && n_used <= n, cdf_damaged);
    // Takes all n numbers from the record but returns only those used, so that the next array
    // starts at the right byte: with n = 10 and n_used = 3, 40 bytes are passed and 3 numbers
    // returned.
    const auto numbers = [&] {
      c_cdf_reader list(std::string(r.bytes(int64_t(n) * 4), size_t(n) * 4), m_widths);
      std::vector<int32_t> out;
      for (int32_t i = 0; i < n_used; ++i) out.push_back(list.number());
      return out;
    };
    const std::vector<int32_t> first = numbers(), last = numbers();
    for (int32_t i = 0; i < n_used; ++i) load_extent(r.offset(), first[size_t(i)], last[size_t(i)], v, pending);
  }
  int32_t end = -1;
  // Extents may leave holes but not overlap: 0-9 and 20-29 pass, while 0-9 and 5-14 fail, as 5 is
  // not above 9.
  for (const auto& [first, e] : v.extents) {
    cdf_require(first > end, cdf_damaged);
    end = e.last;
  }
}

void c_cdf_file::load_extent(int64_t place, int32_t first, int32_t last, s_cdf_variable& v,
                             std::vector<int64_t>& below) {
  int32_t type;
  const int64_t unread = m_unread, size = load_header(place, type);
  if (type == cdf_index) {  // its turn will come
    // load_index() will load this record in full and count it then. Without undoing the first
    // count it would use up m_unread twice and look like an overlap to find_gaps().
    m_unread = unread;
    m_found.pop_back();
    m_outdated.pop_back();
    return below.push_back(place);
  }
  s_cdf_extent e{last, place, size, type == cdf_compressed_values, false};
  cdf_require((e.is_packed || type == cdf_values) && first >= 0 && last >= first, cdf_damaged);
  // The most bytes that the extent can yield. A gzip payload of 100 bytes gives at most 103200, so
  // with records of 8 bytes it can claim no more than 12900. This refuses absurd ranges before
  // memory is taken for them.
  const int64_t there = (size - m_widths.header()) * (e.is_packed ? v.compression.max_ratio() : 1);
  cdf_require(!e.is_packed || v.compression.type, cdf_damaged);
  cdf_require(there / v.record_bytes() >= int64_t(last) - first + 1, cdf_damaged);
  cdf_require(v.extents.emplace(first, e).second, cdf_damaged);
}

// What lies between the records found can be written again, but for the beginning of the file, and what would leave no
// room for a record behind it. Where records overlap nothing can.
void c_cdf_file::find_gaps() {
  std::sort(m_found.begin(), m_found.end());
  m_start = start_size();
  int64_t end = 8;
  for (const auto& [place, size] : m_found) {
    // With records at 8-320 and 400-500, the 80 bytes from 320 become a gap, unless 320 is too
    // near the beginning; then they are listed as outdated.
    if (place > end && end < m_start + m_widths.header()) m_outdated.push_back({end, place - end});
    else if (place > end) m_gaps[end] = place - end;
    if (place < end) m_may_write = false;
    // An overlapping record may end before the one in front of it, so the end must not move back.
    end = std::max(end, place + size);
  }
  // Bytes behind the last record found no longer count as part of the file.
  m_end = end;
  m_found = {};
}

}  // namespace tq
