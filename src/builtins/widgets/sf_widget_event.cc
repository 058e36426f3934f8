// WIDGET_EVENT([ids]): the next event of these widgets and what is in them, of all without an argument.
#include "builtins/tq_args.h"
#include "graphics/tq_drawable.h"
#include "widgets/tq_widget.h"

namespace tq {

TQ_KEYWORDS(sf_widget_event, bad_id, nowait);

// Returns the first id that names no widget, or 0.
static int choose_widgets(const c_data& ids) {
  ids.check_num(s_arg::pos(0));
  int bad = 0;
  for (const int id : numbers_of<int32_t>(&ids)) {
    if (widgets().get(id)) widgets().mark(id, &c_widget::needs_events, true);
    else if (!bad) bad = id;
  }
  return bad;
}

void sf_widget_event(const s_arg& a) {
  for (const auto& w : widgets().list) w->needs_events = !a.count;
  const int bad = a.count ? choose_widgets(*a.args[0]) : 0;
  if (c_data* const out = a.key(k_bad_id)) {
    c_data id;
    id.set_i4(bad);
    s_arg::put(out, std::move(id));
  } else if (bad) {
    throw c_error(err_invalid_widget, s_arg::pos(0));
  }
  c_drawables::refresh(0);
  widgets().next_event(!a.key_set(k_nowait), c_widgets::for_widget_event).get(a.result);
}

}  // namespace tq
