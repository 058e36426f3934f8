// Objects of class DTQ_SLAVE as arguments.
#include "builtins/distributed/tq_slaves.h"

namespace tq {

// Turns object arguments into the slave numbers kept in the objects' own data, after checking that
// this data is a defined scalar structure named DTQ_SLAVE. The number sits at the start of the
// structure, and slave_of returns a reference to it, so INIT can store a new slave through
// slave_arg. For a list of objects slaves_arg copies the numbers instead, in the order of the
// elements.
uint32_t& slave_of(c_machine* machine, uint32_t object) {
  c_data* value = machine->obj_addr(object, s_arg::pos(0));
  value->check_def();
  value->check_scalar();
  value->check_st();
  if (value->get_struct_name() != "DTQ_SLAVE") throw c_error(err_struct_required, value);
  return *value->elems<uint32_t>();
}

uint32_t& slave_arg(const s_arg& a) {
  a.args[0]->check_def(s_arg::pos(0));
  a.args[0]->check_scalar(s_arg::pos(0));
  a.args[0]->check_ob(s_arg::pos(0));
  return slave_of(a.machine, a.args[0]->value.ob.id);
}

std::vector<unsigned> slaves_arg(const s_arg& a, int i) {
  const c_data* objects = a.args[i];
  objects->check_def(s_arg::pos(i));
  objects->check_ob(s_arg::pos(i));
  std::vector<unsigned> slaves;
  for (int32_t k = 0; k < objects->nelem(); ++k) slaves.push_back(slave_of(a.machine, objects->elems<t_ob>()[k].id));
  return slaves;
}

}  // namespace tq
