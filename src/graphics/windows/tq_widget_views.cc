// Widgets as the toolkit shows them. Handlers only tell what has happened: they run inside the toolkit.
#include "graphics/windows/tq_widget_views.h"

#include <FL/Fl.H>
#include <FL/Fl_Box.H>
#include <FL/Fl_Button.H>
#include <FL/Fl_Menu_Button.H>
#include <FL/Fl_Text_Display.H>
#include <FL/Fl_Value_Slider.H>
#include <FL/fl_draw.H>

#include <algorithm>
#include <cstdio>

#include "graphics/tq_graphics.h"
#include "graphics/windows/tq_dialogs.h"
#include "graphics/windows/tq_display.h"
#include "graphics/windows/tq_label.h"
#include "graphics/windows/tq_window.h"
#include "session/tq_session.h"

namespace tq {

namespace {

// Of a text that is too long, the beginning is seen.
void show_label(Fl_Widget& widget, const std::string& text, bool has_shortcuts) {
  widget.copy_label(plain_text(text, has_shortcuts).c_str());
  // A width of zero asks for the size without wrapping.
  int width = 0, height = 0;
  widget.measure_label(width, height);
  widget.align(FL_ALIGN_CLIP | (width > widget.w() ? FL_ALIGN_LEFT | FL_ALIGN_INSIDE : FL_ALIGN_CENTER));
}

class c_label : public Fl_Box, public c_widget_view {
public:
  c_label(const s_area& p, const std::string& text) : Fl_Box(p.x, p.y, p.width, p.height) {
    box(FL_NO_BOX);
    set_text(text);
  }
  void set_text(const std::string& text) override { show_label(*this, text, false); }
};

class c_text : public Fl_Text_Display, public c_widget_view {
public:
  c_text(const s_area& p, const std::string& text) : Fl_Text_Display(p.x, p.y, p.width, p.height) {
    textfont(FL_SCREEN);
    // With letters of size 14, this holds for heights below 42.
    if (p.height < 3 * textsize()) scrollbar_align(0);  // they would hide the only line
    buffer(m_text);
    set_text(text);
  }
  // The buffer is a member and goes before the base class, whose destructor would still reach for
  // it.
  ~c_text() override { buffer(nullptr); }
  void set_text(const std::string& text) override { m_text.text(short_lines(text).c_str()); }

private:
  Fl_Text_Buffer m_text;
};

class c_button : public Fl_Button, public c_widget_view {
public:
  c_button(const s_area& p, const std::string& text, std::function<void()> pressed)
      : Fl_Button(p.x, p.y, p.width, p.height), m_pressed(std::move(pressed)) {
    set_text(text);
  }
  void set_text(const std::string& text) override { show_label(*this, text, true); }
  // Who changes his mind moves away before he lets go. Of the keys, the blank presses a button.
  int handle(int event) override {
    const int is_used = Fl_Button::handle(event);
    const bool is_click = event == FL_RELEASE && Fl::event_button() == FL_LEFT_MOUSE && Fl::event_inside(this);
    // The toolkit has handled the event by now, and is_used tells the blank from keys that the
    // button doesn't take. Other mouse buttons don't count as a click.
    if (is_click || (event == FL_KEYDOWN && is_used)) m_pressed();
    return is_used;
  }

private:
  const std::function<void()> m_pressed;
};

// The number stands in a box on the left, the slider to the right of it. draw and move both take
// the slider's place from inside, so that the knob is seen where the pointer finds it.
class c_slider : public Fl_Value_Slider, public c_widget_view {
public:
  c_slider(const s_area& p, double minimum, double maximum, double value, std::function<void(double)> moved)
      : Fl_Value_Slider(p.x, p.y, p.width, p.height), m_moved(std::move(moved)) {
    type(FL_HOR_SLIDER);
    bounds(minimum, maximum);
    precision(0);
    this->value(value);
  }
  // Returns what the slider has really taken: 100 for 150 in a range from 0 to 100. The program
  // isn't told through m_moved, as it made the change itself.
  double set_value(double value) override {
    this->value(clamp(value));
    return this->value();
  }
  int handle(int event) override {
    // While the interpreter is busy, the toolkit leaves out moves that come together with the end of them.
    if (event == FL_RELEASE && Fl::event_x() != m_pointer_x) move(FL_DRAG);
    if (event == FL_PUSH || event == FL_DRAG) m_pointer_x = Fl::event_x();
    // The arrow keys move the slider after a click.
    if (event == FL_PUSH) take_focus();
    const int is_used = move(event);
    // Told at the end of a movement, not at each step of it. The event has been handled before, so
    // the value is the final one; it may be the same as the last one told.
    if (event == FL_RELEASE || event == FL_KEYUP) m_moved(value());
    return is_used;
  }
  void draw() override {
    const int room = number_width();
    // The frame changes only when everything is drawn anew, but the number and the slider change
    // with each move.
    if (damage() & FL_DAMAGE_ALL) draw_box(box(), x() + room, y(), w() - room, h(), color());
    const s_area p = inside();
    Fl_Slider::draw(p.x, p.y, p.width, p.height);
    draw_box(box(), x(), y(), room, h(), color());
    fl_font(textfont(), textsize());
    fl_color(textcolor());
    fl_draw(number(value()).c_str(), x(), y(), room, h(), FL_ALIGN_CLIP);
  }

private:
  static std::string number(double value) {
    char text[32];
    std::snprintf(text, sizeof(text), "%.0f", value);
    return text;
  }
  // The toolkit has room for five digits only, and cuts off the first and the last ones of others.
  int number_width() const {
    // fl_width measures in the font that was set last.
    fl_font(textfont(), textsize());
    const double widest = std::max(fl_width(number(minimum()).c_str()), fl_width(number(maximum()).c_str()));
    // Eight pixels of space around the wider end of the range, at most half the widget, but never
    // below 35, which wins in small ones. For a number of 60 pixels: 68 in a width of 200, 50 in
    // one of 100, and 35 in one of 60.
    return std::max(int(std::min(widest + 8, w() / 2.)), 35);
  }
  s_area inside() const {
    const int room = number_width();
    return {x() + room + Fl::box_dx(box()), y() + Fl::box_dy(box()), w() - room - Fl::box_dw(box()),
            h() - Fl::box_dh(box())};
  }
  // Goes past Fl_Value_Slider, whose own handler reckons with its fixed room for the number.
  int move(int event) {
    const s_area p = inside();
    return Fl_Slider::handle(event, p.x, p.y, p.width, p.height);
  }
  const std::function<void(double)> m_moved;
  int m_pointer_x = 0;
};

// The menu points to m_entries, and these point to the letters in m_texts. Both must stay
// unchanged as long as the menu uses them, so set_items replaces them together.
class c_droplist : public Fl_Menu_Button, public c_widget_view {
public:
  c_droplist(const s_area& p, const std::vector<std::string>& items, std::function<void(int)> chosen)
      : Fl_Menu_Button(p.x, p.y, p.width, p.height), m_chosen(std::move(chosen)) {
    align(FL_ALIGN_LEFT | FL_ALIGN_INSIDE | FL_ALIGN_CLIP);
    set_items(items);
    callback([](Fl_Widget* w, void*) { static_cast<c_droplist*>(w)->choose(); });
  }
  void set_items(const std::vector<std::string>& items) override {
    m_texts.clear();
    for (const std::string& item : items) m_texts.push_back(plain_text(item, true));
    // One entry more than there are items: its missing text ends the menu. The pointers are taken
    // once all texts are in place, since a growing vector moves its strings.
    std::vector<Fl_Menu_Item> entries(items.size() + 1, Fl_Menu_Item());
    for (size_t i = 0; i < items.size(); ++i) entries[i].text = m_texts[i].c_str();
    // The toolkit lets go of the old entries before the assignment frees them.
    menu(nullptr);
    m_entries = std::move(entries);
    menu(m_entries.data());
    copy_label(m_texts.empty() ? "" : m_texts[0].c_str());
  }
  int handle(int event) override {
    // The toolkit serves an open menu within the handler and returns when it is closed, so this
    // has to live until then.
    const c_toolkit_wait wait;  // for the menu
    return Fl_Menu_Button::handle(event);
  }

private:
  void choose() {
    const std::string& text = m_texts[value()];
    // Counts from 0 and finds the first item with this text: of "a", "b", "a", the third is told
    // as 0. As text refers into m_texts, m_chosen must not replace the items.
    m_chosen(int(std::find(m_texts.begin(), m_texts.end(), text) - m_texts.begin()));
    copy_label(text.c_str());
  }
  const std::function<void(int)> m_chosen;
  std::vector<std::string> m_texts;
  std::vector<Fl_Menu_Item> m_entries;  // the last is empty
};

class c_base_window : public Fl_Window {
public:
  c_base_window(const s_area& p, std::function<void()> closed)
      : Fl_Window(p.x, p.y, p.width, p.height), m_closed(std::move(closed)) {
    // A new window makes itself the current group, and widgets made later would land in it.
    end();
    // This replaces the toolkit's own callback, which hides the window. Here it stays until its
    // owner removes it.
    callback([](Fl_Widget* w, void*) { static_cast<c_base_window*>(w)->m_closed(); });
  }
  // The toolkit closes windows on Escape.
  int handle(int event) override {
    return event == FL_SHORTCUT && Fl::event_key() == FL_Escape ? 1 : Fl_Window::handle(event);
  }
  void draw() override {
    Fl_Window::draw();
    is_painted = true;
  }
  // Set by the first drawing, and stays so.
  bool is_painted = false;

private:
  const std::function<void()> m_closed;
};

}  // namespace

c_fltk_base::c_fltk_base(const s_area& place, const std::string& title, std::function<void()> closed,
                         Fl_Group* parent) {
  // Otherwise the window would become part of whatever group is current.
  Fl_Group::current(nullptr);
  m_window = new c_base_window(place, std::move(closed));
  m_window->copy_label(title.empty() && !parent ? "TQ" : title.c_str());  // or managers write "Unnamed Window"
  m_window->xclass("TQ");
  if (parent) parent->add(m_window);
}

// The toolkit may be busy with the window or something in it.
c_fltk_base::~c_fltk_base() {
  m_window->hide();
  // Deletes the window, with the widgets in it, only when the toolkit is back in its event loop.
  // Hiding it first makes it vanish from the screen at once.
  Fl::delete_widget(m_window);
}

c_widget_view* c_fltk_base::add_label(const s_area& place, const std::string& text) {
  return add(new c_label(place, text));
}
c_widget_view* c_fltk_base::add_text(const s_area& place, const std::string& text) {
  return add(new c_text(place, text));
}
c_widget_view* c_fltk_base::add_button(const s_area& place, const std::string& text, std::function<void()> pressed) {
  return add(new c_button(place, text, std::move(pressed)));
}
c_widget_view* c_fltk_base::add_slider(const s_area& place, double minimum, double maximum, double value,
                                       std::function<void(double)> moved) {
  return add(new c_slider(place, minimum, maximum, value, std::move(moved)));
}
c_widget_view* c_fltk_base::add_droplist(const s_area& place, const std::vector<std::string>& items,
                                         std::function<void(int)> chosen) {
  return add(new c_droplist(place, items, std::move(chosen)));
}

void c_fltk_base::add_drawing(const s_area& place, int index) {
  // Toolkit widgets made between begin and end become part of this window. The drawing is owned by
  // the session's list.
  m_window->begin();
  g_session->graphics->drawables.list.push_back(
      std::make_shared<c_window>(index, place.x, place.y, place.width, place.height));
  m_window->end();
}

std::unique_ptr<c_base_view> c_fltk_base::add_base(const s_area& place) {
  // A base within another has no title bar, so there is no closing to tell of.
  return std::make_unique<c_fltk_base>(place, "", [] {}, m_window);
}

void c_fltk_base::show() {
  // Comes first, since raise needs the X window that this creates.
  m_window->show();
  c_display::raise(m_window);
}

bool c_fltk_base::is_painted() const { return static_cast<const c_base_window*>(m_window)->is_painted; }

s_extent measure(const std::string& line, bool in_text) {
  // These have to be the fonts of the widgets: c_text sets FL_SCREEN, and labels keep the
  // toolkit's default.
  fl_font(in_text ? FL_SCREEN : FL_HELVETICA, FL_NORMAL_SIZE);
  const std::string shown = short_lines(line);
  // Only the first line counts, up to its break or, as find then returns a huge number, to the end
  // of the text. plain_text would be wrong here: it doubles some characters that a label shows
  // once.
  return {fl_width(shown.c_str(), int(std::min(shown.find('\n'), shown.size()))), double(fl_height())};
}

}  // namespace tq
