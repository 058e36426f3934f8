// COMPLEX and DCOMPLEX: complex numbers from values, from real and imaginary parts, or from elements at an offset.
#include "builtins/elementary/tq_elementary.h"

namespace tq {

// Elements of the first argument from an offset on, converted.
static void convert_part(const s_arg& a, c_data::e_type t) {
  const c_data* source = a.args[0];
  const int64_t offset = int_arg(a, 1);
  const c_array_desc shape = shape_arg(a, 2);
  if (offset < 0 || offset + shape.nelem > source->nelem()) throw c_error(err_range);
  a.result->create_array(t, &shape, c_data::no_zero);
  c_data::cvt(shape.nelem, source->type, source->kind,
              source->elems<char>() + offset * c_data::ms_types[source->type].size, t, 0, a.result->data());
}

// The real numbers of a part; a scalar is used for all elements.
class c_part {
public:
  explicit c_part(const c_data* v) : m_step(v->is_array()) {
    double* p = static_cast<double*>(m_values.alloc(v->nelem(), sizeof(double)));
    c_data::cvt(v->nelem(), v->type, v->kind, v->data(), c_data::DOUBLE, 0, p);
  }
  double operator[](int64_t i) const { return static_cast<const double*>(m_values.data)[i * m_step]; }

private:
  int m_step;
  c_auto_mem<1> m_values;
};

template <class T>
static void join_parts(const s_arg& a, c_data::e_type t) {
  const c_data* real = a.args[0];
  const c_data* imaginary = a.args[1];
  const c_part re(real), im(imaginary);
  // Of two arrays the one with fewer elements gives the shape.
  const bool by_imaginary = !real->is_array() || (imaginary->is_array() && real->nelem() > imaginary->nelem());
  const c_data* form = by_imaginary ? imaginary : real;
  if (form->is_array()) a.result->create_array(t, form->desc, c_data::no_zero);
  else a.result->create_scalar(t);
  std::complex<T>* out = a.result->elems<std::complex<T>>();
  for (int32_t i = 0; i < form->nelem(); ++i) out[i] = {T(re[i]), T(im[i])};
}

TQ_KEYWORDS(sf_complex, "double");

void sf_complex(const s_arg& a) {
  if (a.key_set(0)) return sf_dcomplex(a);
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
