// COMPLEX and DCOMPLEX: complex numbers from values, from real and imaginary parts, or from elements at an offset.
#include "builtins/elementary/tq_elementary.h"
#include "core/tq_thread.h"

namespace tq {

// Elements of the first argument from an offset on, converted.
static void convert_part(const s_arg& a, c_data::e_type t) {
  const c_data* source = a.args[0];
  const int64_t offset = int_arg(a, 1);
  const c_array_desc shape = shape_arg(a, 2);
  if (offset < 0 || offset + shape.nelem > source->nelem()) throw c_error(err_range, s_arg::pos(1));
  a.result->create_array(t, &shape, c_data::no_zero);
  c_data::cvt(shape.nelem, source->type, source->kind,
              source->elems<char>() + offset * c_data::ms_types[source->type].size, t, 0, a.result->data());
}

// The elements of an argument from `first` on as real numbers.
static void real_numbers(const c_data* v, int64_t first, int32_t count, double* to) {
  const char* from = v->elems<char>() + first * c_data::ms_types[v->type].size;
  c_data::cvt(count, v->type, v->kind, from, c_data::DOUBLE, 0, to);
}

template <class T>
static void join_parts(const s_arg& a, c_data::e_type t) {
  const c_data* const parts[] = {a.args[0], a.args[1]};
  // Of two arrays the one with fewer elements gives the shape.
  const bool by_second = !parts[0]->is_array() || (parts[1]->is_array() && parts[0]->nelem() > parts[1]->nelem());
  const c_data* form = parts[by_second];
  if (form->is_array()) a.result->create_array(t, form->desc, c_data::no_zero);
  else a.result->create_scalar(t);
  T* const result = a.result->elems<T>();
  constexpr int32_t block = 1024;
  run_blocks(form->nelem(), block, 100000, [&](int32_t, int32_t first, int32_t count) {
    double numbers[block];
    for (int k = 0; k < 2; ++k) {
      T* to = result + 2 * int64_t(first) + k;
      const int step = parts[k]->is_array();  // a scalar is used for all elements
      real_numbers(parts[k], step * int64_t(first), step ? count : 1, numbers);
      for (int32_t i = 0; i < count; ++i) to[2 * i] = T(numbers[i * step]);
    }
  });
}

TQ_KEYWORDS(sf_complex, double);

void sf_complex(const s_arg& a) {
  if (a.key_set(k_double)) return sf_dcomplex(a);
  if (a.count == 1) return convert_value(a, c_data::COMPLEX);
  check_args(a);
  if (a.count == 2) join_parts<float>(a, c_data::COMPLEX);
  else convert_part(a, c_data::COMPLEX);
}

void sf_dcomplex(const s_arg& a) {
  if (a.count == 1) return convert_value(a, c_data::DCOMPLEX);
  check_args(a);
  if (a.count == 2) join_parts<double>(a, c_data::DCOMPLEX);
  else convert_part(a, c_data::DCOMPLEX);
}

}  // namespace tq
