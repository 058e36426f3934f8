// NCDF_CREATE, NCDF_OPEN, NCDF_CLOSE, NCDF_CONTROL, NCDF_INQUIRE and NCDF_EXISTS: netCDF files as a whole.
#include <filesystem>
#include "builtins/netcdf/tq_netcdf.h"

namespace tq {

// Turns the arguments of the whole-file routines into ids and modes for the library. Ids come from
// c_netcdf::create and c_netcdf::open, which enter them in a table of open files; closing, control
// and inquiry get them back through c_netcdf::id_arg, which throws for an id that is not in that
// table. Library statuses go through c_netcdf::check, so a failing step throws and the steps after
// it are not run.
TQ_LATE(netcdf_library, nc_abort);
TQ_LATE(netcdf_library, nc_enddef);
TQ_LATE(netcdf_library, nc_inq);
TQ_LATE(netcdf_library, nc_redef);
TQ_LATE(netcdf_library, nc_set_fill);

TQ_KEYWORDS(sf_ncdf_create, clobber, noclobber);
TQ_KEYWORDS(sf_ncdf_open, nowrite, write);
TQ_KEYWORDS(sp_ncdf_control, abort, endef, fill, nofill, noverbose, oldfill, redef, sync, verbose);

// The library deletes a file that is given up by its name, when the working directory may be another one.
void sf_ncdf_create(const s_arg& a) {
  const std::string path = std::filesystem::absolute(name_arg(a, 0));
  // With neither keyword the mode is NC_NOCLOBBER, and the library then refuses to replace an
  // existing file.
  const int mode = chosen_key(a, {k_clobber, k_noclobber}) == k_clobber ? NC_CLOBBER : NC_NOCLOBBER;
  a.result->set_i4(c_netcdf::create(a, path, mode));
}

void sf_ncdf_open(const s_arg& a) {
  const std::string& name = name_arg(a, 0);
  const int mode = chosen_key(a, {k_nowrite, k_write}) == k_write ? NC_WRITE : NC_NOWRITE;
  a.result->set_i4(c_netcdf::open(a, name, mode));
}

void sp_ncdf_close(const s_arg& a) { c_netcdf::close(c_netcdf::id_arg(a)); }

// The library tells the fill mode only as the one that nc_set_fill replaces, so this sets NC_FILL
// to learn the mode and then puts it back.
static int fill_mode(int id) {
  int mode, other;
  c_netcdf::check(nc_set_fill(id, NC_FILL, &mode));
  c_netcdf::check(nc_set_fill(id, mode, &other));
  return mode;
}

void sp_ncdf_control(const s_arg& a) {
  a.args[0]->check_scalar(s_arg::pos(0));
  chosen_key(a, {k_verbose, k_noverbose});
  const int fill = chosen_key(a, {k_fill, k_nofill});
  if (fill < 0 && !a.key(k_abort) && !a.key(k_endef) && !a.key(k_oldfill) && !a.key(k_redef) && !a.key(k_sync)) return;
  const int id = c_netcdf::id_arg(a);
  // An aborted id stays in the table of open files; find_writer and close_all pass over it because
  // the library answers NC_EBADID.
  if (a.key_set(k_abort)) c_netcdf::check(nc_abort(id));
  if (a.key_set(k_endef)) c_netcdf::check(nc_enddef(id));
  int old = 0;
  // OLDFILL beside FILL or NOFILL gets the mode from before this change.
  if (fill >= 0) c_netcdf::check(nc_set_fill(id, fill == k_nofill ? NC_NOFILL : NC_FILL, &old));
  else if (a.key(k_oldfill)) old = fill_mode(id);
  c_data old_fill;
  old_fill.set_i4(old);
  s_arg::put(a.key(k_oldfill), std::move(old_fill));
  if (a.key_set(k_redef)) c_netcdf::check(nc_redef(id));
  if (a.key_set(k_sync)) c_netcdf::sync(id);
}

void sf_ncdf_inquire(const s_arg& a) {
  const int id = c_netcdf::id_arg(a);
  int n_dims = 0, n_vars = 0, n_atts = 0, unlimited = 0;
  c_netcdf::check(nc_inq(id, &n_dims, &n_vars, &n_atts, &unlimited));
  c_fields f;
  // RECDIM is -1 when no dimension is unlimited.
  f.add("NDIMS", n_dims).add("NVARS", n_vars).add("NGATTS", n_atts).add("RECDIM", unlimited);
  a.session->make_struct("", f, a.result);
}

void sf_ncdf_exists(const s_arg& a) { a.result->set_i2(1); }

}  // namespace tq
