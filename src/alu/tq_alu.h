// The records that describe the operators to their drivers, and the chain of element steps that an operation on arrays
// becomes. Everything here serves src/alu only; other folders call the members of c_machine.
#pragma once
#include <array>
#include "core/tq_data.h"
#include "core/tq_thread.h"

namespace tq::alu {

using e_type = c_data::e_type;

// Which operands are arrays. Every kernel writes through its third pointer, which may designate an operand's own
// elements if they are as wide as the result's.
enum e_shape { array_scalar, scalar_array, array_array };

// What a binary operator does with a pair of types.
struct s_bin_def {
  e_type res;          // UNDEFINED: the pair is refused
  e_type left, right;  // types in which the operands reach the kernels
  t_kernel kernels[3];  // by shape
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
  t_kernel kernel;
};
using t_una_table = std::array<s_una_def, c_data::n_types>;

extern const s_bin_op bin_add, bin_sub, bin_mul, bin_div, bin_mod, bin_pow, bin_min, bin_max, bin_eq, bin_ne, bin_ge, bin_gt, bin_le,
    bin_lt, bin_bit_and, bin_bit_or, bin_bit_xor, bin_log_and, bin_log_or, bin_shift, bin_fun2, bin_real_fun2;
extern const t_una_table una_neg, una_bit_not, una_log_not, una_abs, una_alog, una_alog10, una_cos, una_exp, una_sin, una_sqrt,
    una_tan, una_conj, una_real_part, una_imaginary, una_fun1, una_real_fun1, una_round4, una_round8, una_test1;

constexpr int default_limit = 100000;  // elements from which on threads are worth it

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
  static constexpr int max_ops = 32;

  // Appends an operator whose operands are not both scalars, after the conversions that it needs.
  void binary(const s_bin_def& def, s_elems left, s_elems right, const s_elems& result, void* arg = nullptr);
  void unary(const s_una_def& def, s_elems operand, const s_elems& result, void* arg = nullptr);
  void run(int32_t nelem, int32_t limit);
  void reset() { m_nsteps = m_nscalars = m_nseen = m_elem_bytes = 0; }

private:
  s_elems convert(const s_elems& from, e_type to, int block);
  void add(t_kernel fun, const s_elems* const (&operands)[3], void* arg);
  void count_bytes(const s_elems& e);

  struct alignas(16) s_scalar { unsigned char bytes[16]; };
  s_chunk m_steps[3 * max_ops];
  s_scalar m_scalars[2 * max_ops];
  int m_nsteps = 0, m_nscalars = 0;
  const void* m_seen[3 * max_ops];  // arrays and buffers that count for the size of a block
  int m_nseen = 0, m_elem_bytes = 0;
};

// The cell whose elements take the result of an operation on arrays of a shape: an operand that may be written over,
// the result cell, or `fresh`. place() gives it type and shape; finish() moves it into the result cell.
c_data* place(c_data* result, c_data* left, c_data* right, e_type t, const c_array_desc* shape, bool can_fail,
              c_data* fresh);

}  // namespace tq::alu
