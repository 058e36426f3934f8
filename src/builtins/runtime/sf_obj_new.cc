// OBJ_NEW(class, arguments...) where it is called by name; compiled calls have an instruction of their own.
#include "builtins/tq_args.h"

namespace tq {

void sf_obj_new(const s_arg& a) { a.machine->obj_new(a); }

}  // namespace tq
