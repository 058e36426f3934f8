// DTQ_SLAVE::CLEANUP: ends the slave. Files that it has open come back first. In a copy of the session, which slaves
// are, the object has none.
#include "builtins/distributed/tq_slaves.h"

namespace tq {

void sp_dtq_slave__cleanup(const s_arg& a) {
  if (const uint32_t slave = slave_arg(a)) master_of(a).remove_slave(slave);
}

}  // namespace tq
