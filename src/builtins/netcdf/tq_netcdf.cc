// The open netCDF files and what the netCDF routines do with their arguments.
#include "builtins/netcdf/tq_netcdf.h"
#include <unistd.h>
#include <cerrno>
#include <cstdio>
#include "builtins/tq_examined.h"

namespace tq {

TQ_LATE(netcdf_library, nc_close);
TQ_LATE(netcdf_library, nc_create);
TQ_LATE(netcdf_library, nc_enddef);
TQ_LATE(netcdf_library, nc_get_vara);
TQ_LATE(netcdf_library, nc_inq_attid);
TQ_LATE(netcdf_library, nc_inq_dimid);
TQ_LATE(netcdf_library, nc_inq_dimlen);
TQ_LATE(netcdf_library, nc_inq_format);
TQ_LATE(netcdf_library, nc_inq_grp_ncid);
TQ_LATE(netcdf_library, nc_inq_grps);
TQ_LATE(netcdf_library, nc_inq_nvars);
TQ_LATE(netcdf_library, nc_inq_typeid);
TQ_LATE(netcdf_library, nc_inq_var_endian);
TQ_LATE(netcdf_library, nc_inq_vardimid);
TQ_LATE(netcdf_library, nc_inq_varid);
TQ_LATE(netcdf_library, nc_inq_varnatts);
TQ_LATE(netcdf_library, nc_inq_varname);
TQ_LATE(netcdf_library, nc_inq_varndims);
TQ_LATE(netcdf_library, nc_inq_vartype);
TQ_LATE(netcdf_library, nc_open);
TQ_LATE(netcdf_library, nc_put_vara);
TQ_LATE(netcdf_library, nc_redef);
TQ_LATE(netcdf_library, nc_rename_dim);
TQ_LATE(netcdf_library, nc_rename_var);
TQ_LATE(netcdf_library, nc_strerror);
TQ_LATE(netcdf_library, nc_sync);

std::vector<c_netcdf::s_open> c_netcdf::ms_valids;

// ---- data types ----

static constexpr struct {
  c_data::e_type type;
  const char* name;
} types[] = {{c_data::UNDEFINED, "NAT"}, {c_data::BYTE, "BYTE"},   {c_data::BYTE, "CHAR"},    {c_data::INT, "SHORT"},
             {c_data::LONG, "LONG"},     {c_data::FLOAT, "FLOAT"}, {c_data::DOUBLE, "DOUBLE"}};

static const auto& type_row(nc_type t) {
  static constexpr const char* others[] = {" ubyte", " ushort", " uint", " int64", " uint64", " string"};
  if (t >= NC_NAT && t <= NC_DOUBLE) return types[t];
  const bool has_name = t >= NC_UBYTE && t <= NC_STRING;  // others are defined in their file
  throw c_error(err_netcdf, std::string("unknown type") + (has_name ? others[t - NC_UBYTE] : ""));
}

c_data::e_type c_netcdf::tqtype(nc_type t) { return type_row(t).type; }
std::string c_netcdf::type_name(nc_type t) { return type_row(t).name; }

nc_type c_netcdf::netcdftype(c_data::e_type t) {
  switch (t) {
    case c_data::BYTE: case c_data::SBYTE: return NC_BYTE;
    case c_data::INT: return NC_SHORT;
    case c_data::LONG: return NC_INT;
    case c_data::FLOAT: return NC_FLOAT;
    case c_data::DOUBLE: return NC_DOUBLE;
    case c_data::STRING: return NC_CHAR;
    default: throw c_error(err_netcdf, "type not supported");
  }
}

nc_type c_netcdf::type_key(const s_arg& a, const s_type_keys& k, nc_type otherwise) {
  const int chosen = chosen_key(a, {k.byte, k.character, k.real8, k.real4, k.int4, k.int2});
  if (chosen < 0) return otherwise;
  if (chosen == k.byte) return NC_BYTE;
  if (chosen == k.character) return NC_CHAR;
  if (chosen == k.real8) return NC_DOUBLE;
  if (chosen == k.real4) return NC_FLOAT;
  return chosen == k.int4 ? NC_INT : NC_SHORT;
}

void c_netcdf::check(int status) {
  if (status != NC_NOERR) throw c_error(err_netcdf, nc_strerror(status));
}

// ---- arguments ----

int c_netcdf::id_arg(const s_arg& a, int n_scalars) {
  for (int i = 0; i < n_scalars; ++i) a.args[i]->check_scalar(s_arg::pos(i));
  return get_id(a.args[0]->cvt_i4());
}

int c_netcdf::dimnum(int id, const c_data* v) {
  if (v->type != c_data::STRING) return v->cvt_i4();
  int number;
  check(nc_inq_dimid(id, v->value.sg->c_str(), &number));
  return number;
}

int c_netcdf::varnum(int id, const c_data* v) {
  if (v->type != c_data::STRING) return v->cvt_i4();
  int number;
  check(nc_inq_varid(id, v->value.sg->c_str(), &number));
  return number;
}

int c_netcdf::attnum(int id, const c_data* v, int owner) {
  if (v->type != c_data::STRING) return v->cvt_i4();
  int number;
  check(nc_inq_attid(id, owner, v->value.sg->c_str(), &number));
  return number;
}

void c_netcdf::alloc(c_data* v, nc_type t, const std::vector<size_t>& extents) {
  const c_data::e_type type = tqtype(t);
  if (extents.empty()) return v->create_scalar(type);
  std::vector<int32_t> dims;
  for (size_t i = extents.size(); i-- > 0;) {
    if (extents[i] > INT32_MAX) throw c_error(err_too_many_elements);
    dims.push_back(int32_t(extents[i]));
  }
  v->create_array(type, unsigned(dims.size()), dims.data(), c_data::no_zero);
}

// ---- the table of open files ----

std::vector<c_netcdf::s_open>::iterator c_netcdf::find_id(int id) {
  return std::find_if(ms_valids.begin(), ms_valids.end(), [&](const s_open& open) { return open.id == id; });
}

// What it holds reaches the file. Ids that the library no longer knows were given up by NCDF_CONTROL, /ABORT.
std::vector<c_netcdf::s_open>::iterator c_netcdf::find_writer(const std::string& file) {
  const s_file_identity wanted(file);
  return std::find_if(ms_valids.begin(), ms_valids.end(), [&](const s_open& open) {
    return open.n_writers && wanted.exists() && open.file == wanted && nc_sync(open.id) != NC_EBADID;
  });
}

void c_netcdf::add(const s_arg& a, const s_open& open) {
  static bool is_known = false;
  if (!is_known) a.session->at_end.push_back(close_all);
  is_known = true;
  std::erase_if(ms_valids, [&](const s_open& other) { return other.id == open.id; });
  ms_valids.push_back(open);
}

int c_netcdf::create(const s_arg& a, const std::string& path, int mode) {
  // The library deletes a file that it can't open for reading and writing.
  if (mode == NC_CLOBBER && access(path.c_str(), R_OK | W_OK) != 0 && errno != ENOENT) check(errno);
  if (const auto writer = find_writer(path); mode == NC_CLOBBER && writer != ms_valids.end()) {
    nc_close(writer->id);
    ms_valids.erase(writer);
  }
  int id;
  check(nc_create(path.c_str(), mode, &id));
  add(a, {id, path, s_file_identity(path), 1});
  return id;
}

int c_netcdf::open(const s_arg& a, const std::string& name, int mode) {
  const auto writer = find_writer(name);
  const e_file_state state = check_file(a, e_file_library::netcdf, name, err_netcdf);
  std::shared_ptr<c_classic_header> header;  // made before the library reads the file, which may be growing
  if (state == e_file_state::cut_off) header = std::make_shared<c_classic_header>(name.c_str());
  if (header && !(header->is_sound() && header->is_cut_off())) header.reset();  // it may be whole by now
  if (header && mode == NC_WRITE && !header->can_be_completed()) throw c_error(err_netcdf, "damaged file");
  s_open before;
  if (mode == NC_WRITE && writer != ms_valids.end()) {
    before = *writer;
    ms_valids.erase(writer);
    check(nc_close(before.id));
  }
  int status = NC_NOERR;
  const auto open_once = [&] {
    int id;
    status = nc_open(name.c_str(), mode, &id);
    return status == NC_NOERR ? id : -1;
  };
  const int id = open_as(before.id, open_once, nc_close);
  check(status);
  add(a, {id, name, s_file_identity(name), mode == NC_WRITE ? before.n_writers + 1 : 0, header});
  return id;
}

int c_netcdf::get_id(int id) {
  if (find_id(id) == ms_valids.end()) throw c_error(err_netcdf, "invalid NETCDF id");
  return id;
}

// Once somebody else has written a file anew that was cut off, nothing tells any more which values are there.
void c_netcdf::check_unchanged(const s_open& open) {
  if (open.header && !open.n_writers && !open.header->is_unchanged())
    throw c_error(err_netcdf, open.name + " has changed: open it again");
}

void c_netcdf::check_element(int id, int variable, const std::vector<size_t>& element) {
  const auto open = find_id(id);
  if (!open->header) return;
  check_unchanged(*open);
  const bool is_written = open->n_writers && nc_sync(id) == NC_NOERR;
  if (!open->header->holds(variable, element, is_written)) {
    const bool has_grown = open->header->holds(variable, element, true);
    throw c_error(err_netcdf, open->name + (has_grown ? " has grown: open it again" : " ends before these values"));
  }
}

// The library reads the variables of files based on HDF5 only when it needs them.
void c_netcdf::read_variables(int group) {
  int n = 0, n_attributes;
  check(nc_inq_nvars(group, &n));
  for (int i = 0; i < n; ++i) check(nc_inq_varnatts(group, i, &n_attributes));
  check(nc_inq_grps(group, &n, nullptr));
  std::vector<int> groups(n);
  check(nc_inq_grps(group, nullptr, groups.data()));
  for (const int inner : groups) read_variables(inner);
}

// The variable that will share its name with its dimension, or -1. In files based on HDF5, the library destroys what is
// renamed where other variables have a dimension's name, and dimensions that get the name of a group or a type.
int c_netcdf::check_new_name(int id, bool is_dimension, int number, const std::string& name) {
  int n, dimension, variable;
  nc_type type;
  const auto has_dimension = [&](const std::string& s) { return nc_inq_dimid(id, s.c_str(), &dimension) == NC_NOERR; };
  const auto has_variable = [&](const std::string& s) { return nc_inq_varid(id, s.c_str(), &variable) == NC_NOERR; };
  const auto check_shared = [&](const std::string& s) {
    int n_dimensions, first = -1, order;
    check(nc_inq_varndims(id, variable, &n_dimensions));
    if (n_dimensions == 1) check(nc_inq_vardimid(id, variable, &first));
    if (first != dimension)
      throw c_error(err_netcdf, s + ": in netCDF-4 files, only a dimension and its own variable can share a name");
    check(nc_inq_vartype(id, variable, &type));
    check(nc_inq_var_endian(id, variable, &order));
    if ((is_dimension || variable == number) && (type >= NC_STRING || order == NC_ENDIAN_BIG))
      throw c_error(err_netcdf, s + ": texts and big-endian numbers can't get or lose their dimension's name");
  };
  check(nc_inq_nvars(id, &n));
  while (n-- > 0) {
    char old[NC_MAX_NAME + 1];
    check(nc_inq_varname(id, n, old));
    if (has_dimension(old) && has_variable(old) && (!is_dimension || dimension == number)) check_shared(old);
  }
  if ((is_dimension ? has_dimension(name) : has_variable(name)) || nc_inq_grp_ncid(id, name.c_str(), &n) == NC_NOERR ||
      (nc_inq_typeid(id, name.c_str(), &type) == NC_NOERR && type > NC_STRING))
    check(NC_ENAMEINUSE);
  if (!(is_dimension ? has_variable(name) : has_dimension(name))) return -1;
  (is_dimension ? dimension : variable) = number;
  check_shared(name);
  return variable;
}

// In files based on HDF5, the library loses what is renamed before all variables have been read and other changes
// written, and the values of a variable that comes to share its dimension's name.
void c_netcdf::rename(int id, bool is_dimension, int number, const std::string& name) {
  const auto rename_now = [&] {
    check(is_dimension ? nc_rename_dim(id, number, name.c_str()) : nc_rename_var(id, number, name.c_str()));
  };
  int format, dimension;
  check(nc_inq_format(id, &format));
  if (format != NC_FORMAT_NETCDF4 && format != NC_FORMAT_NETCDF4_CLASSIC) return rename_now();
  read_variables(id);
  const int shared = check_new_name(id, is_dimension, number, name);
  if (is_dimension && shared >= 0) rename(id, true, number, name + '_');  // another variable may have its old name
  const bool defines = nc_enddef(id) == NC_NOERR;
  check(nc_sync(id));
  size_t length;
  const size_t begin = 0;
  std::vector<double> values;  // or smaller ones, as they are in the file
  if (shared >= 0) {
    check(nc_inq_vardimid(id, shared, &dimension));
    check(nc_inq_dimlen(id, dimension, &length));
    values.resize(length);
    check(nc_get_vara(id, shared, &begin, &length, values.data()));
  }
  if (defines) check(nc_redef(id));
  rename_now();
  if (defines) check(nc_enddef(id));
  check(nc_sync(id));
  if (shared >= 0) {
    check(nc_put_vara(id, shared, &begin, &length, values.data()));
    check(nc_sync(id));
  }
  if (defines) check(nc_redef(id));
}

void c_netcdf::sync(int id) {
  check_unchanged(*find_id(id));
  check(nc_sync(id));
}

void c_netcdf::close(int id) {
  const auto open = find_id(id);
  if (open->n_writers > 1) {
    --open->n_writers;
    nc_enddef(id);
    return check(nc_sync(id));
  }
  ms_valids.erase(open);
  check(nc_close(id));
}

// At the end of the process, or what the library still holds would be lost.
void c_netcdf::close_all() {
  for (const s_open& open : ms_valids)
    if (const int status = nc_close(open.id); status != NC_NOERR && status != NC_EBADID)
      std::fprintf(stderr, "%% Error: %s: %s\n", open.name.c_str(), nc_strerror(status));
  ms_valids.clear();
}

}  // namespace tq
