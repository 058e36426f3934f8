// OBJ_DESTROY, objects, arguments... where it is called by name; compiled calls have an instruction of their own.
#include "builtins/tq_args.h"

namespace tq {

void sp_obj_destroy(const s_arg& a) { a.machine->obj_destroy(a); }

}  // namespace tq
