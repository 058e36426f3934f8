// WIDGET_LABEL(parent): a text.
#include "builtins/widgets/tq_widget_args.h"

namespace tq {

// Makes a label in stages: the parent is looked up, the keywords are read, and make builds the
// widget and returns its id.
TQ_KEYWORDS(sf_widget_label, scr_xsize, scr_ysize, uname, uvalue, value, xoffset, xsize, yoffset, ysize);

void sf_widget_label(const s_arg& a) {
  c_widget_args args(a);
  args.check_parent();
  args.read_common();
  args.read_uvalue();
  const std::string text = text_key(a, k_value);
  args.make<c_widget_label>().text = text;
}

}  // namespace tq
