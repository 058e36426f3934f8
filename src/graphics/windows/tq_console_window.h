// The window of the console: output above, and a line in which statements are typed.
#pragma once
#include <FL/Fl_Input.H>
#include <FL/Fl_Text_Display.H>
#include <FL/Fl_Window.H>

#include <atomic>
#include <deque>
#include <string>
#include <vector>

#include "io/tq_console.h"

namespace tq {

// The input line with its history.
class c_console_input : public Fl_Input {
public:
  c_console_input(int x, int y, int width, int height) : Fl_Input(x, y, width, height) {}
  int handle(int event) override;

  std::vector<std::string> history;
  size_t place = 0;     // in the history; its size while a new line is typed
  // What was typed and not read yet: lines, and keys while one was waited for.
  std::deque<std::string> lines;
  std::deque<int> keys;
  bool wants_key = false;
  int done = -1;        // channel that tells the waiting interpreter

private:
  void submit();
  void paste(std::string text);
  void finish();
  void recall(size_t new_place);
};

class c_console_window : public c_console, private Fl_Window {
public:
  c_console_window();

  void write(const char* text, size_t n) override;
  void refresh() override;
  void set_history(std::vector<std::string> lines) override { m_input->history = std::move(lines); }
  bool read_line(const std::string& prompt, std::string& line) override;
  int read_key(bool wait) override;
  void set_font(const std::string& name, int size) override;

private:
  int handle(int event) override;
  void resize(int x, int y, int width, int height) override;
  void arrange();
  bool wait_for_input();
  void show_output();
  void listen_for_interrupts();

  c_console_input* m_input;
  Fl_Text_Display* m_pane;
  Fl_Text_Buffer m_text;
  std::string m_pending;     // written, but not shown yet
  double m_due = 0;          // the time when more may be shown, in seconds
  bool m_is_closed = false;
  std::atomic<bool> m_is_reading = false;
  std::atomic<unsigned long> m_interrupted_at = 0;  // time of the last key event that the listener has acted on
};

}  // namespace tq
