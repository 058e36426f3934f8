// For the routines of class DTQ_SLAVE and their kin: the slaves that their arguments stand for.
#pragma once
#include <vector>
#include "builtins/tq_args.h"
#include "core/tq_util.h"
#include "distributed/tq_distributed.h"
#include "session/tq_session.h"

namespace tq {

inline c_master& master_of(const s_arg& a) { return a.session->distributed->master; }

// The number of the slave in an object, which may be changed.
uint32_t& slave_of(c_machine* machine, uint32_t object);

// That of a method's own object.
uint32_t& slave_arg(const s_arg& a);

// The name of a variable of the slave's main level.
inline std::string variable_arg(const s_arg& a, int i) {
  const std::string name = upper(text_arg(a, i));
  if (!c_util::is_validname(name)) throw c_error(err_invalid_name, s_arg::pos(i));
  return name;
}

// Those of an argument of one or more objects.
std::vector<unsigned> slaves_arg(const s_arg& a, int i);

}  // namespace tq
