// Breakpoints.
#include <algorithm>

#include "core/tq_osdep.h"
#include "session/tq_session.h"

namespace tq {

// Whether a statement begins there.
static bool has_marker(const c_exec& exec, int line) {
  // Stepping by each instruction's length keeps an operand from being taken for op_line; the line
  // number is the first word two entries behind the opcode.
  const auto& code = exec.run->code;
  for (size_t at = 0; at < code.size(); at += code[at].length)
    if (code[at].word0 == op_line && int(code[at + 2].word0) == line) return true;
  return false;
}

// The code of the file has its breakpoints put in anew. What stands above the last line of a routine has been compiled.
void c_session::apply_breakpoint(const c_breakpoint& b) {
  // The two flags tell apart a file with nothing compiled up to this line, which gives no warning,
  // and compiled code without a marker there, which does.
  bool is_compiled = false, is_found = false;
  const auto apply = [&](c_prog* entry) {
    if (entry->cls != c_prog::routine) return;
    auto* code = static_cast<c_module*>(entry);
    if (code->pcode.empty() || code->file_path != b.file || b.line > int(code->last_line)) return;
    // The module goes in whole, not just b, so the same call serves a breakpoint that was added
    // and one that was cleared.
    machine->set_breakpoints(code);
    is_compiled = true;
    is_found |= has_marker(*code, b.line);
  };
  // Entry 0 of both tables is passed over, so each table must hold at least one entry.
  std::for_each(functions.values.begin() + 1, functions.values.end(), apply);
  std::for_each(procedures.values.begin() + 1, procedures.values.end(), apply);
  apply(main_module);
  if (b.in_use && is_compiled && !is_found)
    machine->warning("the program can't stop in line " + std::to_string(b.line) + " of " + c_osdep::basename(b.file));
}

// The slot of the place, else a cleared one, else a new one.
unsigned c_session::add_breakpoint(const c_breakpoint& b, int defer) {
  // The place is compared without a look at in_use, so a cleared slot of the same place is found
  // again too.
  auto slot = std::find_if(breakpoints.begin(), breakpoints.end(),
                           [&](const c_breakpoint& old) { return old.line == b.line && old.file == b.file; });
  if (slot == breakpoints.end())
    slot = std::find_if(breakpoints.begin(), breakpoints.end(), [](const c_breakpoint& old) { return !old.in_use; });
  if (slot == breakpoints.end()) slot = breakpoints.insert(slot, c_breakpoint());
  *slot = b;
  // Whatever b brought along, the slot starts in use, enabled and with no hits.
  slot->in_use = slot->enabled = 1;
  slot->hits = 0;
  // With defer set, no code is touched and no warning can come.
  if (!defer) apply_breakpoint(*slot);
  return unsigned(slot - breakpoints.begin());
}

void c_session::del_breakpoint(unsigned i) {
  if (i >= breakpoints.size()) return;
  // Must be cleared before the call below, which would otherwise warn as for a new breakpoint. The
  // slot stays in the vector, so the other indices remain valid.
  breakpoints[i].in_use = 0;
  apply_breakpoint(breakpoints[i]);
}

void c_session::del_breakpoint(const std::string& file, int line) {
  for (unsigned i = 0; i < breakpoints.size(); ++i)
    if (breakpoints[i].line == line && breakpoints[i].file == file) del_breakpoint(i);
}

void c_session::enable_breakpoint(unsigned i, int enabled) {
  // Only the flag changes here; the compiled code isn't gone through again.
  if (i < breakpoints.size()) breakpoints[i].enabled = enabled;
}

void c_session::enable_breakpoint(const std::string& file, int line, int enabled) {
  for (c_breakpoint& b : breakpoints)
    if (b.line == line && b.file == file) b.enabled = enabled;
}

}  // namespace tq
