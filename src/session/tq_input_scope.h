// A file or text on the compiler's stack of inputs, for as long as a scope lasts. Used for batch files, routine files and
// the statements of slaves.
#pragma once
#include "compiler/tq_compile.h"

namespace tq {

class c_input_scope {
public:
  c_input_scope(c_compiler* compiler, const std::string& text, c_compiler::e_mode mode,
                c_input::e_input kind = c_input::file)
      : m_compiler(compiler) {
    compiler->push_input(text, kind, mode);
  }
  ~c_input_scope() { m_compiler->pop_input(); }
  c_input_scope(const c_input_scope&) = delete;

private:
  c_compiler* m_compiler;
};

}  // namespace tq
