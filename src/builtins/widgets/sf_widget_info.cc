// WIDGET_INFO(id): answers one question about a widget.
#include "builtins/tq_args.h"
#include "builtins/tq_excluded.h"
#include "widgets/tq_widget.h"

namespace tq {

// Insists on exactly one of its four keywords and answers them in a fixed order: VALID and MODAL
// return before the widget is looked up for its own sake, and only the two handler names need a
// reference to it.
TQ_KEYWORDS(sf_widget_info, event_func, event_pro, modal, valid);

void sf_widget_info(const s_arg& a) {
  if (!a.count) throw c_error(err_too_few_args);
  a.args[0]->check_scalar(s_arg::pos(0));
  if (a.key_set(k_event_func) + a.key_set(k_event_pro) + a.key_set(k_modal) + a.key_set(k_valid) != 1)
    throw excluded_keys(a, {k_event_func, k_event_pro, k_modal, k_valid});
  // This lookup by plain number gives a null pointer for an id that names no widget, so the answer
  // is 0 or 1.
  if (a.key_set(k_valid)) return a.result->set_i4(widgets().get(int(a.args[0]->cvt_u4_conv())) != nullptr);
  if (a.key_set(k_modal)) return a.result->set_i4(0);
  const c_widget& widget = widgets().get(a.args[0], s_arg::pos(0));
  a.result->set_sg(a.key_set(k_event_func) ? widget.event_func : widget.event_pro);
}

}  // namespace tq
