// TVSCL: shows an array as an image from black, its smallest value, to white, its largest one.
#include <algorithm>
#include "builtins/reduce/tq_minmax.h"
#include "builtins/tq_args.h"

namespace tq {

TQ_KEYWORDS(sp_tvscl, centimeters, data, device, inches, normal, order, true, xsize, ysize);

void sp_tv(const s_arg& a);

namespace {

// Exact also where the type has no room for it.
template <class T>
double difference(T high, T low) {
  if constexpr (std::is_integral_v<T>) {
    using U = std::make_unsigned_t<T>;
    return double(U(U(high) - U(low)));
  } else {
    return double(high) - double(low);
  }
}

template <class T>
void scale(const c_data& array, const c_data& min, const c_data& max, uint8_t* to) {
  const T low = *min.elems<T>();
  const double range = difference(*max.elems<T>(), low);
  const T* const v = array.elems<T>();
  for (int32_t i = 0; i < array.nelem(); ++i) {
    const double grey = v[i] > low ? difference(v[i], low) * 255 / range : 0;  // NaN is black
    to[i] = uint8_t(std::min(grey, 255.));
  }
}

}  // namespace

void sp_tvscl(const s_arg& a) {
  const c_data& array = *a.args[0];
  array.check_array(s_arg::pos(0));
  array.check_num(s_arg::pos(0));
  if (!c_data::ms_types[array.type].is_real) throw c_error(err_invalid_type, s_arg::pos(0));
  c_data min, max, scaled;
  minimaxi(&array, &min, &max, nullptr, nullptr, 0, true);
  scaled.create_array(c_data::BYTE, array.desc, c_data::no_zero);
  with_type(array.type, [&](auto e) {
    using T = decltype(e);
    if constexpr (std::is_arithmetic_v<T>) scale<T>(array, min, max, scaled.elems<uint8_t>());
  });

  std::vector<c_data*> args(a.args, a.args + a.count);
  args[0] = &scaled;
  s_arg call = a;
  call.args = args.data();
  sp_tv(call);
}

}  // namespace tq
