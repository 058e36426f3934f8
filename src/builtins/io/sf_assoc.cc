// ASSOC(unit, template [, offset]): a view of a file as records like the template, read and written by subscripts.
#include "builtins/tq_args.h"

namespace tq {

TQ_KEYWORDS(sf_assoc, packed);

void sf_assoc(const s_arg& a) {
  const c_data* record = a.args[1];
  a.args[0]->check_scalar(s_arg::pos(0));
  record->check_array(s_arg::pos(1));
  record->check_num(s_arg::pos(1));
  const int unit = a.args[0]->cvt_i4();
  if (unit < 1 || unit > 127) throw c_error(err_invalid_unit);
  const int64_t offset = a.count > 2 ? long64_arg(a, 2) : 0;
  if (offset < 0) throw c_error(err_negative_number, s_arg::pos(2));

  c_data& view = *a.result;
  view.desc = c_data::alloc_array_desc();
  *view.desc = *record->desc;
  view.type = record->type;
  view.flags = c_data::ASSOC | c_data::UNDEF;
  view.value.file = {unit, a.key_set(k_packed), offset};
}

}  // namespace tq
