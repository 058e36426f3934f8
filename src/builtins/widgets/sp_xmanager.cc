// XMANAGER, name, id: calls the handler NAME_EVENT for the events of a widget and of all that is in it, until no widget
// is left. /JUST_REG returns at once, and the next XMANAGER serves them all.
#include "builtins/widgets/tq_widget_args.h"

namespace tq {

TQ_KEYWORDS(sp_xmanager, catch, event_handler, group_leader, just_reg);

void sp_xmanager(const s_arg& a) {
  if (a.count == 1) throw c_error(err_too_few_args);
  if (a.count) {
    a.args[1]->check_scalar(s_arg::pos(1));
    const int id = a.args[1]->cvt_i4();
    a.args[0]->check_def(s_arg::pos(0));
    a.args[0]->check_scalar(s_arg::pos(0));
    a.args[0]->check_sg(s_arg::pos(0));
    c_widget* const widget = widgets().get(id);
    if (!widget) throw c_error(err_range);
    std::string handler = *a.args[0]->value.sg + "_event";
    c_widget_args(a).read_text("event_handler", handler);
    widget->event_pro = upper(handler);
    widgets().mark(id, &c_widget::is_managed, true);
  }
  if (a.key_set(k_just_reg)) {
    if (!a.count) throw c_error(err_range);
    return;
  }
  while (widgets().next_event(true, c_widgets::for_xmanager).id) {}
}

}  // namespace tq
