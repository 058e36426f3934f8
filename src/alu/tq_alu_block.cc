// Blocks of operations that the compiler has grouped because registers link them. Those of an expression on arrays
// become one chain, whose intermediate results never exist as a whole.
#include <algorithm>
#include <iterator>
#include "alu/tq_alu.h"
#include "machine/tq_code.h"
#include "machine/tq_fast.h"
#include "machine/tq_machine.h"

namespace tq {

using namespace alu;

// By opcode; behind these stand three of each kind that blocks don't hold.
#define X(name) &bin_##name,
static const s_bin_op* const binary_ops[] = {TQ_BINARY_OPS(X)};
#undef X
#define X(name) &una_##name,
static const t_una_table* const unary_ops[] = {TQ_UNARY_OPS(X)};
#undef X
static_assert(std::size(binary_ops) == op_neg + 3 && std::size(unary_ops) == op_land - op_neg + 3);

static bool is_binary(const s_alu_op& op) { return op.opcode < op_neg; }
static bool is_register(const c_data* v) { return v->segment == c_data::seg_register; }
static bool reads(const s_alu_op& op, const c_data* v) { return op.left == v || (is_binary(op) && op.right == v); }

// Also behind the references that parameters are.
static bool has_numbers(const s_alu_op& op) {
  const c_data* const left = follow(op.left);
  const c_data* const right = is_binary(op) ? follow(op.right) : left;
  return left->flags & right->flags & c_data::SCALAR && std::max(left->type, right->type) <= c_data::DCOMPLEX;
}

// Whether the register is read from here on before it is written.
static bool read_later(const s_alu_op* op, const s_alu_op* end, const c_data* reg) {
  for (; op != end; ++op) {
    if (reads(*op, reg)) return true;
    if (op->result == reg) return false;
  }
  return false;
}

// Errors of a block name the cell that is to blame: the position of an operand says nothing there.
template <class F>
static void name_errors(const s_alu_op& op, F&& work) {
  try {
    work();
  } catch (c_error& e) {
    c_data* const cells[] = {nullptr, op.left, is_binary(op) ? op.right : op.result, op.result};
    if (!e.data && e.position > 0 && e.position < 4) e.data = cells[std::exchange(e.position, 0)];
    throw;
  }
}

static void run_single(c_machine* m, const s_alu_op& op) {
  name_errors(op, [&] {
    if (is_binary(op)) binary(m, *binary_ops[op.opcode], op.left, op.right, op.result);
    else unary(m, *unary_ops[op.opcode - op_neg], op.left, op.result);
  });
}

// Does one operation on its own. A register that nobody reads any more is a temporary, whose elements serve again.
static void run_alone(c_machine* m, const s_alu_op& op, const s_alu_op* end) {
  c_data* const operands[] = {op.left, is_binary(op) ? op.right : op.left};
  uint8_t segments[2];
  for (int i = 0; i < 2; ++i) {
    c_data* v = operands[i];
    segments[i] = v->segment;
    if (is_register(v) && v != op.result && !read_later(&op + 1, end, v)) v->segment = c_data::seg_temp;
  }
  const auto restore = [&] {
    for (int i = 2; i-- > 0;) operands[i]->segment = segments[i];
  };
  try {
    run_single(m, op);
  } catch (...) {
    restore();
    throw;
  }
  restore();
}

// The operations up to the first result outside of the registers, as one chain.
class c_fusion {
public:
  c_fusion(c_machine* m, s_alu_op* ops, int n) : m(m), m_ops(ops), m_n(n) {}
  // Whether all work with numbers and all arrays have one count. Changes nothing.
  bool plan();
  void run();

private:
  struct s_value {
    e_type type;
    const c_array_desc* shape;  // null: a scalar, which lies in the cell
    int block;                  // that holds the elements; -1: the cell does
  };
  s_value value(int k, const c_data* v) const;
  int choose_block(int k, e_type t);
  s_elems elems(int k, c_data* v);

  c_machine* m;
  s_alu_op* m_ops;
  int m_n;
  s_value m_results[c_chain::max_ops];
  uint32_t m_free_blocks = ~3u;  // the first two serve conversions
  c_data* m_cells[2 * c_chain::max_ops];  // operands outside of the chain
  int m_ncells = 0;
};

// What an operand is when operation k reads it.
c_fusion::s_value c_fusion::value(int k, const c_data* v) const {
  while (k-- > 0)
    if (m_ops[k].result == v) return m_results[k];
  return {v->type, v->shape(), -1};
}

// A block for the result: that of an operand that goes away if the elements are as wide, else a free one.
int c_fusion::choose_block(int k, e_type t) {
  const s_alu_op& op = m_ops[k];
  const uint32_t free = m_free_blocks;
  int chosen = -1;
  for (const c_data* v : {op.left, is_binary(op) ? op.right : op.left}) {
    const s_value operand = value(k, v);
    if (operand.block < 0 || read_later(&op + 1, m_ops + m_n, v)) continue;
    m_free_blocks |= 1u << operand.block;
    if (c_data::ms_types[operand.type].size == c_data::ms_types[t].size) chosen = operand.block;
  }
  if (chosen < 0 && free) chosen = __builtin_ctz(free);
  if (chosen >= 0) m_free_blocks &= ~(1u << chosen);
  return chosen;
}

bool c_fusion::plan() {
  int32_t count = 0;
  for (int k = 0; k < m_n; ++k) {
    const s_alu_op& op = m_ops[k];
    const s_value l = value(k, op.left), r = is_binary(op) ? value(k, op.right) : l;
    for (const s_value& v : {l, r}) {
      if (v.type > c_data::DCOMPLEX) return false;
      if (!v.shape) continue;
      if (count && v.shape->nelem != count) return false;
      count = v.shape->nelem;
    }
    const e_type t = is_binary(op) ? binary_ops[op.opcode]->def(l.type, r.type).res
                                   : (*unary_ops[op.opcode - op_neg])[l.type].res;
    if (t == c_data::UNDEFINED) return false;
    m_results[k] = {t, l.shape ? l.shape : r.shape, -1};
    if (!m_results[k].shape || k == m_n - 1) continue;
    m_results[k].block = choose_block(k, t);
    if (m_results[k].block < 0) return false;
  }
  return true;
}

s_elems c_fusion::elems(int k, c_data* v) {
  const s_value operand = value(k, v);
  if (operand.block >= 0) return s_elems::buffer(operand.type, operand.block);
  m_cells[m_ncells++] = v;
  return s_elems(v);
}

void c_fusion::run() {
  static c_chain chain;
  chain.reset();
  c_data fresh;
  c_data *target = nullptr, *result = nullptr;
  for (int k = 0; k < m_n; ++k) {
    const s_alu_op& op = m_ops[k];
    const s_value& value = m_results[k];
    if (!value.shape) {
      run_single(m, op);
      continue;
    }
    const s_elems l = elems(k, op.left), r = is_binary(op) ? elems(k, op.right) : l;
    s_elems out = s_elems::buffer(value.type, value.block);
    if (k == m_n - 1) {
      result = op.result;
      target = place(result, m_cells, m_ncells, value.type, value.shape, false, &fresh);
      out = s_elems(target);
    }
    if (is_binary(op)) chain.binary(binary_ops[op.opcode]->def(l.type, r.type), l, r, out);
    else chain.unary((*unary_ops[op.opcode - op_neg])[l.type], l, out);
  }
  if (!target) return;

  chain.run(target->nelem(), 2 * default_limit);
  if (target != result) result->free_and_move(target);
  for (int i = 0; i < m_ncells; ++i) m_cells[i]->reset_if_tmp(result);
}

// Follows what the cells stand for, as they may be read only once.
static void resolve(c_machine* m, s_alu_op& op) {
  if (!((op.left->flags | (is_binary(op) ? op.right->flags : 0) | op.result->flags) & c_data::META)) return;
  name_errors(op, [&] { follow(m, op.left, is_binary(op) ? op.right : op.left, op.result, is_binary(op) ? 3 : 2); });
}

// s = s + x + y with texts adds to s where it is. False where the operations do something else.
static bool extend_text(const s_alu_op* ops, int n) {
  const auto is_text = [](const c_data* v) { return v->type == c_data::STRING && v->is_scalar(); };
  c_data* const text = ops[n - 1].result;
  if (ops[0].left != text || !is_text(text)) return false;
  const size_t old_size = text->value.sg->size();
  size_t size = old_size;
  for (int k = 0; k < n; ++k) {
    if (ops[k].opcode != op_add || (k && ops[k].left != ops[k - 1].result) || !is_text(ops[k].right)) return false;
    size += ops[k].right->value.sg->size();
  }
  text->check_misc(c_data::STRING, nullptr);
  if (size > c_data::max_text) throw c_error(err_string_too_long);
  text->value.sg->reserve(size);  // nothing can fail behind this
  for (int k = 0; k < n; ++k) {
    c_data* const more = ops[k].right;
    text->value.sg->append(*more->value.sg, 0, more == text ? old_size : std::string::npos);
    more->reset_if_tmp();
  }
  return true;
}

static void run_group(c_machine* m, const s_alu_op* first, const s_alu_op* last, const s_alu_op* end) {
  s_alu_op ops[c_chain::max_ops];
  const int n = last + 1 - first;
  bool closed = n > 1 && n <= c_chain::max_ops;
  for (const s_alu_op* op = first; closed && op != last; ++op) closed = !read_later(last + 1, end, op->result);
  if (closed) {
    std::copy_n(first, n, ops);
    for (int k = 0; k < n; ++k) resolve(m, ops[k]);
    c_fusion fusion(m, ops, n);
    if (fusion.plan()) return fusion.run();
    if (extend_text(ops, n)) return;
    first = ops;
    end = ops + n;
  }
  for (int k = 0; k < n; ++k) run_alone(m, first[k], end);
}

void c_machine::alu_block(int n, const s_alu_op* ops) {
  const s_alu_op* const end = ops + n;
  while (ops != end && has_numbers(*ops)) run_single(this, *ops++);
  while (ops != end) {
    const s_alu_op* last = ops;
    while (is_register(last->result) && last + 1 != end) ++last;
    run_group(this, ops, last, end);
    ops = last + 1;
  }
}

}  // namespace tq
