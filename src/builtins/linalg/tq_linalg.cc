// Arguments, precision and outputs of the routines that call LAPACK.
#include "builtins/linalg/tq_linalg.h"

// LAPACK reports an argument that it refuses here, too. The library's own function writes to standard output.
extern "C" void xerbla_(const char*, const int*, size_t) {}

namespace tq::linalg {

// A vector with one element counts as a 1 by 1 matrix.
static bool is_matrix(const c_data* v) { return v->desc->ndim == 2 || (v->desc->ndim == 1 && v->nelem() == 1); }

// With ndim 0 any number of dimensions will do. A request for 2 also lets a vector with one
// element pass.
c_data* array_arg(const s_arg& a, int i, unsigned ndim) {
  c_data* const v = a.args[i];
  v->check_array(s_arg::pos(i));
  v->check_num(s_arg::pos(i));
  if (ndim && !(ndim == 2 && is_matrix(v))) v->check_ndim(ndim, s_arg::pos(i));
  return v;
}

c_data* matrix_arg(const s_arg& a, int i) {
  c_data* const v = array_arg(a, i);
  if (!is_matrix(v)) throw c_error(err_array_2d_required, s_arg::pos(i));
  return v;
}

// A vector is taken here as n columns and one row, the reverse of columns_of and rows_of. That is
// why check_length passes its n as the columns.
c_data* check_extents(c_data* v, int32_t columns, int32_t rows, int position) {
  const int32_t have[] = {v->desc->extent(0), v->desc->ndim == 1 ? 1 : v->desc->extent(1)};
  if (have[0] != columns) throw c_error(err_invalid_dimension, position, have[0]);
  if (have[1] != rows) throw c_error(err_invalid_dimension, position, have[1]);
  return v;
}

int32_t check_square(const c_data* v, int position) {
  const int32_t n = columns_of(v);
  if (n != rows_of(v)) throw c_error(err_invalid_dimension, position, rows_of(v));
  return n;
}

// The last extent must be n: the length of a vector, or the rows of a matrix. Three right-hand
// sides for four equations have the extents 3 and 4.
void check_right_sides(const c_data* v, int32_t n, int position) {
  const c_array_desc& d = *v->desc;
  if (d.ndim > 2) throw c_error(err_invalid_dimension, position, int(d.ndim));
  if (d.extent(d.ndim - 1) != n) throw c_error(err_invalid_dimension, position, d.extent(d.ndim - 1));
}

// The dimensions are compared first, so the loop asks both descriptors only for extents they have.
void check_same_shape(const c_data* v, const c_data* other, int position) {
  const c_array_desc &d = *v->desc, &o = *other->desc;
  if (d.ndim != o.ndim) throw c_error(err_invalid_dimension, position, int(d.ndim));
  for (unsigned k = 0; k < d.ndim; ++k)
    if (d.extent(k) != o.extent(k)) throw c_error(err_invalid_dimension, position, d.extent(k));
}

// Compares addresses, pair by pair: with first 1 and end 4 it tests argument 2 against 1, then 3
// against 1 and 2. A constant may stand in several places.
void check_outputs(const s_arg& a, int end, int first) {
  for (int i = first + 1; i < end; ++i)
    for (int k = first; k < i; ++k)
      if (a.args[i] == a.args[k] && a.args[i]->segment != c_data::seg_const)
        throw c_error(err_invalid_value, s_arg::pos(i));
}

c_data* by_product_arg(const s_arg& a, int i) { return a.args[i]->segment == c_data::seg_temp ? nullptr : a.args[i]; }

char balance_job(const s_arg& a, int key) { return "NBPS"[int_key(a, key, 1, 0, 3)]; }

// Both ends count from 1 and belong to the block, which is the whole matrix without the keyword.
// For n = 5 the pair 2, 4 passes, while 3, 6 is an error.
s_block permuted_block(const s_arg& a, int key, int32_t n) {
  const c_data* const v = numbers_key(a, key, 2);
  if (!v) return {1, n};
  const std::vector<int32_t> b = numbers_of<int32_t>(v);
  if (b[0] < 1 || b[0] > b[1] || b[1] > n) throw c_error(err_range, s_arg::key_pos(key));
  return {b[0], b[1]};
}

// A keyword that is given but not set also decides: it narrows DCOMPLEX to COMPLEX and DOUBLE to
// FLOAT. It never turns complex numbers into real ones.
e_type working_type(const c_data* is_double, std::initializer_list<const c_data*> operands) {
  e_type t = c_data::FLOAT;
  for (const c_data* v : operands) t = c_data::ms_promote_db[t][v->type];
  if (!is_double) return t;
  const bool complex = t == c_data::COMPLEX || t == c_data::DCOMPLEX;
  if (is_double->key_set()) return complex ? c_data::DCOMPLEX : c_data::DOUBLE;
  return complex ? c_data::COMPLEX : c_data::FLOAT;
}

void check_info(int info, const char* reason) {
  if (!info) return;
  c_error error(err_lapack, 0, info);
  // The caller's reason explains only an INFO above 0. A negative one other than not_finite keeps
  // the error's own text.
  if (info > 0) error.text = reason;
  else if (info == not_finite) error.text = "an element is infinite or NaN";
  throw error;
}

void store_outputs(const s_arg& a, std::initializer_list<s_arg::s_output> outputs, int info, int status_key,
                   const char* reason) {
  c_data* const status = a.key(status_key);
  // STATUS is tested while no output has been written yet.
  if (status) status->check_misc(c_data::LONG, nullptr);
  s_arg::put(outputs);
  c_data number;
  number.set_i4(info);
  if (status) s_arg::put(status, std::move(number));
  else check_info(info, reason);
}

// The pivots are a sequence of exchanges, counted from 1, and not a permutation. With 2, 3, 3 the
// first two rows are exchanged and the third stays, so the sign is 1.
int32_t permutation_sign(const int32_t* pivots, int32_t n) {
  int32_t sign = 1;
  for (int32_t i = 0; i < n; ++i)
    if (pivots[i] != i + 1) sign = -sign;
  return sign;
}

}  // namespace tq::linalg
