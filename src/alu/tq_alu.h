// The records that describe the operators to their drivers, and the chain of element steps that an operation on arrays
// becomes. Everything here serves src/alu only; other folders call the members of c_machine.
#pragma once
#include <algorithm>
#include <array>
#include "core/tq_data.h"
#include "core/tq_thread.h"
#include "machine/tq_code.h"

namespace tq {
class c_machine;
}

namespace tq::alu {

using e_type = c_data::e_type;

// Which operands are arrays. Every kernel writes through its third pointer, which may designate an operand's own
// elements if they are as wide as the result's.
enum e_shape { array_scalar, scalar_array, array_array };

// An element kernel for any processor, and for those with vectors of 32 bytes.
struct s_kernel {
  t_kernel plain = nullptr, wide = nullptr;
  static bool use_wide;
  operator t_kernel() const { return use_wide ? wide : plain; }
};

// What a binary operator does with a pair of types.
struct s_bin_def {
  e_type res;          // UNDEFINED: the pair is refused
  e_type left, right;  // types in which the operands reach the kernels
  s_kernel kernels[3];  // by shape
};
using t_bin_table = std::array<s_bin_def, c_data::n_types * c_data::n_types>;  // left type major

// Computes two numeric scalars and writes the result cell, which owns nothing and may be an operand.
using t_pair = void (*)(const c_data* left, const c_data* right, c_data* result);
using t_pair_table = std::array<t_pair, 12 * 12>;

struct s_bin_op {
  const t_bin_table* defs;
  const t_pair_table* pairs;  // null: scalars go through the kernels, too
  int unreadable = -1;        // result for a text that is no number beside a number; negative: an error

  const s_bin_def& def(e_type l, e_type r) const { return (*defs)[l * c_data::n_types + r]; }
};

struct s_una_def {
  e_type res;  // UNDEFINED: the type is refused
  e_type arg;  // type in which the operand reaches the kernel
  s_kernel kernel;
};
using t_una_table = std::array<s_una_def, c_data::n_types>;

extern const s_bin_op bin_add, bin_sub, bin_mul, bin_div, bin_mod, bin_pow, bin_min, bin_max, bin_eq, bin_ne, bin_ge,
    bin_gt, bin_le, bin_lt, bin_bit_and, bin_bit_or, bin_bit_xor, bin_log_and, bin_log_or, bin_shift, bin_fun2,
    bin_real_fun2;
extern const t_una_table una_neg, una_bit_not, una_log_not, una_abs, una_alog, una_alog10, una_cos, una_exp, una_sin,
    una_sqrt, una_tan, una_conj, una_real_part, una_imaginary, una_fun1, una_real_fun1, una_round4, una_round8,
    una_test1;

constexpr int default_limit = 100000;  // elements from which on threads are worth it

// The drivers: any operands, with the record of functions that the operator needs, if any.
void binary_any(c_machine* m, const s_bin_op& op, c_data* left, c_data* right, c_data* result, void* arg = nullptr,
                int limit = default_limit);
void unary(c_machine* m, const t_una_table& op, c_data* operand, c_data* result, const void* arg = nullptr,
           int limit = default_limit);

// Follows what the cells stand for. A result that is an operand's cell stands for the same.
void follow(c_machine* m, c_data*& left, c_data*& right, c_data*& result, int result_position);

constexpr uint32_t header_bits(int flags, int type) { return uint32_t(flags) << 8 | type; }

// Numbers of up to 32 bits, FLOAT or DOUBLE, in cells that are no arrays and stand for themselves; and a result cell
// that owns nothing and carries no marks.
inline bool is_plain(const c_data* left, const c_data* right, const c_data* result) {
  constexpr uint32_t operand = header_bits(c_data::META | c_data::ALLOC, 0xf8);
  constexpr uint32_t target = 0x0f000000u | header_bits(c_data::META | c_data::ALLOC, 0);
  return (((left->header | right->header) & operand) | (result->header & target)) == 0;
}

// Makes a plain result cell a scalar of this type. Most have been one: a store of this half of the header would hold up
// the next statement that reads all of it.
inline void set_type(c_data* result, e_type t) {
  const uint32_t header = (result->header & 0xffff0000u) | header_bits(c_data::SCALAR, t);
  if (result->header != header) result->header = header;
}

// Applies a kernel to plain cells. A unary one writes through its second pointer.
inline void compute_plain(t_kernel kernel, c_data* left, c_data* right, c_data* result, e_type t, void* arg) {
  s_chunk c;
  c.count = 1;
  c.ptr[0] = &left->value.u1;
  c.ptr[1] = &right->value.u1;
  c.ptr[2] = &result->value.u1;
  c.arg = arg;
  kernel(&c);
  set_type(result, t);
}

// Two plain numbers take one test and one jump.
inline void binary(c_machine* m, const s_bin_op& op, c_data* left, c_data* right, c_data* result) {
  if (!is_plain(left, right, result)) return binary_any(m, op, left, right, result);
  (*op.pairs)[left->type * 12 + right->type](left, right, result);
}

// Refuses a pair of types: an undefined operand is named, else both types are.
[[noreturn]] void refuse(const c_data* left, const c_data* right);
void store_scalar(c_data* result, e_type t, void* value);  // a STRING is moved

// Elements that a step reads or writes: of a cell, or in one of the threads' block buffers.
struct s_elems {
  e_type type = c_data::UNDEFINED;
  bool array = false;
  int block = -1;
  void* ptr = nullptr;

  s_elems() = default;
  explicit s_elems(c_data* v) : type(v->type), array(v->is_array()), ptr(v->data()) {}
  static s_elems buffer(e_type t, int block) {
    s_elems e;
    e.type = t;
    e.array = true;
    e.block = block;
    return e;
  }
};

// The steps of an operation on arrays. They run one after the other on each block of elements that fits the cache, so
// that converted operands and results in between never exist as a whole.
class c_chain {
public:
  static constexpr int max_ops = arch::n_registers;

  // Appends an operator whose operands are not both scalars, after the conversions that it needs.
  void binary(const s_bin_def& def, s_elems left, s_elems right, const s_elems& result, void* arg = nullptr);
  void unary(const s_una_def& def, s_elems operand, const s_elems& result, void* arg = nullptr);
  void run(int32_t nelem, int32_t limit);
  void reset() {
    m_nsteps = m_nscalars = m_narrays = m_array_bytes = 0;
    std::fill_n(m_block_bytes, n_blocks, 0);
  }

private:
  s_elems convert(const s_elems& from, e_type to, int block);
  void add(t_kernel fun, const s_elems* const (&operands)[3], void* arg);
  void count_bytes(const s_elems& e);

  struct alignas(16) s_scalar { unsigned char bytes[16]; };
  s_chunk m_steps[3 * max_ops];
  s_scalar m_scalars[2 * max_ops];
  int m_nsteps = 0, m_nscalars = 0;
  // What a block of elements takes in memory, over all arrays and buffers: the pool cuts the work by it.
  static constexpr int n_blocks = 32;
  int m_block_bytes[n_blocks];
  const void* m_arrays[2 * max_ops + 1];
  int m_narrays = 0, m_array_bytes = 0;
};

// The cell whose elements take the result of an operation on arrays, with type and shape in place: an operand that may
// be written over, the result cell, or `fresh`. The caller moves it into the result cell when all is done.
c_data* place(c_data* result, c_data* const* operands, int n_operands, e_type t, const c_array_desc* shape,
              bool can_fail, c_data* fresh);

}  // namespace tq::alu
