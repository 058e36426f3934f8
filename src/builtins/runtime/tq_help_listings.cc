// HELP's listings of routines, modules, heap variables, memory, breakpoints and calls.
#include "builtins/runtime/tq_help_listings.h"
#include "builtins/tq_args.h"
#include "core/tq_memory.h"
#include "io/tq_io.h"
#include "machine/tq_help.h"
#include "session/tq_modules.h"
#include "session/tq_session.h"

namespace tq {

using t_routines = c_assoc_array<unsigned, c_prog*>;

// Fills up with spaces behind the text, or before it with `right`: "12" at width 5 becomes "
// 12". Text that is already as wide stays whole, so a long value shifts its line instead of losing
// characters.
static std::string padded(std::string text, size_t width, bool right = false) {
  if (text.size() < width) text.insert(right ? 0 : text.size(), width - text.size(), ' ');
  return text;
}

void help_breakpoints(const s_help& h) {
  h.out->write_nl("Index\tLine\tFile");
  h.out->write_nl("-----\t----\t----");
  int index = 0;
  for (const c_breakpoint& b : h.call.session->breakpoints) {
    if (b.in_use) h.out->write_nl(std::to_string(index) + "\t" + std::to_string(b.line) + "\t" + b.file);
    // Unused entries are counted too, so the index is the place in the session's list: if entry 0
    // is free, the first line shows 1.
    ++index;
  }
}

// The running routines, innermost first, for the caller's variable.
void help_calls(const s_help& h) {
  // The keyword's number in the routine that made the call. It has to change when the order of
  // that routine's keywords does.
  enum { calls = 2 };
  h.call.key(calls)->check_var(s_arg::key_pos(calls));
  const c_machine* machine = h.call.machine;
  std::vector<std::string> entries;
  // Runs from the newest frame down to 0. Only the bottom frame can become $MAIN$; other frames
  // that aren't routines give no entry.
  for (int i = machine->n_frames(); i-- > 0;) {
    const c_machine::s_frame& frame = machine->frame(i);
    if (frame.exec->cls == c_prog::routine)
      entries.push_back(frame.exec->name + " <" + frame.exec->file_name + "( " + std::to_string(frame.line) + ")>");
    else if (i == 0 && frame.exec->kind == c_exec::kind_main_level)
      entries.push_back("$MAIN$");
  }
  c_data list;
  set_texts(&list, entries);
  s_arg::put(h.call.key(calls), std::move(list));
}

// The state is the index into the texts, so a new state needs a text at its place. Entry 0 of the
// modules is not listed.
void help_modules(const s_help& h) {
  static const char* const states[] = {" (not loaded)", " (loaded)", " (failed to load)"};
  const auto& modules = h.call.session->modules;
  for (size_t i = 1; i < modules.size(); ++i) {
    h.out->write_nl(" ** " + modules[i]->name + states[modules[i]->state]);
    h.out->write_nl("    Path: " + modules[i]->library);
  }
}

void help_heap(const s_help& h) {
  c_machine* machine = h.call.machine;
  const c_heap_ids& ids = h.call.session->heap_ids;
  const auto count = [&](c_data::e_segment kind) {
    int n = 0;
    // The walk starts behind id 0 and ends when `after` returns 0, so 0 can't be the id of a
    // variable.
    for (uint32_t id = 0; (id = ids.after(id));) n += machine->heap_valid(id, kind);
    return std::to_string(n);
  };
  h.out->write_nl("Heap Variables:");
  h.out->write_nl("   # Pointer: " + count(c_data::seg_ptr));
  h.out->write_nl("   # Object:  " + count(c_data::seg_obj));
  // The counts are always printed, the values only in a full listing.
  if (!h.full) return;
  h.out->write();
  for (uint32_t id = 0; (id = ids.after(id));) {
    const bool is_pointer = machine->heap_valid(id, c_data::seg_ptr);
    if (!is_pointer && !machine->heap_valid(id, c_data::seg_obj)) continue;
    print_data(machine, h.out, "<PtrHeapVar" + std::to_string(id) + ">",
               is_pointer ? machine->ptr_addr(id, 0) : machine->obj_addr(id, 0), 0);
  }
}

// ---- built-in routines ----

static std::string argument_range(const c_sys_call& r) {
  // A maximum of 0 or less reads as "...", unless it equals the minimum. So 1 and 3 give "1 - 3",
  // 1 and -1 give "1 - ...", 2 and 2 give "2", and 0 and 0 give "-".
  const std::string most = r.max_args > 0 ? std::to_string(r.max_args) : "...";
  if (r.min_args == r.max_args) return r.min_args ? most : "-";
  return std::to_string(r.min_args) + " - " + most;
}

void help_builtins(const s_help& h) {
  struct s_row {
    std::string key;
    const c_sys_call* routine;
  };
  std::vector<s_row> rows;
  const auto collect = [&](const t_routines& table, const char* kind) {
    for (const c_prog* entry : table.values) {
      // The class must be tested before the cast, because the tables also hold compiled routines.
      if (entry->cls != c_prog::builtin) continue;
      const auto* r = static_cast<const c_sys_call*>(entry);
      // The "=" marks the end of the name during sorting. It comes after digits and before
      // letters, so FOO2 is listed ahead of FOO, and FOOT behind it.
      rows.push_back({r->name + "=" + kind + (r->aliased.empty() ? "" : " (alias for " + r->aliased + ")"), r});
    }
  };
  collect(h.call.session->functions, "function");
  collect(h.call.session->procedures, "procedure");
  std::sort(rows.begin(), rows.end(), [](const s_row& a, const s_row& b) { return a.key < b.key; });
  for (s_row& row : rows) {
    // Only now does the mark become a space. Doing this before the sort would change the order.
    row.key[row.key.find('=')] = ' ';
    h.out->write_nl(row.key);
    h.out->write_nl("positional parameters: " + argument_range(*row.routine));
    std::string keywords = "keyword parameters: ";
    for (const std::string& name : row.routine->keywords) keywords += name + " ";
    h.out->write_nl(keywords);
    h.out->write();
  }
}

// Asking for the highest use starts its measurement anew.
void help_memory(const s_help& h) {
  int64_t used, highest, taken, released;
  c_util::get_info(used, highest, taken, released);
  // The heap's cells are added to both figures at their present size, so the maximum doesn't tell
  // how large the heap once was.
  const int64_t heap = int64_t(h.call.session->heap_cells.size() * sizeof(c_data));
  const auto column = [](int64_t n, size_t width) { return padded(std::to_string(n), width, true); };
  h.out->write_nl("memory used:" + column(used + heap, 11) + ", memory max:" + column(highest + heap, 11) +
                  ", alloc:" + column(taken, 9) + ", free:" + column(released, 9));
}

// ---- compiled routines ----

static std::vector<const c_module*> compiled(const t_routines& table) {
  std::vector<const c_module*> routines;
  for (const c_prog* entry : table.values) {
    if (entry->cls != c_prog::routine) continue;
    const auto* routine = static_cast<const c_module*>(entry);
    if (!routine->pcode.empty()) routines.push_back(routine);
  }
  std::sort(routines.begin(), routines.end(),
            [](const c_module* a, const c_module* b) { return a->name < b->name; });
  return routines;
}

static void list_compiled(const s_help& h, const char* title, const t_routines& table, const c_module* first) {
  constexpr size_t gap = 5;
  h.out->write_nl(title);
  std::vector<const c_module*> routines = compiled(table);
  size_t longest = 0;
  for (const c_module* r : routines) longest = std::max(longest, r->name.size());
  // The main module joins after sorting, so it stays on top, and after measuring, so its name
  // doesn't widen the column.
  if (first && !first->pcode.empty()) routines.insert(routines.begin(), first);
  std::string names;  // on one line
  for (const c_module* r : routines) {
    // A full listing aligns the column: with a longest name of 8, each is padded to 13. The short
    // one puts 5 spaces behind each name.
    const std::string name = padded(r->name, (h.full ? longest : r->name.size()) + gap);
    if (h.full) h.out->write_nl(h.with_files ? name + "   " + r->file_path : name);
    else names += name;
  }
  if (!h.full) h.out->write_nl(names);
  h.out->write();
}

void help_routines(const s_help& h) {
  const c_session* session = h.call.session;
  // Each test excludes only the opposite filter, so `all` passes both and functions come first.
  if (h.filter != s_help::procedures) list_compiled(h, "Compiled functions:", session->functions, nullptr);
  if (h.filter != s_help::functions)
    list_compiled(h, "Compiled procedures:", session->procedures, session->main_module);
}

}  // namespace tq
