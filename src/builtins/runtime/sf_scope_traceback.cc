// SCOPE_TRACEBACK(): the levels of the running code, outermost first, as text or as structures.
#include "builtins/runtime/tq_scope.h"
#include "session/tq_fields.h"
#include "session/tq_session.h"

namespace tq {

// Turns the machine's frames into a list of entries, from frame 0 upwards, and shows that list in
// one of two ways. Without STRUCTURE each entry becomes a line of text. With it the same function
// builds the field list twice, once from an empty entry to define PRO_TRACEBACK and then for each
// level to fill it, so names, types and order agree.
TQ_KEYWORDS(sf_scope_traceback, structure, system);

namespace {

// A level with its line; the main level has no routine.
struct s_entry {
  c_module* routine = nullptr;
  int line = 0;
  std::string text() const {
    return routine ? routine->name + " " + routine->file_name + ":" + std::to_string(line) : "$MAIN$";
  }
};

std::vector<s_entry> levels(c_machine* machine) {
  std::vector<s_entry> all;
  for (int i = 0; i < machine->n_frames(); ++i) {
    const c_machine::s_frame& frame = machine->frame(i);
    if (frame.exec->cls == c_prog::routine) all.push_back({static_cast<c_module*>(frame.exec), frame.line});
    else if (i == 0 && frame.exec->kind == c_exec::kind_main_level) all.emplace_back();
  }
  return all;
}

c_fields fields(const s_arg& a, const s_entry& entry, int level) {
  const c_module* r = entry.routine;
  c_fields f;
  const auto add_flag = [&](const char* name, bool value) { f.empty(name, c_data::BYTE).values.back().value.u1 = value; };
  f.add("ROUTINE", r ? r->name.c_str() : "$MAIN$").add("FILENAME", r ? r->file_name.c_str() : "");
  f.add("LINE", entry.line).add("LEVEL", level);
  add_flag("IS_FUNCTION", r && a.session->functions.has(r->name));
  add_flag("METHOD", r && r->is_method);
  add_flag("RESTORED", false);
  add_flag("SYSTEM", false);
  return f;
}

}  // namespace

void sf_scope_traceback(const s_arg& a) {
  const std::vector<s_entry> all = levels(a.machine);
  if (!a.key_set(k_structure)) {
    std::vector<std::string> lines;
    for (const s_entry& entry : all) lines.push_back(entry.text());
    return set_texts(a.result, lines);
  }
  const c_fields form = fields(a, {}, 0);
  const unsigned id = a.session->define_struct("PRO_TRACEBACK", form.names, form.protos());
  const int32_t n = int32_t(all.size());
  // One level gives a single structure, three give a vector of 3. With none the loop below does
  // not run.
  if (n > 1) a.result->create_array_st(id, a.session->structures.values[id], 1, &n, c_data::zero);
  else a.result->create_struct(id);
  for (int level = 0; level < n; ++level) {
    const c_fields values = fields(a, all[level], level);
    for (unsigned i = 0; i < values.values.size(); ++i) a.result->set_field(i, &values.values[i], level);
  }
}

}  // namespace tq
