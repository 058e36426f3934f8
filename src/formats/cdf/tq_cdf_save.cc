// Writes what describes a CDF file. Only the beginning, which leads to the rest, is written over the old one. It
// includes the global descriptor, as many readers expect that right behind the first record.
#include <unistd.h>
#include <algorithm>
#include "formats/cdf/tq_cdf_file.h"

namespace tq {

// Joins neighbours, and cuts off what is free at the end.
static void join_gaps(std::map<int64_t, int64_t>& gaps, int64_t& end) {
  for (auto gap = gaps.begin(); gap != gaps.end(); ++gap)
    for (auto next = std::next(gap); next != gaps.end() && next->first == gap->first + gap->second;
         next = gaps.erase(next))
      gap->second += next->second;
  if (const auto last = gaps.rbegin(); last != gaps.rend() && last->first + last->second == end) {
    end = last->first;
    gaps.erase(end);
  }
}

void c_cdf_file::save() {
  const auto show_again = [](c_cdf_file* file) { file->show_as_z(); };
  show_as_stored();
  const std::unique_ptr<c_cdf_file, decltype(show_again)> shown(this, show_again);
  for (auto& variables : m_variables)
    for (s_cdf_variable& v : variables) {
      clear_start(v);
      finish_extents(v);
    }
  join_gaps(m_gaps, m_end);
  mark_gaps();
  s_heads heads;
  const int64_t size = int64_t(descriptions(0, heads).size()), base = allocate(size);
  const std::string bytes = descriptions(base, heads);
  write_at(base, bytes.data(), size);

  std::map<int64_t, int64_t> gaps = m_gaps;
  for (const auto& [place, old_size] : m_outdated)
    if (const int64_t from = std::max(place, m_start); from < place + old_size) gaps[from] = place + old_size - from;
  int64_t end = m_end;
  join_gaps(gaps, end);
  const std::string start = file_start(heads, end);
  write_at(0, start.data(), m_start);

  m_gaps = std::move(gaps);
  m_end = end;
  m_outdated = {{base, size}};
  for (auto& variables : m_variables)
    for (s_cdf_variable& v : variables)
      for (auto& [first, extent] : v.extents) extent.is_new = false;
  mark_gaps();
  cdf_require(!ftruncate(m_fd, m_end), cdf_write_error);
}

// Moves values to the end that lie where the beginning of the file will, or so near that no record fits between them.
// Earlier versions wrote such files.
void c_cdf_file::clear_start(s_cdf_variable& v) {
  for (auto& [first, e] : v.extents) {
    if (e.place == m_start || e.place >= m_start + m_widths.header()) continue;
    const s_cdf_extent old = e;
    cdf_require(m_widths.offset == 8 || m_end + e.size <= INT32_MAX, cdf_too_large);
    e.place = std::exchange(m_end, m_end + e.size);
    e.is_new = true;
    std::string part;
    for (int64_t at = 0; at < e.size; at += int64_t(part.size())) {
      part.resize(size_t(std::min<int64_t>(e.size - at, 1 << 20)));
      read_at(old.place + at, part.data(), int64_t(part.size()));
      write_at(e.place + at, part.data(), int64_t(part.size()));
    }
    free_extent(old);
  }
}

// Gives back what was allocated beyond the last record, unless no other record would fit there, and writes the headers
// of the file's records of values.
void c_cdf_file::finish_extents(s_cdf_variable& v) {
  flush_block(v);
  for (auto& [first, e] : v.extents) {
    if (!e.is_new || e.is_packed) continue;
    const int32_t last = std::max({first, v.max_rec, v.n_allocated - 1});
    if ((int64_t(e.last) - last) * v.record_bytes() >= m_widths.header()) {
      s_cdf_extent rest = e;
      e.last = last;
      e.size = m_widths.header() + (int64_t(last) - first + 1) * v.record_bytes();
      rest.place += e.size;
      rest.size -= e.size;
      free_extent(rest);
    }
    c_cdf_writer w(e.place, m_widths);
    w.offset(e.size);
    w.number(cdf_values);
    write_at(e.place, w.bytes().data(), int64_t(w.bytes().size()));
  }
}

// Two numbers, the descriptor of the file and the global one.
std::string c_cdf_file::file_start(const s_heads& heads, int64_t end) const {
  c_cdf_writer w(0, m_widths);
  w.numbers({m_widths.offset == 8 ? int32_t(0xcdf30001) : int32_t(0xcdf26002), 0x0000ffff});
  w.begin(cdf_descriptor);
  const size_t global = w.offset(0);
  w.numbers({version, release, encoding, (row_major ? 1 : 0) | 2, 0, 0, increment, -1, -1});
  w.text(copyright, 256);
  w.end();
  w.set(global, w.place());

  w.begin(cdf_global_descriptor);
  for (const int64_t head : {heads.variables[cdf_r], heads.variables[cdf_z], heads.attributes, end}) w.offset(head);
  w.numbers({n_variables(cdf_r), n_attributes(), max_rec(cdf_r), int32_t(r_dims.size()), n_variables(cdf_z)});
  w.offset(0);
  w.numbers({0, m_leap_seconds, -1});
  for (int32_t size : r_dims) w.number(size);
  w.end();
  return w.bytes();
}

std::string c_cdf_file::descriptions(int64_t base, s_heads& heads) const {
  c_cdf_writer w(base, m_widths);
  for (const e_cdf_kind kind : {cdf_r, cdf_z}) {
    heads.variables[kind] = n_variables(kind) ? w.place() : 0;
    size_t link = 0;
    for (int32_t i = 0; i < n_variables(kind); ++i) describe_variable(w, m_variables[kind][size_t(i)], kind, i, link);
  }
  heads.attributes = n_attributes() ? w.place() : 0;
  size_t link = 0;
  for (int32_t i = 0; i < n_attributes(); ++i) describe_attribute(w, m_attributes[size_t(i)], i, link);
  return w.bytes();
}

// `link` is where the record before this one refers to it, 0 for the first; afterwards, where this one refers to the
// next.
void c_cdf_file::describe_variable(c_cdf_writer& w, const s_cdf_variable& v, e_cdf_kind kind, int32_t number,
                                   size_t& link) const {
  if (link) w.set(link, w.place());
  int32_t end = -1;
  bool has_holes = false;
  for (const auto& [first, e] : v.extents) {
    has_holes |= first > end + 1;
    end = e.last;
  }
  has_holes |= end < v.max_rec;

  w.begin(kind == cdf_z ? cdf_z_variable : cdf_r_variable);
  link = w.offset(0);
  w.numbers({v.type, v.max_rec});
  const size_t first_index = w.offset(0), last_index = w.offset(0);
  const bool has_pad = int(v.pad.size()) == v.value_bytes();  // others know the default one of a text
  w.number((v.rec_varies ? 1 : 0) | (has_pad ? 2 : 0) | (v.compression.type ? 4 : 0));
  w.numbers({v.repeats_last ? 2 : has_holes ? 1 : 0, 0, -1, -1, v.n_elems, number});
  const size_t method = w.offset(-1);
  w.number(v.compression.type ? block_records(v) : v.blocking);
  w.name(v.name);
  if (kind == cdf_z) {
    w.number(int32_t(v.dims.size()));
    for (int32_t size : v.dims) w.number(size);
  }
  for (bool varies : v.dim_varies) w.number(varies ? -1 : 0);
  if (has_pad) w.data(converted(v.type, v.pad));
  w.end();

  if (v.compression.type) {
    w.set(method, w.place());
    describe_compression(w, v.compression);
  }
  if (v.extents.empty()) return;
  w.set(first_index, w.place());
  w.set(last_index, w.place());
  const int32_t n = int32_t(v.extents.size());
  w.begin(cdf_index);
  w.offset(0);
  w.numbers({n, n});
  for (const auto& [first, e] : v.extents) w.number(first);
  for (const auto& [first, e] : v.extents) w.number(e.last);
  for (const auto& [first, e] : v.extents) w.offset(e.place);
  w.end();
}

void c_cdf_file::describe_compression(c_cdf_writer& w, const s_cdf_compression& how) {
  w.begin(cdf_compression_parameters);
  w.numbers({how.type, 0, 1, how.level});
  w.end();
}

void c_cdf_file::describe_attribute(c_cdf_writer& w, const s_cdf_attribute& a, int32_t number, size_t& link) const {
  if (link) w.set(link, w.place());
  w.begin(cdf_attribute);
  link = w.offset(0);
  size_t entries[2];
  entries[cdf_r] = w.offset(0);
  w.numbers({a.is_global ? 1 : 2, number, int32_t(a.entries[cdf_r].size()), a.max_entry(cdf_r), 0});
  entries[cdf_z] = w.offset(0);
  w.numbers({int32_t(a.entries[cdf_z].size()), a.max_entry(cdf_z), -1});
  w.name(a.name);
  w.end();

  for (e_cdf_kind kind : {cdf_r, cdf_z})
    for (const auto& [entry, e] : a.entries[kind]) {
      w.set(entries[kind], w.place());
      w.begin(kind == cdf_z ? cdf_z_entry : cdf_gr_entry);
      entries[kind] = w.offset(0);
      w.numbers({number, e.type, entry, e.n_elems, cdf_is_text(e.type) ? 1 : 0, 0, 0, -1, -1});
      w.data(converted(e.type, e.value));
      w.end();
    }
}

}  // namespace tq
