// Room for the records of CDF variables. Extents hold records as they are; those of a compressed variable are packed
// blocks, of which one is in memory.
#include <algorithm>
#include <cstring>
#include "formats/cdf/tq_cdf_file.h"

namespace tq {

static constexpr int64_t most_growth = 1 << 24;  // bytes that are allocated before they are needed
static constexpr int64_t block_bytes = 1 << 18;  // of a compressed variable
static constexpr int64_t pad_chunk = 1 << 20;

// Fills those of the records that have room, which may be none.
void c_cdf_file::pad_records(s_cdf_variable& v, int32_t first, int32_t last) {
  if (first > last) return;
  const int64_t record_bytes = v.record_bytes();
  std::string pads;
  auto e = v.extents.upper_bound(first);
  if (e != v.extents.begin()) --e;
  for (; e != v.extents.end() && e->first <= last; ++e) {
    const int64_t from = std::max(first, e->first), to = std::min(last, e->second.last);
    const int64_t place = e->second.place + m_widths.header() + (from - e->first) * record_bytes;
    const int64_t size = (to - from + 1) * record_bytes, unit = int64_t(v.pad.size());
    if (size > 0 && pads.empty()) {
      pads.resize(size_t(std::max(unit, std::min(size, pad_chunk) / unit * unit)));
      v.fill(pads.data(), int64_t(pads.size()));
      convert(v.type, pads.data(), int64_t(pads.size()));
    }
    for (int64_t at = 0; at < size; at += int64_t(pads.size()))
      write_at(place + at, pads.data(), std::min(size - at, int64_t(pads.size())));
  }
}

c_cdf_file::t_extent c_cdf_file::add_extent(s_cdf_variable& v, int32_t first, int32_t n) {
  s_cdf_extent e;
  e.last = first + n - 1;
  e.size = m_widths.header() + n * v.record_bytes();
  e.place = allocate(e.size);
  return v.extents.emplace(first, e).first;
}

// The extent that holds record `first` and, as far as it reaches, the n - 1 after it.
c_cdf_file::t_extent c_cdf_file::provide_records(s_cdf_variable& v, int32_t first, int32_t n) {
  if (const t_extent e = find_extent(v, first); e != v.extents.end()) return e;
  const auto next = v.extents.upper_bound(first);
  if (next != v.extents.end()) {  // a hole
    n = std::min(n, next->first - first);
    const t_extent e = add_extent(v, first, n);
    pad_records(v, first, std::min(first + n - 1, v.max_rec));
    return e;
  }
  const int64_t record_bytes = v.record_bytes();
  if (!v.extents.empty()) {
    const auto last = std::prev(v.extents.end());
    s_cdf_extent& e = last->second;
    const int64_t more = n * record_bytes;
    if (e.is_new && e.last == first - 1 && e.place + e.size == m_end &&
        (m_widths.offset == 8 || m_end + more <= INT32_MAX)) {
      m_end += more;
      e.size += more;
      e.last += n;
      return last;
    }
  }
  // As many as have been added: files that grow by one record a session must not double in each.
  int64_t together = std::min(v.max_rec + int64_t(1) - v.n_opened, most_growth / record_bytes);
  together = std::max({together, int64_t(n), int64_t(v.blocking)});
  if (!v.rec_varies) together = 1;
  return add_extent(v, first, int32_t(std::min(together, int64_t(INT32_MAX) - first)));
}

// ---- compressed variables ----

int32_t c_cdf_file::block_records(const s_cdf_variable& v) const {
  const int64_t most = INT32_MAX / v.record_bytes(), suitable = block_bytes / v.record_bytes();
  return int32_t(std::max<int64_t>(1, v.blocking ? std::min<int64_t>(v.blocking, most) : suitable));
}

// Brings the extent's records into memory.
void c_cdf_file::load_block(s_cdf_variable& v, t_extent extent) {
  if (v.block_first == extent->first) return;
  flush_block(v);
  v.block_first = -1;
  const s_cdf_extent& e = extent->second;
  const int64_t expected = (int64_t(e.last) - extent->first + 1) * v.record_bytes();
  cdf_require(expected <= INT32_MAX, cdf_decompression_error);
  int64_t place = e.place + m_widths.header(), end = e.place + e.size;
  v.block.clear();
  if (!e.is_packed) {
    v.block.resize(size_t(expected));
    read_at(place, v.block.data(), expected);
  } else {
    std::string fields(size_t(4 + m_widths.offset), 0);
    cdf_require(place + int64_t(fields.size()) <= end, cdf_damaged);
    read_at(place, fields.data(), int64_t(fields.size()));
    place += int64_t(fields.size());
    c_cdf_reader r(fields, m_widths);
    r.skip(1);
    const int64_t size = r.offset();
    cdf_require(size >= 0 && size <= end - place, cdf_damaged);
    end = place + size;
    cdf_unpack(
        v.compression,
        [&](char* data, size_t n) {
          n = size_t(std::min<int64_t>(int64_t(n), end - place));
          read_at(place, data, int64_t(n));
          place += int64_t(n);
          return n;
        },
        [&](const char* data, size_t n) {
          cdf_require(int64_t(v.block.size() + n) <= expected, cdf_decompression_error);
          v.block.append(data, n);
        });
    cdf_require(int64_t(v.block.size()) == expected, cdf_decompression_error);
  }
  v.block_first = extent->first;
}

// Packs the block in memory, if it has changed, into a new place.
void c_cdf_file::flush_block(s_cdf_variable& v) {
  if (!v.block_changed) return;
  std::string packed;
  size_t at = 0;
  cdf_pack(
      v.compression,
      [&](char* data, size_t n) {
        n = std::min(n, v.block.size() - at);
        memcpy(data, v.block.data() + at, n);
        at += n;
        return n;
      },
      [&](const char* data, size_t n) { packed.append(data, n); });

  s_cdf_extent& e = v.extents.at(v.block_first);
  free_extent(e);
  c_cdf_writer w(0, m_widths);
  w.begin(cdf_compressed_values);
  w.number(0);
  w.offset(int64_t(packed.size()));
  w.data(packed);
  w.end();
  e.size = int64_t(w.bytes().size());
  e.place = allocate(e.size);
  e.is_packed = e.is_new = true;
  write_at(e.place, w.bytes().data(), e.size);
  v.block_changed = false;
}

// The extent of the block that holds record `first` and as many of the n - 1 after it as belong to it.
c_cdf_file::t_extent c_cdf_file::provide_block(s_cdf_variable& v, int32_t first, int32_t n) {
  t_extent e = find_extent(v, first);
  if (e == v.extents.end()) {
    const auto next = v.extents.upper_bound(first);
    const int32_t room = next == v.extents.end() ? INT32_MAX : next->first;
    const int64_t n_block = v.rec_varies ? block_records(v) : 1;
    const auto before = next == v.extents.begin() ? v.extents.end() : std::prev(next);
    if (before != v.extents.end() && first - before->first < n_block) {
      e = before;
      load_block(v, e);
    } else {
      flush_block(v);
      e = v.extents.emplace(first, s_cdf_extent{first - 1}).first;
      v.block_first = first;
      v.block.clear();
    }
    const int64_t last = std::min({e->first + n_block, int64_t(room), int64_t(first) + n}) - 1;
    e->second.last = int32_t(last);
    const size_t old_size = v.block.size(), size = size_t((last - e->first + 1) * v.record_bytes());
    v.block.resize(size);
    v.fill(v.block.data() + old_size, int64_t(size - old_size));
    convert(v.type, v.block.data() + old_size, int64_t(size - old_size));
  }
  load_block(v, e);
  v.block_changed = true;
  return e;
}

// ---- room that is asked for ----

// Returns whether some of the records had room already.
int c_cdf_file::allocate_records(s_cdf_variable& v, int32_t n) {
  cdf_require(n >= 1, cdf_bad_rec_count);
  cdf_require(!v.compression.type, cdf_cannot_allocate);
  begin_change();
  const bool had_some = !v.extents.empty();
  if (!v.rec_varies) n = 1;
  for (int32_t first = 0; first < n;) first = provide_records(v, first, n - first)->second.last + 1;
  v.n_allocated = std::max(v.n_allocated, n);
  return had_some ? cdf_already_allocated : cdf_ok;
}

void c_cdf_file::write_initial_records(s_cdf_variable& v, int32_t n) {
  cdf_require(v.max_rec < 0, cdf_cannot_change);
  cdf_require(n >= 0, cdf_bad_initial_recs);
  begin_change();
  if (!v.rec_varies) n = std::min(n, 1);
  for (int32_t first = 0; first < n;)
    first = (v.compression.type ? provide_block(v, first, n - first) : provide_records(v, first, n - first))
                ->second.last + 1;
  if (!v.compression.type) pad_records(v, 0, n - 1);
  v.max_rec = n - 1;
}

}  // namespace tq
