// Attributes and variables of an open CDF: found, added, changed and deleted in memory.
#include <algorithm>
#include "formats/cdf/tq_cdf_file.h"

namespace tq {

// Keeps the attributes and the two kinds of variables of a CDF in vectors, where an item's number
// is its position; entries lie in maps keyed by number, apart for each kind. Requests that edit
// these lists check their arguments first and then call begin_change, so a refused one leaves the
// lists as they were. In a z mode the rVariables stand at the front of the zVariables, m_n_shown
// of them. Entry numbers have to follow the variables through each deletion and each switch of
// mode.
template <class T>
static int find_name(const std::vector<T>& all, const std::string& name) {
  for (size_t i = 0; i < all.size(); ++i)
    if (all[i].name == name) return int(i);
  return -1;
}

void c_cdf_file::require_name(const std::string& name, e_cdf_status otherwise) const {
  cdf_require(!name.empty() && int(name.size()) <= m_widths.name && name.find('\0') == std::string::npos, otherwise);
}

// ---- attributes ----

int c_cdf_file::find_attribute(const std::string& name) const { return find_name(m_attributes, name); }

// The cast turns a negative number into a huge one, so a single comparison refuses both ends of
// the range.
const s_cdf_attribute& c_cdf_file::attribute(int number) const {
  cdf_require(unsigned(number) < m_attributes.size(), cdf_no_such_attr);
  return m_attributes[size_t(number)];
}

int c_cdf_file::add_attribute(const std::string& name, bool is_global) {
  require_name(name, cdf_bad_attr_name);
  cdf_require(find_attribute(name) < 0, cdf_attr_exists);
  begin_change();
  m_attributes.push_back({name, is_global, {}});
  return n_attributes() - 1;
}

// An attribute may be given the name it already has; only a match at another number is refused.
void c_cdf_file::rename_attribute(int number, const std::string& name) {
  attribute(number);
  require_name(name, cdf_bad_attr_name);
  const int same = find_attribute(name);
  cdf_require(same < 0 || same == number, cdf_attr_exists);
  begin_change();
  m_attributes[size_t(number)].name = name;
}

const s_cdf_entry& c_cdf_file::entry(int attribute_number, e_cdf_kind kind, int number) const {
  const auto& entries = attribute(attribute_number).entries[kind];
  const auto e = entries.find(number);
  cdf_require(e != entries.end(), cdf_no_such_entry);
  return e->second;
}

// An entry of a global attribute may have any number from 0, with gaps. Otherwise the number is
// that of a variable, which must exist. An entry already there is replaced.
void c_cdf_file::put_entry(int attribute_number, e_cdf_kind kind, int number, s_cdf_entry entry) {
  const bool is_global = attribute(attribute_number).is_global;
  cdf_require(number >= 0, cdf_bad_entry_num);
  cdf_require(is_global || number < n_variables(kind), cdf_no_such_var);
  cdf_require(entry.n_elems >= 1, cdf_bad_num_elems);
  begin_change();
  m_attributes[size_t(attribute_number)].entries[kind][number] = std::move(entry);
}

void c_cdf_file::delete_entry(int attribute_number, e_cdf_kind kind, int number) {
  entry(attribute_number, kind, number);
  begin_change();
  m_attributes[size_t(attribute_number)].entries[kind].erase(number);
}

// ---- variables ----

int c_cdf_file::find_variable(e_cdf_kind kind, const std::string& name) const {
  return find_name(m_variables[kind], name);
}

// The reference holds only until a variable is added or deleted, since the vector may then move
// its items.
s_cdf_variable& c_cdf_file::variable(e_cdf_kind kind, int number) {
  cdf_require(unsigned(number) < m_variables[kind].size(), cdf_no_such_var);
  return m_variables[kind][size_t(number)];
}

// Gives -1 when there are no variables of this kind.
int32_t c_cdf_file::max_rec(e_cdf_kind kind) const {
  int32_t last = -1;
  for (const s_cdf_variable& v : m_variables[kind]) last = std::max(last, v.max_rec);
  return last;
}

int c_cdf_file::add_variable(e_cdf_kind kind, s_cdf_variable v) {
  require_name(v.name, cdf_bad_var_name);
  // Both kinds share one set of names, so that a z mode can join the lists without duplicates.
  cdf_require(find_variable(cdf_r, v.name) < 0 && find_variable(cdf_z, v.name) < 0, cdf_var_exists);
  cdf_require(cdf_type_size(v.type), cdf_bad_data_type);
  cdf_require(v.n_elems >= 1 && (v.n_elems == 1 || cdf_is_text(v.type)), cdf_bad_num_elems);
  cdf_require(v.dims.size() <= cdf_max_dims, cdf_bad_num_dims);
  for (int32_t size : v.dims) cdf_require(size >= 1, cdf_bad_dim_size);
  // Valid sizes can still have too large a product: 65536 by 65536 one-byte values make 4294967296
  // bytes, above INT32_MAX.
  const int64_t size = v.record_bytes();
  cdf_require(size > 0 && size <= INT32_MAX, cdf_bad_dim_size);
  // In a z mode the rVariables are at the front of the other list; a new zVariable goes to its end
  // and leaves m_n_shown right.
  cdf_require(kind == cdf_z || !m_z_mode, cdf_illegal_in_z_mode);
  begin_change();
  v.pad = cdf_default_pad(v.type);
  m_variables[kind].push_back(std::move(v));
  return n_variables(kind) - 1;
}

void c_cdf_file::rename_variable(e_cdf_kind kind, int number, const std::string& name) {
  s_cdf_variable& v = variable(kind, number);
  require_name(name, cdf_bad_var_name);
  cdf_require(name == v.name || (find_variable(cdf_r, name) < 0 && find_variable(cdf_z, name) < 0), cdf_var_exists);
  begin_change();
  v.name = name;
}

// The variables after it move up, and their entries with them.
void c_cdf_file::delete_variable(e_cdf_kind kind, int number) {
  s_cdf_variable& v = variable(kind, number);
  begin_change();
  // Must come before the erase, after which v no longer refers to this variable.
  for (const auto& [first, e] : v.extents) free_extent(e);
  m_variables[kind].erase(m_variables[kind].begin() + number);
  if (kind == cdf_z && number < m_n_shown) --m_n_shown;
  for (s_cdf_attribute& a : m_attributes) {
    if (a.is_global) continue;
    // Keys of a map can't be changed in place, so it is built anew. When variable 2 goes, entries
    // 1, 2, 3 and 5 become 1, 2 and 4, the old 2 being dropped.
    std::map<int32_t, s_cdf_entry> entries;
    for (auto& [i, e] : a.entries[kind])
      if (i != number) entries.emplace(i > number ? i - 1 : i, std::move(e));
    a.entries[kind] = std::move(entries);
  }
}

void c_cdf_file::set_pad(s_cdf_variable& v, const std::string& value) {
  begin_change();
  v.pad = value;
}

void c_cdf_file::set_blocking(s_cdf_variable& v, int32_t n_records) {
  begin_change();
  v.blocking = n_records;
}

void c_cdf_file::set_compression(s_cdf_variable& v, const s_cdf_compression& how) {
  cdf_require(how.type == s_cdf_compression::rle || how.type == s_cdf_compression::gzip, cdf_unknown_compression);
  // Compression can be chosen only while the variable has no extents.
  cdf_require(v.extents.empty(), cdf_cannot_compress);
  begin_change();
  v.compression = how;
}

// ---- rVariables as zVariables ----

void c_cdf_file::set_z_mode(int mode) {
  // Checked before anything moves, because showing as z adds the number of rVariables to each z
  // entry's number: with 3 of them, INT32_MAX - 3 is the highest that fits.
  for (const s_cdf_attribute& a : m_attributes)
    cdf_require(a.max_entry(cdf_z) <= INT32_MAX - n_variables(cdf_r), cdf_bad_entry_num);
  // Goes back to the stored form first, so a change from one z mode to another doesn't shift
  // numbers twice. It still needs the old m_z_mode.
  show_as_stored();
  m_z_mode = mode;
  show_as_z();
}

// Moves the first n items of one list to the beginning of another.
template <class T>
static void move_first(std::vector<T>& from, std::vector<T>& to, int32_t n) {
  to.insert(to.begin(), std::move_iterator(from.begin()), std::move_iterator(from.begin() + n));
  from.erase(from.begin(), from.begin() + n);
}

void c_cdf_file::show_as_z() {
  if (!m_z_mode) return;
  m_n_shown = n_variables(cdf_r);
  for (s_cdf_variable& v : m_variables[cdf_r]) {
    // Keeps the full list of variances, from which show_as_stored restores what mode 2 removes.
    v.all_varies = v.dim_varies;
    // Runs from the last dimension down, so that an erase doesn't shift those still to be seen.
    // Sizes 4, 1, 3 with only the middle one not varying become 4, 3.
    for (size_t i = v.dims.size(); m_z_mode == 2 && i-- > 0;) {
      if (v.dim_varies[i]) continue;
      v.dims.erase(v.dims.begin() + int(i));
      v.dim_varies.erase(v.dim_varies.begin() + int(i));
    }
  }
  move_first(m_variables[cdf_r], m_variables[cdf_z], m_n_shown);
  for (s_cdf_attribute& a : m_attributes) {
    if (a.is_global) continue;
    auto& [r, z] = a.entries;
    std::map<int32_t, s_cdf_entry> entries;
    // With 3 rVariables, z entry 0 becomes 3, while r entries 0 to 2 keep their numbers and fill
    // the gap before it.
    for (auto& [number, e] : z) entries.emplace(number + m_n_shown, std::move(e));
    const auto end = r.lower_bound(m_n_shown);  // the others belong to no variable
    for (auto e = r.begin(); e != end; e = r.erase(e)) entries.insert(std::move(*e));
    z = std::move(entries);
  }
}

void c_cdf_file::show_as_stored() {
  if (!m_z_mode) return;
  // The rVariables must be back in their own list before the next loop, which restores their
  // dimensions from r_dims, one shape for them all.
  move_first(m_variables[cdf_z], m_variables[cdf_r], m_n_shown);
  for (s_cdf_variable& v : m_variables[cdf_r]) std::tie(v.dims, v.dim_varies) = std::tie(r_dims, v.all_varies);
  for (s_cdf_attribute& a : m_attributes) {
    if (a.is_global) continue;
    auto& [r, z] = a.entries;
    std::map<int32_t, s_cdf_entry> entries;
    // Undoes the shift: with 3 shown, entry 2 returns to r as 2 and entry 3 becomes z entry 0.
    // Entries that had stayed in r aren't touched.
    for (auto& [number, e] : z)
      if (number < m_n_shown) r.emplace(number, std::move(e));
      else entries.emplace(number - m_n_shown, std::move(e));
    z = std::move(entries);
  }
}

}  // namespace tq
