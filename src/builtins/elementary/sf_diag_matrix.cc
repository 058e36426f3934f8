// DIAG_MATRIX: a matrix with a vector on one of its diagonals, or a diagonal of a matrix.
#include <algorithm>
#include "builtins/tq_args.h"

namespace tq {

// Places of a diagonal in a matrix of so many columns. Offset k > 0 lies to the right of the main diagonal.
static int64_t first_place(int64_t columns, int64_t k) { return k >= 0 ? k : -k * columns; }

// Steps count elements, not bytes, hence the casts to T before indexing.
template <class T>
static void copy_steps(const void* from, int64_t from_step, void* to, int64_t to_step, int64_t n) {
  for (int64_t i = 0; i < n; ++i) static_cast<T*>(to)[i * to_step] = static_cast<const T*>(from)[i * from_step];
}

// Serves both directions: spread reads with step 1 and writes along the diagonal, extract does the
// reverse.
static void copy_diagonal(c_data::e_type t, const void* from, int64_t from_step, void* to, int64_t to_step, int64_t n) {
  with_type(t, [&](auto element) { copy_steps<decltype(element)>(from, from_step, to, to_step, n); });
}

static void spread(const c_data* vector, int64_t k, c_data* result) {
  const int64_t n = vector->nelem();
  // An offset of k needs |k| more rows and columns. Three elements at k = -1 give a side of 4;
  // they start at place 4 and go on with step 5 to places 9 and 14.
  const int64_t side = n + std::abs(k);
  if (side * side > INT32_MAX) throw c_error(err_too_many_elements);
  const int32_t extents[] = {int32_t(side), int32_t(side)};
  // Only the diagonal is written afterwards, so the other elements must be cleared here.
  result->create_array(vector->type, 2, extents, c_data::zero);
  const int size = c_data::ms_types[vector->type].size;
  copy_diagonal(vector->type, vector->data(), 1, result->elems<char>() + first_place(side, k) * size, side + 1, n);
}

static void extract(const c_data* matrix, int64_t k, c_data* result) {
  const int64_t columns = matrix->desc->extent(0), rows = matrix->desc->extent(1);
  // The diagonal ends at whichever edge comes first: with 5 columns and 3 rows, k = 3 gives min(3,
  // 2) = 2 elements and k = -1 gives min(5, 2) = 2.
  const int64_t n = k >= 0 ? std::min(rows, columns - k) : std::min(columns, rows + k);
  // An offset that lies beyond the matrix leaves no elements and is an error, not an empty result.
  if (n < 1) throw c_error(err_range, s_arg::pos(1));
  result->create_vector(matrix->type, int32_t(n), c_data::no_zero);
  const int size = c_data::ms_types[matrix->type].size;
  const char* first = matrix->elems<char>() + first_place(columns, k) * size;
  // One row down and one column to the right is columns + 1 places on: places 3 and 9 for 5
  // columns, 3 rows and k = 3.
  copy_diagonal(matrix->type, first, columns + 1, result->data(), 1, n);
}

void sf_diag_matrix(const s_arg& a) {
  const c_data* source = a.args[0];
  source->check_array(s_arg::pos(0));
  source->check_num(s_arg::pos(0));
  const int32_t k = a.count > 1 ? int_arg(a, 1) : 0;
  if (source->desc->ndim == 1) return spread(source, k, a.result);
  if (source->desc->ndim == 2) return extract(source, k, a.result);
  throw c_error(err_invalid_dimension, s_arg::pos(0), int(source->desc->ndim));
}

}  // namespace tq
