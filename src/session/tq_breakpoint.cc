// Breakpoints, and the values from which heap variables are reached.
#include <algorithm>

#include "session/tq_modules.h"
#include "session/tq_session.h"
#include "widgets/tq_widget.h"

namespace tq {

// Whether a statement begins there.
static bool has_marker(const c_exec& exec, int line) {
  const auto& code = exec.run->code;
  for (size_t at = 0; at < code.size(); at += code[at].length)
    if (code[at].word0 == op_line && int(code[at + 2].word0) == line) return true;
  return false;
}

// The code that holds the line has the breakpoints of its file put in anew.
void c_session::apply_breakpoint(const c_breakpoint& b) {
  const auto apply = [&](c_prog* entry) {
    if (entry->cls != c_prog::routine) return false;
    auto* code = static_cast<c_module*>(entry);
    if (!code->run || code->file_path != b.file) return false;
    if (b.line < int(code->first_line) || b.line > int(code->last_line)) return false;
    machine->set_breakpoints(code);
    if (b.in_use && !has_marker(*code, b.line))
      machine->warning("no statement begins in line " + std::to_string(b.line) + " of " + code->file_name);
    return true;
  };
  if (std::any_of(functions.values.begin() + 1, functions.values.end(), apply)) return;
  if (std::any_of(procedures.values.begin() + 1, procedures.values.end(), apply)) return;
  apply(main_module);
}

// The slot of the place, else a cleared one, else a new one.
unsigned c_session::add_breakpoint(const c_breakpoint& b, int defer) {
  auto slot = std::find_if(breakpoints.begin(), breakpoints.end(),
                           [&](const c_breakpoint& old) { return old.line == b.line && old.file == b.file; });
  if (slot == breakpoints.end())
    slot = std::find_if(breakpoints.begin(), breakpoints.end(), [](const c_breakpoint& old) { return !old.in_use; });
  if (slot == breakpoints.end()) slot = breakpoints.insert(slot, c_breakpoint());
  *slot = b;
  slot->in_use = slot->enabled = 1;
  slot->hits = 0;
  if (!defer) apply_breakpoint(*slot);
  return unsigned(slot - breakpoints.begin());
}

void c_session::del_breakpoint(unsigned i) {
  if (i >= breakpoints.size()) return;
  breakpoints[i].in_use = 0;
  apply_breakpoint(breakpoints[i]);
}

void c_session::del_breakpoint(const std::string& file, int line) {
  for (unsigned i = 0; i < breakpoints.size(); ++i)
    if (breakpoints[i].line == line && breakpoints[i].file == file) del_breakpoint(i);
}

void c_session::enable_breakpoint(unsigned i, int enabled) {
  if (i < breakpoints.size()) breakpoints[i].enabled = enabled;
}

void c_session::enable_breakpoint(const std::string& file, int line, int enabled) {
  for (c_breakpoint& b : breakpoints)
    if (b.line == line && b.file == file) b.enabled = enabled;
}

// The machine adds what it holds itself: frames, arguments and temporaries.
void c_session::heap_roots(const std::function<void(const c_data&)>& visit) {
  const auto visit_all = [&](const c_fixed_vector<c_data>& values) {
    for (const c_data& value : values) visit(value);
  };
  for (const c_common* block : commons.values) visit_all(block->values);
  visit_all(sysvars);
  for (const auto* table : {&functions, &procedures})
    for (const c_prog* entry : table->values)
      if (entry->cls == c_prog::routine) visit_all(static_cast<const c_module*>(entry)->variables);
  visit_all(main_exec->variables);
  for (const c_data* value : module_variables()) visit(*value);
  for (const auto& widget : widgets().list) {
    visit(widget->uvalue);
    visit(widget->value);
  }
}

}  // namespace tq
