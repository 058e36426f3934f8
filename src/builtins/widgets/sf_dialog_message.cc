// DIALOG_MESSAGE: shows a message or a question and waits for the answer, which is the text on the button.
#include "builtins/tq_args.h"
#include "graphics/tq_window_system.h"

namespace tq {

TQ_KEYWORDS(sf_dialog_message, cancel, center, default_cancel, default_no, dialog_parent, display_name, error,
            information, question, resource_name, title);

void sf_dialog_message(const s_arg& a) {
  const c_data& message = *a.args[0];
  message.check_def(s_arg::pos(0));
  message.check_sg(s_arg::pos(0));
  std::string text = message.is_scalar() ? *message.value.sg : "";
  if (message.is_array())
    for (int i = 0; i < message.nelem(); ++i) text += (i ? "\n" : "") + message.elems<std::string>()[i];

  std::vector<std::string> buttons = {a.key_set(k_question) ? "YES" : "OK"};
  if (a.key_set(k_cancel)) buttons.push_back("CANCEL");
  if (a.key_set(k_question)) buttons.push_back("NO");
  a.result->set_sg(c_window_system::open().ask(text, buttons));
}

}  // namespace tq
