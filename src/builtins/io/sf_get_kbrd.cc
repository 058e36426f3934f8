// GET_KBRD([wait]): one key, or the empty string at the end of the input, and with 0 also when there is no key yet.
#include "builtins/tq_args.h"
#include "io/tq_io.h"
#include "session/tq_session.h"

namespace tq {

void sf_get_kbrd(const s_arg& a) {
  const int key = a.session->input->get_kbrd(int_arg(a, 0, 1));
  a.result->set_sg(key > 0 ? std::string(1, char(key)) : std::string());
}

}  // namespace tq
