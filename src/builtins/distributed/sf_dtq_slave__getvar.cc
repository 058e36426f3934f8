// DTQ_SLAVE::GETVAR, name: the value of a variable of the slave's main level.
#include "builtins/distributed/tq_slaves.h"

namespace tq {

void sf_dtq_slave__getvar(const s_arg& a) {
  master_of(a).master_get_var(slave_arg(a), variable_arg(a, 1), a.result);
}

}  // namespace tq
