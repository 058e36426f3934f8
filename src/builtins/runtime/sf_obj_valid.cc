// OBJ_VALID([objects]): which references lead to an object, or references to all objects that exist.
#include "builtins/runtime/tq_heap_ids.h"

namespace tq {

TQ_KEYWORDS(sf_obj_valid, cast, count);

void sf_obj_valid(const s_arg& a) {
  test_heap_ids(a, c_data::OBJREF, c_data::seg_obj, a.key_set(k_cast), a.key(k_count));
}

}  // namespace tq
