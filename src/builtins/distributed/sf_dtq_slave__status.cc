// DTQ_SLAVE::STATUS: 1 when the slave is ready for a statement, and 2 more when its last one has failed.
#include "builtins/distributed/tq_slaves.h"

namespace tq {

void sf_dtq_slave__status(const s_arg& a) {
  a.result->set_i4(int32_t(master_of(a).master_update_status(slave_arg(a)).status));
}

}  // namespace tq
