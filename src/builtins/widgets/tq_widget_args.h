// What the functions that make widgets share: the base around the new widget, its place, handlers and user value.
#pragma once
#include "builtins/graphics/tq_drawing_call.h"
#include "widgets/tq_widget.h"

namespace tq {

// Reads the keywords that the routine's list has, in one order for all. Nothing is made until all are found good.
class c_widget_args {
public:
  const s_arg& a;
  const c_named_keys keys;
  s_area place = {-1, -1, -1, -1};
  std::string event_func, event_pro;  // in upper case

  explicit c_widget_args(const s_arg& a) : a(a), keys(a) {}
  bool read_text(const std::string& key, std::string& text) const;  // a scalar string
  bool read_number(const std::string& key, double& number) const;
  void read_common();  // handlers, sizes and offsets

  // The widget joins the session's list, and its id becomes the result.
  template <class T>
  T& make() {
    const int id = ++widgets().last_id;
    T* const widget = new T(id, parent(), place);
    widgets().list.emplace_back(widget);
    widget->event_func = event_func;
    widget->event_pro = event_pro;
    if (!m_uvalue.empty()) widget->uvalue.set_sg(m_uvalue);
    a.result->set_i4(id);
    return *widget;
  }
  void read_uvalue() { read_text("uvalue", m_uvalue); }
  void check_parent() const;  // names a widget

private:
  c_widget_base* parent() const;
  void read_size(const std::string& key, int& size, int least) const;
  std::string m_uvalue;
};

}  // namespace tq
