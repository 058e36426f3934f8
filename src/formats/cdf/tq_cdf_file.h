// CDF files ("Common Data Format", versions 2.6 to 3): attributes, and variables whose values are records of up to ten
// dimensions. This layer knows nothing of cells; the routines in builtins/cdf stand on it.
//
// All descriptions are read when a file is opened and written when it is closed; values go to the file at once. What
// describes a file on disk is never overwritten: close() writes the new descriptions elsewhere, and then the beginning
// of the file, which leads to them, in one piece. Everything read from a file is tested before it is believed.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>
#include "formats/cdf/tq_cdf_pack.h"
#include "formats/cdf/tq_cdf_record.h"

namespace tq {

constexpr int cdf_max_dims = 10;

// rVariables share the dimensions of the file, zVariables have their own.
enum e_cdf_kind { cdf_r = 0, cdf_z = 1 };

// Data types that need a name here; the others only have a size.
enum e_cdf_type { cdf_real4 = 21, cdf_real8 = 22, cdf_epoch = 31, cdf_epoch16 = 32, cdf_float = 44, cdf_double = 45,
                  cdf_char = 51, cdf_uchar = 52 };
int cdf_type_size(int type);  // 0 for an unknown type
std::string cdf_default_pad(int type);  // one element
inline bool cdf_is_text(int type) { return type == cdf_char || type == cdf_uchar; }

enum e_cdf_encoding { cdf_ibmpc_encoding = 6, cdf_host_encoding = 8 };

// Values are kept in this machine's byte order, in the file as its encoding says.
struct s_cdf_entry {
  int type = 0;
  int32_t n_elems = 0;
  std::string value;
};

struct s_cdf_attribute {
  std::string name;
  bool is_global = true;
  // By number: global entries or those of rVariables; those of zVariables.
  std::map<int32_t, s_cdf_entry> entries[2];
  int32_t max_entry(e_cdf_kind kind) const { return entries[kind].empty() ? -1 : entries[kind].rbegin()->first; }
};

// Consecutive records that lie in one record of the file.
struct s_cdf_extent {
  int32_t last = 0;
  int64_t place = 0, size = 0;  // in the file, with the header
  bool is_packed = false;
  bool is_new = true;  // the descriptions on disk don't know it
};

struct s_cdf_variable {
  std::string name;
  int type = cdf_float;
  int32_t n_elems = 1;  // characters of a text, else 1
  std::vector<int32_t> dims;
  std::vector<bool> dim_varies;  // along the others all values are the same, and are stored once
  std::vector<bool> all_varies;  // what dim_varies was before z mode 2 hid some dimensions
  bool rec_varies = true;
  std::string pad;  // repeated, stands for values that have not been written
  int32_t blocking = 0;  // records to allocate together, 0 for a suitable number
  s_cdf_compression compression;
  int cache_size = 0;

  int32_t max_rec = -1;  // the last record written
  int32_t n_opened = 0;  // records that were there when the file was opened
  std::map<int32_t, s_cdf_extent> extents;  // by first record
  int32_t n_index_records = 0;
  int32_t n_allocated = 0;  // records that were asked for before they are written
  bool repeats_last = false;  // a missing record is like the one before it, not padded

  int value_bytes() const { return cdf_type_size(type) * n_elems; }
  void fill(char* values, int64_t n_bytes) const;  // with the pad
  int64_t record_bytes() const;  // 0 when it is beyond all sense
  int32_t max_allocated() const { return extents.empty() ? -1 : extents.rbegin()->second.last; }

  // The block of a compressed variable that is in memory: its first record, or -1.
  int32_t block_first = -1;
  bool block_changed = false;
  std::string block;
};

// Records, and in each a box of its array. Dimensions are in the order of the file.
struct s_cdf_slab {
  int32_t rec_start = 0, rec_count = 1, rec_interval = 1;
  std::vector<int64_t> index, count, interval;
};

class c_cdf_file {
public:
  struct s_form {
    int encoding = cdf_host_encoding;
    bool row_major = true;
    std::vector<int32_t> dims;  // of the rVariables
  };
  // Names are given without ".cdf".
  static bool exists(const std::string& name);
  static std::unique_ptr<c_cdf_file> create(const std::string& name, const s_form& form, bool replace);
  static std::unique_ptr<c_cdf_file> open(const std::string& name);
  static int set_version2(bool on);  // for files created from now on

  ~c_cdf_file();
  c_cdf_file(const c_cdf_file&) = delete;
  void flush();   // the file is complete afterwards
  void close();   // without it, changes are lost
  void remove();  // closes and deletes the file
  bool is_same_file(const c_cdf_file& other) const { return m_device == other.m_device && m_inode == other.m_inode; }

  // What new files are marked with.
  static constexpr int newest_version = 3, newest_release = 7;
  static constexpr char own_copyright[] = "Common Data Format (CDF), written by Tanqor";

  std::string name;
  int version = newest_version, release = newest_release, increment = 0;
  int encoding = cdf_ibmpc_encoding;
  bool row_major = true;
  std::string copyright = own_copyright;
  std::vector<int32_t> r_dims;

  // Settings of the open file that the layer only keeps: values are always numbers of this machine, and the
  // system's own cache serves.
  int decoding = cdf_host_encoding;
  int cache_size = 0;

  const s_cdf_compression& compression() const { return m_compression; }
  void set_compression(const s_cdf_compression& how);
  bool read_only() const { return m_read_only; }
  void set_read_only(int mode);
  bool zero_mode() const { return m_zero_mode; }  // -0.0 becomes 0.0 on the way in and out
  void set_zero_mode(int mode);
  // In modes 1 and 2 the rVariables are shown as the first zVariables, in 2 without dimensions that don't vary.
  int z_mode() const { return m_z_mode; }
  void set_z_mode(int mode);

  int n_attributes() const { return int(m_attributes.size()); }
  int find_attribute(const std::string& name) const;  // -1 when there is none
  const s_cdf_attribute& attribute(int number) const;
  int add_attribute(const std::string& name, bool is_global);
  void rename_attribute(int number, const std::string& name);
  const s_cdf_entry& entry(int attribute, e_cdf_kind kind, int number) const;
  void put_entry(int attribute, e_cdf_kind kind, int number, s_cdf_entry entry);
  void delete_entry(int attribute, e_cdf_kind kind, int number);

  int n_variables(e_cdf_kind kind) const { return int(m_variables[kind].size()); }
  int find_variable(e_cdf_kind kind, const std::string& name) const;  // -1 when there is none
  s_cdf_variable& variable(e_cdf_kind kind, int number);
  int32_t max_rec(e_cdf_kind kind) const;  // of all variables of the kind
  int add_variable(e_cdf_kind kind, s_cdf_variable v);  // without pad: a default one
  void rename_variable(e_cdf_kind kind, int number, const std::string& name);
  void delete_variable(e_cdf_kind kind, int number);
  void set_pad(s_cdf_variable& v, const std::string& value);
  void set_blocking(s_cdf_variable& v, int32_t n_records);
  void set_compression(s_cdf_variable& v, const s_cdf_compression& how);
  int allocate_records(s_cdf_variable& v, int32_t n);
  void write_initial_records(s_cdf_variable& v, int32_t n);

  // Values lie in the order of the file's majority. Reading returns whether records were missing (virtual_record).
  int read(s_cdf_variable& v, const s_cdf_slab& slab, void* values);
  void write(s_cdf_variable& v, const s_cdf_slab& slab, const void* values);

private:
  c_cdf_file() = default;
  class c_box;

  void begin_change();
  void show_as_z();
  void show_as_stored();
  void require_name(const std::string& name, e_cdf_status otherwise) const;

  // the file (tq_cdf_file.cc)
  void open_path(const std::string& path);
  void identify(int fd);
  bool has_name() const;
  void read_at(int64_t place, void* data, int64_t n) const;
  void write_at(int64_t place, const void* data, int64_t n);
  int64_t allocate(int64_t size);
  void mark_gaps();
  void free_extent(const s_cdf_extent& extent);
  void unpack_file();
  void pack_file();

  // descriptions (tq_cdf_load.cc, tq_cdf_save.cc)
  void load();
  int64_t load_header(int64_t place, int32_t& type);
  c_cdf_reader load_record(int64_t place, int32_t type);
  int64_t load_descriptor();
  void load_attributes(int64_t place, int32_t n);
  void load_entries(int64_t place, int32_t number, s_cdf_attribute& a, e_cdf_kind kind);
  void load_variables(int64_t place, int32_t n, e_cdf_kind kind);
  s_cdf_variable load_variable(c_cdf_reader& r, e_cdf_kind kind, int64_t& next, int32_t& number);
  s_cdf_compression load_compression(int64_t place);
  void load_index(int64_t place, s_cdf_variable& v);
  void load_extent(int64_t place, int32_t first, int32_t last, s_cdf_variable& v, std::vector<int64_t>& below);
  void find_gaps();
  // Where the lists of rVariables, zVariables and attributes begin, 0 for an empty one.
  struct s_heads {
    int64_t variables[2] = {0, 0}, attributes = 0;
  };
  void save();
  void clear_start(s_cdf_variable& v);
  void finish_extents(s_cdf_variable& v);
  std::string descriptions(int64_t base, s_heads& heads) const;
  void describe_attribute(c_cdf_writer& w, const s_cdf_attribute& a, int32_t number, size_t& link) const;
  void describe_variable(c_cdf_writer& w, const s_cdf_variable& v, e_cdf_kind kind, int32_t number,
                         size_t& link) const;
  static void describe_compression(c_cdf_writer& w, const s_cdf_compression& how);
  std::string file_start(const s_heads& heads, int64_t end) const;
  int64_t start_size() const { return int64_t(file_start({}, 0).size()); }

  // values (tq_cdf_data.cc)
  bool is_big_endian() const;
  void convert(int type, char* values, int64_t n_bytes) const;
  std::string converted(int type, std::string values) const;
  using t_extent = std::map<int32_t, s_cdf_extent>::iterator;
  static t_extent find_extent(s_cdf_variable& v, int32_t record);
  void read_missing(s_cdf_variable& v, int32_t record, const c_box& box, char* values);
  void transfer(const c_box& box, int k, int64_t place, char* values, bool writing);

  // room for records (tq_cdf_room.cc)
  void pad_records(s_cdf_variable& v, int32_t first, int32_t last);
  t_extent add_extent(s_cdf_variable& v, int32_t first, int32_t n);
  t_extent provide_records(s_cdf_variable& v, int32_t first, int32_t n);
  void load_block(s_cdf_variable& v, t_extent extent);
  t_extent provide_block(s_cdf_variable& v, int32_t first, int32_t n);
  void flush_block(s_cdf_variable& v);
  int32_t block_records(const s_cdf_variable& v) const;

  int m_fd = -1;
  int m_packed_fd = -1;  // a file compressed as a whole; m_fd is a temporary one with its contents
  std::string m_path;
  uint64_t m_device = 0, m_inode = 0;
  bool m_may_write = true, m_read_only = false, m_changed = false, m_zero_mode = false;
  int m_z_mode = 0;
  int32_t m_n_shown = 0;  // rVariables that stand before the zVariables
  s_cdf_widths m_widths = cdf_version3;
  s_cdf_compression m_compression;
  int32_t m_leap_seconds = 20170101;  // date of the table that times of type TT2000 use
  int64_t m_start = 0;                 // what lies before it is written as one piece
  int64_t m_end = 0;                   // of what is used in the file
  std::map<int64_t, int64_t> m_gaps;   // place and size of what is free before it
  // What will be free once the beginning has been written: what the descriptions on disk consist of and lead to, but
  // the next ones don't.
  std::vector<std::pair<int64_t, int64_t>> m_outdated;
  int64_t m_unread = 0;                // while loading: bytes that no record has been found in yet
  std::vector<std::pair<int64_t, int64_t>> m_found;  // and where records were found
  std::vector<s_cdf_attribute> m_attributes;
  std::vector<s_cdf_variable> m_variables[2];
};

}  // namespace tq
