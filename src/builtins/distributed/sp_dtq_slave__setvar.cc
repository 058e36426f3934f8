// DTQ_SLAVE::SETVAR, name, value: gives a variable of the slave's main level a value.
#include "builtins/distributed/tq_slaves.h"

namespace tq {

void sp_dtq_slave__setvar(const s_arg& a) {
  const uint32_t slave = slave_arg(a);
  const std::string name = variable_arg(a, 1);
  a.args[2]->check_def(s_arg::pos(2));
  master_of(a).master_set_var(slave, name, a.args[2]);
}

}  // namespace tq
