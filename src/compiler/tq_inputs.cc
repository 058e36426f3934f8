/*
 * Pushes a line source: the entry owns a file or text object made here; for another kind it
 * borrows the command input.
 */
#include "compiler/tq_inputs.h"

namespace tq {

void c_inputs::push(const std::string& text, c_input::e_input kind, c_compiler::e_mode mode) {
  s_entry entry{nullptr, m_command, mode};
  if (kind == c_input::file) entry.owned = std::make_unique<c_input_file>(text);
  if (kind == c_input::string) entry.owned = std::make_unique<c_input_string>(text);
  if (entry.owned) entry.input = entry.owned.get();
  m_stack.push_back(std::move(entry));
}

}  // namespace tq
