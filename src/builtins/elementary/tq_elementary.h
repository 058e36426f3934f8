// What the elementary built-in functions share: checks of their arguments, and the entries that call one another.
#pragma once
#include "session/tq_system.h"

namespace tq {

void sf_ubyte(const s_arg& a);
void sf_complex(const s_arg& a);
void sf_dcomplex(const s_arg& a);
void sf_string(const s_arg& a);

inline void check_args(const s_arg& a) {
  for (int i = 0; i < a.count; ++i) a.args[i]->check_def(s_arg::pos(i));
}

// The integer that argument i holds, which must be a scalar.
inline int32_t int_arg(const s_arg& a, int i) {
  a.args[i]->check_scalar(s_arg::pos(i));
  return a.args[i]->cvt_im();
}

// The shape that the arguments from `first` on give: an extent each, or one array of extents.
inline c_array_desc shape_arg(const s_arg& a, int first) {
  c_array_desc shape;
  shape.init(a.count - first, a.args + first, c_array_desc::drop_trailing);
  return shape;
}

// A conversion function of the language, NAME(value) or NAME(value, offset, dimensions...), for the type t.
void convert_value(const s_arg& a, c_data::e_type t);

}  // namespace tq
