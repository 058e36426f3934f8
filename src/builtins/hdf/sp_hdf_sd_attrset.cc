// Attributes of HDF files, data sets and dimensions: HDF_SD_ATTRFIND, HDF_SD_ATTRINFO and HDF_SD_ATTRSET.
#include "builtins/hdf/tq_hdf.h"
#include "builtins/tq_holds.h"

namespace tq {

// Finds, describes and writes attributes by the identifier of their owner. Finding returns an
// index, which HDF_SD_ATTRINFO takes as its second argument. Writing settles type, count and
// converted values before it asks for the right to write.
TQ_KEYWORDS(sp_hdf_sd_attrset, TQ_HDF_TYPE_KEYS);
TQ_KEYWORDS(sp_hdf_sd_attrinfo, count, data, hdf_type, name, type);

void sf_hdf_sd_attrfind(const s_arg& a) {
  a.args[0]->check_scalar(s_arg::pos(0));
  const std::string& name = name_arg(a, 1);
  // The result isn't checked, so a name that isn't found gives the library's FAIL, -1, as an
  // answer and no error.
  a.result->set_i4(SDfindattr(int_arg(a, 0), name.c_str()));
}

void sp_hdf_sd_attrinfo(const s_arg& a) {
  namespace key = sp_hdf_sd_attrinfo_key;
  const int32 owner = int_arg(a, 0);
  const s_hdf_attribute attribute(owner, int_arg(a, 1));
  c_hdf_answers answers(a);
  answers.add(key::k_count, attribute.count);
  answers.add(key::k_name, attribute.name);
  answers.add(key::k_hdf_type, c_hdf4::hdftype(attribute.type));
  answers.add(key::k_type, [&](c_data& v) { v.set_sg(c_data::ms_types[c_hdf4::tqtype(attribute.type)].name); });
  answers.add(key::k_data, [&](c_data& v) {
    c_data values = attribute.values();
    v.move(&values);
  });
  answers.store();
}

void sp_hdf_sd_attrset(const s_arg& a) {
  a.args[0]->check_scalar(s_arg::pos(0));
  text_arg(a, 1);
  if (a.args[2]->type == c_data::STRING) a.args[2]->check_scalar(s_arg::pos(2));
  c_hdf_values values(a.args[2], s_arg::pos(2));
  const std::string& name = name_arg(a, 1);
  const int32 id = int_arg(a, 0), n = values.value()->nelem();
  // Without a fourth argument all n elements are stored. A negative count becomes 0, and one above
  // n is refused, as the library would read past the values: with n = 3, -2 gives 0 and 4 an
  // error.
  const int32 count = a.count > 3 ? std::max(int_arg(a, 3), 0) : n;
  if (count > n) throw c_error(err_size_mismatch);
  const int32 type = c_hdf4::keyword_type(a, c_hdf4::hdftype(values.value()->type));
  const char* const new_name = c_hdf4::new_name(name);
  void* const stored = values.as(type);
  c_hdf4::keep_dimension(c_hdf4::check_writing(id));
  warn_of_lost_numbers(a, values.value(), c_hdf4::storage(type));
  c_hdf4::check(SDsetattr(id, new_name, type, count, stored));
}

}  // namespace tq
