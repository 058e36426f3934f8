// The console of --gui: a window that takes the terminal's place, with a line for typing below the output.
#pragma once
#include <string>
#include <vector>

namespace tq {

class c_console {
public:
  static void use(c_console* console) { ms_console = console; }
  static c_console* get() { return ms_console; }  // null where the terminal is used

  virtual ~c_console() = default;
  virtual void write(const char* text, size_t n) = 0;
  virtual void refresh() = 0;  // now and then, shows what was written and handles events
  virtual void set_history(std::vector<std::string> lines) = 0;
  // False when the window was closed, or after Ctrl-C.
  virtual bool read_line(const std::string& prompt, std::string& line) = 0;
  virtual int read_key(bool wait) = 0;  // -1 when there is none
  virtual void set_font(const std::string& name, int size) = 0;  // "" and 0: as it is

private:
  static inline c_console* ms_console = nullptr;
};

}  // namespace tq
