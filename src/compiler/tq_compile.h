// The compiler: turns command lines, files and strings into pcode. One for the session; interpreter thread only.
#pragma once
#include <memory>
#include <string>
#include "io/tq_io.h"
#include "machine/tq_code.h"

namespace tq {

class c_session;

class c_compiler {
public:
  enum e_mode { main_level = 1, routine_file = 2 };  // whether a line end ends the unit or a statement

  explicit c_compiler(c_session* session);
  ~c_compiler();

  // Lines come from the input on top. Calls are paired; compiling leaves the stack as it found it.
  void push_input(const std::string& text, c_input::e_input kind, e_mode mode);
  void pop_input();
  c_input* input() const;

  // Compiles one unit: a line of the main level, or a whole routine file. 0 when it succeeded; errors have been
  // reported. The code of the main level goes to `session->command`.
  int compile();
  // Compiles a routine file as far as the routine of this kind and name.
  int compile_routine(int kind, const std::string& name);
  // Compiles one unit of the current input into a given code object (EXECUTE). Sets `more` when text is left.
  int compile_into(c_exec* exec, bool* more);
  void emit_lineno();

private:
  struct s_state;
  std::unique_ptr<s_state> m;
};

}  // namespace tq
