// N_TAGS(structure): the number of its fields, or its size in bytes, with or without gaps.
#include "builtins/tq_args.h"
#include "session/tq_session.h"

namespace tq {

TQ_KEYWORDS(sf_n_tags, data_length, length);

void sf_n_tags(const s_arg& a) {
  const c_data* v = a.args[0];
  if (v->type != c_data::STRUCT) return a.result->set_i4(0);
  const c_struct_desc* d = a.session->structures.values[v->kind];
  switch (chosen_key(a, {k_data_length, k_length})) {
    case k_length: return a.result->set_i4(d->size);
    case k_data_length: return a.result->set_i4(int32_t(d->data_size()));
    default: return a.result->set_i4(int32_t(d->fields.size()));
  }
}

}  // namespace tq
