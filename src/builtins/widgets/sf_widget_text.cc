// WIDGET_TEXT(parent): a text of several lines that can be scrolled.
#include "builtins/widgets/tq_widget_args.h"

namespace tq {

TQ_KEYWORDS(sf_widget_text, editable, event_func, event_pro, scr_xsize, scr_ysize, uname, uvalue, value, xoffset, xsize,
            yoffset, ysize);

void sf_widget_text(const s_arg& a) {
  c_widget_args args(a);
  args.check_parent();
  args.read_common();
  const std::string text = text_key(a, k_value);
  args.make<c_widget_text>().text = text;
}

}  // namespace tq
