// Widgets as the toolkit shows them.
#pragma once
#include <FL/Fl_Window.H>

#include "graphics/tq_widget_view.h"

namespace tq {

class c_fltk_base : public c_base_view {
public:
  // Without a parent it is a window of its own, which tells when the user wants to close it.
  c_fltk_base(const s_area& place, const std::string& title, std::function<void()> closed, Fl_Group* parent = nullptr);
  ~c_fltk_base() override;

  c_widget_view* add_label(const s_area& place, const std::string& text) override;
  c_widget_view* add_text(const s_area& place, const std::string& text) override;
  c_widget_view* add_button(const s_area& place, const std::string& text, std::function<void()> pressed) override;
  c_widget_view* add_slider(const s_area& place, double minimum, double maximum, double value,
                            std::function<void(double)> moved) override;
  c_widget_view* add_droplist(const s_area& place, const std::vector<std::string>& items,
                              std::function<void(int)> chosen) override;
  void add_drawing(const s_area& place, int index) override;
  std::unique_ptr<c_base_view> add_base(const s_area& place) override;
  void show() override;
  bool is_painted() const override;

private:
  template <class T>
  T* add(T* widget) {
    m_window->add(widget);
    return widget;
  }
  Fl_Window* m_window;
};

// The room that a line takes on labels and buttons, or in a text widget.
s_extent measure(const std::string& line, bool in_text);

}  // namespace tq
