// What the elementary built-in functions share: the entries that call one another.
#pragma once
#include "builtins/tq_args.h"

namespace tq {

void sf_ubyte(const s_arg& a);
void sf_complex(const s_arg& a);
void sf_dcomplex(const s_arg& a);
void sf_string(const s_arg& a);

// A conversion function of the language, NAME(value) or NAME(value, offset, dimensions...), for the type t.
void convert_value(const s_arg& a, c_data::e_type t);

}  // namespace tq
