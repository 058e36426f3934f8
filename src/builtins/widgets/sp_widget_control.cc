// WIDGET_CONTROL, id: shows or destroys a widget, or reads or changes something of it. One keyword says what.
#include "builtins/tq_args.h"
#include "builtins/tq_excluded.h"
#include "graphics/tq_drawable.h"
#include "graphics/tq_window_system.h"
#include "widgets/tq_widget.h"

namespace tq {

// Counts the requests among the keywords, insists on exactly one, looks the widget up and then
// runs the single branch that matches. Changes to what is shown are followed by a refresh or a
// repaint.
TQ_KEYWORDS(sp_widget_control, destroy, event_func, event_pro, get_uvalue, get_value, realize, scr_xsize, scr_ysize,
            set_uvalue, set_value, xoffset, xsize, yoffset, ysize);

static c_widget_base& as_base(c_widget& widget) {
  if (!widget.as_base()) throw c_error(err_internal, "(a base is required)");
  return *widget.as_base();
}

void sp_widget_control(const s_arg& a) {
  if (!a.count) throw c_error(err_too_few_args);
  a.args[0]->check_scalar(s_arg::pos(0));
  const std::string func = text_key(a, k_event_func), pro = text_key(a, k_event_pro);
  int n = a.key_set(k_destroy) + a.key_set(k_realize);
  // These count by being present, whatever they hold, so SET_VALUE=0 is still a request.
  for (const int key : {k_event_func, k_event_pro, k_get_uvalue, k_get_value, k_set_uvalue, k_set_value})
    n += a.key(key) != nullptr;
  if (n != 1)
    throw excluded_keys(a, {k_destroy, k_realize},
                        {k_event_func, k_event_pro, k_get_uvalue, k_get_value, k_set_uvalue, k_set_value});

  c_widget& widget = widgets().get(a.args[0], s_arg::pos(0));
  // The new value is checked before a branch touches the widget, so an undefined one changes
  // nothing.
  for (const int key : {k_set_value, k_set_uvalue})
    if (a.key(key)) a.key(key)->check_def(s_arg::key_pos(key));
  if (a.key_set(k_destroy)) {
    // Called for its check alone: a widget that is no base throws here, before anything is
    // destroyed.
    as_base(widget);
    widgets().destroy(widget.id);
    c_drawables::refresh(0);
  } else if (a.key_set(k_realize)) {
    as_base(widget).realize();
    c_drawables::refresh(0);
  } else if (a.key(k_event_func)) {
    widget.event_func = upper(func);
  } else if (a.key(k_event_pro)) {
    widget.event_pro = upper(pro);
  } else if (a.key(k_set_value)) {
    widget.set_value(*a.key(k_set_value), s_arg::key_pos(k_set_value));
    // Without a window system the pointer is null and the painting is left out.
    if (c_window_system* const windows = c_window_system::get()) windows->paint();
  } else if (a.key(k_set_uvalue)) {
    widget.uvalue.clone(a.key(k_set_uvalue));
  } else {
    // A copy is made first and moved into the caller's variable, so the widget keeps its own
    // value.
    c_data copy;
    copy.clone(a.key(k_get_value) ? &widget.value : &widget.uvalue);
    s_arg::put(a.key(a.key(k_get_value) ? k_get_value : k_get_uvalue), std::move(copy));
  }
}

}  // namespace tq
