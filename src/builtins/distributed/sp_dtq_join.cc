// DTQ_JOIN, slaves, /ALL or /ANY: waits until they have, or one has, run the statement that was sent last.
#include "builtins/distributed/tq_slaves.h"

namespace tq {

TQ_KEYWORDS(sp_dtq_join, all, any);

void sp_dtq_join(const s_arg& a) {
  const int choice = chosen_key(a, {k_all, k_any});
  if (choice < 0) throw c_error(err_keyword_combination, "ALL or ANY required");
  master_of(a).master_join(slaves_arg(a, 0), choice == k_all ? c_master::all : c_master::any);
}

}  // namespace tq
