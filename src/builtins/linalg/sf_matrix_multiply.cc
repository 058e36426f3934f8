// MATRIX_MULTIPLY: the matrix product, of operands that may be turned first.
#include "builtins/tq_args.h"

namespace tq {

void sf_transpose(const s_arg& a);

TQ_KEYWORDS(sf_matrix_multiply, atranspose, btranspose);

// The operand itself or its turned copy.
static c_data* operand(const s_arg& a, int i, int key, c_data& turned) {
  if (!a.key_set(key)) return a.args[i];
  s_arg inner = a;
  inner.count = 1;
  inner.args = a.args + i;
  inner.result = &turned;
  sf_transpose(inner);
  return &turned;
}

void sf_matrix_multiply(const s_arg& a) {
  for (int i = 0; i < 2; ++i) {
    a.args[i]->check_array(s_arg::pos(i));
    a.args[i]->check_num(s_arg::pos(i));
  }
  for (int i = 0; i < 2; ++i)
    if (a.args[i]->desc->ndim > 2) throw c_error(err_invalid_dimension, s_arg::pos(i), int(a.args[i]->desc->ndim));
  c_data turned[2];
  c_data *const left = operand(a, 0, k_atranspose, turned[0]), *const right = operand(a, 1, k_btranspose, turned[1]);
  a.machine->matmul(left, right, a.result, 1);
}

}  // namespace tq
