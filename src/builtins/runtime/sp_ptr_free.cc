// PTR_FREE, pointers...: releases the heap variables that they lead to.
#include "builtins/tq_args.h"

namespace tq {

void sp_ptr_free(const s_arg& a) {
  for (int i = 0; i < a.count; ++i) {
    if (a.args[i]->type != c_data::POINTER) throw c_error(err_invalid_pointer, s_arg::pos(i));
    // The pointers may lie in a heap variable that goes as well.
    const t_pt* first = a.args[i]->elems<t_pt>();
    const std::vector<t_pt> pointers(first, first + a.args[i]->nelem());
    for (const t_pt& p : pointers) a.machine->heap_free(uint32_t(p.id));
  }
}

}  // namespace tq
