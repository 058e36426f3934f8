// GET_KBRD([wait]): one key, or the empty string at the end of the input.
#include "builtins/tq_args.h"

namespace tq {

void sf_get_kbrd(const s_arg& a) {
  int wait = 1;
  if (a.count) {
    a.args[0]->check_scalar(s_arg::pos(0));
    wait = a.args[0]->cvt_i4();
  }
  const int key = a.session->input->get_kbrd(wait);
  a.result->set_sg(key > 0 ? std::string(1, char(key)) : std::string());
}

}  // namespace tq
