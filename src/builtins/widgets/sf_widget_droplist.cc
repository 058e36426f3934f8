// WIDGET_DROPLIST(parent, VALUE=items): a choice of one of several texts.
#include "builtins/widgets/tq_widget_args.h"

namespace tq {

TQ_KEYWORDS(sf_widget_droplist, event_func, event_pro, scr_xsize, scr_ysize, uname, uvalue, value, xoffset, xsize,
            yoffset, ysize);

void sf_widget_droplist(const s_arg& a) {
  c_widget_args args(a);
  args.check_parent();
  args.read_common();
  args.read_uvalue();
  const c_data* const items = a.key(k_value);
  // The items are required, and are checked before the widget is made, so that a missing list, a
  // scalar or numbers raise an error without leaving an empty droplist behind.
  if (!items) throw c_error(err_undefined, s_arg::key_pos(k_value));
  items->check_array(s_arg::key_pos(k_value));
  items->check_sg(s_arg::key_pos(k_value));
  args.make<c_widget_droplist>().set_value(*items, s_arg::key_pos(k_value));
}

}  // namespace tq
