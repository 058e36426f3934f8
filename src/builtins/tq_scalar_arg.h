// Numbers that a routine takes in the type of its data: scales, limits, stand-ins for missing values.
#pragma once
#include "core/tq_data.h"

namespace tq {

// The scalar v as one element of type t. Texts are read as numbers.
inline void scalar_as(const c_data* v, int position, c_data::e_type t, c_data& to) {
  v->check_scalar(position);
  to.create_scalar(t);
  c_data::cvt(v->type, int(v->kind), v->data(), t, 0, to.data());
}

// The same where only numbers will do.
inline void number_as(const c_data* v, int position, c_data::e_type t, c_data& to) {
  v->check_scalar(position);
  v->check_num(position);
  scalar_as(v, position, t, to);
}

}  // namespace tq
