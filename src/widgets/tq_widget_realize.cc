// Widgets appear on the screen. What the user does there becomes an event if somebody wants it.
#include <algorithm>

#include "core/tq_clock.h"
#include "graphics/tq_drawable.h"
#include "graphics/tq_graphics.h"
#include "graphics/tq_window_system.h"
#include "session/tq_session.h"
#include "widgets/tq_widget.h"

namespace tq {

static bool wants_events(const c_widget* w) { return w && (w->is_managed || w->needs_events); }

// Each widget inside begins to exist on the screen within its base.
void c_widget_base::open_children() {
  for (c_widget* w : inside()) {
    if (w->is_realized) continue;
    w->is_realized = true;
    if (w->as_base()) w->top = w->id;
    else if (!dynamic_cast<c_widget_draw*>(w)) w->top = top;
    w->realize(*m_window);
  }
  m_window->show();
}

// A program that computes next serves no events, so the base is painted by then. Window managers can put that off as
// long as they like: a second is enough. The user may close the base meanwhile.
static void await_view(int id) {
  const auto is_hidden = [id] {
    c_widget* const base = widgets().get(id);
    return base && !base->as_base()->is_painted();
  };
  const int64_t start = c_clock::ticks();
  while (is_hidden() && double(c_clock::ticks() - start) * c_clock::ms_cvt < 1) c_window_system::open().refresh(0.01);
}

// A base inside another is shown with it.
void c_widget_base::realize() {
  if (is_realized) return;
  if (c_widget* const outer = widgets().get(parent)) return outer->as_base()->realize();
  c_window_system& windows = c_window_system::open();
  arrange();
  if (std::max(place.width, place.height) > largest) throw c_error(err_range);
  is_realized = true;
  top = id;
  m_window = windows.make_base(place, title, [id = id] { widgets().destroy(id); });
  open_children();
  await_view(id);
}

void c_widget_base::realize(c_base_view& base) {
  m_window = base.add_base(place);
  open_children();
}

void c_widget_label::realize(c_base_view& base) {
  m_view = base.add_label(place, text);
  value.set_sg(text);
}

void c_widget_text::realize(c_base_view& base) {
  m_view = base.add_text(place, text);
  value.set_sg(text);
}

void c_widget_button::realize(c_base_view& base) {
  m_view = base.add_button(place, text, [id = id] {
    const c_widget* const w = widgets().get(id);
    if (wants_events(w)) widgets().add_event({s_widget_event::button, id, w->top, 1});
  });
  value.set_sg(text);
}

void c_widget_slider::realize(c_base_view& base) {
  m_view = base.add_slider(place, minimum, maximum, value.value.f8, [id = id](double now) {
    c_widget* const w = widgets().get(id);
    if (!wants_events(w) || now == w->value.value.f8) return;
    w->value.set_f8(now);
    widgets().add_event({s_widget_event::slider, id, w->top, 0, now});
  });
  value.set_f8(m_view->set_value(value.value.f8));  // within its range
}

void c_widget_droplist::realize(c_base_view& base) {
  m_view = base.add_droplist(place, items, [id = id](int index) {
    if (const c_widget* const w = widgets().get(id))
      widgets().add_event({s_widget_event::droplist, id, w->top, index});
  });
}

void c_widget_draw::realize(c_base_view& base) {
  int index = 32;
  while (g_session->graphics->drawables.get(index)) ++index;
  base.add_drawing(place, index);
  value.set_i4(index);
}

}  // namespace tq
