// CDF_ATTGET, CDF_ATTPUT and CDF_ATTDELETE: entries of a CDF file's attributes.
#include "builtins/cdf/tq_cdf.h"
#include <cstring>

namespace tq {

TQ_KEYWORDS(sp_cdf_attget, cdf_type, zvariable);
TQ_KEYWORDS(sp_cdf_attput, zvariable);
TQ_KEYWORDS(sp_cdf_attdelete, zvariable);

// The third argument is the number of a global entry, or names the variable that an entry belongs to.
static c_cdf::s_variable entry_arg(const s_arg& a, const c_cdf_file& file, int attribute, int zvariable) {
  if (file.attribute(attribute).is_global) return {cdf_r, a.args[2]->cvt_i4()};
  return c_cdf::varnum(file, a.args[2], a.key(zvariable));
}

void sp_cdf_attget(const s_arg& a) {
  check_target(a, 3);
  const c_cdf_file& file = c_cdf::check_attribute(a);
  const int attribute = c_cdf::attnum(file, a.args[1]);
  if (file.attribute(attribute).is_global) a.args[2]->check_num(s_arg::pos(2));
  const auto [kind, number] = entry_arg(a, file, attribute, sp_cdf_attget_key::k_zvariable);
  const s_cdf_entry& entry = file.entry(attribute, kind, number);
  c_data value, type;
  c_cdf::alloc(&value, entry.type, entry.n_elems, c_cdf::as_text);
  memcpy(c_cdf::storage(&value), entry.value.data(), entry.value.size());
  type.set_sg(c_cdf::type_name(entry.type));
  s_arg::put({{a.args[3], &value}, {a.key(k_cdf_type), &type}});
}

void sp_cdf_attput(const s_arg& a) {
  c_cdf::check_id_type(a);
  a.args[1]->check_scalar(s_arg::pos(1));
  a.args[2]->check_scalar(s_arg::pos(2));
  c_data* value = a.args[3];
  value->check_def(s_arg::pos(3));
  value->check_numstr(s_arg::pos(3));
  c_cdf_file& file = c_cdf::check_id(a);
  const int attribute = c_cdf::attnum(file, a.args[1]);
  s_cdf_entry entry;
  entry.type = c_cdf::cdftype(value->type);
  if (value->type == c_data::STRING) {
    if (value->is_array()) throw c_error(err_message, "string array not allowed");
    entry.value = *value->value.sg;
    entry.n_elems = int32_t(entry.value.size());
  } else {
    if (value->is_array() && value->desc->ndim > 1) throw c_error(err_message, "multi-dimensional array not allowed");
    entry.n_elems = value->nelem();
    entry.value.assign(value->elems<char>(), size_t(entry.n_elems) * size_t(cdf_type_size(entry.type)));
  }
  const auto [kind, number] = entry_arg(a, file, attribute, sp_cdf_attput_key::k_zvariable);
  file.put_entry(attribute, kind, number, std::move(entry));
}

// Without an entry all are deleted; the attribute stays.
void sp_cdf_attdelete(const s_arg& a) {
  c_cdf_file& file = c_cdf::check_attribute(a);
  const int attribute = c_cdf::attnum(file, a.args[1]);
  if (a.count > 2) {
    const auto [kind, number] = entry_arg(a, file, attribute, sp_cdf_attdelete_key::k_zvariable);
    return file.delete_entry(attribute, kind, number);
  }
  for (e_cdf_kind kind : {cdf_r, cdf_z})
    while (file.attribute(attribute).max_entry(kind) >= 0)
      file.delete_entry(attribute, kind, file.attribute(attribute).max_entry(kind));
}

}  // namespace tq
