// The header of a netCDF file in one of the classic formats. The libraries that read it believe the lengths in it, and
// take memory for them or write beyond their buffers.
#pragma once
#include <algorithm>
#include <cstdint>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

class c_classic_header {
public:
  explicit c_classic_header(const char* name) : m_file(name, std::ios::binary | std::ios::ate) {
    m_left = m_size = m_file.tellg();
    m_file.seekg(0);
    if (number(3) == 0x434446) m_version = int(number(1));  // "CDF"
  }
  bool is_classic() const { return m_version == 1 || m_version == 2 || m_version == 5; }

  // Whether the file can hold all lists, names and values that the header announces.
  bool is_sound() {
    m_width = m_version == 5 ? 8 : 4;
    m_n_records = number(m_width);
    read_list(dimensions, [&] {
      skip(number(m_width));
      m_dims.push_back(number(m_width));
    });
    read_attributes();
    read_list(variables, [&] { read_variable(); });
    if (m_n_records > 0 && m_n_records != (m_width == 8 ? -1 : UINT32_MAX)) need_records(m_n_records);
    if (m_left >= 0 && is_cut_off()) m_description = description(m_size - m_left);
    return m_left >= 0;
  }
  // Whether values are missing that should be there.
  bool is_cut_off() const { return m_needed > m_size; }
  // Whether the library may add what is missing, as it does once it writes: not up to a damaged number of records.
  bool can_be_completed() const { return m_n_records <= INT32_MAX; }
  // Whether it ends with a part of four bytes, as it may after records of a single variable.
  bool ends_early() const { return (m_needed + 3) / 4 * 4 > m_size; }
  // Whether the header of a file that was cut off is still the same, but for the number of records.
  bool is_unchanged() { return description(int64_t(m_description.size())) == m_description; }
  // Whether such a file holds an element of a variable. Only what this session itself writes may be new: of what others
  // have appended the library may have read zeros.
  bool holds(int variable, const std::vector<size_t>& element, bool is_written) {
    if (size_t(variable) >= m_variables.size()) return true;  // a new one
    const s_variable& v = m_variables[size_t(variable)];
    int64_t at = 0;
    for (size_t i = v.has_records; i < v.dims.size(); ++i) at = at * v.dims[i] + int64_t(element[i]);
    const int64_t record = v.has_records ? int64_t(element[0]) * m_record_size : 0;
    m_file.clear();
    const int64_t size = m_file.seekg(0, std::ios::end).tellg();
    return v.place + record + (at + 1) * v.value_size <= (is_written ? size : std::min(size, m_size));
  }

private:
  enum { dimensions = 10, variables = 11, attributes = 12 };  // tags of lists
  struct s_variable {
    int64_t place, size;  // the latter without those of further records
    int value_size;
    bool has_records;
    std::vector<int64_t> dims;
  };

  static int type_size(int64_t type) {
    static constexpr int sizes[] = {0, 1, 1, 2, 4, 4, 8, 1, 2, 4, 8, 8};
    return type >= 0 && type < int64_t(std::size(sizes)) ? sizes[type] : 0;
  }
  void refuse() { m_left = -1; }
  // The header as it stands in the file now, without the number of records.
  std::string description(int64_t length) {
    std::string bytes(size_t(length), '\0');
    m_file.clear();
    m_file.seekg(0).read(bytes.data(), length);
    std::fill_n(bytes.begin() + 4, m_width, '\0');
    return bytes;
  }
  // Past the end all numbers are 0, which ends every list.
  int64_t number(int width) {
    uint64_t value = 0;
    m_left -= width;
    if (m_left < 0) return 0;
    while (width--) value = value << 8 | uint8_t(m_file.get());
    return int64_t(value);
  }
  void skip(int64_t n) {
    n = n < 0 || n > m_left ? m_left + 1 : (n + 3) / 4 * 4;
    m_left -= n;
    if (m_left >= 0) m_file.seekg(n, std::ios::cur);
  }
  template <class F>
  void read_list(int tag, F&& read_item) {
    const int64_t found = number(4), n = number(m_width);
    if ((found != tag && (found || n)) || n < 0 || n > m_left) return refuse();
    for (int64_t i = 0; i < n && m_left >= 0; ++i) read_item();
  }
  void read_attributes() {
    read_list(attributes, [&] {
      skip(number(m_width));
      const int size = type_size(number(4));
      const int64_t n = number(m_width);
      if (!size || n < 0 || n > m_left) return refuse();
      skip(n * size);
    });
  }
  void read_variable() {
    skip(number(m_width));
    const int64_t n_dims = number(m_width);
    if (n_dims < 0 || n_dims > m_left) return refuse();
    int64_t size = 1;
    bool has_records = false;
    std::vector<int64_t> dims;
    for (int64_t i = 0; i < n_dims && m_left >= 0; ++i) {
      const uint64_t dim = uint64_t(number(m_width));
      if (dim >= m_dims.size()) return refuse();
      dims.push_back(m_dims[dim]);
      if (!i && !m_dims[dim]) has_records = true;
      else if (__builtin_mul_overflow(size, m_dims[dim], &size)) return refuse();
    }
    read_attributes();
    const int value_size = type_size(number(4));
    number(m_width);  // its size, too narrow for large ones
    const int64_t place = number(m_version == 1 ? 4 : 8);
    if (!value_size || place < 0 || __builtin_mul_overflow(size, value_size, &size)) return refuse();
    m_variables.push_back({place, size, value_size, has_records, dims});
    if (!has_records) need(place, size);
  }
  // Records follow each other, in each the values of all variables that have any.
  void need_records(int64_t n) {
    int64_t before;
    const bool is_single = std::ranges::count(m_variables, true, &s_variable::has_records) == 1;
    for (const s_variable& v : m_variables) {
      const int64_t padded = !v.has_records ? 0 : is_single ? v.size : (v.size + 3) / 4 * 4;
      if (padded < 0 || __builtin_add_overflow(m_record_size, padded, &m_record_size)) return refuse();
    }
    if (__builtin_mul_overflow(m_record_size, n - 1, &before)) return refuse();
    for (const s_variable& v : m_variables)
      if (v.has_records) need(v.place, v.size, before);
  }
  void need(int64_t place, int64_t size, int64_t before = 0) {
    int64_t end;
    if (__builtin_add_overflow(place, size, &end) || __builtin_add_overflow(end, before, &end)) return refuse();
    if (size) m_needed = std::max(m_needed, end);
  }

  std::ifstream m_file;
  int64_t m_size, m_left;  // the latter is negative when the header has turned out to be unsound
  int64_t m_needed = 0, m_record_size = 0, m_n_records = 0;
  int m_version = 0, m_width = 4;
  std::vector<int64_t> m_dims;
  std::vector<s_variable> m_variables;
  std::string m_description;
};
