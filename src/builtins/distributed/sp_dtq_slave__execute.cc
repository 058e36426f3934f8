// DTQ_SLAVE::EXECUTE, statement: the slave runs it while the program goes on.
#include "builtins/distributed/tq_slaves.h"

namespace tq {

void sp_dtq_slave__execute(const s_arg& a) { master_of(a).master_execute(slave_arg(a), text_arg(a, 1)); }

}  // namespace tq
