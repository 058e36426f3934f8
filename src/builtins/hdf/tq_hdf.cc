// The open HDF4 files, and the ways between values of the language and those of the library.
#include "builtins/hdf/tq_hdf.h"
#include <fcntl.h>
#include <unistd.h>
#include <algorithm>
#include <filesystem>
#include "builtins/cdf/tq_cdf.h"
#include "builtins/elementary/tq_elementary.h"
#include "builtins/tq_excluded.h"

namespace tq {

std::vector<c_hdf4::s_open> c_hdf4::ms_valids;

// Until its first start, which may fail, the library ends the process when an id is wrong.
void prepare_hdf() { SDstart("", DFACC_READ); }

// ---- number types ----

struct s_number_type {
  int32 code;
  const char* name;
  c_data::e_type type;
  const char* language_name;
};
static const s_number_type number_types[] = {
    {DFNT_UCHAR8, "DFNT_UCHAR8", c_data::STRING, "STRING"},   {DFNT_CHAR8, "DFNT_CHAR8", c_data::STRING, "STRING"},
    {DFNT_FLOAT32, "DFNT_FLOAT32", c_data::FLOAT, "FLOAT"},   {DFNT_FLOAT64, "DFNT_FLOAT64", c_data::DOUBLE, "DOUBLE"},
    {DFNT_INT8, "DFNT_INT8", c_data::SBYTE, "BYTE"},          {DFNT_UINT8, "DFNT_UINT8", c_data::BYTE, "BYTE"},
    {DFNT_INT16, "DFNT_INT16", c_data::INT, "INT"},           {DFNT_UINT16, "DFNT_UINT16", c_data::UINT, "INT"},
    {DFNT_INT32, "DFNT_INT32", c_data::LONG, "LONG"},         {DFNT_UINT32, "DFNT_UINT32", c_data::ULONG, "LONG"},
    {DFNT_INT64, "DFNT_INT64", c_data::LONG64, "LONG64"},     {DFNT_UINT64, "DFNT_UINT64", c_data::ULONG64, "LONG64"},
};

static const s_number_type* find_type(int32 code) {
  for (const s_number_type& t : number_types)
    if (t.code == code) return &t;
  return nullptr;
}

int32 c_hdf4::hdftype(c_data::e_type t) {
  if (t == c_data::STRING) return DFNT_CHAR8;
  for (const s_number_type& n : number_types)
    if (n.type == t) return n.code;
  return 0;
}

std::string c_hdf4::hdftype(int32 type) {
  const s_number_type* t = find_type(type);
  return t ? t->name : "UNKNOWN";
}

std::string c_hdf4::langtype(int32 type) {
  const s_number_type* t = find_type(type);
  return t ? t->language_name : "UNKNOWN";
}

c_data::e_type c_hdf4::tqtype(int32 type) {
  const s_number_type* t = find_type(type);
  if (!t) throw c_error(err_hdf, "unknown type");
  return t->type;
}

c_data::e_type c_hdf4::storage(int32 type) { return is_text(type) ? c_data::BYTE : tqtype(type); }

int32 c_hdf4::keyword_type(const s_arg& a, int32 otherwise) {
  enum : int { TQ_FOR_EACH(TQ_KEYWORD_NUMBER, TQ_HDF_TYPE_KEYS) };
  // In the order in which they are examined: a keyword that agrees with what is chosen so far is no second choice.
  static const struct { int key; int32 type; } choices[] = {
      {k_byte, DFNT_UINT8},         {k_dfnt_char8, DFNT_CHAR8},   {k_dfnt_float32, DFNT_FLOAT32},
      {k_dfnt_float64, DFNT_FLOAT64}, {k_dfnt_int8, DFNT_INT8},   {k_dfnt_int16, DFNT_INT16},
      {k_dfnt_int32, DFNT_INT32},   {k_dfnt_int64, DFNT_INT64},   {k_dfnt_uint8, DFNT_UINT8},
      {k_dfnt_uint16, DFNT_UINT16}, {k_dfnt_uint32, DFNT_UINT32}, {k_dfnt_uint64, DFNT_UINT64},
      {k_double, DFNT_FLOAT64},     {k_float, DFNT_FLOAT32},      {k_int, DFNT_INT16},
      {k_long, DFNT_INT32},         {k_short, DFNT_INT16},        {k_string, DFNT_CHAR8}};
  int32 type = int_key(a, k_hdf_type, otherwise);
  int chosen = a.key(k_hdf_type) ? k_hdf_type : -1;
  for (const auto& choice : choices) {
    if (!a.key(choice.key) || choice.type == type) continue;
    if (chosen >= 0) throw excluded_keys(a, {}, {chosen, choice.key});
    type = choice.type;
    chosen = choice.key;
  }
  return type;
}

void c_hdf4::alloc(c_data* v, int32 type, const std::vector<int32>& extents) {
  const c_data::e_type t = tqtype(type);
  if (t == c_data::STRING) throw c_error(err_internal, "HDF4 string array var");
  int64_t n = 1;
  for (const int32 extent : extents) {
    if (extent < 1) throw c_error(err_array_size, 0, extent);
    n *= extent;
    if (n > INT32_MAX) throw c_error(err_too_many_elements);
  }
  v->create_array(t, unsigned(extents.size()), extents.data(), c_data::no_zero);
}

// ---- failures ----

void c_hdf4::error() {
  const hdf_err_code_t code = hdf_err_code_t(HEvalue(1));
  const std::string text = code == DFE_NONE ? "operation failed" : HEstring(code);
  HEclear();
  throw c_error(err_hdf, text);
}

void c_hdf4::refuse_arguments() { throw c_error(err_hdf, HEstring(DFE_ARGS)); }

// ---- arguments ----

int32 c_hdf4::id_arg(const s_arg& a) {
  a.args[0]->check_scalar(s_arg::pos(0));
  a.args[0]->check_num(s_arg::pos(0));
  return a.args[0]->cvt_i4();
}

const char* c_hdf4::text_key(const s_arg& a, int key) {
  const c_data* text = a.key(key);
  if (!text) return nullptr;
  text->check_scalar(s_arg::key_pos(key));
  text->check_sg(s_arg::key_pos(key));
  if (text->value.sg->size() > UINT16_MAX) throw c_error(err_hdf, "text too long");  // or the whole file would be lost
  return text->value.sg->c_str();
}

const char* c_hdf4::new_name(const std::string& name, size_t room) {
  if (name.empty()) throw c_error(err_empty_string);
  if (name.size() >= room) throw c_error(err_hdf, "name too long");
  return name.c_str();
}

// ---- the table of open files ----

static int64_t time_of_change(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) != 0 ? 0 : status.st_ctim.tv_sec * int64_t(1e9) + status.st_ctim.tv_nsec;
}

// Writes what the library still holds. Where that fails it says so in its list of errors only.
bool c_hdf4::is_ended(const s_open& open) {
  HEclear();
  return SDend(open.id) != FAIL && (!open.n_writers || HEvalue(1) == DFE_NONE);
}

std::vector<c_hdf4::s_open>::iterator c_hdf4::find_id(int32 id) {
  return std::find_if(ms_valids.begin(), ms_valids.end(), [&](const s_open& open) { return open.id == id; });
}

// The name of an open file, which may have been moved; none if it has been deleted.
static std::string present_name(const std::string& path, const s_file_identity& file) {
  if (s_file_identity(path) == file) return path;
  std::error_code failure;
  for (const auto& open : std::filesystem::directory_iterator("/proc/self/fd", failure)) {
    const std::string name = std::filesystem::read_symlink(open.path(), failure);
    if (s_file_identity(name) == file) return name;
  }
  return {};
}

// The library has one state for each name of a file, whoever opens it: beside a reader, what is written would be lost.
// So the readers of a file are closed while a writer starts or ends, and then go on with what is in it, each under its
// own id.
class c_hdf4::c_paused_readers {
public:
  explicit c_paused_readers(const s_file_identity& file) {
    std::erase_if(ms_valids, [&](const s_open& open) {
      if (open.n_writers || !file.exists() || open.file != file) return false;
      s_open reader = open;
      reader.path = present_name(open.path, file);
      if (access(reader.path.c_str(), R_OK) != 0) return false;  // it could not be opened again
      m_readers.push_back(reader);
      is_ended(open);
      return true;
    });
  }
  ~c_paused_readers() {
    for (s_open& reader : m_readers) try {
        add(reader, DFACC_READ);
      } catch (const c_error&) {  // it can't be read any more
      }
  }
  // Nobody goes on with the file: the library can crash over what it keeps of it.
  [[noreturn]] void report_loss() {
    m_readers.clear();
    throw c_error(err_hdf, "the file could not be written whole");
  }
  int32 next_id() const {
    int32 id = FAIL;
    for (const s_open& reader : m_readers) id = std::max(id, reader.id + 1);
    return id;
  }

private:
  std::vector<s_open> m_readers;
};

// Whether somebody reads an older state of the file. As long as it is being written they all do.
bool c_hdf4::is_outdated(const std::string& path, const s_file_identity& file) {
  const int64_t changed = time_of_change(path);
  bool is_older = false;
  for (const s_open& open : ms_valids) {
    if (open.file != file) continue;
    if (open.n_writers) return false;
    if (open.changed != changed) is_older = true;
  }
  return is_older;
}

int32 c_hdf4::start(const s_arg& a, const std::string& name, int32 mode) {
  static bool closes_at_end = false;
  if (!closes_at_end) a.session->at_end.push_back(close_all);
  closes_at_end = true;

  const std::string path = std::filesystem::absolute(name);
  const s_file_identity present(path);
  const bool pauses = mode == DFACC_WRITE || (mode == DFACC_READ && is_outdated(path, present));
  c_paused_readers readers(pauses ? present : s_file_identity());
  s_open next;
  next.id = readers.next_id();
  bool is_complete = true;
  std::erase_if(ms_valids, [&](const s_open& open) {
    const bool is_given_up = mode == DFACC_CREATE || open.file != present;
    const bool is_shared = !is_given_up && mode == DFACC_WRITE && open.n_writers;
    if ((open.path != path && open.file != present) || !(is_given_up || is_shared)) return false;
    if (is_shared) next = open;
    if (!is_ended(open) && is_shared) is_complete = false;
    return true;
  });
  if (!is_complete) readers.report_loss();
  next.path = path;
  if (mode != DFACC_READ) ++next.n_writers;
  return add(next, mode);
}

int32 c_hdf4::add(s_open open, int32 mode) {
  open.changed = time_of_change(open.path);
  open.id = check(open_as(open.id, [&] { return SDstart(open.path.c_str(), mode); }, SDend));
  open.file = s_file_identity(open.path);
  ms_valids.push_back(open);
  return open.id;
}

void c_hdf4::end(int32 id) {
  s_open open = *find_id(id);
  ms_valids.erase(find_id(id));
  c_paused_readers readers(open.n_writers ? open.file : s_file_identity());
  if (!is_ended(open)) readers.report_loss();
  if (--open.n_writers > 0) add(open, DFACC_WRITE);
}

int32 c_hdf4::check_id(int32 id) {
  if (find_id(id) == ms_valids.end()) throw c_error(err_hdf, "invalid HDF4 id");
  return id;
}

bool c_hdf4::is_written(const std::string& name) {
  const s_file_identity file(name);
  return std::ranges::any_of(ms_valids, [&](const s_open& open) { return open.n_writers && open.file == file; });
}

// The ids of all that belongs to one file have the same upper bits.
std::vector<c_hdf4::s_open>::iterator c_hdf4::file_of(int32 id) {
  return std::ranges::find_if(ms_valids, [&](const s_open& open) { return open.id >> 20 == id >> 20; });
}

bool c_hdf4::may_change(int32 id) {
  const auto open = file_of(id);
  return open == ms_valids.end() || open->n_writers;
}

// The library takes all changes without a word. It loses those of files that are only read, and destroys netCDF files
// when more than their values changes.
int32 c_hdf4::check_writing(int32 id, bool only_values) {
  if (!may_change(id)) throw c_error(err_hdf, HEstring(DFE_DENIED));
  const auto open = file_of(id);
  if (!only_values && open != ms_valids.end() && !Hishdf(open->path.c_str()))
    throw c_error(err_hdf, "only values of a netCDF file can be changed here, all else after NCDF_OPEN");
  return id;
}

// HDF4 files that grow beyond 2 GB are lost. The library needs some of that for what it writes at the end. A name may
// lead to another file by now, or to none.
bool c_hdf4::has_room(int32 id, int64_t size) {
  constexpr int64_t most = INT32_MAX - (16 << 20);
  const auto open = file_of(id);
  if (open == ms_valids.end()) return true;
  struct statx file;  // on network drives a plain question would wait until all that was written has arrived
  return statx(AT_FDCWD, open->path.c_str(), AT_STATX_DONT_SYNC, STATX_SIZE, &file) != 0 ||
         int64_t(file.stx_size) + size <= most ||
         open->file != s_file_identity(open->path) || !Hishdf(open->path.c_str());
}

static std::set<std::string> dimensions_in(int32 file) {
  std::set<std::string> names;
  int32 n_sets = 0, n_attributes = 0;
  c_hdf4::check(SDfileinfo(file, &n_sets, &n_attributes));
  for (int32 i = 0; i < n_sets; ++i) {
    const s_hdf_set set(c_hdf4::check(SDselect(file, i)));
    for (int32 d = 0; d < int32(set.dims.size()); ++d) names.insert(s_hdf_dimension(SDgetdimid(set.id, d)).name);
  }
  return names;
}

// The data set that holds the scale of a dimension, whose name other sets can have, too.
static int32 scale_set(int32 file, const std::string& name) {
  int32 n_sets = 0, n_attributes = 0;
  c_hdf4::check(SDfileinfo(file, &n_sets, &n_attributes));
  for (int32 i = 0; i < n_sets; ++i) {
    const s_hdf_set set(c_hdf4::check(SDselect(file, i)));
    if (set.name == name && set.dims.size() == 1 && SDiscoordvar(set.id)) return set.id;
  }
  return FAIL;
}

// The scale, texts and attributes of a dimension, which the library leaves behind with its old name.
class c_dimension_data {
public:
  c_dimension_data(int32 file, int32 id, bool gets_scale) {
    const s_hdf_dimension dimension(id);
    int result = SUCCEED;
    if (dimension.type && dimension.size) {
      add("", dimension.type, dimension.size);
      result = SDgetdimscale(id, m_items[0].values.data());
    } else if (dimension.type && !gets_scale) {
      // One that grows: its scale is a data set, which tells how far. A shorter scale would leave the rest of this one,
      // and the library goes on counting the values of a longer one that it has replaced.
      const s_hdf_set scale(c_hdf4::check(scale_set(file, dimension.name)));
      int32 start = 0, compressed = 0, size = 0;
      c_hdf4::check(SDgetdatasize(scale.id, &compressed, &size));
      int32 count = std::min(scale.dims[0], size / c_data::ms_types[c_hdf4::storage(scale.type)].size);
      add("", scale.type, count);
      result = SDreaddata(scale.id, &start, nullptr, &count, m_items[0].values.data());
    }
    if (result == FAIL) {  // what was found by this name belongs to a dimension of another size
      m_items.clear();
      return;
    }
    for (int32 i = 0; i < dimension.n_attributes; ++i) {
      const s_hdf_attribute attribute(id, i);
      add(attribute.name, attribute.type, attribute.count);
      c_hdf4::check(SDreadattr(id, i, m_items.back().values.data()));
    }
  }
  void put(int32 id) const {
    for (const s_item& item : m_items) {
      void* const values = const_cast<char*>(item.values.data());
      c_hdf4::check(item.name.empty() ? SDsetdimscale(id, item.count, item.type, values)
                                      : SDsetattr(id, item.name.c_str(), item.type, item.count, values));
    }
  }

private:
  struct s_item {
    std::string name;
    int32 type, count;
    std::vector<char> values;
  };
  void add(const std::string& name, int32 type, int32 count) {
    const int size = c_data::ms_types[c_hdf4::storage(type)].size;
    m_items.push_back({name, type, count, std::vector<char>(size_t(count) * size_t(size))});
  }
  std::vector<s_item> m_items;
};

void c_hdf4::name_dimension(int32 id, std::string name) {
  s_open& open = *file_of(id);
  if (open.dimensions.empty()) open.dimensions = dimensions_in(open.id);
  for (int i = 0; name.empty(); ++i) {
    const std::string next = "dimension" + std::to_string(i);
    if (!open.dimensions.contains(next) && SDnametoindex(open.id, next.c_str()) == FAIL) name = next;
  }
  check(SDsetdimname(id, name.c_str()));
  // The library writes a name that another dimension has only if something else changes, too.
  const int32 form = SDisdimval_bwcomp(id);
  check(SDsetdimval_comp(id, form == SD_DIMVAL_BW_COMP ? SD_DIMVAL_BW_INCOMP : SD_DIMVAL_BW_COMP));
  check(SDsetdimval_comp(id, form));
  open.dimensions.insert(name);
}

void c_hdf4::rename_dimension(int32 id, const std::string& name, bool gets_scale) {
  const c_dimension_data data(file_of(id)->id, id, gets_scale);
  name_dimension(id, name);
  const s_hdf_dimension named(id);
  if (!named.type && !named.n_attributes) data.put(id);
}

void c_hdf4::set_scale(int32 id, c_data* scale) {
  const s_hdf_dimension old(id);
  if (old.type && c_data::ms_types[scale->type].size > c_data::ms_types[storage(old.type)].size) {
    comp_info how = {};  // the library makes room for larger values only where it was told how to compress them
    SDsetcompress(scale_set(file_of(id)->id, old.name), COMP_CODE_NONE, &how);
  }
  check(SDsetdimscale(id, scale->nelem(), hdftype(scale->type), scale->data()));
}

void c_hdf4::keep_dimension(int32 id) {
  char name[name_room] = {};
  int32 size, type, n_attributes;
  if (SDdiminfo(id, name, &size, &type, &n_attributes) == FAIL) return;
  if (std::string(name).starts_with("fakeDim")) rename_dimension(id);
}

// At the end of the process: what the library still holds must reach the files.
void c_hdf4::close_all() {
  // Readers first: what the library writes when the last user of a file ends must be a writer's, or a loss is silent.
  std::stable_partition(ms_valids.begin(), ms_valids.end(), [](const s_open& open) { return !open.n_writers; });
  for (const s_open& open : ms_valids)
    if (!is_ended(open)) std::fprintf(stderr, "%% Error: %s could not be written whole\n", open.path.c_str());
  ms_valids.clear();
}

// ---- data sets and attributes ----

s_hdf_set::s_hdf_set(int32 id) : id(id) {
  int32 rank = 0;
  c_hdf4::check(SDgetinfo(id, nullptr, &rank, nullptr, &type, &n_attributes));
  if (rank < 0 || rank > H4_MAX_VAR_DIMS) c_hdf4::refuse_arguments();
  dims.resize(size_t(rank));
  char text[c_hdf4::name_room] = {};
  c_hdf4::check(SDgetinfo(id, text, &rank, dims.data(), &type, &n_attributes));
  name = text;
  type = c_hdf4::plain_type(type);
}

s_hdf_dimension::s_hdf_dimension(int32 id) {
  char text[c_hdf4::name_room] = {};
  c_hdf4::check(SDdiminfo(id, text, &size, &type, &n_attributes));
  name = text;
  type = c_hdf4::plain_type(type);
}

s_hdf_attribute::s_hdf_attribute(int32 owner, int32 index) : owner(owner), index(index) {
  if (index < 0) c_hdf4::refuse_arguments();
  char text[c_hdf4::name_room] = {};
  c_hdf4::check(SDattrinfo(owner, index, text, &type, &count));
  name = text;
  type = c_hdf4::plain_type(type);
}

c_data s_hdf_attribute::values() const {
  c_data v;
  if (c_hdf4::is_text(type)) v.set_sg(std::string(size_t(std::max(count, 0)), ' '));
  else c_hdf4::alloc(&v, type, {count});
  c_hdf4::check(SDreadattr(owner, index, v.type == c_data::STRING ? v.value.sg->data() : v.data()));
  return v;
}

c_hdf_values::c_hdf_values(const c_data* v, int position) : m_value(v) {
  v->check_def(position);
  if (v->type == c_data::STRING) {
    cdf_convert(sf_ubyte, const_cast<c_data*>(v), &m_codes);
    m_value = &m_codes;
  } else {
    v->check_pod(position);
  }
}

void* c_hdf_values::as(int32 type) {
  const c_data::e_type t = c_hdf4::storage(type);
  return arg_same(m_value->type, const_cast<c_data*>(m_value), t, c_data::ms_types[t].size, m_scratch);
}

void c_hdf_answers::store() {
  for (const s_answer& answer : m_answers) answer.out->check_misc(answer.value.type, answer.value.shape());
  for (s_answer& answer : m_answers) {
    if (answer.value.is_defined()) s_arg::put(answer.out, std::move(answer.value));
    else answer.out->reset();
  }
}

}  // namespace tq
