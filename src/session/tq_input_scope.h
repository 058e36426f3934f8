// A file on the compiler's stack of inputs, for as long as a scope lasts. Used for batch files and routine files.
#pragma once
#include "compiler/tq_compile.h"

namespace tq {

class c_input_scope {
public:
  c_input_scope(c_compiler* compiler, const std::string& file, c_compiler::e_mode mode) : m_compiler(compiler) {
    compiler->push_input(file, c_input::file, mode);
  }
  ~c_input_scope() { m_compiler->pop_input(); }
  c_input_scope(const c_input_scope&) = delete;

private:
  c_compiler* m_compiler;
};

}  // namespace tq
