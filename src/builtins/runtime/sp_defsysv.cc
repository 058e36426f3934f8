// DEFSYSV, name [, value [, read_only]]: defines a system variable, or gives it a new value whatever protects it.
#include "builtins/tq_args.h"
#include "session/tq_session.h"

namespace tq {

// Checks the name, answers EXISTS, adds the variable if it is new, then stores the value and the
// protection.
TQ_KEYWORDS(sp_defsysv, exists);

void sp_defsysv(const s_arg& a) {
  const std::string& text = text_arg(a, 0);
  if (text.size() < 2) throw c_error(err_empty_string, s_arg::pos(0));
  if (text[0] != '!') throw c_error(err_invalid_name, s_arg::pos(0));
  const std::string name = upper(text.substr(1));

  // Has to be asked before add_sysvar, after which the name is there.
  const bool exists = a.session->sysvar_names.has(name);
  c_data answer;
  answer.set_u1(exists);
  s_arg::put(a.key(k_exists), std::move(answer));
  c_data& variable = a.session->sysvars[a.session->add_sysvar(name)];
  if (!exists) variable.access = 0;

  if (a.count > 1) {
    c_data* value = a.args[1];
    value->check_def(s_arg::pos(1));
    const uint8_t access = variable.access;
    // Protection is lifted for the assignment and then put back, so a read-only variable takes the
    // value and stays read-only.
    variable.access = 0;
    if (value != &variable) variable.assign(value);
    variable.access = access;
  }
  if (a.count > 2 && a.args[2]->key_set())
    variable.access = c_data::READ_ONLY | c_data::FIXED_TYPE | c_data::FIXED_SIZE;
}

}  // namespace tq
