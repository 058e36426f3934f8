// Places and sizes of the widgets in a base: in rows, in columns, or where the program wants them.
#include <algorithm>
#include <numeric>

#include "graphics/tq_window_system.h"
#include "widgets/tq_widget.h"

namespace tq {

// ---- the room that a widget takes by itself ----

static s_extent measure(const std::string& text, bool in_text = false) {
  s_extent room = {0, 0};
  for (size_t start = 0, end = 0; end != std::string::npos; start = end + 1) {
    end = text.find('\n', start);
    const s_extent line = c_window_system::open().measure(text.substr(start, end - start), in_text);
    room = {std::max(room.width, line.width), room.height + line.height};
  }
  return room;
}

// Around the text of a widget is the room of two blanks and of its frame.
static s_extent around(const s_extent& text, double frame_width, double frame_height) {
  return {text.width + 2 * measure(" ").width + frame_width + 0.499, text.height + frame_height + 0.499};
}

s_extent c_widget_label::natural_size() const { return around(measure(text), 0, 0); }
s_extent c_widget_button::natural_size() const { return around(measure(text), 6, 6); }

s_extent c_widget_droplist::natural_size() const {
  s_extent one = {0, measure(" ").height};
  for (const std::string& item : items) one.width = std::max(one.width, measure(item).width);
  return around(one, 40, 6);
}

// All of the first text can be seen, up to a page. Beside several lines there is room to scroll.
s_extent c_widget_text::natural_size() const {
  const s_extent all = measure(text, true), letter = measure(" ", true);
  const int frame = all.height > letter.height ? 28 : 12;
  return {std::max(std::min(all.width, 80 * letter.width) + frame, 100.), std::min(all.height, 24 * letter.height) + 8};
}

static s_area sized(const c_widget& w) {
  s_area place = w.place;
  if (place.width >= 0 && place.height >= 0) return place;
  const s_extent natural = w.natural_size();
  if (place.width < 0) place.width = int(natural.width);
  if (place.height < 0) place.height = int(natural.height);
  return place;
}

// ---- the widgets in a base ----

std::vector<c_widget*> c_widget_base::inside() const {
  std::vector<c_widget*> all;
  for (const int child : children)
    if (c_widget* const widget = widgets().get(child)) all.push_back(widget);
  return all;
}

void c_widget_base::arrange() {
  const std::vector<c_widget*> all = inside();
  for (c_widget* w : all)
    if (w->as_base()) w->as_base()->arrange();
  if (layout == free) arrange_freely(all);
  else arrange_lines(all);
  if (parent) return;
  place.x = std::max(place.x, 0);
  place.y = std::max(place.y, 0);
}

// Rows, one below the other, or columns side by side. In a column all are as wide as the widest.
void c_widget_base::arrange_lines(const std::vector<c_widget*>& all) {
  if (count < 1 || count > 128) throw c_error(err_internal, "(1 to 128 rows or columns)");
  const size_t in_line = (all.size() + count - 1) / count;
  int x = 0, y = 0, right = 0, bottom = 0;
  for (size_t start = 0; start < all.size(); start += in_line) {
    const size_t end = std::min(start + in_line, all.size());
    int widest = 0, highest = 0;
    for (size_t i = start; i < end; ++i) {
      all[i]->place = sized(*all[i]);
      widest = std::max(widest, all[i]->place.width);
      highest = std::max(highest, all[i]->place.height);
    }
    (layout == rows ? x : y) = 0;
    for (size_t i = start; i < end; ++i) {
      s_area& p = all[i]->place;
      p = {x, y, layout == rows ? p.width : widest, p.height};
      (layout == rows ? x : y) += layout == rows ? p.width : p.height;
      right = std::max(right, p.x + p.width);
      bottom = std::max(bottom, p.y + p.height);
    }
    (layout == rows ? y : x) += layout == rows ? highest : widest;
  }
  if (place.width < 0) place.width = right;
  if (place.height < 0) place.height = bottom;
}

// The base is as large as what it holds. If it has a size, a widget without one fills it unless it is placed.
void c_widget_base::arrange_freely(const std::vector<c_widget*>& all) {
  int right = 0, bottom = 0;
  for (c_widget* w : all) {
    s_area& p = w->place;
    if (p.x < 0 && p.y < 0) {
      if (p.width < 0) p.width = place.width;
      if (p.height < 0) p.height = place.height;
    }
    p = sized(*w);
    p.x = std::max(p.x, 0);
    p.y = std::max(p.y, 0);
    right = std::max(right, p.x + p.width);
    bottom = std::max(bottom, p.y + p.height);
  }
  if (place.width < 0) place.width = right > 0 ? right : 100;
  if (place.height < 0) place.height = bottom > 0 ? bottom : 20;
}

}  // namespace tq
