// What the built-ins share that look at the variables of callers and common blocks.
#pragma once
#include "builtins/tq_args.h"

namespace tq {

inline int number_of_levels(c_machine* machine) {
  int main_at_bottom;
  const int routines = machine->module_level(&main_at_bottom);
  return routines + main_at_bottom;
}

// The keyword LEVEL: from 1 on counted from the outermost level, below from the running one. There `last_back`, the
// greatest number that counts backwards, is 0 or -1.
inline int level_key(const s_arg& a, int key, int last_back) {
  if (!a.key(key)) return 0;
  int64_t level = int_key(a, key, 0);
  const int total = number_of_levels(a.machine);
  if (level <= last_back) level += total;
  if (level < 1 || level > total) throw c_error(err_range, s_arg::key_pos(key));
  return int(level);
}

// The keyword COMMON: the name of a block, or nothing.
inline std::string common_key(const s_arg& a, int key) {
  if (!a.key(key)) return "";
  const std::string name = upper(text_key(a, key));
  if (name.empty()) throw c_error(err_empty_string, s_arg::key_pos(key));
  return name;
}

// The code objects whose variables code of this scope sees, in the order in which names are looked up.
inline std::vector<c_exec*> visible_scopes(c_machine* machine, c_exec* scope) {
  c_module* routine = nullptr;
  c_exec *command = nullptr, *execute = nullptr;
  machine->get_execs(scope, &routine, &command, &execute);
  std::vector<c_exec*> scopes;
  for (c_exec* e : {static_cast<c_exec*>(routine), command, execute})
    if (e) scopes.push_back(e);
  return scopes;
}

}  // namespace tq
