// PTR_NEW([value]): a pointer to a new heap variable that holds the value.
#include "builtins/tq_args.h"

namespace tq {

TQ_KEYWORDS(sf_ptr_new, allocate_heap, no_copy);

namespace {

void drop_trailing_ones(c_array_desc& shape) {
  unsigned n = shape.ndim;
  while (n > 1 && shape.extent(n - 1) == 1) --n;
  if (n == shape.ndim) return;
  const std::vector<int32_t> extents = shape.dims;
  shape.reform(n, extents.data(), shape.nelem);
}

// Temporaries are taken over, and with NO_COPY variables too, unless that would change what may not change.
void take_value(c_data& value, c_data* from, bool no_copy) {
  if (!from->is_defined()) return;
  if (from->segment == c_data::seg_temp) {
    value.move(from);
  } else if (no_copy && from->is_variable()) {
    from->check_misc(c_data::UNDEFINED, nullptr);
    value.move(from);
  } else {
    value.clone(from);
  }
  if (value.is_array()) drop_trailing_ones(*value.desc);
}

}  // namespace

void sf_ptr_new(const s_arg& a) {
  if (a.key(k_allocate_heap) ? !a.key_set(k_allocate_heap) : !a.count) return a.result->set_pt(0);
  c_data value;
  if (a.count) take_value(value, a.args[0], a.key_set(k_no_copy));
  const unsigned id = a.machine->heap_new(c_data::seg_ptr);
  a.machine->ptr_addr(id, 0)->move(&value);
  a.result->set_pt(int32_t(id));
}

}  // namespace tq
