// The records that a CDF file is made of, as sequences of fields. Their numbers are big-endian whatever the encoding of
// the data; offsets and sizes take 8 bytes in version 3 and 4 before it, names 256 and 64.
#pragma once
#include <cstdint>
#include <string>
#include "formats/cdf/tq_cdf_status.h"

namespace tq {

enum e_cdf_record : int32_t {
  cdf_descriptor = 1, cdf_global_descriptor = 2, cdf_r_variable = 3, cdf_attribute = 4, cdf_gr_entry = 5,
  cdf_index = 6, cdf_values = 7, cdf_z_variable = 8, cdf_z_entry = 9, cdf_compressed_file = 10,
  cdf_compression_parameters = 11, cdf_compressed_values = 13, cdf_unused = -1
};

// How wide the fields are that depend on the version.
struct s_cdf_widths {
  int offset = 8;
  int name = 256;
  int header() const { return offset + 4; }  // size and type of the record
};
constexpr s_cdf_widths cdf_version3{8, 256}, cdf_version2{4, 64};

// Takes the fields of a record that has been read, one after another.
class c_cdf_reader {
public:
  c_cdf_reader(std::string bytes, const s_cdf_widths& widths) : m_bytes(std::move(bytes)), m_widths(widths) {}

  const char* bytes(int64_t n) {
    cdf_require(n >= 0 && n <= int64_t(m_bytes.size() - m_at), cdf_damaged);
    m_at += size_t(n);
    return m_bytes.data() + m_at - n;
  }
  int32_t number() { return int32_t(big_endian(4)); }
  int64_t offset() { return m_widths.offset == 8 ? big_endian(8) : int32_t(big_endian(4)); }
  std::string text(int size) {
    const std::string s(bytes(size), size_t(size));
    return s.substr(0, s.find('\0'));
  }
  std::string name() { return text(m_widths.name); }
  void skip(int n_numbers) { bytes(4 * n_numbers); }

private:
  int64_t big_endian(int size) {
    uint64_t v = 0;
    for (const char* p = bytes(size); size; --size) v = v << 8 | uint8_t(*p++);
    return int64_t(v);
  }

  std::string m_bytes;
  s_cdf_widths m_widths;
  size_t m_at = 0;
};

// Builds records one after another, to be written at the place `base` of the file.
class c_cdf_writer {
public:
  c_cdf_writer(int64_t base, const s_cdf_widths& widths) : m_base(base), m_widths(widths) {}

  const std::string& bytes() const { return m_bytes; }
  int64_t place() const { return m_base + int64_t(m_bytes.size()); }

  void begin(e_cdf_record type) {
    m_record = m_bytes.size();
    offset(0);
    number(type);
  }
  void end() { set(m_record, int64_t(m_bytes.size() - m_record)); }
  void number(int32_t v) { append(v, 4); }
  void numbers(std::initializer_list<int32_t> values) {
    for (int32_t v : values) number(v);
  }
  // Returns where it is, for set().
  size_t offset(int64_t v) {
    append(v, m_widths.offset);
    return m_bytes.size() - size_t(m_widths.offset);
  }
  void set(size_t offset_at, int64_t v) { store(offset_at, v, m_widths.offset); }
  void data(const std::string& bytes) { m_bytes += bytes; }
  void text(std::string s, int size) {
    s.resize(size_t(size));
    m_bytes += s;
  }
  void name(const std::string& s) { text(s, m_widths.name); }

private:
  void append(int64_t v, int size) {
    m_bytes.resize(m_bytes.size() + size_t(size));
    store(m_bytes.size() - size_t(size), v, size);
  }
  void store(size_t at, int64_t v, int size) {
    for (int i = size - 1; i >= 0; --i, v >>= 8) m_bytes[at + size_t(i)] = char(v);
  }

  std::string m_bytes;
  int64_t m_base;
  s_cdf_widths m_widths;
  size_t m_record = 0;
};

}  // namespace tq
