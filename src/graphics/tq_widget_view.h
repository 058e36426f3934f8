// How widgets appear on the screen. Records of widgets know no toolkit: they open views through the window system,
// which tells them what the user does.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace tq {

struct s_area {
  int x, y, width, height;
};

struct s_extent {
  double width, height;
};

// Belongs to the base that it is shown in, and goes with it.
class c_widget_view {
public:
  virtual ~c_widget_view() = default;
  virtual void set_text(const std::string& text) {}
  virtual void set_items(const std::vector<std::string>& items) {}
  virtual double set_value(double value) { return value; }  // returns it as it is shown, within the range
};

class c_base_view {
public:
  virtual ~c_base_view() = default;  // closes the window and all that it shows

  virtual c_widget_view* add_label(const s_area& place, const std::string& text) = 0;
  virtual c_widget_view* add_text(const s_area& place, const std::string& text) = 0;
  virtual c_widget_view* add_button(const s_area& place, const std::string& text, std::function<void()> pressed) = 0;
  // Told when the slider is let go, wherever it stands then.
  virtual c_widget_view* add_slider(const s_area& place, double minimum, double maximum, double value,
                                    std::function<void(double)> moved) = 0;
  // Told the place of the first item with the text that was chosen.
  virtual c_widget_view* add_droplist(const s_area& place, const std::vector<std::string>& items,
                                      std::function<void(int)> chosen) = 0;
  // An area for drawings, which becomes window `index` of the graphics.
  virtual void add_drawing(const s_area& place, int index) = 0;
  virtual std::unique_ptr<c_base_view> add_base(const s_area& place) = 0;
  virtual void show() = 0;  // once everything is in its place
  virtual bool is_painted() const = 0;  // the display lets that happen in its own time
};

}  // namespace tq
