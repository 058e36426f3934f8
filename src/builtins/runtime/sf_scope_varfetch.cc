// SCOPE_VARFETCH(name): a reference to a variable of another level or of a common block.
#include "builtins/runtime/tq_scope.h"
#include "builtins/tq_excluded.h"
#include "session/tq_session.h"

namespace tq {

// Finds the storage of a variable and returns a reference to it. With COMMON the variable is given
// by name or by number within the block; otherwise its upper-case name is looked up in the scope
// of a level. ENTER makes a missing variable, but only in a level, so it excludes COMMON.
TQ_KEYWORDS(sf_scope_varfetch, common, enter, level);

namespace {

c_data* common_variable(const s_arg& a, const std::string& block_name) {
  c_common* block = a.session->get_common(block_name);
  const c_data* x = a.args[0];
  size_t i;
  if (x->type == c_data::STRING) {
    // A name that is not found gives the size of the list, which fails the range check below just
    // as a number too high does.
    i = std::find(block->names.begin(), block->names.end(), upper(*x->value.sg)) - block->names.begin();
  } else {
    uint32_t number;
    c_data::cvt(x->type, int(x->kind), x->data(), c_data::ULONG, 0, &number);
    i = number;
  }
  if (i >= block->names.size()) throw c_error(err_range, s_arg::pos(0));
  return &block->values[i];
}

// Variables that a running routine gets from outside belong to its command, as those that EXECUTE makes.
c_data* level_variable(c_machine* machine, const std::string& name, int level, bool enter) {
  int frame;
  c_exec* const scope = machine->get_scope(level, &frame);
  uint64_t address;
  if (scope->has_var(name, address)) return machine->variable(frame, address);
  if (scope->kind != c_exec::kind_routine) {
    if (enter) return machine->variable(frame, scope->add_var(name));
    throw c_error(err_invalid_name, name);
  }
  // A routine's own table is not extended. New names go to a twin command, which is made on the
  // first ENTER and then kept with the scope.
  if (!scope->twin && enter) scope->add_twin(new c_command(scope));
  if (!scope->twin || !(enter || scope->twin->has_var(name, address))) throw c_error(err_invalid_name, name);
  // Without ENTER this is reached only if the twin has the name already.
  address = scope->twin->add_var(name);
  return machine->variable(frame, c_exec::address(unsigned(address), arch::kind_parent));
}

}  // namespace

void sf_scope_varfetch(const s_arg& a) {
  const c_data* x = a.args[0];
  x->check_scalar(s_arg::pos(0));
  const bool enter = a.key_set(k_enter);
  const std::string block = common_key(a, k_common);
  if (!block.empty()) {
    if (enter || a.key(k_level)) throw excluded_keys(a, {k_enter}, {k_common, k_level});
    return a.machine->make_ref(a.result, common_variable(a, block));
  }
  const int level = level_key(a, k_level, 0);
  x->check_sg(s_arg::pos(0));
  const std::string name = upper(*x->value.sg);
  if (!c_util::is_validname(name)) throw c_error(err_invalid_name, s_arg::pos(0));
  a.machine->make_ref(a.result, level_variable(a.machine, name, level, enter));
}

}  // namespace tq
