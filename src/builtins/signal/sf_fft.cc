// FFT: the discrete Fourier transform of an array, or of its lines along one dimension, and back.
#include "builtins/array/tq_in_place.h"
#include "builtins/signal/tq_fft.h"
#include "builtins/tq_args.h"

namespace tq {

// Turns the argument into a complex array and transforms that array in place, one dimension after
// the other. The arguments are checked first, then the precision is chosen, and prepare() supplies
// the array, which is either the result or the caller's own variable. transform() then calls fft()
// once for each chosen dimension longer than 1, each pass working on the output of the one before.
TQ_KEYWORDS(sf_fft, dimension, double, inverse, overwrite);

namespace {

int32_t int_scalar(const c_data* v, int position) {
  v->check_scalar(position);
  return v->cvt_i4();
}

// The dimension to transform, from 1; 0 for all.
unsigned dimension_key(const s_arg& a) {
  const c_data* const key = a.key(k_dimension);
  if (!key) return 0;
  key->check_scalar(s_arg::key_pos(k_dimension));
  const unsigned dimension = key->cvt_u4_conv();
  if (dimension > a.args[0]->desc->ndim) throw c_error(err_range, s_arg::key_pos(k_dimension));
  return dimension;
}

// The value to transform, as an array of type t: the result, or with /OVERWRITE the variable.
c_data* prepare(const s_arg& a, c_data::e_type t) {
  c_data* const value = a.args[0];
  // Only a variable can be overwritten; for other values the keyword has no effect.
  const bool in_place = a.key_set(k_overwrite) && value->is_variable();
  if (in_place) value->check_misc(t, value->desc);
  if (value->type != t) {
    // Converted into a separate array first, since in place the source is also the target.
    c_data converted;
    converted.create_array(t, value->desc, c_data::no_zero);
    c_data::cvt(value->nelem(), value->type, 0, value->data(), t, 0, converted.data());
    (in_place ? value : a.result)->free_and_move(&converted);
  } else if (!in_place) {
    a.result->assign(value);
  }
  return in_place ? value : a.result;
}

template <class R>
void transform(c_data* value, unsigned dimension, bool forward) {
  const c_array_desc& d = *value->desc;
  const unsigned first = dimension ? dimension - 1 : 0, end = dimension ? dimension : d.ndim;
  // The scale is applied once, in the last pass that runs. Forward over 8 x 1 x 4, n is 32:
  // dimension 0 is passed with 1, dimension 1 is skipped, dimension 2 gets 1/32.
  unsigned last = end;  // takes care of the scale
  int64_t n = 1;
  for (unsigned k = first; k < end; ++k) {
    if (d.extent(k) > 1) last = k;
    n *= d.extent(k);
  }
  for (unsigned k = first; k < end; ++k)
    if (d.extent(k) > 1)
      fft(s_fft_line{d.extent(k), d.fac(k), d.nelem, forward}, value->elems<std::complex<R>>(),
          forward && k == last ? R(1.0 / double(n)) : R(1));
}

}  // namespace

void sf_fft(const s_arg& a) {
  c_data* const array = a.args[0];
  array->check_array(s_arg::pos(0));
  array->check_num(s_arg::pos(0));
  // Only the sign counts: negative is forward, positive inverse.
  int32_t direction = a.count > 1 ? int_scalar(a.args[1], s_arg::pos(1)) : -1;
  const unsigned dimension = dimension_key(a);
  // Comes before the test for zero, so a direction of 0 is accepted along with /INVERSE.
  if (a.key_set(k_inverse)) direction = 1;
  if (!direction) throw c_error(err_range, s_arg::pos(1));

  bool in_double = array->type == c_data::DOUBLE || array->type == c_data::DCOMPLEX;
  // A key that is given but not set forces single precision, even for double input.
  if (a.key(k_double)) in_double = a.key_set(k_double);
  c_data* const value = prepare(a, in_double ? c_data::DCOMPLEX : c_data::COMPLEX);
  if (in_double) transform<double>(value, dimension, direction < 0);
  else transform<float>(value, dimension, direction < 0);
  if (value != a.result) a.machine->make_ref(a.result, value);
}

}  // namespace tq
