// MATRIX_POWER: a square matrix to an integer power, by repeated squares.
#include "builtins/linalg/tq_linalg.h"

namespace tq {

// Raises the matrix to the absolute value of the power in double precision, inverts the product if
// the power is negative, and converts to the wanted type last. Power 0 returns the identity at
// once, without reading the elements. A failed inversion gives the scalar 0 instead of a matrix.
void sf_la_invert(const s_arg& a);

TQ_KEYWORDS(sf_matrix_power, double, status);

namespace {

template <class T>
void fill_identity(c_data& m, int64_t n) {
  // Steps of n + 1 stay on the diagonal: elements 0, 4 and 8 for n = 3.
  for (int64_t i = 0; i < n; ++i) m.elems<T>()[i * (n + 1)] = 1;
}

void make_identity(c_data& m, c_data::e_type t, const c_array_desc* shape) {
  m.create_array(t, shape, c_data::zero);
  const int32_t n = shape->extent(0);
  switch (t) {
    case c_data::FLOAT: return fill_identity<float>(m, n);
    case c_data::DOUBLE: return fill_identity<double>(m, n);
    case c_data::COMPLEX: return fill_identity<std::complex<float>>(m, n);
    default: return fill_identity<std::complex<double>>(m, n);
  }
}

// LA_INVERT of a matrix in place. False when it failed and STATUS has taken that.
bool invert(const s_arg& a, c_data& m) {
  c_data inverse;
  c_data* args[] = {&m};
  // These follow the order of LA_INVERT's own keywords, DOUBLE and then STATUS.
  c_data* keys[] = {nullptr, a.key(k_status)};
  s_arg inner = a;
  inner.count = 1;
  inner.args = args;
  inner.keys = keys;
  inner.n_keys = 2;
  inner.result = &inverse;
  sf_la_invert(inner);
  m.free_and_move(&inverse);
  // LA_INVERT returns a scalar 0 on failure, so m is an array only if it succeeded.
  return m.is_array();
}

}  // namespace

void sf_matrix_power(const s_arg& a) {
  c_data *const matrix = linalg::array_arg(a, 0, 2), *const exponent = a.args[1];
  exponent->check_scalar(s_arg::pos(1));
  const c_array_desc* const shape = matrix->desc;
  const int32_t n = linalg::check_square(matrix, 0);
  const int64_t power = exponent->cvt_i4();

  const bool is_complex = matrix->type == c_data::COMPLEX || matrix->type == c_data::DCOMPLEX;
  const bool is_double =
      a.key(k_double) ? a.key_set(k_double) : matrix->type == c_data::DOUBLE || matrix->type == c_data::DCOMPLEX;
  const c_data::e_type wide = is_complex ? c_data::DCOMPLEX : c_data::DOUBLE;
  const c_data::e_type wanted = is_double ? wide : is_complex ? matrix->type : c_data::FLOAT;
  if (!power) return make_identity(*a.result, wanted, shape);

  c_data base, product;
  arg_copy(matrix->type, matrix, wide, &base);
  bool is_first = true;
  // Each round squares base and halves rest, and product takes base where the lowest bit is set.
  // Power 13, binary 1101, multiplies the powers 1, 4 and 8. The loop ends before a square that
  // nothing would use.
  for (int64_t rest = std::abs(power);; a.machine->matmul(&base, &base, &base, 1)) {
    if (rest & 1) {
      // The first factor is copied, which saves a product with the identity.
      if (is_first) product.clone(&base);
      else a.machine->matmul(&base, &product, &product, 1);
      is_first = false;
    }
    if (!(rest >>= 1)) break;
  }
  // A product with a single row has become a vector.
  const int32_t extents[] = {n, n};
  product.desc->reform(2, extents, product.nelem());
  // Inverting once at the end serves any negative power, as the inverse of a power is the power of
  // the inverse.
  if (power < 0 && !invert(a, product)) return a.result->set_i4(0);
  arg_copy(product.type, &product, wanted, a.result);
}

}  // namespace tq
