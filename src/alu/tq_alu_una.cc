// The unary operators of the machine, and the functions that built-ins apply to each element.
#include "alu/tq_alu.h"
#include "machine/tq_machine.h"

namespace tq {

using namespace alu;

// Works like binary_array, with the shape always that of the operand.
static void unary_array(const s_una_def& def, c_data* operand, c_data* result, void* arg, int limit) {
  const int32_t n = operand->nelem();
  static c_chain chain;
  chain.reset();
  // Holds the operand's type and address from before place, which may turn the same cell into the
  // target.
  const s_elems source(operand);
  c_data fresh;
  c_data* target =
      place(result, &operand, 1, def.res, operand->desc, arg || operand->type == c_data::STRING, &fresh);
  chain.unary(def, source, s_elems(target), arg);
  chain.run(n, limit);
  if (target != result) result->free_and_move(target);
  operand->reset_if_tmp(result);
}

void alu::unary(c_machine* m, const t_una_table& op, c_data* operand, c_data* result, const void* record, int limit) {
  void* arg = const_cast<void*>(record);
  if (is_plain(operand, operand, result)) {
    const s_una_def& def = op[operand->type];
    // A unary kernel writes through its second pointer, as in the scalar case below, so result
    // also stands where a second operand would.
    if (def.arg == operand->type) return compute_plain(def.kernel.plain, operand, result, result, def.res, arg);
  }
  // The operand is passed as both sides, which makes follow resolve it once. The result is
  // position 2 here, not 3.
  follow(m, operand, operand, result, 2);
  const s_una_def& def = op[operand->type];
  if (def.res == c_data::UNDEFINED) {
    // Comes before the type error, so that check_def can report the operand first.
    operand->check_def(1);
    throw c_error(err_invalid_type, 1, c_data::ms_types[operand->type].name);
  }
  if (!operand->is_scalar()) return unary_array(def, operand, result, arg, limit);

  // The kernel writes to this buffer and not to the result, which may be the operand itself.
  alignas(16) unsigned char source[16], value[16];
  s_chunk c;
  c.count = 1;
  c.arg = arg;
  c.ptr[0] = operand->elems<unsigned char>();
  c.ptr[1] = value;
  // Without a conversion the kernel reads the operand in place; source is then unused.
  if (operand->type != def.arg) {
    c_data::cvt(operand->type, 0, operand->data(), def.arg, 0, source);
    c.ptr[0] = source;
  }
  def.kernel.plain(&c);
  store_scalar(result, def.res, value);
}

#define X(name) \
  void c_machine::una_minor_##name(c_data* operand, c_data* result) { unary(this, una_##name, operand, result); }
TQ_UNARY_OPS(X)
#undef X

void c_machine::una_minor_fun(const s_fun1& fun, c_data* operand, c_data* result) {
  // With this limit, 29999 elements that need no conversion are done in one direct call, while
  // 30000 go to run_threads.
  unary(this, fun.c4 ? una_fun1 : una_real_fun1, operand, result, &fun, 30000);
}
void c_machine::una_minor_round(const s_round1& fun, int l64, c_data* operand, c_data* result) {
  unary(this, l64 ? una_round8 : una_round4, operand, result, &fun);
}
void c_machine::una_minor_test(const s_test1& test, c_data* operand, c_data* result) {
  unary(this, una_test1, operand, result, &test);
}

}  // namespace tq
