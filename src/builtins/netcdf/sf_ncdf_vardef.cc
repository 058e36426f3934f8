// NCDF_VARDEF, NCDF_VARID, NCDF_VARINQ and NCDF_VARRENAME: variables of a netCDF file as a whole.
#include "builtins/netcdf/tq_netcdf.h"

namespace tq {

// Defines, finds, describes and renames variables. Lists of dimensions are turned round on the way
// in and on the way out, because the fastest dimension comes first for the caller and last in
// netCDF. Variables given by name or number become numbers in c_netcdf::varnum.
TQ_LATE(netcdf_library, nc_def_var);
TQ_LATE(netcdf_library, nc_inq_var);
TQ_LATE(netcdf_library, nc_inq_varndims);
TQ_LATE(netcdf_library, nc_strerror);

TQ_KEYWORDS(sf_ncdf_vardef, byte, char, double, float, long, short);

void sf_ncdf_vardef(const s_arg& a) {
  a.args[0]->check_scalar(s_arg::pos(0));
  const std::string& name = text_arg(a, 1);
  const int id = c_netcdf::id_arg(a);
  std::vector<int32_t> dims;
  // Without a list, dims stays empty and the variable is a scalar.
  if (const c_data* list = a.arg(2)) {
    list->check_def(s_arg::pos(2));
    if (list->nelem() > c_netcdf::max_dims) throw c_error(err_too_many_dims, s_arg::pos(2));
    dims = numbers_of<int32_t>(list);
    // A list [3, 5] reaches the library as {5, 3}, where dimension 3 varies fastest.
    std::reverse(dims.begin(), dims.end());
  }
  const nc_type type = c_netcdf::type_key(a, {k_byte, k_char, k_double, k_float, k_long, k_short}, NC_FLOAT);
  int number = -1;
  // Unlike the other library calls here, a failed definition does not throw: the caller gets a
  // warning and -1, and the program goes on.
  if (const int status = nc_def_var(id, name.c_str(), type, int(dims.size()), dims.data(), &number)) {
    number = -1;
    a.machine->warning(std::string("NetCDF: ") + nc_strerror(status));
  }
  a.result->set_i4(number);
}

void sf_ncdf_varid(const s_arg& a) {
  a.args[0]->check_scalar(s_arg::pos(0));
  text_arg(a, 1);
  a.result->set_i4(c_netcdf::varnum(c_netcdf::id_arg(a), a.args[1]));
}

void sf_ncdf_varinq(const s_arg& a) {
  const int id = c_netcdf::id_arg(a, 2);
  const int variable = c_netcdf::varnum(id, a.args[1]);
  int n_dims = 0, n_atts = 0;
  // The number of dimensions is asked for first, because nc_inq_var writes that many ids into dims
  // and does not check its size.
  c_netcdf::check(nc_inq_varndims(id, variable, &n_dims));
  std::vector<int> dims(n_dims);
  char name[NC_MAX_NAME + 1] = "";
  nc_type type;
  c_netcdf::check(nc_inq_var(id, variable, name, &type, &n_dims, dims.data(), &n_atts));
  c_fields f;
  f.add("NAME", static_cast<const char*>(name)).add("DATATYPE", c_netcdf::type_name(type).c_str());
  f.add("NDIMS", n_dims).add("NATTS", n_atts);
  // A scalar variable has no list to show, so DIM is the single number 0.
  if (n_dims) {
    f.empty("DIM", c_data::LONG, {n_dims});
    std::reverse_copy(dims.begin(), dims.end(), f.values.back().elems<int32_t>());
  } else {
    f.add("DIM", 0);
  }
  a.session->make_struct("", f, a.result);
}

void sp_ncdf_varrename(const s_arg& a) {
  for (int i = 0; i < 2; ++i) a.args[i]->check_scalar(s_arg::pos(i));
  const std::string& name = text_arg(a, 2);
  const int id = c_netcdf::id_arg(a);
  c_netcdf::rename(id, false, c_netcdf::varnum(id, a.args[1]), name);
}

}  // namespace tq
