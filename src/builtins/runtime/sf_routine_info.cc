// ROUTINE_INFO and ROUTINE_NAMES: lists of routines, and the parameters, variables and source of one.
#include <algorithm>
#include "builtins/tq_args.h"
#include "core/tq_util.h"
#include "session/tq_fields.h"
#include "session/tq_session.h"

namespace tq {

// Answers from the session's tables of functions and procedures. Lists of routines are made by one
// filter over a table, which sorts the names it keeps. Questions about a single routine take its
// name from the first argument and find its module through `user_routine`, which throws when there
// is none.
TQ_KEYWORDS(sf_routine_info, disabled, enabled, functions, parameters, source, system, unresolved,
            variables);
TQ_KEYWORDS(sf_routine_names, s_functions, s_procedures);

using t_routines = c_assoc_array<unsigned, c_prog*>;

template <class F>
static void list_routines(c_data* result, const t_routines& table, F&& is_wanted) {
  std::vector<std::string> names;
  for (const c_prog* entry : table.values)
    if (is_wanted(entry)) names.push_back(entry->name);
  std::sort(names.begin(), names.end());
  set_texts(result, names);
}

static void list_builtins(c_data* result, const t_routines& table) {
  list_routines(result, table, [](const c_prog* entry) { return entry->cls == c_prog::builtin; });
}

// A routine with empty `pcode` counts as unresolved, and the flag chooses which of the two groups
// is listed. The test of `cls` must come first, since only then is the cast to `c_module` valid.
static void list_compiled(c_data* result, const t_routines& table, bool unresolved) {
  list_routines(result, table, [&](const c_prog* entry) {
    return entry->cls == c_prog::routine && static_cast<const c_module*>(entry)->pcode.empty() == unresolved;
  });
}

// ---- one routine ----

static std::string routine_name(const s_arg& a) {
  if (!a.count) throw c_error(err_too_few_args);
  a.args[0]->check_scalar(s_arg::pos(0));
  a.args[0]->check_sg(s_arg::pos(0));
  return upper(*a.args[0]->value.sg);
}

// FUNCTIONS decides which table is searched. A name that is not in it and a name for which the
// session returns no module give different errors.
static c_module* user_routine(const s_arg& a, const std::string& name) {
  const bool is_function = a.key_set(k_functions);
  unsigned id;
  if (!(is_function ? a.session->functions : a.session->procedures).has(name, &id))
    throw c_error(err_invalid_name, name);
  c_module* routine = is_function ? a.session->get_usr_fun(id) : a.session->get_usr_pro(id);
  if (!routine) throw c_error(err_invalid_type, name);
  return routine;
}

static void describe_parameters(const s_arg& a) {
  const c_module* routine = user_routine(a, routine_name(a));
  std::vector<std::string> parameters;
  // Parameters take the first `max_args` variable slots, so their names are found by address.
  for (int i = 0; i < routine->max_args; ++i)
    parameters.push_back(routine->variable_table.name(c_exec::address(unsigned(i), arch::kind_variable)));
  c_fields f;
  f.add("NUM_ARGS", int(parameters.size())).add("NUM_KW_ARGS", int(routine->keywords.size()));
  const auto add_names = [&](const char* field, const std::vector<std::string>& names) {
    // A structure gets no field for an empty list: a routine without parameters has NUM_ARGS 0 and
    // no ARGS tag.
    if (names.empty()) return;
    f.empty(field, c_data::STRING, {int32_t(names.size())});
    std::copy(names.begin(), names.end(), f.values.back().elems<std::string>());
  };
  add_names("ARGS", parameters);
  add_names("KW_ARGS", routine->keywords);
  a.session->make_struct("", f, a.result);
}

static void list_variables(const s_arg& a) {
  const c_module* routine = user_routine(a, routine_name(a));
  std::vector<std::string> names;
  for (const auto& [name, address] : routine->variable_table.names) {
    // The low 32 bits of an address are the slot and the bits above them the kind, so 2^32 + 5 is
    // slot 5 of kind 1.
    const unsigned slot = unsigned(address), kind = unsigned(address >> 32);
    if (kind == arch::kind_variable) {
      names.push_back(name);
      continue;
    }
    // Variables of a common block are listed under the block's own names. A slot beyond these
    // names, or a kind below `kind_common` other than a plain variable, gives an empty string.
    const c_common* block = kind >= arch::kind_common ? a.session->get_common(kind) : nullptr;
    names.push_back(block && slot < block->names.size() ? block->names[slot] : "");
  }
  std::sort(names.begin(), names.end());
  set_texts(a.result, names);
}

// A name that nobody knows yet becomes that of a routine to be found later.
static void tell_source(const s_arg& a) {
  const std::string name = routine_name(a);
  if (a.key_set(k_functions)) {
    // Must come before `user_routine`, which would otherwise throw for a name that is not in the
    // table.
    if (!a.session->functions.has(name)) a.session->add_usr_fun(name);
  } else if (!a.session->procedures.has(name)) {
    a.session->add_usr_pro(name);
  }
  const std::string path = user_routine(a, name)->file_path;
  a.session->make_struct("", c_fields().add("NAME", name.c_str()).add("PATH", path.c_str()), a.result);
}

void sf_routine_info(const s_arg& a) {
  const t_routines& table = a.key_set(k_functions) ? a.session->functions : a.session->procedures;
  if (a.key_set(k_parameters) && !a.count) throw c_error(err_too_few_args);
  if (a.key_set(k_disabled)) throw c_error(err_not_implemented, "/DISABLED");
  if (a.key_set(k_enabled)) throw c_error(err_not_implemented, "/ENABLED");
  switch (chosen_key(a, {k_parameters, k_source, k_system, k_variables, k_unresolved})) {
    case k_parameters: return describe_parameters(a);
    case k_source: return tell_source(a);
    case k_system: return list_builtins(a.result, table);
    case k_variables: return list_variables(a);
    // Reached for UNRESOLVED and also without a choice, when the compiled routines are listed.
    default: return list_compiled(a.result, table, a.key_set(k_unresolved));
  }
}

void sf_routine_names(const s_arg& a) {
  const int kind = chosen_key(a, {k_s_functions, k_s_procedures});
  // Without this test a call with neither keyword would list the procedures.
  if (kind < 0) throw c_error(err_keyword_combination, "S_FUNCTIONS or S_PROCEDURES is needed");
  list_builtins(a.result, kind == k_s_functions ? a.session->functions : a.session->procedures);
}

}  // namespace tq
