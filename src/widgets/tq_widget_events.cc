// Events of widgets: the structures that programs get, and the handlers that are called with them.
#include <algorithm>

#include "core/tq_signal.h"
#include "graphics/tq_window_system.h"
#include "session/tq_find_routine.h"
#include "session/tq_session.h"
#include "widgets/tq_widget.h"

namespace tq {

void s_widget_event::get(c_data* out) const {
  const struct { const char *name, *last; } forms[] = {{"WIDGET_NOEVENT", nullptr}, {"WIDGET_BUTTON", "SELECT"},
                                                       {"WIDGET_DROPLIST", "INDEX"}, {"WIDGET_SLIDER", "VALUE"}};
  const auto& [name, last] = forms[kind];
  c_data fields[4];
  fields[0].set_i4(id);
  fields[1].set_i4(top);
  fields[2].set_i4(0);  // HANDLER
  if (kind == slider) fields[3].set_f8(value);
  else fields[3].set_i4(index);

  std::vector<std::string> tags = {"ID", "TOP", "HANDLER"};
  std::vector<const c_data*> protos = {&fields[0], &fields[1], &fields[2]};
  if (last) tags.push_back(last), protos.push_back(&fields[3]);
  out->create_struct(g_session->define_struct(name, tags, protos));
  for (size_t i = 0; i < tags.size(); ++i) out->set_field(unsigned(i), protos[i]);
}

// Whether a handler wants the next one to go on with its result.
static bool is_event(const c_data& v) {
  if (!v.is_scalar() || v.type != c_data::STRUCT) return false;
  const std::vector<std::string>& names = (*c_data::ms_strucs).values[v.kind]->field_names;
  for (const char* name : {"TOP", "ID", "HANDLER"})
    if (std::find(names.begin(), names.end(), name) == names.end()) return false;
  return true;
}

// Calls the handlers of the widget and of the bases around it, up to the first that doesn't pass the event on. False
// when there is none.
bool c_widgets::handle(const s_widget_event& event) {
  c_data argument(c_data::seg_module), result(c_data::seg_module);
  event.get(&argument);
  int id = event.id;
  while (const c_widget* const w = get(id)) {
    id = w->parent;  // a handler may destroy the widget
    const bool is_function = w->event_pro.empty();
    const std::string name = is_function ? w->event_func : w->event_pro;
    if (name.empty()) continue;
    c_data* cells[] = {&argument};
    result.reset();
    g_session->machine->call_module(find_routine(name, is_function ? arch::call_fun : arch::call_pro), 1, cells, 0,
                                    nullptr, is_function ? &result : nullptr, {});
    if (!is_function || !is_event(result)) return true;
    argument.reset();
    argument.clone(&result);
  }
  return id != 0;
}

s_widget_event c_widgets::next_event(bool wait, e_mode mode) {
  bool c_widget::*const flag = mode == for_xmanager ? &c_widget::is_managed : &c_widget::needs_events;
  for (;;) {
    check_interrupt();
    s_widget_event event;
    while (!m_queue.empty() && event.kind == s_widget_event::none) {
      const s_widget_event next = m_queue.front();
      m_queue.pop_front();
      const c_widget* const w = get(next.id);
      if (w && w->*flag) event = next;
    }
    if (event.kind != s_widget_event::none && !handle(event)) return event;
    if (list.empty()) return {};
    if (!wait) return event;
    if (m_queue.empty()) c_window_system::open().refresh(0.1);
    if (std::none_of(list.begin(), list.end(), [&](const auto& w) { return w->is_realized && (*w).*flag; })) return {};
  }
}

}  // namespace tq
