// Chains of element steps, and where the result of an operation on arrays is stored.
#include <algorithm>
#include <numeric>
#include "alu/tq_alu.h"
#include "convert/tq_convert.h"

namespace tq::alu {

// Sums the bytes that one element costs in the whole chain. An array used twice counts once, by
// its address; a block counts with the widest type it ever holds; scalars don't count.
void c_chain::count_bytes(const s_elems& e) {
  const int size = c_data::ms_types[e.type].size;
  if (e.block >= 0) {
    m_block_bytes[e.block] = std::max(m_block_bytes[e.block], size);
  } else if (e.array && std::find(m_arrays, m_arrays + m_narrays, e.ptr) == m_arrays + m_narrays) {
    m_arrays[m_narrays++] = e.ptr;
    m_array_bytes += size;
  }
}

void c_chain::add(t_kernel fun, const s_elems* const (&operands)[3], void* arg) {
  s_chunk& step = m_steps[m_nsteps++];
  step.fun = fun;
  step.arg = arg;
  for (int i = 0; i < 3; ++i) {
    const s_elems* e = operands[i];
    step.ptr[i] = e ? static_cast<unsigned char*>(e->ptr) : nullptr;
    // Only arrays in memory advance by their element size. Scalars and blocks get 0, a block being
    // identified by its number instead.
    step.stride[i] = e && e->array && e->block < 0 ? c_data::ms_types[e->type].size : 0;
    step.block[i] = e ? e->block : -1;
    if (e) count_bytes(*e);
  }
}

// Scalars are kept here, since their cells may change before the chain runs.
s_elems c_chain::convert(const s_elems& from, e_type to, int block) {
  // Arrays of the right type need no step. Types above DCOMPLEX are not copied either, while a
  // scalar number is, even if its type fits.
  if (from.type == to && (from.array || to > c_data::DCOMPLEX)) return from;
  s_elems result = s_elems::buffer(to, block);
  // The conversion becomes a step of its own, which must be added before the step that reads its
  // block.
  if (from.array) {
    add(cvt_kernel(from.type, to), {&from, &result, nullptr}, nullptr);
    return result;
  }
  result.array = false;
  result.block = -1;
  result.ptr = m_scalars[m_nscalars++].bytes;
  if (from.type == to) std::memcpy(result.ptr, from.ptr, c_data::ms_types[to].size);
  else c_data::cvt(from.type, 0, from.ptr, to, 0, result.ptr);
  return result;
}

// Each side converts into its own block, 0 or 1, so that one doesn't overwrite the other. Results
// of other steps must stay out of these two.
void c_chain::binary(const s_bin_def& def, s_elems left, s_elems right, const s_elems& result, void* arg) {
  left = convert(left, def.left, 0);
  right = convert(right, def.right, 1);
  const e_shape shape = !left.array ? scalar_array : !right.array ? array_scalar : array_array;
  add(def.kernels[shape], {&left, &right, &result}, arg);
}

void c_chain::unary(const s_una_def& def, s_elems operand, const s_elems& result, void* arg) {
  operand = convert(operand, def.arg, 0);
  add(def.kernel, {&operand, &result, nullptr}, arg);
}

void c_chain::run(int32_t nelem, int32_t limit) {
  // A single step on fewer elements than the limit runs here in one call. Longer chains always go
  // on, since their blocks hold only part of an array at a time.
  if (m_nsteps == 1 && nelem < limit) {
    m_steps[0].count = nelem;
    m_steps[0].fun(m_steps);
    return;
  }
  s_chunk_chain chain;
  chain.nelem = nelem;
  chain.limit = limit;
  // For a 4-byte array converted to 8 bytes and added to an 8-byte array, with a new 8-byte
  // result: 8 for the block and 4 + 8 + 8 for the arrays, 28 in all.
  chain.elem_bytes = std::accumulate(m_block_bytes, m_block_bytes + n_blocks, m_array_bytes);
  chain.nchunk = m_nsteps;
  chain.chunks = m_steps;
  run_threads(&chain);
}

// The elements of an operand serve for the result if they are as wide, and the operand goes away or is the result.
static bool serves(const c_data* v, const c_data* result, e_type t, int32_t n) {
  const int size = c_data::ms_types[t].size;
  return v->is_array() && (v == result || v->segment == c_data::seg_temp) && c_data::ms_types[v->type].size == size &&
         v->fits(t, n, size);
}

// Returns the cell to write to: result, an operand, or fresh. A caller that gets another cell than
// result must move it there after the run.
c_data* place(c_data* result, c_data* const* operands, int n_operands, e_type t, const c_array_desc* shape,
              bool can_fail, c_data* fresh) {
  result->check_misc(t, shape);
  if (!can_fail) {
    c_data* const* const end = operands + n_operands;
    const bool is_operand = std::find(operands, end, result) != end;
    c_data* target = nullptr;
    // The result's own elements come first, as in a = a + b, because then nothing has to be moved.
    if (is_operand && serves(result, result, t, shape->nelem)) target = result;
    for (; !target && operands != end; ++operands)
      if (serves(*operands, result, t, shape->nelem)) target = *operands;
    if (target) {
      if (target->desc != shape) *target->desc = *shape;
      target->desc->cc = 0;
      target->type = t;
      target->kind = 0;
      return target;
    }
    // A result that is no operand can be created anew directly; one that is still has to be read,
    // so the new array goes to fresh.
    if (!is_operand) fresh = result;
  }
  fresh->create_array(t, shape, c_data::no_zero);
  return fresh;
}

}  // namespace tq::alu
