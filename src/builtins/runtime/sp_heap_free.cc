// HEAP_FREE, value: releases all heap variables that can be reached from the value.
#include "builtins/runtime/tq_heap_ids.h"

namespace tq {

TQ_KEYWORDS(sp_heap_free, obj, ptr, verbose);

void sp_heap_free(const s_arg& a) {
  a.args[0]->check_def(s_arg::pos(0));
  a.machine->heap_gc(a.args[0], wanted_heap_type(a, k_obj, k_ptr), a.key_set(k_verbose));
}

}  // namespace tq
