// NCDF_DIMDEF, NCDF_DIMID, NCDF_DIMINQ and NCDF_DIMRENAME: the dimensions of a netCDF file.
#include <cmath>
#include "builtins/netcdf/tq_netcdf.h"

namespace tq {

// Defines, finds, describes and renames dimensions. A dimension given by name or by number becomes
// a number in c_netcdf::dimnum, which looks names up in the file and passes numbers on as they
// are, so a wrong number is noticed only by the library call that uses it.
TQ_LATE(netcdf_library, nc_def_dim);
TQ_LATE(netcdf_library, nc_inq_dim);

TQ_KEYWORDS(sf_ncdf_dimdef, unlimited);

void sf_ncdf_dimdef(const s_arg& a) {
  a.args[0]->check_scalar(s_arg::pos(0));
  const std::string& name = text_arg(a, 1);
  if (a.key_set(k_unlimited) && a.count == 3) throw c_error(err_too_many_args);
  if (!a.key_set(k_unlimited) && a.count == 2) throw c_error(err_too_few_args);
  const int id = c_netcdf::id_arg(a, a.count);
  // NC_UNLIMITED is 0, so a given length of 0 makes the dimension unlimited too.
  size_t length = NC_UNLIMITED;
  if (a.count == 3) {
    if (std::isnan(double_arg(a, 2))) throw c_error(err_range, s_arg::pos(2));  // no number is not 0, the unlimited
    length = a.args[2]->cvt_u4_conv();
  }
  int number;
  c_netcdf::check(nc_def_dim(id, name.c_str(), length, &number));
  a.result->set_i4(number);
}

void sf_ncdf_dimid(const s_arg& a) {
  a.args[0]->check_scalar(s_arg::pos(0));
  text_arg(a, 1);
  a.result->set_i4(c_netcdf::dimnum(c_netcdf::id_arg(a), a.args[1]));
}

void sp_ncdf_diminq(const s_arg& a) {
  for (int i = 2; i < a.count; ++i) check_target(a, i);
  const int id = c_netcdf::id_arg(a, 2);
  char text[NC_MAX_NAME + 1] = "";
  size_t length = 0;
  c_netcdf::check(nc_inq_dim(id, c_netcdf::dimnum(id, a.args[1]), text, &length));
  // The size is handed over as a 32-bit LONG: a length of 3000000000 is above 2147483647 and
  // throws before either target is set.
  if (length > INT32_MAX) throw c_error(err_range, s_arg::pos(3));
  c_data name, size;
  name.set_sg(text);
  size.set_i4(int32_t(length));
  s_arg::put({{a.args[2], &name}, {a.args[3], &size}});
}

void sp_ncdf_dimrename(const s_arg& a) {
  for (int i = 0; i < 2; ++i) a.args[i]->check_scalar(s_arg::pos(i));
  const std::string& name = text_arg(a, 2);
  const int id = c_netcdf::id_arg(a);
  c_netcdf::rename(id, true, c_netcdf::dimnum(id, a.args[1]), name);
}

}  // namespace tq
