// PTR_VALID([pointers]): which pointers lead to a heap variable, or all pointers to the ones that exist.
#include "builtins/runtime/tq_heap_ids.h"

namespace tq {

TQ_KEYWORDS(sf_ptr_valid, cast, count);

void sf_ptr_valid(const s_arg& a) {
  test_heap_ids(a, c_data::POINTER, c_data::seg_ptr, a.key_set(k_cast), a.key(k_count));
}

}  // namespace tq
