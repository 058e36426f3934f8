// The binary operators of the machine, on whatever operands it has.
#include "alu/tq_alu.h"
#include "convert/tq_convert.h"
#include "machine/tq_machine.h"

namespace tq {

using namespace alu;

// Both operands go through check_def first, with their positions 1 and 2, so whatever it reports
// takes precedence over the message about the pair of types.
void alu::refuse(const c_data* left, const c_data* right) {
  left->check_def(1);
  right->check_def(2);
  throw c_error(err_invalid_types,
                std::string(c_data::ms_types[left->type].name) + " - " + c_data::ms_types[right->type].name);
}

// For STRING, value must point to a std::string, which is moved from and left without its text.
// For other types it points to the raw bytes of one element, which are copied.
void alu::store_scalar(c_data* result, e_type t, void* value) {
  if (t == c_data::STRING) return result->set_sg(std::move(*static_cast<std::string*>(value)));
  result->check_misc(t, nullptr);
  result->create_scalar(t);
  std::memcpy(&result->value, value, c_data::ms_types[t].size);
}

// The three pointers are references: the caller goes on with the cells that the operands and the
// result stand for, and must look up types again afterwards.
void alu::follow(c_machine* m, c_data*& left, c_data*& right, c_data*& result, int result_position) {
  // An operand that is a temporary is free for the result once it has been followed.
  const bool is_same = left == right;
  if (left->is_meta()) left = m->un_meta(left, 1);
  // Compared before left is replaced: a cell that is both operands is followed once and shared,
  // since a second read might not give the same.
  if (is_same) right = left;
  else if (right->is_meta()) right = m->un_meta(right, 2);
  if (result->flags & (c_data::PTR | c_data::REF)) result = m->un_ref_ptr(result, result_position);
  if (!(result->flags & c_data::SEL)) return;
  if (result->segment != c_data::seg_temp) throw c_error(err_internal, result_position);
  result->reset();  // left over from a statement that failed
}

static void binary_array(const s_bin_def& def, c_data* left, c_data* right, c_data* result, void* arg, int limit) {
  const c_array_desc* shape = left->shape();
  // The shorter array decides: 5 elements with 3 give 3. With equal counts the left shape stays,
  // and a scalar, which has no shape, leaves the choice to the other side.
  if (!shape || (right->is_array() && right->nelem() < shape->nelem)) shape = right->desc;
  const int32_t n = shape->nelem;
  // With this set, place doesn't write into an operand or the result, so a run that breaks off
  // leaves the old elements whole.
  const bool can_fail = arg || left->type == c_data::STRING || right->type == c_data::STRING;

  static c_chain chain;
  chain.reset();
  // Must be taken before place, which may give an operand's cell the result type and shape when it
  // reuses the elements.
  const s_elems l(left), r(right);
  c_data fresh;
  c_data* const operands[] = {left, right};
  c_data* target = place(result, operands, 2, def.res, shape, can_fail, &fresh);
  chain.binary(def, l, r, s_elems(target), arg);
  chain.run(n, limit);

  // Only now are the old elements of the result dropped, as the chain may have been reading them
  // as an operand.
  if (target != result) result->free_and_move(target);
  left->reset_if_tmp(result);
  right->reset_if_tmp(result);
}

// A text compared with a number: one that cannot be read as such is unequal to it, not an error.
static bool is_readable(const c_data* text, e_type number) {
  // Empty text counts as readable and goes on to the conversion. Otherwise a read that hands back
  // its start has found no number.
  const char* const start = text->value.sg->c_str();
  return !*start || with_type(number, [&](auto read) {
    if constexpr (std::is_same_v<decltype(read), std::string>) return true;
    else return c_cvt_util::read(start, read) != start;
  });
}

// Two texts. One that grows, as in s = s + x + y, is copied once at most, and has room for what comes next.
static void join_texts(c_data* left, const c_data* right, c_data* result) {
  result->check_misc(c_data::STRING, nullptr);
  const std::string &first = *left->value.sg, &second = *right->value.sg;
  const size_t size = first.size() + second.size();
  // Checked before either branch, so a text that would be too long leaves left and result as they
  // were.
  if (size > c_data::max_text) throw c_error(err_string_too_long);
  if (left == result || left->segment == c_data::seg_temp) {
    left->value.sg->append(second);
    result->free_and_move(left);
  } else {
    std::string text;
    // Short texts get their exact size, longer ones an eighth more: a size of 8000 reserves 9000.
    text.reserve(size + (size < 1024 ? 0 : size / 8));
    text.append(first).append(second);
    result->set_sg(std::move(text));
  }
}

// Two scalars that the pair tables do not know go through the kernels, as arrays of one element.
static void binary_scalar(const s_bin_op& op, const s_bin_def& def, c_data* left, c_data* right, c_data* result,
                          void* arg) {
  alignas(16) unsigned char buffers[3][16];
  std::string text;
  s_chunk c;
  c.count = 1;
  c.arg = arg;
  c_data* const operands[] = {left, right};
  const e_type types[] = {def.left, def.right};
  for (int i = 0; i < 2; ++i) {
    c_data* v = operands[i];
    // An operand that already has the kernel's type is read where it lies; only others are
    // converted into a buffer.
    if (v->type == types[i]) {
      c.ptr[i] = v->elems<unsigned char>();
    } else if (op.unreadable >= 0 && v->type == c_data::STRING && !is_readable(v, types[i])) {
      // The comparison is settled without the kernel. Operators with a negative unreadable value
      // never get here and leave the text to the conversion.
      return result->set_u1(op.unreadable);
    } else {
      c_data::cvt(v->type, 0, v->data(), types[i], 0, buffers[i]);
      c.ptr[i] = buffers[i];
    }
  }
  // A text needs a constructed string to be written to, so the raw buffer serves the other types
  // only.
  void* value = def.res == c_data::STRING ? static_cast<void*>(&text) : buffers[2];
  c.ptr[2] = static_cast<unsigned char*>(value);
  def.kernels[array_array].plain(&c);

  // The kernel has finished with the operands by now, so result may be one of them.
  store_scalar(result, def.res, value);
  left->reset_if_tmp(result);
  right->reset_if_tmp(result);
}

void alu::binary_any(c_machine* m, const s_bin_op& op, c_data* left, c_data* right, c_data* result, void* arg,
                     int limit) {
  // Short cut for operators without pair tables, when neither operand needs a conversion. Anything
  // else falls through to the general way below.
  if (!op.pairs && is_plain(left, right, result)) {
    const s_bin_def& def = op.def(left->type, right->type);
    if (def.left == left->type && def.right == right->type)
      return compute_plain(def.kernels[array_array].plain, left, right, result, def.res, arg);
  }
  follow(m, left, right, result, 3);
  // Looked up after follow, since the cells, and so their types, may be others than above.
  const s_bin_def& def = op.def(left->type, right->type);
  if (def.res == c_data::UNDEFINED) refuse(left, right);
  if (!left->is_scalar() || !right->is_scalar()) return binary_array(def, left, right, result, arg, limit);
  if (&op == &bin_add && left->type == c_data::STRING && right->type == c_data::STRING) {
    join_texts(left, right, result);
    left->reset_if_tmp(result);
    return right->reset_if_tmp(result);
  }
  // The pair table has rows of 12, indexed by the left type: types 2 and 5 give entry 29. Types
  // above DCOMPLEX would fall outside the scheme, hence the kernels for them.
  if (!op.pairs || left->type > c_data::DCOMPLEX || right->type > c_data::DCOMPLEX)
    return binary_scalar(op, def, left, right, result, arg);

  result->check_misc(def.res, nullptr);
  result->free();
  (*op.pairs)[left->type * 12 + right->type](left, right, result);
}

#define X(name)                                                                   \
  void c_machine::bin_minor_##name(c_data* left, c_data* right, c_data* result) { \
    binary(this, bin_##name, left, right, result);                                \
  }
TQ_BINARY_OPS(X)
#undef X

void c_machine::bin_minor_fun(const s_fun2& fun, c_data* left, c_data* right, c_data* result) {
  // Kernels take their argument as a plain void pointer, so the const has to be cast away.
  binary_any(this, fun.c4 ? bin_fun2 : bin_real_fun2, left, right, result, const_cast<s_fun2*>(&fun), fun.limit);
}

bool s_kernel::use_wide = false;
// Asking for wide kernels has no effect on a processor without AVX2, where they could not run.
void c_machine::alu_vector(int on) { s_kernel::use_wide = on && __builtin_cpu_supports("avx2"); }

}  // namespace tq
