// CDF_VARINQ, CDF_VARNUM, CDF_VARRENAME and CDF_VARDELETE: variables of a CDF file as a whole.
#include "builtins/cdf/tq_cdf.h"

namespace tq {

TQ_KEYWORDS(sf_cdf_varinq, zvariable);
TQ_KEYWORDS(sp_cdf_vardelete, zvariable);
TQ_KEYWORDS(sp_cdf_varrename, zvariable);

void sf_cdf_varinq(const s_arg& a) {
  c_cdf::check_id_type(a);
  a.args[1]->check_scalar(s_arg::pos(1));
  c_cdf_file& file = c_cdf::check_id(a);
  const auto [kind, number] = c_cdf::varnum(file, a.args[1], a.key(sf_cdf_varinq_key::k_zvariable));
  const s_cdf_variable& v = file.variable(kind, number);
  const int32_t n_dims = int32_t(v.dims.size());
  c_fields f;
  f.add("IS_ZVAR", int16_t(kind == cdf_z)).add("NAME", v.name.c_str());
  f.add("DATATYPE", c_cdf::type_name(v.type).c_str()).add("NUMELEM", v.n_elems);
  f.add("RECVAR", v.rec_varies ? "VARY" : "NOVARY");
  if (n_dims) {
    f.empty("DIMVAR", c_data::BYTE, {n_dims});
    std::ranges::copy(c_cdf::reordered(file, v.dim_varies), f.values.back().elems<uint8_t>());
    f.empty("DIM", c_data::LONG, {n_dims});
    std::ranges::copy(c_cdf::reordered(file, v.dims), f.values.back().elems<int32_t>());
  } else {
    f.add("DIMVAR", 0).add("DIM", 0);
  }
  a.session->make_struct("", f, a.result);
}

void sf_cdf_varnum(const s_arg& a) {
  c_cdf::check_id_type(a);
  name_arg(a, 1);
  const auto [kind, number] = c_cdf::varnum(c_cdf::check_id(a), a.args[1], nullptr);
  c_data is_z;
  is_z.set_i2(kind == cdf_z);
  s_arg::put(a.arg(2), std::move(is_z));
  a.result->set_i4(number);
}

void sp_cdf_vardelete(const s_arg& a) {
  c_cdf::check_id_type(a);
  a.args[1]->check_scalar(s_arg::pos(1));
  c_cdf_file& file = c_cdf::check_id(a);
  const auto [kind, number] = c_cdf::varnum(file, a.args[1], a.key(sp_cdf_vardelete_key::k_zvariable));
  file.delete_variable(kind, number);
}

void sp_cdf_varrename(const s_arg& a) {
  c_cdf::check_id_type(a);
  a.args[1]->check_scalar(s_arg::pos(1));
  const std::string& name = name_arg(a, 2);
  c_cdf_file& file = c_cdf::check_id(a);
  const auto [kind, number] = c_cdf::varnum(file, a.args[1], a.key(sp_cdf_varrename_key::k_zvariable));
  file.rename_variable(kind, number, name);
}

}  // namespace tq
