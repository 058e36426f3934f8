// DLM_LOAD and DLM_REGISTER: load modules before a routine of theirs is called, and register their description files.
#include "builtins/tq_args.h"
#include "session/tq_session.h"

namespace tq {

// What comes before a wrong argument is done.
template <class F>
static void for_each_text(const s_arg& a, F&& f) {
  for (int i = 0; i < a.count; ++i) {
    a.args[i]->check_sg(s_arg::pos(i));
    for (const std::string& text : texts_of(a.args[i])) f(text);
  }
}

void sp_dlm_load(const s_arg& a) {
  for_each_text(a, [&](const std::string& name) { a.session->dlm_load(name); });
}

void sp_dlm_register(const s_arg& a) {
  for_each_text(a, [&](const std::string& file) { a.session->dlm_register(file); });
}

}  // namespace tq
