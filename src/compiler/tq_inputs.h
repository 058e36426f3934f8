// The stack of line sources that the compiler reads. Its users push a file or a text, compile, and pop it again;
// files that a program includes come and go while it is being compiled.
#pragma once
#include <memory>
#include <string>
#include <vector>
#include "compiler/tq_compile.h"

namespace tq {

class c_inputs {
public:
  explicit c_inputs(c_input* command) : m_command(command) {
    m_stack.push_back({nullptr, command, c_compiler::main_level});
  }

  void push(const std::string& text, c_input::e_input kind, c_compiler::e_mode mode);
  void pop() { m_stack.pop_back(); }
  c_input* top() const { return m_stack.back().input; }
  c_compiler::e_mode mode() const { return m_stack.back().mode; }
  size_t depth() const { return m_stack.size(); }

private:
  struct s_entry {
    std::unique_ptr<c_input> owned;  // null for the command line, which belongs to the session
    c_input* input;
    c_compiler::e_mode mode;
  };
  c_input* m_command;
  std::vector<s_entry> m_stack;
};

}  // namespace tq
