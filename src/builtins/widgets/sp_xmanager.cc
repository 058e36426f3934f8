// XMANAGER, name, id: calls the handler NAME_EVENT for the events of a widget and of all that is in it, until none that
// it serves is shown. /JUST_REG returns at once, and the next XMANAGER serves them all.
#include "builtins/tq_args.h"
#include "widgets/tq_widget.h"

namespace tq {

TQ_KEYWORDS(sp_xmanager, catch, event_handler, group_leader, just_reg);

void sp_xmanager(const s_arg& a) {
  if (a.count == 1) throw c_error(err_too_few_args);
  if (a.count) {
    const int id = int_arg(a, 1);
    const std::string& name = text_arg(a, 0);
    c_widget* const widget = widgets().get(id);
    if (!widget) throw c_error(err_range);
    widget->event_pro = upper(text_key(a, k_event_handler, name + "_event"));
    widgets().mark(id, &c_widget::is_managed, true);
  }
  if (a.key_set(k_just_reg)) {
    if (!a.count) throw c_error(err_range);
    return;
  }
  while (widgets().next_event(true, c_widgets::for_xmanager).id) {}
}

}  // namespace tq
