// DTQ_HOST, names, /ADD or /REMOVE: the hosts on which slaves are placed that name none themselves.
#include "builtins/distributed/tq_slaves.h"

namespace tq {

TQ_KEYWORDS(sp_dtq_host, add, remove);

void sp_dtq_host(const s_arg& a) {
  const int choice = chosen_key(a, {k_add, k_remove});
  if (choice < 0) throw c_error(err_keyword_combination, "ADD or REMOVE required");
  for (const std::string& name : texts_arg(a, 0))
    if (choice == k_add) master_of(a).add_host(name);
    else master_of(a).remove_host(name);
}

}  // namespace tq
