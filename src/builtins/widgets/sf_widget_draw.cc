// WIDGET_DRAW(parent): an area for plots. Its value is the number of the window that it is for them.
#include "builtins/widgets/tq_widget_args.h"

namespace tq {

TQ_KEYWORDS(sf_widget_draw, event_func, event_pro, scr_xsize, scr_ysize, uname, uvalue, value, xoffset, xsize, yoffset,
            ysize);

void sf_widget_draw(const s_arg& a) {
  c_widget_args args(a);
  args.check_parent();
  args.read_common();
  args.make<c_widget_draw>();
}

}  // namespace tq
