// Blocks of linked operations, as the compiler groups them.
#include "alu/tq_alu.h"
#include "machine/tq_machine.h"

namespace tq {

using namespace alu;

using t_binary = void (c_machine::*)(c_data*, c_data*, c_data*);
using t_unary = void (c_machine::*)(c_data*, c_data*);

static const t_binary binary_ops[] = {
    &c_machine::bin_minor_add,     &c_machine::bin_minor_sub,    &c_machine::bin_minor_mul,
    &c_machine::bin_minor_div,     &c_machine::bin_minor_mod,    &c_machine::bin_minor_pow,
    &c_machine::bin_minor_min,     &c_machine::bin_minor_max,    &c_machine::bin_minor_eq,
    &c_machine::bin_minor_ne,      &c_machine::bin_minor_ge,     &c_machine::bin_minor_gt,
    &c_machine::bin_minor_le,      &c_machine::bin_minor_lt,     &c_machine::bin_minor_bit_and,
    &c_machine::bin_minor_bit_or,  &c_machine::bin_minor_bit_xor};
static const t_unary unary_ops[] = {
    &c_machine::una_minor_neg,   &c_machine::una_minor_bit_not, &c_machine::una_minor_log_not,
    &c_machine::una_minor_abs,   &c_machine::una_minor_alog,    &c_machine::una_minor_alog10,
    &c_machine::una_minor_cos,   &c_machine::una_minor_exp,     &c_machine::una_minor_sin,
    &c_machine::una_minor_sqrt,  &c_machine::una_minor_tan};

static void run_single(c_machine* m, const s_alu_op& op) {
  if (op.opcode < op_neg) (m->*binary_ops[op.opcode])(op.left, op.right, op.result);
  else (m->*unary_ops[op.opcode - op_neg])(op.left, op.result);
}

void c_machine::alu_block(int n, const s_alu_op* ops) {
  for (int i = 0; i < n; ++i) run_single(this, ops[i]);
}

}  // namespace tq
