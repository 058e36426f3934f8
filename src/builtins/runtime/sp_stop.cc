// STOP [, values...]: halts execution, after printing the values.
#include "builtins/tq_args.h"

namespace tq {

void sp_print(const s_arg& a);

// The machine prints where it has stopped unless the program has said something itself.
void sp_stop(const s_arg& a) {
  if (!a.count) throw s_stop{s_stop::stopped};
  for (int i = 0; i < a.count; ++i) a.args[i]->check_def(s_arg::pos(i));
  sp_print(a);
  throw s_stop{s_stop::silently};
}

}  // namespace tq
