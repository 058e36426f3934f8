// N_ELEMENTS(value): the number of elements, 0 for an undefined value and for a view of a file.
#include "builtins/tq_args.h"

namespace tq {

void sf_n_elements(const s_arg& a) { a.result->set_i4(a.args[0]->nelem()); }

}  // namespace tq
