// TQ_CONTROL, option, value: settings of the console window. The terminal has none.
#include "builtins/tq_args.h"

namespace tq {

void sp_tq_control(const s_arg& a) {
  const std::string option = upper(text_arg(a, 0));
  if (option == "GUI_FONT") text_arg(a, 1);
  if (option == "GUI_FONT_SIZE") int_arg(a, 1);
}

}  // namespace tq
