// The program `tqexamine`: opens data files on behalf of a session. A damaged file can crash the outside library that
// reads it, or keep it busy for ever, and then ends only this program.
//
// Requests come on standard input, which is a socket: a letter for the library and the name of the file. The answer is
// a byte, an e_file_state.
#include <netcdf.h>  // before the other, which defines the same guard
#include <hdf/mfhdf.h>
#include <malloc.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <new>
#include <set>
#include <vector>
#include "host/tq_classic_netcdf.h"
#include "host/tq_examiner.h"

using tq::e_file_state;

static void answer(e_file_state state) { send(0, &state, 1, MSG_NOSIGNAL); }

// Where another try would end in the same way.
[[noreturn]] static void refuse() {
  answer(e_file_state::damaged);
  _exit(1);
}

static e_file_state classic_state(const char* name, bool is_netcdf) {
  c_classic_header header(name);
  if (!header.is_classic()) return e_file_state::sound;
  if (!header.is_sound()) return e_file_state::damaged;
  if (header.is_cut_off()) return e_file_state::cut_off;
  return !is_netcdf && header.ends_early() ? e_file_state::unread : e_file_state::sound;
}

// Longer lists of values are not read: what describes them has been.
static constexpr size_t max_values = 1 << 20;

static void read_attributes(int file, int variable, int n) {
  for (int i = 0; i < n; ++i) {
    char name[NC_MAX_NAME + 1];
    nc_type type;
    size_t length;
    if (nc_inq_attname(file, variable, i, name) || nc_inq_att(file, variable, name, &type, &length)) continue;
    if (type > NC_DOUBLE || length > max_values) continue;
    std::vector<double> values(length + 1);
    nc_get_att(file, variable, name, values.data());
  }
}

static void examine_netcdf(const char* name) {
  int file, n_variables, n_attributes;
  const int status = nc_open(name, NC_NOWRITE, &file);
  if (status == NC_ENOMEM) refuse();
  if (status || nc_inq(file, nullptr, &n_variables, &n_attributes, nullptr)) return;
  read_attributes(file, NC_GLOBAL, n_attributes);
  for (int v = 0; v < n_variables; ++v)
    if (!nc_inq_var(file, v, nullptr, nullptr, nullptr, nullptr, &n_attributes))
      read_attributes(file, v, n_attributes);
  nc_close(file);
}

static void read_attributes(int32 owner, int32 n) {
  for (int32 i = 0; i < n; ++i) {
    char name[H4_MAX_NC_NAME + 1];
    int32 type, count;
    if (SDattrinfo(owner, i, name, &type, &count) == FAIL || count < 0 || size_t(count) > max_values) continue;
    std::vector<double> values(size_t(count) + 1);
    SDreadattr(owner, i, values.data());
  }
}

static void read_dimension(int32 dimension) {
  char name[H4_MAX_NC_NAME + 1], texts[3][1 << 10];
  SDgetdimstrs(dimension, texts[0], texts[1], texts[2], sizeof texts[0] - 1);
  int32 size, type, n_attributes;
  if (SDdiminfo(dimension, name, &size, &type, &n_attributes) == FAIL) return;
  read_attributes(dimension, n_attributes);
  if (!type || size < 1 || size_t(size) > max_values) return;  // one that grows has no size, and as many as there are
  std::vector<double> scale(size_t(size) + 1);
  SDgetdimscale(dimension, scale.data());
}

// A description in an HDF4 file. The library believes the lengths in it, and would read or write beyond its buffers.
class c_description {
public:
  c_description(std::ifstream& file, int32_t offset, int32_t length) {
    file.clear();
    const int64_t left = file.seekg(0, std::ios::end).tellg() - std::streamoff(offset);
    if (offset < 0 || length < 0 || length > left) return;
    m_bytes.resize(size_t(length));
    file.seekg(offset).read(m_bytes.data(), length);
  }
  void skip(size_t n) { m_at += n; }
  int number() {
    const size_t at = m_at;
    skip(2);
    return holds() ? int(uint8_t(m_bytes[at])) << 8 | uint8_t(m_bytes[at + 1]) : 0;
  }
  std::vector<int> numbers(int n) {
    std::vector<int> list(static_cast<size_t>(n));
    for (int& item : list) item = number();
    return list;
  }
  int32_t long_number() {
    const uint32_t high = uint32_t(number());
    return int32_t(high << 16 | uint32_t(number()));
  }
  std::string text(int most) {
    const int length = number();
    const size_t at = m_at;
    skip(size_t(length <= most ? length : 1 << 20));
    return holds() ? std::string(m_bytes.data() + at, size_t(length)) : std::string();
  }
  bool holds() const { return m_at <= m_bytes.size(); }

private:
  std::vector<char> m_bytes;
  size_t m_at = 0;
};

static bool is_table_sound(c_description table, int64_t file_size) {
  table.skip(2);  // order of the values
  const int32_t n_records = table.long_number();
  const int record = table.number();
  const int64_t bytes = int64_t(n_records) * record;
  if (bytes < 0 || bytes > INT32_MAX) return false;  // they lie in one element
  int unfilled = record;
  const int n_fields = table.number();
  if (n_fields > VSFIELDMAX) return false;
  const std::vector<int> types = table.numbers(n_fields), sizes = table.numbers(n_fields);
  table.skip(size_t(n_fields) * 2);  // places in the record
  const std::vector<int> counts = table.numbers(n_fields);
  for (int i = 0; i < n_fields; ++i) {
    unfilled -= sizes[i];
    const int size = DFKNTsize(types[i]);
    if (size > 0 && size * counts[i] != sizes[i]) return false;
    table.text(FIELDNAMELENMAX);
  }
  table.text(VSNAMELENMAX);
  const bool lists_chunks = table.text(VSNAMELENMAX).starts_with("_HDF_CHK_TBL_");  // never in another file
  return !unfilled && table.holds() && (!lists_chunks || bytes <= file_size);
}

// A group that describes a variable lists its number type, or the library takes what happens to lie in its memory.
static bool is_group_sound(c_description group) {
  const int n = group.number();
  const std::vector<int> tags = group.numbers(n);
  group.skip(size_t(n) * 2);  // their reference numbers
  group.text(INT16_MAX);
  const bool is_variable = group.text(INT16_MAX) == _HDF_VARIABLE;
  return group.holds() && (!is_variable || std::ranges::count(tags, DFTAG_NT));
}

// Where the library can't compress, it goes on with what it has freed.
static bool is_compression_sound(c_description& how) {
  const int model = how.number(), coder = how.number();
  if (coder == COMP_CODE_NBIT) {
    how.skip(8);  // number type, sign and filling
    const uint32_t first_bit = uint32_t(how.long_number()), n_bits = uint32_t(how.long_number());
    if (first_bit > 63 || n_bits > 64) return false;
  }
  return model == COMP_MODEL_STDIO && (coder != COMP_CODE_DEFLATE || how.number() <= 9) && how.holds();
}

// The bytes of one chunk, or 0 where the description doesn't hold: as many elements as the extents tell (the library
// makes room for the former and copies the latter), and behind these a whole fill value and how they are compressed.
static int64_t chunk_bytes(c_description element) {
  element.skip(7);  // its own length and version
  const bool is_compressed = (element.long_number() & 0xff) == SPECIAL_COMP;
  element.skip(4);  // the length of all values
  const int32_t n_elements = element.long_number(), size = element.long_number();
  element.skip(8);
  int64_t n = n_elements;
  const int32_t n_dims = element.long_number();
  for (int32_t i = 0; i < n_dims; ++i) {
    element.skip(8);
    const int32_t extent = element.long_number();
    if (extent < 1 || n % extent) return 0;
    n /= extent;
  }
  const int32_t fill = element.long_number();
  if (n != 1 || size < 1 || fill < 0) return 0;
  element.skip(size_t(fill));
  if (is_compressed) {
    element.skip(6);
    if (!is_compression_sound(element)) return 0;
  }
  const int64_t bytes = int64_t(n_elements) * size;
  return element.holds() && bytes <= INT32_MAX ? bytes : 0;
}

// What tells where the values of an element lie. The library reads it whole, however short it is. Where a table lists
// their blocks, it divides by their size, and takes 0 for all that is there.
static bool is_special_sound(c_description element) {
  const c_description whole = element;
  const int code = element.number();
  if (code == SPECIAL_CHUNKED) return chunk_bytes(whole) > 0;
  if (code == SPECIAL_COMP) {
    element.skip(8);  // version, length and place
    return is_compression_sound(element);
  }
  element.skip(4);  // bytes in all
  const int32_t size = element.long_number(), n = element.long_number();
  return element.holds() && (code != SPECIAL_LINKED || (size > 0 && n > 0));
}

// Whether the directory, which is a chain of blocks, lists possible places only, and all descriptions in it hold. No
// compressed chunk is longer than the largest, or the library fails to write it and goes on with what it has freed.
static bool is_hdf_sound(const char* name) {
  std::ifstream file(name, std::ios::binary);
  if (c_description(file, 0, 4).long_number() != 0x0e031301) return true;  // another kind, or none at all
  const int64_t size = file.seekg(0, std::ios::end).tellg();
  int64_t largest_chunk = 0, longest_chunk = 0;
  std::set<int32_t> seen;
  for (int32_t at = 4; at && seen.insert(at).second;) {
    const int n = c_description(file, at, 2).number();
    c_description block(file, at + 2, 4 + 12 * n);
    at = block.long_number();
    for (int i = 0; i < n; ++i) {
      const int tag = block.number();
      block.skip(2);
      const int32_t offset = block.long_number(), length = block.long_number();
      const bool is_written = offset != -1 || length != -1;
      if (is_written && (offset < 0 || length < 0 || int64_t(offset) + length > INT32_MAX)) return false;
      const bool is_special = (tag & 0xc000) == 0x4000;  // begins with a code that tells where its values lie
      if (is_special && is_written) {
        const c_description element(file, offset, length);
        if (!is_special_sound(element)) return false;
        c_description head = element;
        const int code = head.number();
        head.skip(2);  // version
        if (code == SPECIAL_CHUNKED) largest_chunk = std::max(largest_chunk, chunk_bytes(element));
        else if (code == SPECIAL_COMP && tag == (0x4000 | DFTAG_CHUNK))
          longest_chunk = std::max<int64_t>(longest_chunk, head.long_number());
      }
      if (tag == DFTAG_VH && !is_table_sound({file, offset, length}, size)) return false;
      if (tag == DFTAG_VG && !is_group_sound({file, offset, length})) return false;
    }
  }
  return longest_chunk <= largest_chunk;
}

// The first value, as a program would read it, and before it all where damage can show late, in compressed data.
// Deflated ones can do no harm, and many files are full of them.
static void read_values(int32 set, int32 rank, int32* dims) {
  int32 start[H4_MAX_VAR_DIMS] = {}, ones[H4_MAX_VAR_DIMS];
  std::fill_n(ones, rank, 1);
  int64_t n = 1;
  for (int32 i = 0; i < rank && n <= int64_t(max_values); ++i) n *= std::max(dims[i], 1);
  comp_coder_t coder = COMP_CODE_NONE;
  const bool is_safe = SDgetcomptype(set, &coder) == FAIL || coder == COMP_CODE_NONE || coder == COMP_CODE_DEFLATE;
  if (is_safe || n > int64_t(max_values)) n = 1;
  std::vector<double> values(static_cast<size_t>(n));
  int32* const steps = rank ? ones : nullptr;  // the library takes none for a set without dimensions
  if (n > 1) SDreaddata(set, start, steps, dims, values.data());
  SDreaddata(set, start, steps, ones, values.data());
}

static void examine_hdf(const char* name) {
  const int32 file = SDstart(name, DFACC_READ);
  // The library goes on using memory that it has freed when it gives up an HDF4 file halfway.
  if (file == FAIL && (HEvalue(1) == DFE_NOSPACE || Hishdf(name))) refuse();
  int32 n_sets, n_attributes;
  if (file == FAIL || SDfileinfo(file, &n_sets, &n_attributes) == FAIL) return;
  read_attributes(file, n_attributes);
  for (int32 i = 0; i < n_sets; ++i) {
    char set_name[H4_MAX_NC_NAME + 1];
    int32 rank, type, dims[H4_MAX_VAR_DIMS];
    const int32 set = SDselect(file, i);
    if (set == FAIL || SDgetinfo(set, set_name, &rank, dims, &type, &n_attributes) == FAIL) continue;
    read_attributes(set, n_attributes);
    char texts[4][1 << 10];
    SDgetdatastrs(set, texts[0], texts[1], texts[2], texts[3], sizeof texts[0] - 1);
    for (int32 d = 0; d < rank; ++d) read_dimension(SDgetdimid(set, d));
    read_values(set, rank, dims);
    SDendaccess(set);
  }
  SDend(file);
}

static void limit_memory() {
  int64_t pages[6] = {};  // the last one counts what the program has by now
  std::ifstream sizes("/proc/self/statm");
  for (int64_t& n : pages) sizes >> n;
  const rlim_t most = rlim_t(pages[5] * sysconf(_SC_PAGESIZE) + (int64_t(1) << 30));
  const rlimit bytes = {most, RLIM_INFINITY};
  setrlimit(RLIMIT_DATA, &bytes);
  std::set_new_handler(refuse);
}

// Large files may take some seconds of work.
static void limit_time() {
  rusage used;
  getrusage(RUSAGE_SELF, &used);
  const rlim_t end = rlim_t(used.ru_utime.tv_sec + used.ru_stime.tv_sec) + 20;
  const rlimit seconds = {end, RLIM_INFINITY};
  setrlimit(RLIMIT_CPU, &seconds);
}

int main() {
  const rlimit no_core = {0, 0};
  setrlimit(RLIMIT_CORE, &no_core);
  limit_memory();
  signal(SIGXCPU, [](int) { refuse(); });
  char request[1 << 13];
  for (ssize_t n; (n = recv(0, request, sizeof request - 1, 0)) > 0;) {
    request[n] = 0;
    limit_time();
    const char* const name = request + 1;
    const bool is_netcdf = request[0] == 'n';
    e_file_state state = classic_state(name, is_netcdf);
    if (!is_netcdf && !is_hdf_sound(name)) state = e_file_state::damaged;
    if (state != e_file_state::damaged) {
      // Some damage strikes at the next file only, some by chance, as new memory may hold zeros or anything else.
      for (const int freed : {0xff, 0x01}) {
        mallopt(M_PERTURB, freed);
        (is_netcdf ? examine_netcdf : examine_hdf)(name);
      }
    }
    answer(state);
  }
}
