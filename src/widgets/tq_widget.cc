// The records of widgets: their tree, their values, and what happens when they go.
#include "widgets/tq_widget.h"

#include <algorithm>

#include "graphics/tq_graphics.h"
#include "session/tq_session.h"

namespace tq {

// Keeps widgets as records in one flat list of the session, tied into a tree by ids, so a link to
// a widget that is gone just finds null. A new value passes the checks of its kind of widget, is
// kept in the record and, once there is a view, is shown there. Removal takes what is inside a
// base before the base itself.
c_widgets& widgets() { return *g_session->graphics->widgets; }

// Without a parent the widget is its own top: id 5 gets parent 0 and top 5, and a child 6 made in
// it gets parent 5 and top 5.
c_widget::c_widget(int id, c_widget_base* parent, const s_area& place)
    : id(id), parent(parent ? parent->id : 0), top(parent ? parent->top : id), place(place) {
  if (parent) parent->children.push_back(id);
}

// ---- values ----

static const std::string& check_text(const c_data& v, int position) {
  v.check_scalar(position);
  v.check_sg(position);
  return *v.value.sg;
}

// Keeps any value, and shows texts.
void c_widget_label::set_value(const c_data& v, int) {
  value.clone(&v);
  if (!v.is_scalar() || v.type != c_data::STRING) return;
  text = *v.value.sg;
  if (m_view) m_view->set_text(text);
}

void c_widget_button::set_value(const c_data& v, int position) {
  // The check throws before anything changes, so a refused value leaves text, value and view as
  // they were.
  text = check_text(v, position);
  value.clone(&v);
  if (m_view) m_view->set_text(text);
}

void c_widget_text::set_value(const c_data& v, int position) {
  text = check_text(v, position);
  value.clone(&v);
  if (m_view) m_view->set_text(text);
}

void c_widget_slider::set_value(const c_data& v, int position) {
  v.check_scalar(position);
  v.check_num(position);
  double number;
  c_data::cvt(v.type, int(v.kind), v.data(), c_data::DOUBLE, 0, &number);
  // Once there is a view, the number it returns is kept; until then any number is, and realize()
  // passes it through the view.
  value.set_f8(m_view ? m_view->set_value(number) : number);
}

void c_widget_droplist::set_value(const c_data& v, int position) {
  v.check_array(position);
  v.check_sg(position);
  value.clone(&v);
  items.assign(v.elems<std::string>(), v.elems<std::string>() + v.nelem());
  if (m_view) m_view->set_items(items);
}

// ---- the list ----

c_widgets::~c_widgets() {
  while (!list.empty()) list.pop_back();  // what is shown inside another goes first
}

c_widget* c_widgets::get(int id) const {
  const auto at = std::find_if(list.begin(), list.end(), [&](const auto& w) { return w->id == id; });
  return at == list.end() ? nullptr : at->get();
}

c_widget& c_widgets::get(const c_data* id, int position) const {
  if (!id) throw c_error(err_too_few_args);
  id->check_scalar(position);
  c_widget* const widget = get(int(id->cvt_u4_conv()));
  if (!widget) throw c_error(err_invalid_widget, position);
  return *widget;
}

void c_widgets::mark(int id, bool c_widget::*flag, bool on) {
  c_widget* const widget = get(id);
  if (!widget) return;
  widget->*flag = on;
  if (const c_widget_base* const base = widget->as_base())
    for (const int child : base->children) mark(child, flag, on);
}

// What joined a base after it was shown goes too.
void c_widgets::remove(int id) {
  c_widget* const widget = get(id);
  if (const c_widget_base* const base = widget ? widget->as_base() : nullptr)
    for (const int child : std::vector<int>(base->children)) remove(child);
  // The id stays among the children of the parent, where later lookups get null and pass over it.
  std::erase_if(list, [&](const auto& w) { return w->id == id; });
}

void c_widgets::destroy(int id) {
  const c_widget* const widget = get(id);
  if (widget && widget->is_realized) remove(id);
}

}  // namespace tq
