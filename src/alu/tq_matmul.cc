// The matrix product of # and ##. An array's first extent is its number of columns, so its elements are the rows one
// after the other, as BLAS wants them. Integers are multiplied here.
#include "alu/tq_alu.h"
#include "alu/tq_blas.h"
#include "machine/tq_machine.h"

namespace tq {

using e_type = c_data::e_type;

// What a product needs of its operands: columns and rows.
struct s_matrix {
  int32_t columns = 1, rows = 1;
  int ndim = 0;

  s_matrix(const c_data* v, int position) {
    const c_array_desc* d = v->shape();
    if (!d) return;
    ndim = d->ndim;
    if (ndim > 2) throw c_error(err_invalid_dimension, position, ndim);
    columns = d->extent(0);
    if (ndim == 2) rows = d->extent(1);
  }
  void make_column() {
    rows = columns;
    columns = 1;
  }
};

static bool is_narrow(e_type t) { return t < c_data::ULONG; }

// Small integers are multiplied as LONG if one of the two types has a sign, else as ULONG.
static e_type product_type(e_type l, e_type r) {
  const e_type t = alu::bin_mul.def(l, r).res;
  if (t == c_data::ULONG64 || t == c_data::LONG64)
    return l == c_data::ULONG64 || r == c_data::ULONG64 ? c_data::ULONG64 : c_data::LONG64;
  if (t > c_data::LONG) return t;
  if (is_narrow(r)) return (l | r) & 1 ? c_data::LONG : c_data::ULONG;
  return l == c_data::ULONG || r == c_data::ULONG ? c_data::ULONG : c_data::LONG;
}

// ---- products ----

struct s_extents { int32_t inner, columns; };

// Rows of a product of integers, which wraps. Each element of the left row meets a whole row of the right matrix.
template <class T>
static void integer_rows(s_chunk* c) {
  const s_extents& size = *static_cast<const s_extents*>(c->arg);
  const T* l = reinterpret_cast<const T*>(c->ptr[0]);
  const T* right = reinterpret_cast<const T*>(c->ptr[1]);
  T* d = reinterpret_cast<T*>(c->ptr[2]);
  for (int32_t i = 0; i < c->count; ++i, d += size.columns) {
    std::fill_n(d, size.columns, T(0));
    const T* r = right;
    for (int32_t k = 0; k < size.inner; ++k, ++l, r += size.columns)
      for (int32_t j = 0; j < size.columns; ++j) d[j] += *l * r[j];
  }
}

template <class T>
static void integer_product(const c_data& l, const c_data& r, const s_matrix& a, const s_matrix& b, c_data& result) {
  s_extents size{a.columns, b.columns};
  run_kernel(integer_rows<T>, a.rows, const_cast<void*>(l.data()), a.columns * sizeof(T), const_cast<void*>(r.data()),
             0, result.data(), b.columns * sizeof(T), &size, 100);
}

// BLAS takes the rows of arrays for columns: it gets the turned operands in the other order.
template <class T>
static void blas_product(const c_data& left, const c_data& right, const s_matrix& a, const s_matrix& b,
                         c_data& result) {
  const int32_t m = a.rows, n = b.columns, k = a.columns;
  const T *const l = left.elems<T>(), *const r = right.elems<T>();
  T* const d = result.elems<T>();
  if (m == 1 || n == 1) {
    prepare_blas(double(m) * n * k);
    if (n == 1) return multiply(true, m, 1, k, T(1), l, k, r, k, T(0), d, m);
    return multiply(false, n, 1, k, T(1), r, n, l, k, T(0), d, n);
  }
  // Tiles of the result.
  const int32_t width = 256, height = m < 1500 ? 128 : 256, across = (n - 1) / width + 1, down = (m - 1) / height + 1;
  share_work(across * down, 1, double(std::min(width, n)) * std::min(height, m) * k, [&](int32_t number, int32_t) {
    const int32_t x = number % across * width, y = number / across * height;
    multiply(false, std::min(width, n - x), std::min(height, m - y), k, T(1), r + x, n, l + int64_t(y) * k, k, T(0),
             d + int64_t(y) * n + x, n);
  });
}

// Each element of the left vector by the whole right one.
static void outer_product(const c_data& l, const c_data& r, const s_matrix& a, const s_matrix& b, c_data& result) {
  const int size = c_data::ms_types[result.type].size;
  s_chunk c;
  c.count = b.columns;
  c.ptr[0] = const_cast<unsigned char*>(l.elems<unsigned char>());
  c.ptr[1] = const_cast<unsigned char*>(r.elems<unsigned char>());
  c.ptr[2] = result.elems<unsigned char>();
  for (int32_t i = 0; i < a.rows; ++i, c.ptr[0] += size, c.ptr[2] += size_t(size) * b.columns)
    alu::bin_mul.def(result.type, result.type).kernels[alu::scalar_array].plain(&c);
}

// ---- the operator ----

// An operand in the type of the product: itself, or a copy.
static c_data* as_type(c_data* v, e_type t, c_data& copy) {
  if (v->type == t || !v->is_array()) return v;
  copy.create_array(t, v->desc, c_data::no_zero);
  c_data::cvt(v->nelem(), v->type, 0, v->data(), t, 0, copy.data());
  return &copy;
}

// With a scalar on one side the product goes element by element.
static void scale(c_machine* m, c_data* l, c_data* r, const s_matrix& a, const s_matrix& b, e_type t, c_data& product) {
  if (a.ndim == 2 && a.columns != 1) throw c_error(err_invalid_dimension, 0, a.columns);
  if (b.ndim == 2 && b.rows != 1) throw c_error(err_invalid_dimension, 0, b.rows);
  m->bin_minor_mul(l, r, &product);
  const int32_t column[] = {1, a.columns};
  if (a.ndim == 1) product.desc->reform(2, column, a.columns);
  if (!product.is_scalar()) return;

  const int32_t one = 1;
  c_data vector;
  vector.create_array(t, 1, &one, c_data::no_zero);
  c_data::cvt(product.type, 0, product.data(), t, 0, vector.data());
  product.free_and_move(&vector);
}

void c_machine::matmul(c_data* left, c_data* right, c_data* result, int mode) {
  alu::follow(this, left, right, result, 3);
  left->check_num(1);
  right->check_num(2);
  c_data *const l0 = mode ? right : left, *const r0 = mode ? left : right;
  s_matrix a(l0, 1), b(r0, 2);
  const e_type t = product_type(l0->type, r0->type);
  c_data copies[2], product;
  c_data *const l = as_type(l0, t, copies[0]), *const r = as_type(r0, t, copies[1]);

  if (!a.ndim || !b.ndim) {
    scale(this, l, r, a, b, t, product);
  } else {
    const bool outer = a.ndim == 1 && b.ndim == 1;
    if (outer) a.make_column();
    // A vector on the right is a column, unless only a row fits.
    else if (b.ndim == 1 && b.columns == a.columns) b.make_column();
    // Of the operand that was written second, the extent that does not fit.
    if (a.columns != b.rows) throw c_error(err_invalid_dimension, 2, mode ? a.columns : b.rows);

    const int32_t extents[] = {b.columns, a.rows};
    result->check_misc(t, l->desc);
    product.create_array(t, 2, extents, c_data::no_zero);
    if (outer) outer_product(*l, *r, a, b, product);
    else if (t == c_data::LONG || t == c_data::ULONG) integer_product<uint32_t>(*l, *r, a, b, product);
    else if (t == c_data::LONG64 || t == c_data::ULONG64) integer_product<uint64_t>(*l, *r, a, b, product);
    else if (t == c_data::FLOAT) blas_product<float>(*l, *r, a, b, product);
    else if (t == c_data::DOUBLE) blas_product<double>(*l, *r, a, b, product);
    else if (t == c_data::COMPLEX) blas_product<std::complex<float>>(*l, *r, a, b, product);
    else blas_product<std::complex<double>>(*l, *r, a, b, product);
  }
  result->check_misc(product.type, product.desc);
  result->free_and_move(&product);
  left->reset_if_tmp(result);
  right->reset_if_tmp(result);
}

}  // namespace tq
