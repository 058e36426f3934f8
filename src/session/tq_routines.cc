// The tables of routines: built-in ones, their aliases, and user routines with or without code.
#include <algorithm>

#include "core/tq_util.h"
#include "io/tq_io.h"
#include "session/tq_session.h"

namespace tq {

using t_routines = c_assoc_array<unsigned, c_prog*>;

// The cast is unchecked, so the caller must know that the entry is no built-in.
static c_module* as_module(c_prog* entry) { return static_cast<c_module*>(entry); }

static c_sys_call* as_builtin(c_prog* entry) {
  return entry->cls == c_prog::builtin ? static_cast<c_sys_call*>(entry) : nullptr;
}

// ---- built-in routines ----

void c_session::fill_sys_call(c_sys_call* call, const s_builtin* row, int module) {
  // An entry may be filled a second time, when a module takes over a routine. Without the reset
  // its old keywords would stay in front of the new ones.
  call->reset();
  call->name = row->name;
  call->cls = c_prog::builtin;
  call->c_call::kind = row->kind;
  call->min_args = row->min_args;
  call->max_args = row->max_args;
  call->is_method = call->name.find("::") != std::string::npos;
  call->module = module;
  // The list ends with a null pointer, and a routine without keywords may have no list at all, so
  // both pointers are tested.
  for (const char* const* key = row->keys; key && *key; ++key) call->keywords.push_back(upper(*key));
  call->entry = row->entry;
  call->inline_op = row->inline_op;
  call->any_keyword = row->flags & any_keyword;
  call->file_views = row->flags & file_views;
  call->is_pure = row->flags & pure;
  call->form_only = row->flags & form_only;
  call->n_names = row->flags & names_2 ? 2 : row->flags & names_3 ? 3 : 0;
  call->value_last = row->flags & value_last;
  // The machine sizes its work areas by the largest routine.
  machine->max_args = std::max(machine->max_args, call->max_args);
  machine->max_keys = std::max(machine->max_keys, int(call->keywords.size()));
}

unsigned c_session::add_sys(t_routines& table, const s_builtin* row) {
  unsigned id;
  // The first row of a name wins; a later one changes nothing and gets the number of the first.
  if (table.has(row->name, &id)) return id;
  auto* call = new c_sys_call;
  fill_sys_call(call, row, 0);
  return table.add(row->name, call);
}

unsigned c_session::add_sys_fun(const s_builtin* row) { return add_sys(functions, row); }
unsigned c_session::add_sys_pro(const s_builtin* row) { return add_sys(procedures, row); }

static unsigned add_alias(t_routines& table, const std::string& alias, const std::string& name) {
  unsigned id;
  // The alias must be new and the name must be that of a built-in. The lookup has to come before
  // the last test, as it sets the id used there.
  if (table.has(alias) || !table.has(name, &id) || !as_builtin(table.values[id])) throw c_error(err_undefined);
  // The alias is a copy with an entry of its own, not a reference: BYTE keeps UBYTE in `aliased`,
  // and later changes to UBYTE do not reach it.
  auto* call = new c_sys_call(*as_builtin(table.values[id]));
  call->aliased = call->name;
  call->name = alias;
  return table.add(alias, call);
}

unsigned c_session::alias_sys_fun(const std::string& alias, const std::string& name) {
  return add_alias(functions, upper(alias), upper(name));
}
unsigned c_session::alias_sys_pro(const std::string& alias, const std::string& name) {
  return add_alias(procedures, upper(alias), upper(name));
}

// ---- user routines ----

static unsigned get_module(t_routines& table, const std::string& name, int kind) {
  unsigned id;
  // A new module has no pcode, which marks it as known by name only until its code is compiled.
  return table.has(name, &id) ? id : table.add(name, new c_module(name, kind));
}

void c_session::forward_fun(const std::string& name) { get_module(functions, upper(name), arch::call_fun); }

// The module that takes the new code of a user routine. A built-in keeps its name: the code then goes where no call
// reaches it.
unsigned c_session::add_usr(t_routines& table, const std::string& name, int kind) {
  unsigned id;
  // A new name returns here without touching the machine. The null entries depend on this, as init
  // makes them before the machine.
  if (!table.has(upper(name), &id)) return get_module(table, upper(name), kind);
  if (table.values[id]->cls == c_prog::builtin) {
    err->write_nl("module is hidden by system routine: " + name);
    // All hidden functions share one module, and all hidden procedures another, so each replaces
    // the code of the one before.
    id = get_module(table, kind == arch::call_fun ? "$HIDDEN_FUN" : "$HIDDEN_PRO", kind);
  }
  c_module* routine = as_module(table.values[id]);
  // A level other than 0 means that the routine is running. Everything must return before clear
  // takes away the code that its frames use.
  if (routine->level != 0) machine->retall();
  routine->clear();
  return id;
}

unsigned c_session::add_usr_fun(const std::string& name) { return add_usr(functions, name, arch::call_fun); }
unsigned c_session::add_usr_pro(const std::string& name) { return add_usr(procedures, name, arch::call_pro); }

// ---- entries by number ----

static c_module* user_routine(c_prog* entry) {
  if (entry->cls == c_prog::builtin) return nullptr;
  c_module* routine = as_module(entry);
  // An alias is followed one step only.
  return routine->alias ? routine->alias : routine;
}

static c_prog* any_routine(c_prog* entry) {
  return entry->cls == c_prog::routine ? user_routine(entry) : entry;
}

// Null says that the number belongs to a user routine; add_module_routine tells the two apart by
// this. The number must be one that the table has given out, as it is not checked.
c_sys_call* c_session::get_sys_fun(unsigned id) { return as_builtin(functions.values[id]); }
c_sys_call* c_session::get_sys_pro(unsigned id) { return as_builtin(procedures.values[id]); }
c_module* c_session::get_usr_fun(unsigned id) { return user_routine(functions.values[id]); }
c_module* c_session::get_usr_pro(unsigned id) { return user_routine(procedures.values[id]); }
c_prog* c_session::get_fun(unsigned id) { return any_routine(functions.values[id]); }
c_prog* c_session::get_pro(unsigned id) { return any_routine(procedures.values[id]); }

// A built-in counts as having code even if it belongs to a module that is registered but not
// loaded, so resolve_name does not search for its file. A user routine needs pcode, its own or
// that of its alias.
static int has_code(const t_routines& table, const std::string& name) {
  unsigned id;
  if (!table.has(name, &id)) return 0;
  c_prog* entry = any_routine(table.values[id]);
  return entry->cls == c_prog::builtin || !static_cast<c_module*>(entry)->pcode.empty();
}

int c_session::has_fun_code(const std::string& name) { return has_code(functions, name); }
int c_session::has_pro_code(const std::string& name) { return has_code(procedures, name); }

}  // namespace tq
