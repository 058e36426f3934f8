// EXECUTE(text): runs statements in the scope of the caller; 1 when all of them have succeeded.
#include "builtins/tq_args.h"

namespace tq {

void sf_execute(const s_arg& a) {
  const std::string text = text_arg(a, 0);
  a.result->set_i2(1);  // also when the text stops the program, which may go on later
  a.result->set_i2(int16_t(a.machine->execute(text)));
}

}  // namespace tq
