// TQ_CONTROL, option, value: settings of the console window. The terminal has none.
#include "builtins/tq_args.h"
#include "io/tq_console.h"

namespace tq {

void sp_tq_control(const s_arg& a) {
  const std::string option = upper(text_arg(a, 0));
  const std::string font = option == "GUI_FONT" ? upper(text_arg(a, 1)) : "";
  const int size = option == "GUI_FONT_SIZE" ? int_arg(a, 1) : 0;
  if (c_console* const console = c_console::get()) console->set_font(font, size);
}

}  // namespace tq
