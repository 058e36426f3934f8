// PTRARR(extents...): an array of null pointers, or of pointers to new heap variables.
#include "builtins/tq_args.h"

namespace tq {

TQ_KEYWORDS(sf_ptrarr, allocate_heap, nozero);

void sf_ptrarr(const s_arg& a) {
  check_args(a);
  const c_array_desc shape = shape_arg(a, 0);
  // Null pointers even with NOZERO: the heap must find no arbitrary ids.
  a.result->create_array(c_data::POINTER, &shape, c_data::zero);
  if (!a.key_set(k_allocate_heap)) return;
  for (int32_t i = 0; i < shape.nelem; ++i) a.result->elems<t_pt>()[i].id = int32_t(a.machine->heap_new(c_data::seg_ptr));
}

}  // namespace tq
