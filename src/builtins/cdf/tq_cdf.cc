// The open CDF files and what the CDF routines do with their arguments.
#include "builtins/cdf/tq_cdf.h"
#include <strings.h>

namespace tq {

// Maps ids to open files, and translates types and arguments for the CDF routines. Several ids may
// lead to one c_cdf_file, held by shared pointers in the table, whose use count tells whether a
// close is the last one. Ids are looked up through find_id, which throws for one that is not in
// the table.
std::vector<c_cdf::s_open> c_cdf::ms_valids;

// ---- data types ----

c_data::e_type c_cdf::tqtype(int cdf_type, e_char c) {
  // Only the character types depend on c. Several CDF types can share one result, as 11 and 41
  // both give BYTE, so the way back through cdftype may end at another type.
  switch (cdf_type) {
    case 1: return c_data::SBYTE;
    case 2: return c_data::INT;
    case 4: return c_data::LONG;
    case 11: case 41: return c_data::BYTE;
    case 12: return c_data::UINT;
    case 14: return c_data::ULONG;
    case cdf_real4: case cdf_float: return c_data::FLOAT;
    case cdf_real8: case cdf_epoch: case cdf_double: return c_data::DOUBLE;
    case cdf_epoch16: return c_data::DCOMPLEX;
    case cdf_char: case cdf_uchar: return c == as_text ? c_data::STRING : c_data::BYTE;
    default: throw c_error(err_message, "unknown type");
  }
}

int c_cdf::cdftype(c_data::e_type t) {
  // Not the reverse of tqtype: a DOUBLE read from an epoch variable maps to cdf_double.
  switch (t) {
    case c_data::BYTE: return 11;
    case c_data::SBYTE: return 1;
    case c_data::UINT: return 12;
    case c_data::INT: return 2;
    case c_data::ULONG: return 14;
    case c_data::LONG: return 4;
    case c_data::FLOAT: return cdf_float;
    case c_data::DOUBLE: return cdf_double;
    case c_data::STRING: return cdf_uchar;
    default: throw c_error(err_message, "type not supported");
  }
}

std::string c_cdf::type_name(int cdf_type) {
  switch (cdf_type) {
    case 1: return "CDF_INT1";
    case 2: return "CDF_INT2";
    case 4: return "CDF_INT4";
    case 11: return "CDF_UINT1";
    case 12: return "CDF_UINT2";
    case 14: return "CDF_UINT4";
    case cdf_real4: return "CDF_REAL4";
    case cdf_real8: return "CDF_REAL8";
    case cdf_epoch: return "CDF_EPOCH";
    case cdf_epoch16: return "CDF_EPOCH16";
    case 41: return "CDF_BYTE";
    case cdf_float: return "CDF_FLOAT";
    case cdf_double: return "CDF_DOUBLE";
    case cdf_char: return "CDF_CHAR";
    case cdf_uchar: return "CDF_UCHAR";
    default: return "UNKNOWN";
  }
}

static void make_scalar(c_data* v, c_data::e_type t) {
  v->check_misc(t, nullptr);
  // What v held before is released before the new scalar is made.
  v->free();
  v->create_scalar(t);
}

void c_cdf::alloc(c_data* v, int cdf_type, int32_t n_elems, std::vector<int32_t> dims) {
  const c_data::e_type t = tqtype(cdf_type, as_bytes);
  // The elements of a value become the leading dimension: 10 characters in each item of a 3 by 4
  // variable give a BYTE array of 10 by 3 by 4. A single element adds no dimension.
  if (n_elems > 1) dims.insert(dims.begin(), n_elems);
  if (dims.empty()) make_scalar(v, t);
  else v->create_array(t, unsigned(dims.size()), dims.data(), c_data::no_zero);
}

void c_cdf::alloc(c_data* v, int cdf_type, int32_t n_elems, e_char c) {
  const c_data::e_type t = tqtype(cdf_type, c);
  // The blanks give the string its full length, so that n_elems bytes can be written through
  // storage().
  if (t == c_data::STRING) v->set_sg(std::string(size_t(n_elems), ' '));
  else if (n_elems < 2) make_scalar(v, t);
  else v->create_vector(t, n_elems, c_data::no_zero);
}

void c_cdf::error(const s_arg& a, int status) {
  if (status != cdf_ok) a.machine->warning(cdf_status_text(status));
}

// ---- arguments ----

void c_cdf::check_id_type(const s_arg& a) {
  a.args[0]->check_scalar(s_arg::pos(0));
  if (a.args[0]->type != c_data::ULONG64) throw c_error(err_invalid_type, s_arg::pos(0));
}

std::vector<c_cdf::s_open>::iterator c_cdf::find_id(const s_arg& a) {
  check_id_type(a);
  const auto found = std::find_if(ms_valids.begin(), ms_valids.end(),
                                  [&](const s_open& open) { return open.id == a.args[0]->value.u8; });
  if (found == ms_valids.end()) throw c_error(err_message, "invalid CDF id");
  return found;
}

c_cdf_file& c_cdf::check_id(const s_arg& a) { return *find_id(a)->file; }

c_cdf_file& c_cdf::check_attribute(const s_arg& a, int n_scalars) {
  check_id_type(a);
  // Stops at the arguments that are there, so an optional last one may be left out.
  for (int i = 1; i <= n_scalars && i < a.count; ++i) a.args[i]->check_scalar(s_arg::pos(i));
  return check_id(a);
}

std::string c_cdf::file_arg(const s_arg& a) {
  std::string name = name_arg(a, 0);
  // Case doesn't matter, so "data.CDF" becomes "data"; a name that is nothing but ".cdf" is kept.
  if (name.size() > 4 && !strcasecmp(name.c_str() + name.size() - 4, ".cdf")) name.resize(name.size() - 4);
  return name;
}

int c_cdf::attnum(const c_cdf_file& file, const c_data* v) {
  // A number is passed on without a test that such an attribute exists; only names are looked up
  // here.
  if (v->type != c_data::STRING) return v->cvt_i4();
  const int number = file.find_attribute(*v->value.sg);
  cdf_require(number >= 0, cdf_no_such_attr);
  return number;
}

c_cdf::s_variable c_cdf::varnum(const c_cdf_file& file, const c_data* v, const c_data* zvariable) {
  if (v->type != c_data::STRING) return {c_data::key_set(zvariable) ? cdf_z : cdf_r, v->cvt_i4()};
  for (e_cdf_kind kind : {cdf_r, cdf_z})
    if (const int number = file.find_variable(kind, *v->value.sg); number >= 0) return {kind, number};
  // Must not return, as no result is left to give at this point.
  cdf_fail(cdf_no_such_var);
}

void cdf_convert(void (*function)(const s_arg&), c_data* value, c_data* result) {
  // A call with one argument is made up by hand; it points at the local `value`, which is good
  // only until this function returns.
  s_arg a;
  a.count = 1;
  a.args = &value;
  a.result = result;
  function(a);
}

// ---- the table of open files ----

uint64_t c_cdf::add_id(const s_arg& a, std::unique_ptr<c_cdf_file> file) {
  // Ids start at 1 and are not used again after a close. The 0 also marks the first call, so
  // close_all is registered just once.
  static uint64_t last_id = 0;
  if (!last_id) a.session->at_end.push_back(close_all);
  // What is written through one id must be seen through all others.
  std::shared_ptr<c_cdf_file> shared;
  // If the file is already open, the new id joins the existing object and the one passed in is
  // dropped.
  for (const s_open& open : ms_valids)
    if (open.file->is_same_file(*file)) shared = open.file;
  if (!shared) shared = std::move(file);
  ms_valids.push_back({++last_id, shared});
  return last_id;
}

// The id is gone even if the file can't be written.
void c_cdf::close(const s_arg& a) {
  const auto found = find_id(a);
  // Moved out, not copied, so that the count reflects the remaining ids. With two ids on a file,
  // the first close sees a count of 2 and only flushes; the second sees 1 and closes.
  const std::shared_ptr<c_cdf_file> file = std::move(found->file);
  ms_valids.erase(found);
  if (file.use_count() == 1) file->close();
  else file->flush();
}

void c_cdf::remove(const s_arg& a) {
  const std::shared_ptr<c_cdf_file> file = find_id(a)->file;
  // Every id of the file goes, not just the one given; the local pointer keeps the object alive
  // for the call below.
  ms_valids.erase(std::remove_if(ms_valids.begin(), ms_valids.end(), [&](const s_open& o) { return o.file == file; }),
                  ms_valids.end());
  file->remove();
}

// At the end of the process. What fails is reported, and the others are closed all the same.
void c_cdf::close_all() {
  for (s_open& open : ms_valids) {
    // Emptying the entries one by one lets the count fall to 1 at the last id of a file, so each
    // file is closed once. A copy would leave the count at 2 or more, and nothing would be closed
    // here.
    const std::shared_ptr<c_cdf_file> file = std::move(open.file);
    try {
      if (file.use_count() == 1) file->close();
    } catch (const c_error& error) {
      std::fprintf(stderr, "%% Error: %s.cdf: %s\n", file->name.c_str(), error.print().c_str());
    }
  }
  ms_valids.clear();
}

}  // namespace tq
