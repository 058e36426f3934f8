// FIX: a value as INT, or in the type that TYPE names by its public code.
#include "builtins/elementary/tq_elementary.h"

namespace tq {

TQ_KEYWORDS(sf_fix, print, type);

// The type wanted; INT where the code names none.
static c_data::e_type wanted_type(const s_arg& a) {
  const int32_t code = int_key(a, k_type, 0);
  return code == 0 || code > 15 ? c_data::INT : c_data::get_type_public(code);
}

void sf_fix(const s_arg& a) {
  const c_data::e_type t = wanted_type(a);
  s_arg call = a;
  c_data* string_keys[] = {nullptr, a.key_set(k_print) ? a.key(k_print) : nullptr};
  call.keys = t == c_data::STRING ? string_keys : nullptr;
  switch (t) {
    case c_data::BYTE: return sf_ubyte(call);
    case c_data::COMPLEX: return sf_complex(call);
    case c_data::DCOMPLEX: return sf_dcomplex(call);
    case c_data::STRING: return sf_string(call);
    case c_data::STRUCT:
    case c_data::POINTER:
    case c_data::OBJREF: throw c_error(err_invalid_conversion);
    default: return convert_value(call, t);
  }
}

}  // namespace tq
