// PRO_CONTAINER::COUNT: the number of contained objects.
#include "builtins/runtime/tq_container.h"

namespace tq {

void sf_pro_container__count(const s_arg& a) { a.result->set_i4(int32_t(contents(a).size())); }

}  // namespace tq
