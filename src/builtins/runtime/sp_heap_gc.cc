// HEAP_GC: releases all heap variables that nothing can reach any more.
#include "builtins/runtime/tq_heap_ids.h"

namespace tq {

TQ_KEYWORDS(sp_heap_gc, obj, ptr, verbose);

void sp_heap_gc(const s_arg& a) {
  a.machine->heap_gc(nullptr, wanted_heap_type(a, k_obj, k_ptr), a.key_set(k_verbose));
}

}  // namespace tq
