// CDF_ATTCREATE, CDF_ATTEXISTS, CDF_ATTNUM, CDF_ATTINQ and CDF_ATTRENAME: attributes of a CDF file as a whole.
#include "builtins/cdf/tq_cdf.h"

namespace tq {

TQ_KEYWORDS(sf_cdf_attcreate, global_scope, variable_scope);

void sf_cdf_attcreate(const s_arg& a) {
  c_cdf::check_id_type(a);
  const std::string& name = name_arg(a, 1);
  c_cdf_file& file = c_cdf::check_id(a);
  const bool is_global = chosen_key(a, {k_global_scope, k_variable_scope}) != k_variable_scope;
  a.result->set_i4(file.add_attribute(name, is_global));
}

TQ_KEYWORDS(sf_cdf_attexists, zvariable);

static bool attribute_exists(const s_arg& a, const c_cdf_file& file) {
  const c_data* name = a.args[1];
  const int number = name->type == c_data::STRING ? file.find_attribute(*name->value.sg) : name->cvt_i4();
  if (number < 0 || number >= file.n_attributes()) return false;
  if (a.count < 3) return true;
  const s_cdf_attribute& attribute = file.attribute(number);
  if (attribute.is_global) return attribute.entries[cdf_r].count(a.args[2]->cvt_i4());
  const auto [kind, variable] = c_cdf::varnum(file, a.args[2], a.key(k_zvariable));
  return attribute.entries[kind].count(variable);
}

void sf_cdf_attexists(const s_arg& a) {
  a.result->set_i4(attribute_exists(a, c_cdf::check_attribute(a)));
}

void sf_cdf_attnum(const s_arg& a) {
  c_cdf::check_id_type(a);
  name_arg(a, 1);
  a.result->set_i4(c_cdf::attnum(c_cdf::check_id(a), a.args[1]));
}

void sp_cdf_attinq(const s_arg& a) {
  const c_cdf_file& file = c_cdf::check_attribute(a, 1);
  const s_cdf_attribute& attribute = file.attribute(c_cdf::attnum(file, a.args[1]));
  c_data name, scope, max_entry, max_z_entry;
  name.set_sg(attribute.name);
  scope.set_sg(attribute.is_global ? "GLOBAL_SCOPE" : "VARIABLE_SCOPE");
  max_entry.set_i4(attribute.max_entry(cdf_r));
  max_z_entry.set_i4(attribute.is_global ? 0 : attribute.max_entry(cdf_z));
  s_arg::put({{a.args[2], &name}, {a.args[3], &scope}, {a.args[4], &max_entry}, {a.arg(5), &max_z_entry}});
}

void sp_cdf_attrename(const s_arg& a) {
  c_cdf::check_id_type(a);
  a.args[1]->check_scalar(s_arg::pos(1));
  const std::string& name = name_arg(a, 2);
  c_cdf_file& file = c_cdf::check_id(a);
  file.rename_attribute(c_cdf::attnum(file, a.args[1]), name);
}

}  // namespace tq
