// What the routines share that test heap variables (PTR_VALID, OBJ_VALID) or release them (HEAP_FREE, HEAP_GC).
#pragma once
#include <algorithm>
#include "builtins/tq_args.h"
#include "session/tq_session.h"

namespace tq {

inline bool is_live(const s_arg& a, uint32_t id) { return a.session->heap_ids[id]; }

// POINTER or OBJREF when only one of the keywords is set.
inline int wanted_heap_type(const s_arg& a, int obj, int ptr) {
  if (a.key_set(obj) == a.key_set(ptr)) return 0;
  return a.key_set(obj) ? c_data::OBJREF : c_data::POINTER;
}

// The ids in a value: of references those of the type itself, of numbers their values. Anything else holds none, which
// a null id says.
inline std::vector<uint32_t> ids_of(const c_data* v, c_data::e_type type, bool cast) {
  const uint32_t* ids = v->elems<uint32_t>();
  if (v->type == type) return std::vector<uint32_t>(ids, ids + v->nelem());
  std::vector<uint32_t> found(v->nelem());
  if (cast && c_data::ms_types[v->type].is_numeric)
    std::ranges::transform(numbers_of<int64_t>(v), found.begin(),
                           [](int64_t id) { return id >> 32 ? 0 : uint32_t(id); });
  return found;
}

inline void test_heap_ids(const s_arg& a, c_data::e_type type, c_data::e_segment segment, bool cast_key,
                          c_data* count) {
  if (a.count && !count && !cast_key && a.args[0]->type == type && a.args[0]->is_scalar())
    return a.result->set_u1(is_live(a, a.args[0]->value.u4));
  std::vector<uint32_t> live;
  if (count || !a.count)
    for (uint32_t id = 0; (id = a.session->heap_ids.after(id));)
      if (a.machine->heap_valid(id, segment)) live.push_back(id);

  const bool cast = a.count && a.args[0]->is_defined() && cast_key, as_ids = cast || !a.count;
  const std::vector<uint32_t> ids = a.count ? ids_of(a.args[0], type, cast) : live;
  const c_data::e_type result_type = as_ids ? type : c_data::BYTE;
  c_data result;
  if (a.count ? a.args[0]->is_array() : !live.empty()) result.create_vector(result_type, int32_t(ids.size()), c_data::zero);
  else result.create_scalar(result_type);
  if (!result.is_array()) result.value.word[0] = 0;
  for (size_t i = 0; i < ids.size(); ++i) {
    if (as_ids) result.elems<uint32_t>()[i] = is_live(a, ids[i]) ? ids[i] : 0;
    else result.elems<uint8_t>()[i] = is_live(a, ids[i]);
  }
  c_data number;
  number.set_i4(int32_t(live.size()));
  s_arg::put(count, std::move(number));
  a.result->move(&result);
}

}  // namespace tq
