// Widgets: what programs know of them, and their events. On the screen they are views, which realize() opens.
// Interpreter thread only. Programs hold ids: a widget can be gone after any event, so it is looked up each time.
#pragma once
#include <deque>
#include <memory>
#include <string>
#include <vector>
#include "core/tq_data.h"
#include "graphics/tq_widget_view.h"

namespace tq {

class c_widget_base;

class c_widget {
public:
  const int id;
  const int parent;  // 0 for a base with a window of its own
  int top;           // the outermost base; once realized, the innermost one
  s_area place;      // -1: not given
  c_data uvalue, value;
  std::string event_func, event_pro;  // handlers, in upper case
  bool needs_events = false;  // WIDGET_EVENT wants them
  bool is_managed = false;    // XMANAGER does
  bool is_realized = false;
  static constexpr int largest = 32767;  // size or offset that the window system knows

  c_widget(int id, c_widget_base* parent, const s_area& place);
  virtual ~c_widget() = default;
  virtual c_widget_base* as_base() { return nullptr; }
  virtual void set_value(const c_data& v, int position) = 0;  // refuses what the widget can't show
  virtual s_extent natural_size() const { return {100, 20}; }
  virtual void realize(c_base_view& base) = 0;

protected:
  c_widget_view* m_view = nullptr;  // owned by the window
};

class c_widget_base : public c_widget {
public:
  enum e_layout { free, columns, rows };

  e_layout layout = free;
  int count = 0;  // of columns or rows
  std::string title;
  std::vector<int> children;

  using c_widget::c_widget;
  c_widget_base* as_base() override { return this; }
  void set_value(const c_data&, int) override { throw c_error(err_internal, "(a base has no value)"); }
  void realize(c_base_view& base) override;
  void realize();  // as a window
  bool is_painted() const { return m_window->is_painted(); }
  void arrange();  // gives all widgets inside their places and sizes

private:
  std::vector<c_widget*> inside() const;
  void arrange_lines(const std::vector<c_widget*>& all);
  void arrange_freely(const std::vector<c_widget*>& all);
  void open_children();

  friend class c_widgets;
  std::unique_ptr<c_base_view> m_window;
};

// One class for each other kind.
class c_widget_button : public c_widget {
public:
  std::string text;
  using c_widget::c_widget;
  void set_value(const c_data& v, int position) override;
  s_extent natural_size() const override;
  void realize(c_base_view& base) override;
};

class c_widget_draw : public c_widget {
public:
  using c_widget::c_widget;
  void set_value(const c_data&, int) override { throw c_error(err_internal, "(a drawing area shows no value)"); }
  s_extent natural_size() const override { return {100, 100}; }
  void realize(c_base_view& base) override;
};

class c_widget_droplist : public c_widget {
public:
  std::vector<std::string> items;
  using c_widget::c_widget;
  void set_value(const c_data& v, int position) override;
  s_extent natural_size() const override;
  void realize(c_base_view& base) override;
};

class c_widget_label : public c_widget {
public:
  std::string text;
  using c_widget::c_widget;
  void set_value(const c_data& v, int position) override;
  s_extent natural_size() const override;
  void realize(c_base_view& base) override;
};

class c_widget_slider : public c_widget {
public:
  double minimum = 0, maximum = 100;
  c_widget_slider(int id, c_widget_base* parent, const s_area& place) : c_widget(id, parent, place) {
    value.set_f8(50);
  }
  void set_value(const c_data& v, int position) override;
  void realize(c_base_view& base) override;
};

class c_widget_text : public c_widget {
public:
  std::string text;
  using c_widget::c_widget;
  void set_value(const c_data& v, int position) override;
  s_extent natural_size() const override;
  void realize(c_base_view& base) override;
};

struct s_widget_event {
  enum e_kind { none, button, droplist, slider };
  e_kind kind = none;
  int id = 0, top = 0;
  int index = 0;     // select of a button: 1; place of the droplist's item
  double value = 0;  // of the slider

  void get(c_data* out) const;  // as a structure of the language
};

// All widgets of the session.
class c_widgets {
public:
  enum e_mode { for_widget_event, for_xmanager };

  std::vector<std::unique_ptr<c_widget>> list;  // in the order of their creation
  int last_id = 0;

  ~c_widgets();
  c_widget* get(int id) const;  // null when there is none
  // The widget that an argument names: error 74 when there is none.
  c_widget& get(const c_data* id, int position) const;
  void mark(int id, bool c_widget::*flag, bool on);  // the widget and all that is in it
  void destroy(int base);  // with all that is in it; nothing when it was never realized

  void add_event(const s_widget_event& event) { m_queue.push_back(event); }
  // Takes events and calls their handlers: one, or until no widget that is shown wants any, or until one has no
  // handler. Returns the last one taken, of kind `none` when there was none.
  s_widget_event next_event(bool wait, e_mode mode);

private:
  bool handle(const s_widget_event& event);
  void remove(int id);
  std::deque<s_widget_event> m_queue;
};

c_widgets& widgets();  // those of the session

}  // namespace tq
