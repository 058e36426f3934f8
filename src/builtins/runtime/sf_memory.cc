// MEMORY(): the bytes that values take, their highest number since the last call, and the blocks taken and released.
#include "builtins/runtime/tq_runtime.h"
#include "session/tq_session.h"

namespace tq {

// Reads the counters once, adds the session's heap cells to the current and the highest number of
// bytes, and returns one number, a vector of all four or a structure. STRUCTURE has no case in the
// switch and so reaches the code after it.
TQ_KEYWORDS(sf_memory, current, highwater, l64, num_alloc, num_free, structure);

void sf_memory(const s_arg& a) {
  const bool is_wide = a.key_set(k_l64);
  const int item = chosen_key(a, {k_current, k_highwater, k_num_alloc, k_num_free, k_structure});

  int64_t current, high, allocs, frees;
  c_util::get_info(current, high, allocs, frees);
  const int64_t heap = int64_t(a.session->heap_cells.size() * sizeof(c_data));
  current += heap;
  high += heap;
  // This order serves the vector and also the structure, which is filled by index, so the fields
  // of TQ_MEMORY and TQ_MEMORY64 must match it.
  const std::vector<int64_t> all = {current, allocs, frees, high};
  switch (item) {
    case k_current: return set_integer(a.result, current, is_wide);
    case k_highwater: return set_integer(a.result, high, is_wide);
    case k_num_alloc: return set_integer(a.result, allocs, is_wide);
    case k_num_free: return set_integer(a.result, frees, is_wide);
    case -1: return set_integers(a.result, all, is_wide);
  }
  a.result->create_struct(a.session->get_struct(is_wide ? "TQ_MEMORY64" : "TQ_MEMORY"));
  for (unsigned i = 0; i < all.size(); ++i) {
    c_data number;
    set_integer(&number, all[i], is_wide);
    a.result->set_field(i, &number);
  }
}

}  // namespace tq
