// The window of the console.
#include "graphics/windows/tq_console_window.h"

#include <FL/Fl.H>
#include <FL/Fl_Text_Buffer.H>
#include <FL/x.H>
#include <X11/keysym.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <thread>

#include "core/tq_clock.h"
#include "core/tq_signal.h"
#include "graphics/windows/tq_display.h"
#include "graphics/windows/tq_label.h"

namespace tq {

static constexpr int most_lines = 200;  // of output
static constexpr size_t most_history = 1010, dropped_history = 10;

// ---- the line ----

void c_console_input::recall(size_t new_place) {
  place = new_place;
  value(place < history.size() ? history[place].c_str() : "");
  position(size());
}

// Keys that only change what others do.
static bool is_modifier(int symbol) { return symbol >= FL_Shift_L && symbol <= FL_Alt_R; }

void c_console_input::finish() { eventfd_write(done, 1); }

void c_console_input::submit() {
  lines.push_back(value());
  history.push_back(value());
  if (history.size() > most_history) history.erase(history.begin(), history.begin() + dropped_history);
  value("");
  finish();
}

// Lines that are pasted count as typed.
void c_console_input::paste(std::string text) {
  std::erase(text, '\r');
  for (size_t start = 0, end = 0; end != std::string::npos; start = end + 1) {
    end = text.find('\n', start);
    insert(text.substr(start, end - start).c_str());
    if (end != std::string::npos) submit();
  }
}

int c_console_input::handle(int event) {
  if (event == FL_PASTE) return paste({Fl::event_text(), size_t(Fl::event_length())}), 1;
  if (event != FL_KEYDOWN) return Fl_Input::handle(event);
  const int symbol = Fl::event_key();
  if (wants_key) {
    if (is_modifier(symbol)) return 1;
    keys.push_back(Fl::event_length() == 1 ? static_cast<unsigned char>(*Fl::event_text()) : symbol);
    finish();
    return 1;
  }
  switch (symbol) {
    case FL_Up:
      if (place == 0) return 1;
      // The unfinished line becomes the newest entry.
      if (place >= history.size() && size()) history.push_back(value());
      recall(std::min(place, history.size()) - 1);
      return 1;
    case FL_Down:
      if (place < history.size()) recall(place + 1);
      return 1;
    case FL_Enter: case FL_KP_Enter:
      submit();
      return 1;
    case FL_Escape:
      value("");
      return 1;
    default: return Fl_Input::handle(event);
  }
}

// ---- the window ----

c_console_window::c_console_window() : Fl_Window(800, 600, "TQ") {
  m_input = new c_console_input(50, 570, 730, 25);
  m_input->label("TQ> ");
  m_input->textfont(FL_SCREEN_BOLD);
  m_input->done = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  m_pane = new Fl_Text_Display(3, 3, 783, 560);
  m_pane->buffer(m_text);
  m_pane->textfont(FL_SCREEN);
  m_pane->textsize(14);
  resizable(m_pane);
  end();
  size_range(160, 120);
  xclass("TQ");
  // What runs is stopped, and the session ends when it wants the next line.
  callback([](Fl_Widget* w, void*) {
    c_console_window& self = *static_cast<c_console_window*>(w);
    self.m_is_closed = true;
    self.hide();
    std::raise(SIGINT);
  });
  show();
  m_input->take_focus();
  listen_for_interrupts();
}

// The line begins behind its prompt, and the last output stays in sight.
void c_console_window::arrange() {
  int width = 0, height = 0;
  m_input->measure_label(width, height);
  const int left = std::max(std::min(width + 10, w() / 2), 50);
  m_input->resize(left, h() - 30, w() - 20 - left, 25);
  m_pane->resize(3, 3, w() - 17, h() - 40);
  m_pane->show_insert_position();
  redraw();
}

void c_console_window::resize(int x, int y, int width, int height) {
  Fl_Window::resize(x, y, width, height);
  arrange();
}

// Keys go to the line, wherever the pointer was used before. Ctrl-C copies what is selected, else it interrupts.
int c_console_window::handle(int event) {
  if (event == FL_SHORTCUT && Fl::event_key() == FL_Escape) return 1;
  if (event != FL_KEYDOWN || is_modifier(Fl::event_key())) return Fl_Window::handle(event);
  const bool is_interrupt = Fl::event_state(FL_CTRL) && Fl::event_key() == 'c';
  if (!is_interrupt) {
    if (Fl::focus() == m_input) return Fl_Window::handle(event);
    m_input->take_focus();
    return m_input->handle(event);
  }
  m_input->lines.clear();
  if (m_is_reading && fl_event_time > m_interrupted_at) std::raise(SIGINT);
  return 1;
}

// While the interpreter works it handles no events, so a thread with its own connection listens for Ctrl-C. It also
// notices when the display goes away, which ends the session as the loss of a terminal does.
void c_console_window::listen_for_interrupts() {
  Display* const display = c_display::connect(DisplayString(fl_display));
  // A wait for events can't go on without a display, and Xlib knows no other way out of it than the end of the process.
  XSetIOErrorExitHandler(display, [](Display*, void*) {
    kill(getpid(), SIGHUP);
    for (;;) pause();
  }, nullptr);
  XSelectInput(display, fl_xid(this), KeyPressMask);
  const KeyCode c = XKeysymToKeycode(display, XK_c);
  std::thread([this, display, c] {
    for (XEvent event;;) {
      XNextEvent(display, &event);
      const bool is_interrupt = event.type == KeyPress && event.xkey.keycode == c && event.xkey.state & ControlMask;
      if (!is_interrupt || m_is_reading) continue;
      m_interrupted_at = event.xkey.time;
      kill(getpid(), SIGINT);
    }
  }).detach();
}

void c_console_window::write(const char* text, size_t n) {
  std::remove_copy_if(text, text + n, std::back_inserter(m_pending), [](char c) { return c == '\r' || c == 0; });
  const auto show = [](void* self) { static_cast<c_console_window*>(self)->show_output(); };
  if (!Fl::has_timeout(show, this)) Fl::add_timeout(0.02, show, this);  // whoever waits for events
}

// Showing takes longer than writing a line, so long output is shown now and then, and in each wait. The first 20 lines
// appear at once: a program may tell what it does before it works for a while.
void c_console_window::refresh() {
  const double now = double(c_clock::ticks()) * c_clock::ms_cvt;
  if (now < m_due) return;
  m_due = std::max(m_due, now - 20 * 0.02) + 0.02;
  show_output();
  Fl::wait(0);
}

// The end of the text, if it has more lines than are kept.
static size_t find_last_lines(const std::string& text) {
  size_t at = text.size();
  for (int i = 0; i <= most_lines && at != std::string::npos; ++i)
    at = at ? text.rfind('\n', at - 1) : std::string::npos;
  return at == std::string::npos ? 0 : at + 1;
}

void c_console_window::show_output() {
  if (m_pending.empty()) return;
  if (const size_t start = find_last_lines(m_pending)) {
    m_text.text("");
    m_pending.erase(0, start);
  }
  m_text.append(short_lines(m_pending).c_str());
  m_pending.clear();
  const int lines = m_text.count_lines(0, m_text.length());
  if (lines > most_lines) m_text.remove(0, m_text.skip_lines(0, lines - most_lines));
  m_pane->insert_position(m_text.length());
  m_pane->show_insert_position();
}

bool c_console_window::wait_for_input() {
  show_output();
  eventfd_t count;
  eventfd_read(m_input->done, &count);
  m_is_reading = true;
  const bool found = !m_is_closed && c_signal::wait_for_input(m_input->done);
  m_is_reading = false;
  return found && !m_is_closed;
}

bool c_console_window::read_line(const std::string& prompt, std::string& line) {
  const auto echo = [&](const std::string& typed) {
    const std::string text = prompt + typed + "\n";
    write(text.data(), text.size());
  };
  m_input->copy_label(plain_text(prompt).c_str());
  arrange();
  m_input->place = m_input->history.size();
  m_input->keys.clear();
  while (m_is_closed || m_input->lines.empty()) {
    if (wait_for_input()) continue;
    if (m_is_closed) return false;
    if (!c_signal::sigint) continue;
    echo(m_input->value() + std::string("^C"));
    m_input->value("");
    return false;
  }
  echo(line = m_input->lines.front());
  m_input->lines.pop_front();
  return true;
}

int c_console_window::read_key(bool wait) {
  std::deque<int>& keys = m_input->keys;
  m_input->wants_key = true;
  if (!wait) Fl::wait(0);
  while (wait && keys.empty() && !wait_for_input() && !m_is_closed && !c_signal::sigint) {}
  m_input->wants_key = false;
  if (keys.empty()) return -1;
  const int key = keys.front();
  keys.pop_front();
  return key;
}

void c_console_window::set_font(const std::string& name, int size) {
  if (name == "HELVETICA") m_pane->textfont(FL_HELVETICA);
  if (name == "TIMES") m_pane->textfont(FL_TIMES);
  if (name == "SCREEN") m_pane->textfont(FL_SCREEN);
  if (size > 0) m_pane->textsize(size & 255);
  m_pane->redraw();
}

}  // namespace tq
