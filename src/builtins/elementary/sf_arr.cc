// INTARR and its kin: arrays of one type, cleared. INDGEN and its kin: arrays that hold their indices.
#include "builtins/tq_args.h"

namespace tq {

static void make_cleared(const s_arg& a, c_data::e_type t, bool nozero) {
  check_args(a);
  // Object references are cleared always: the heap must find no arbitrary ids.
  const bool clear = t == c_data::OBJREF || !nozero;
  const c_array_desc shape = shape_arg(a, 0);
  a.result->create_array(t, &shape, clear ? c_data::zero : c_data::no_zero);
}

static void make_indices(const s_arg& a, c_data::e_type t) {
  check_args(a);
  const c_array_desc shape = shape_arg(a, 0);
  a.result->create_array(t, &shape, c_data::no_zero);
  a.result->indgen();
}

#define ARR(name, type)           \
  TQ_KEYWORDS(sf_##name, nozero); \
  void sf_##name(const s_arg& a) { make_cleared(a, c_data::type, a.key_set(sf_##name##_key::k_nozero)); }

ARR(ubytarr, BYTE)
ARR(sbytarr, SBYTE)
ARR(intarr, INT)
ARR(uintarr, UINT)
ARR(lonarr, LONG)
ARR(ulonarr, ULONG)
ARR(lon64arr, LONG64)
ARR(ulon64arr, ULONG64)
ARR(fltarr, FLOAT)
ARR(dblarr, DOUBLE)
ARR(complexarr, COMPLEX)
ARR(dcomplexarr, DCOMPLEX)
ARR(strarr, STRING)
ARR(objarr, OBJREF)

#define INDGEN(name, type) \
  void sf_##name(const s_arg& a) { make_indices(a, c_data::type); }

INDGEN(ubindgen, BYTE)
INDGEN(sbindgen, SBYTE)
INDGEN(indgen, INT)
INDGEN(uindgen, UINT)
INDGEN(lindgen, LONG)
INDGEN(ulindgen, ULONG)
INDGEN(l64indgen, LONG64)
INDGEN(ul64indgen, ULONG64)
INDGEN(findgen, FLOAT)
INDGEN(dindgen, DOUBLE)
INDGEN(cindgen, COMPLEX)
INDGEN(dcindgen, DCOMPLEX)
INDGEN(sindgen, STRING)

}  // namespace tq
