// TAG_NAMES(structure): the names of its fields, or its own.
#include "builtins/tq_args.h"
#include "session/tq_session.h"

namespace tq {

// Answers from the structure's descriptor, found through the kind of the value, without reading
// field data. An anonymous structure's own name is given as empty, and a structure without fields
// has no list to return.
TQ_KEYWORDS(sf_tag_names, structure_name);

void sf_tag_names(const s_arg& a) {
  const c_data* v = a.args[0];
  v->check_def(s_arg::pos(0));
  if (v->type != c_data::STRUCT) throw c_error(err_struct_required, s_arg::pos(0));
  const c_struct_desc* d = a.session->structures.values[v->kind];
  if (a.key_set(k_structure_name)) return a.result->set_sg(d->name[0] == '#' ? "" : d->name);
  if (d->field_names.empty()) throw c_error(err_array_size, 0, 0);
  set_texts(a.result, d->field_names);
}

}  // namespace tq
