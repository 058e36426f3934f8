// HDF_SD_START opens or creates a file of scientific data sets, HDF_SD_END closes it, HDF_SD_FILEINFO counts what is in
// it.
#include "builtins/hdf/tq_hdf.h"
#include "builtins/tq_examined.h"

namespace tq {

// Opens a file and returns the identifier that the closing and counting routines take as their
// first argument. The keywords settle the access: reading by default, writing with RDWR, while
// CREATE overrides RDWR and is refused together with READ.
TQ_KEYWORDS(sf_hdf_sd_start, create, rdwr, read);

void sf_hdf_sd_start(const s_arg& a) {
  const std::string& name = name_arg(a, 0);
  const int access = chosen_key(a, {k_read, k_rdwr});
  int32 mode = access == k_rdwr ? DFACC_WRITE : DFACC_READ;
  if (a.key_set(k_create)) {
    if (access == k_read) throw c_error(err_hdf, "read only file");
    mode = DFACC_CREATE;
  }
  // The check stands before c_hdf4::start, which gets the name next. CREATE goes without it, since
  // old contents don't matter there.
  if (mode != DFACC_CREATE && !c_hdf4::is_written(name)) check_file(a, e_file_library::hdf4, name, err_hdf);
  a.result->set_i4(c_hdf4::start(a, name, mode));
}

void sp_hdf_sd_end(const s_arg& a) { c_hdf4::end(c_hdf4::check_id(c_hdf4::id_arg(a))); }

void sp_hdf_sd_fileinfo(const s_arg& a) {
  const int32 id = c_hdf4::id_arg(a);
  for (int i = 1; i < 3; ++i) a.args[i]->check_var(s_arg::pos(i));
  int32 n_sets = 0, n_attributes = 0;
  c_hdf4::check(SDfileinfo(c_hdf4::check_id(id), &n_sets, &n_attributes));
  c_data sets, attributes;
  sets.set_i4(n_sets);
  attributes.set_i4(n_attributes);
  a.put({{a.args[1], &sets}, {a.args[2], &attributes}});
}

}  // namespace tq
