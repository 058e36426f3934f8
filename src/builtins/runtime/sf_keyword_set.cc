// KEYWORD_SET(value): whether a keyword with this value is set.
#include "builtins/tq_args.h"

namespace tq {

void sf_keyword_set(const s_arg& a) { a.result->set_i4(a.args[0]->key_set()); }

}  // namespace tq
