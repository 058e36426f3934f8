// EMPTY: output to the screen is never held back, so nothing is to be done.
#include "session/tq_system.h"

namespace tq {

void sp_empty(const s_arg&) {}

}  // namespace tq
