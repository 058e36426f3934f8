// DTQ_SLAVE::CLEANUP: ends the slave. Files that it has open come back first.
#include "builtins/distributed/tq_slaves.h"

namespace tq {

void sp_dtq_slave__cleanup(const s_arg& a) { master_of(a).remove_slave(slave_arg(a)); }

}  // namespace tq
