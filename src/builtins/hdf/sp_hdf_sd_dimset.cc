// Dimensions of data sets in HDF files: HDF_SD_DIMGETID, HDF_SD_DIMGET and HDF_SD_DIMSET.
#include "builtins/hdf/tq_hdf.h"

namespace tq {

TQ_KEYWORDS(sp_hdf_sd_dimget, compatibility, count, format, label, name, nattr, scale, type, unit);
TQ_KEYWORDS(sp_hdf_sd_dimset, bw_incomp, format, label, name, scale, unit);

void sf_hdf_sd_dimgetid(const s_arg& a) {
  const int32 id = int_arg(a, 0), index = int_arg(a, 1);
  const s_hdf_set set(id);
  const int32 rank = int32(set.dims.size());
  if (index < 0 || index >= rank) c_hdf4::refuse_arguments();
  a.result->set_i4(c_hdf4::check(SDgetdimid(id, rank - 1 - index)));
}

static const char* compatibility(int32 id) {
  switch (SDisdimval_bwcomp(id)) {
    case SD_DIMVAL_BW_COMP: return "BW_COMP";
    case SD_DIMVAL_BW_INCOMP: return "BW_INCOMP";
    default: return "FAIL";
  }
}

void sp_hdf_sd_dimget(const s_arg& a) {
  namespace key = sp_hdf_sd_dimget_key;
  const int32 id = int_arg(a, 0);
  const s_hdf_dimension dimension(id);
  constexpr int limit = c_hdf4::text_limit;
  char label[limit + 2] = {}, unit[limit + 2] = {}, format[limit + 2] = {};
  // Where a data set has the name of the dimension this fails, and leaves the texts empty.
  SDgetdimstrs(id, label, unit, format, limit);

  c_hdf_answers answers(a);
  answers.add(key::k_compatibility, std::string(compatibility(id)));
  answers.add(key::k_count, dimension.size);
  answers.add(key::k_name, dimension.name);
  answers.add(key::k_nattr, dimension.n_attributes);
  answers.add(key::k_type, c_hdf4::langtype(dimension.type));
  answers.add(key::k_scale, [&](c_data& v) {
    c_hdf4::alloc(&v, dimension.type, {dimension.size});
    c_hdf4::check(SDgetdimscale(id, v.data()));
  });
  answers.add(key::k_format, std::string(format));
  answers.add(key::k_label, std::string(label));
  answers.add(key::k_unit, std::string(unit));
  answers.store();
}

void sp_hdf_sd_dimset(const s_arg& a) {
  namespace key = sp_hdf_sd_dimset_key;
  const int32 id = int_arg(a, 0);
  bool any = false;
  for (int i = 0; i < a.n_keys; ++i) any = any || a.key(i);
  if (!any) return;
  c_hdf4::check_writing(id);
  // In the older form the library writes a number for each element, and all of them again with every later change.
  constexpr int32 most_old = 4096;
  const bool is_long = s_hdf_dimension(id).size > most_old;
  c_hdf4::check(SDsetdimval_comp(id, is_long || a.key_set(key::k_bw_incomp) ? SD_DIMVAL_BW_INCOMP : SD_DIMVAL_BW_COMP));
  const char* const format = c_hdf4::text_key(a, key::k_format);
  const char* const label = c_hdf4::text_key(a, key::k_label);
  c_data* const scale = a.key(key::k_scale);
  if (const char* name = c_hdf4::text_key(a, key::k_name)) c_hdf4::rename_dimension(id, c_hdf4::new_name(name), scale);
  if (is_long) c_hdf4::check(SDsetdimval_comp(id, SD_DIMVAL_BW_INCOMP));  // also where the name is that of an older one
  const char* const unit = c_hdf4::text_key(a, key::k_unit);
  if (scale) {
    const int position = s_arg::key_pos(key::k_scale);
    scale->check_array(position);
    scale->check_num(position);
    scale->check_ndim(1, position);
  }
  if (scale || label || unit || format) c_hdf4::keep_dimension(id);
  if (scale) c_hdf4::set_scale(id, scale);
  if (label || unit || format) c_hdf4::check(SDsetdimstrs(id, label, unit, format));
}

}  // namespace tq
