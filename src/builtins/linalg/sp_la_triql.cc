// LA_TRIQL: eigenvalues and eigenvectors of a tridiagonal matrix, or of the one from which LA_TRIRED has made it. TRIQL
// takes the off-diagonal as TRIRED leaves it.
#include <optional>
#include "builtins/linalg/tq_linalg.h"

namespace tq {

TQ_KEYWORDS(sp_la_triql, double, status);
TQ_KEYWORDS(sp_triql, double);

void sp_la_triql(const s_arg& a) {
  using namespace linalg;
  const c_data* const diagonal = array_arg(a, 0, 1);
  const int32_t n = diagonal->nelem();
  const c_data* const beside = check_length(array_arg(a, 1, 1), n - 1, s_arg::pos(1));
  // Without a third argument the diagonal takes this place, so that working_type gets a valid
  // operand that changes nothing.
  const c_data* const vectors = a.count > 2 ? check_extents(array_arg(a, 2, 2), n, n, s_arg::pos(2)) : diagonal;
  check_outputs(a, a.count);
  with_precision(working_type(a.key(sp_la_triql_key::k_double), {diagonal, beside, vectors}), [&]<class T>() {
    using real = real_of<T>;
    const c_columns<real> d(diagonal), e(beside);
    const c_scratch<real> work(2 * int64_t(n));
    std::optional<c_columns<T>> q;
    if (a.count > 2) q.emplace(vectors);
    // With infinite elements or NaN steqr is not called, and the outputs are the converted
    // operands.
    const int info = !d.is_finite() || !e.is_finite() ? not_finite : lapack::steqr<T>(
        q ? 'V' : 'N', n, d, e, q ? q->data() : nullptr, n, work);
    c_data values, rest, result;
    d.store(&values, diagonal->desc);
    e.store(&rest, beside->desc);
    // The constructor has turned the array into LAPACK's order, but the eigenvectors are copied
    // without turning, so each one is a row of the result.
    if (q) q->store_columns(&result, n);
    store_outputs(a, {{a.args[0], &values}, {by_product_arg(a, 1), &rest}, {a.arg(2), &result}}, info, k_status,
                  no_convergence);
  });
}

// Drops the unused first element of the off-diagonal and leaves the rest to sp_la_triql. Of four
// elements the last three are copied, which fits a diagonal of four.
void sp_triql(const s_arg& a) {
  const c_data* const e = a.args[1];
  const int32_t n = e->nelem() - 1;
  if (n < 1) throw c_error(err_array_size, 0, n);
  e->check_num(s_arg::pos(1));
  c_data beside;
  beside.create_vector(e->type, n, c_data::no_zero);
  const int size = c_data::ms_types[e->type].size;
  std::memcpy(beside.data(), e->elems<char>() + size, size_t(n) * size);

  c_data* args[] = {a.args[0], &beside, a.args[2]};
  // These places follow the keyword list of sp_la_triql. Its status is left empty, so a failure
  // becomes an error.
  c_data* keys[] = {a.key(sp_triql_key::k_double), nullptr};
  s_arg inner = a;
  inner.args = args;
  inner.keys = keys;
  inner.n_keys = 2;
  sp_la_triql(inner);
}

}  // namespace tq
