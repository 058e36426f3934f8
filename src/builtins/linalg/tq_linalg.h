// The frame of all routines that call LAPACK: checks of their arguments, the precision in which they compute, operands
// in LAPACK's order, work arrays and outputs.
// An array's first extent is its number of columns, and its rows lie one after the other; LAPACK wants the columns so.
#pragma once
#include <cmath>
#include <limits>
#include "builtins/array/tq_reorder.h"
#include "builtins/linalg/tq_lapack.h"
#include "builtins/tq_args.h"
#include "convert/tq_convert.h"

namespace tq::linalg {

using e_type = c_data::e_type;
using lapack::complex_of;
using lapack::complex_only;
using lapack::real_only;

// ---- arguments; every error names the one that is to blame ----

// Argument i, an array of numbers. With ndim it must have so many dimensions; a matrix with one element may be a vector,
// as most programs get it.
c_data* array_arg(const s_arg& a, int i, unsigned ndim = 0);
c_data* matrix_arg(const s_arg& a, int i);
// A vector is one column.
inline int32_t rows_of(const c_data* v) { return v->desc->extent(v->desc->ndim == 1 ? 0 : 1); }
inline int32_t columns_of(const c_data* v) { return v->desc->ndim == 1 ? 1 : v->desc->extent(0); }
// Requires the extents, and returns argument i again.
c_data* check_extents(c_data* v, int32_t columns, int32_t rows, int position);
inline c_data* check_length(c_data* v, int32_t n, int position) { return check_extents(v, n, 1, position); }
// A square matrix returns its order.
int32_t check_square(const c_data* v, int position);
// Right-hand sides for n equations: a vector, or the columns of a matrix.
void check_right_sides(const c_data* v, int32_t n, int position);
void check_same_shape(const c_data* v, const c_data* other, int position);
// One variable can't take two of the arguments from `first` to before `end`.
void check_outputs(const s_arg& a, int end, int first = 0);
// Argument i for a result that not everybody wants, which elements and fields go without.
c_data* by_product_arg(const s_arg& a, int i);

// LAPACK's letter for the keyword BALANCE.
char balance_job(const s_arg& a, int key);
// Where a balanced matrix is not triangular yet, by the keyword PERMUTE_RESULT.
struct s_block { int32_t first, last; };
s_block permuted_block(const s_arg& a, int key, int32_t n);

// ---- precision ----

// FLOAT or what is wider among the operands. DOUBLE, where it is given, decides between single and double precision.
e_type working_type(const c_data* is_double, std::initializer_list<const c_data*> operands);

// Calls f.operator()<T>() with the C++ type of the elements.
template <class F>
void with_precision(e_type t, F&& f) {
  switch (t) {
    case c_data::FLOAT: return f.template operator()<float>();
    case c_data::DOUBLE: return f.template operator()<double>();
    case c_data::COMPLEX: return f.template operator()<std::complex<float>>();
    default: return f.template operator()<std::complex<double>>();
  }
}

// ---- memory ----

template <class T>
class c_scratch {
public:
  explicit c_scratch(int64_t n) : m_data(static_cast<T*>(m_memory.alloc(size_t(n), sizeof(T)))) {}
  T* data() const { return m_data; }
  T& operator[](int64_t i) const { return m_data[i]; }

private:
  c_auto_mem<8> m_memory;
  T* m_data;
};

// An operand of LAPACK: a matrix column after column, converted and copied from an array, and the way back.
template <class T>
class c_columns {
public:
  const int32_t rows, columns;

  c_columns(int32_t rows, int32_t columns) : rows(rows), columns(columns), m_data(int64_t(rows) * columns) {}
  explicit c_columns(const c_data* v) : c_columns(rows_of(v), columns_of(v)) { read(v, data()); }
  // Two matrices side by side.
  c_columns(const c_data* left, const c_columns& right) : c_columns(rows_of(left), columns_of(left) + right.columns) {
    read(left, data());
    std::copy_n(right.data(), int64_t(rows) * right.columns, &(*this)(0, columns_of(left)));
  }

  T* data() const { return m_data.data(); }
  T& operator()(int32_t row, int32_t column) const { return m_data[int64_t(column) * rows + row]; }
  // With LAPACK's letter for a triangle of a square matrix only its elements count.
  bool is_finite(char triangle = 'A') const {
    for (int32_t k = 0; k < columns; ++k) {
      const int32_t first = triangle == 'L' ? k : 0, end = triangle == 'U' ? k + 1 : rows;
      const T* const column = data() + int64_t(k) * rows;
      if (!std::all_of(column + first, column + end,
                       [](T v) { return std::isfinite(std::real(v)) && std::isfinite(std::imag(v)); }))
        return false;
    }
    return true;
  }
  void copy(const c_columns& from) const { std::copy_n(from.data(), int64_t(rows) * columns, data()); }

  // Makes the array that holds the matrix. The shape is that of the operand from which it came, if any.
  void store(c_data* to, const c_array_desc* shape = nullptr) const {
    const int32_t extents[] = {columns, rows};
    if (shape) to->create_array(type_of<T>(), shape, c_data::no_zero);
    else to->create_array(type_of<T>(), 2, extents, c_data::no_zero);
    if (rows == 1 || columns == 1) std::copy_n(data(), to->nelem(), to->elems<T>());
    else transpose(sizeof(T), data(), rows, columns, to->data());
  }

  // The rows of an array as columns, and the first `count` columns as the rows of a new array.
  void copy_rows(const c_data* v) const { convert(v, data()); }
  void store_columns(c_data* to, int32_t count) const {
    const int32_t extents[] = {rows, count};
    to->create_array(type_of<T>(), 2, extents, c_data::no_zero);
    std::copy_n(data(), to->nelem(), to->elems<T>());
  }

private:
  static void convert(const c_data* v, T* to) { c_data::cvt(v->nelem(), v->type, 0, v->data(), type_of<T>(), 0, to); }
  static void read(const c_data* v, T* to) {
    const int32_t rows = rows_of(v), columns = columns_of(v);
    if (rows == 1 || columns == 1) return convert(v, to);
    if (v->type == type_of<T>()) return transpose(sizeof(T), v->data(), columns, rows, to);
    const c_scratch<T> turned(v->nelem());
    convert(v, turned.data());
    transpose(sizeof(T), turned.data(), columns, rows, to);
  }

  c_scratch<T> m_data;
};

// Work arrays of a routine that tells their sizes when it is called with sizes of -1. Those that it does not tell are
// given here.
template <class T>
class c_work {
public:
  T* work = nullptr;
  real_of<T>* reals = nullptr;
  int32_t* ints = nullptr;
  int32_t n_work = 0, n_reals = 0, n_ints = 0;

  explicit c_work(int64_t reals = 1, int64_t ints = 1) : m_min_reals(reals), m_min_ints(ints) {}

  // Calls f for the sizes, and for the work unless that fails. f passes the arrays on and returns INFO, as this does.
  template <class F>
  int run(F&& f) {
    T size{};
    real_of<T> real_size{};
    int32_t int_size = 0;
    work = &size, reals = &real_size, ints = &int_size;
    n_work = n_reals = n_ints = -1;
    if (const int info = f()) return info;

    work = take<T>(m_work, count(std::real(size)), n_work);
    reals = take<real_of<T>>(m_reals, std::max<int64_t>(count(real_size), m_min_reals), n_reals);
    ints = take<int32_t>(m_ints, std::max<int64_t>(int_size, m_min_ints), n_ints);
    return f();
  }

private:
  // A FLOAT can't hold a large size exactly, so the next one is taken.
  static int32_t count(real_of<T> size) {
    const double n = std::nextafter(size, std::numeric_limits<real_of<T>>::infinity());
    if (!(n >= 0 && n < std::numeric_limits<int32_t>::max())) throw c_error(err_too_many_elements);
    return int32_t(n) + 1;
  }

  template <class E>
  static E* take(c_auto_mem_base& memory, int64_t n, int32_t& size) {
    E* const elements = static_cast<E*>(memory.alloc(size_t(n), sizeof(E)));
    size = int32_t(n);
    return elements;
  }

  int64_t m_min_reals, m_min_ints;
  c_auto_mem<8> m_work, m_reals, m_ints;
};

// ---- outputs ----

// INFO for a matrix with infinite elements or NaN, with which some of LAPACK's routines write anywhere, never end or
// return plain numbers: their argument 6 is wrong.
constexpr int not_finite = -6;

// Why LAPACK gives up with an INFO above 0.
constexpr char singular_matrix[] = "the matrix is singular";
constexpr char indefinite_matrix[] = "the matrix is not positive definite";
constexpr char low_rank[] = "rows or columns depend on each other";
constexpr char no_convergence[] = "the iteration does not converge";

void check_info(int info, const char* reason = "");

// Stores the outputs, none of them when a mark forbids one, and then INFO: in STATUS where it is given, else a failure
// of LAPACK becomes an error. Without such a keyword its place is -1.
void store_outputs(const s_arg& a, std::initializer_list<s_arg::s_output> outputs, int info, int status_key = -1,
                   const char* reason = "");

// 1 or -1: whether a factorization has exchanged its rows an even or an odd number of times.
int32_t permutation_sign(const int32_t* pivots, int32_t n);

// Eigenvalue k of n, of which LAPACK returns all real parts before all imaginary parts.
template <class T>
complex_of<T> eigenvalue(const T* w, int64_t n, int64_t k) {
  if constexpr (is_complex<T>) return w[k];
  else return {w[k], w[n + k]};
}

// Copies eigenvectors to where they lie one after the other, which are the rows of an array. Those of a real matrix are
// real columns, of which two hold the parts of a conjugate pair of vectors where is_pair says so of the first.
template <class T, class F>
void copy_vectors(const c_columns<T>& from, F&& is_pair, complex_of<T>* to) {
  const int32_t n = from.rows;
  for (int32_t k = 0; k < n; ++k, to += n) {
    if (is_complex<T> || k == n - 1 || !is_pair(k)) {
      std::copy_n(&from(0, k), n, to);
      continue;
    }
    if constexpr (!is_complex<T>)
      for (int32_t i = 0; i < n; ++i) to[i] = {from(i, k), from(i, k + 1)};
    for (int32_t i = 0; i < n; ++i) to[n + i] = std::conj(to[i]);
    to += n;
    ++k;
  }
}

}  // namespace tq::linalg
