// HDF_SD_CREATE adds a data set to an HDF file, HDF_SD_SELECT finds one by its index, HDF_SD_ENDACCESS leaves it.
// HDF_SD_SETCOMPRESS and HDF_SD_SETEXTFILE choose how and where its data are stored.
#include <algorithm>
#include "builtins/hdf/tq_hdf.h"

namespace tq {

// Creates, finds, configures and releases data sets through the library's SD interface, with its
// results handed to c_hdf4::check. Creation and selection return the identifier of a data set,
// which the other three routines take as their first argument. Extents are reversed on the way,
// because the library puts the slowest varying dimension first and the language puts it last.
// Routines that alter the file ask check_writing before they do so.
TQ_KEYWORDS(sf_hdf_sd_create, TQ_HDF_TYPE_KEYS);
TQ_KEYWORDS(sp_hdf_sd_setcompress, effort);
TQ_KEYWORDS(sp_hdf_sd_setextfile, offset);

void sf_hdf_sd_create(const s_arg& a) {
  const int32 id = c_hdf4::id_arg(a);
  text_arg(a, 1);
  const c_data* extents = a.args[2];
  extents->check_def(s_arg::pos(2));
  extents->check_numstr(s_arg::pos(2));
  const std::string& name = name_arg(a, 1);
  c_hdf4::check_writing(c_hdf4::check_id(id));
  if (extents->nelem() > H4_MAX_VAR_DIMS) throw c_error(err_too_many_dims, s_arg::pos(2));
  std::vector<int32> dims = numbers_of<int32>(extents);
  std::reverse(dims.begin(), dims.end());
  const int32 type = c_hdf4::keyword_type(a, DFNT_FLOAT32);
  int64_t size = c_data::ms_types[c_hdf4::storage(c_hdf4::plain_type(type))].size;
  // Index 0 is the language's last dimension after the reversal, so only there may an extent be 0.
  // The size in bytes is held against INT32_MAX after each factor, which keeps the next 64-bit
  // product from overflowing. For 4-byte numbers and extents [100, 0], dims is {0, 100} and size
  // stays 4, then becomes 400.
  for (size_t i = 0; i < dims.size(); ++i) {
    if (dims[i] < (i ? 1 : 0)) throw c_error(err_invalid_dimension, s_arg::pos(2), dims[i]);
    if (dims[i]) size *= dims[i];  // the last dimension of the language may have no limit
    if (size > INT32_MAX) throw c_error(err_too_many_elements);
  }
  const int32 set = c_hdf4::check(SDcreate(id, c_hdf4::new_name(name), type, int32(dims.size()), dims.data()));
  for (int32 i = 0; i < int32(dims.size()); ++i) {
    const int32 dimension = c_hdf4::check(SDgetdimid(set, i));
    const s_hdf_dimension known(dimension);
    if (known.type || known.n_attributes) c_hdf4::name_dimension(dimension);  // those of another one
  }
  a.result->set_i4(set);
}

void sf_hdf_sd_select(const s_arg& a) {
  const int32 id = c_hdf4::id_arg(a);
  a.args[1]->check_scalar(s_arg::pos(1));
  c_hdf4::check_id(id);
  const int32 index = int_arg(a, 1);
  if (index < 0) c_hdf4::refuse_arguments();
  a.result->set_i4(c_hdf4::check(SDselect(id, index)));
}

void sp_hdf_sd_endaccess(const s_arg& a) { c_hdf4::check(SDendaccess(s_hdf_set(c_hdf4::id_arg(a)).id)); }

void sp_hdf_sd_setcompress(const s_arg& a) {
  // EFFORT is read whatever the code, but only COMP_CODE_DEFLATE uses it.
  const int32 id = int_arg(a, 0), code = int_arg(a, 1), effort = int_key(a, k_effort, 5, 1, 9);
  comp_info how = {};
  switch (code) {
    case COMP_CODE_NONE: case COMP_CODE_RLE: break;
    // Skipping Huffman coding needs the bytes of one element, so the data set itself is asked for
    // its type.
    case COMP_CODE_SKPHUFF: how.skphuff.skp_size = c_data::ms_types[c_hdf4::tqtype(s_hdf_set(id).type)].size; break;
    case COMP_CODE_DEFLATE: how.deflate.level = effort; break;
    default: throw c_error(err_hdf, "invalid compression type");
  }
  c_hdf4::check(SDsetcompress(c_hdf4::check_writing(id), comp_coder_t(code), &how));
}

void sp_hdf_sd_setextfile(const s_arg& a) {
  a.args[0]->check_scalar(s_arg::pos(0));
  const std::string& name = name_arg(a, 1);
  const char* const file = c_hdf4::new_name(name, MAX_PATH_LEN);
  c_hdf4::check(SDsetexternalfile(c_hdf4::check_writing(int_arg(a, 0)), file, int_key(a, k_offset, 0)));
}

}  // namespace tq
