// VALUE_LOCATE: the interval of a rising or falling vector in which each value lies.
#include <cmath>
#include "core/tq_thread.h"
#include "builtins/tq_args.h"

namespace tq {

namespace {

// The place of the last element that the value does not lie before, or -1. The last element ends no interval; it counts
// when the value lies beyond it. No jump depends on the data.
template <class F>
int32_t bisect(int32_t n, bool beyond, F before) {
  if (before(0)) return -1;
  if (beyond) return n - 1;
  int32_t place = 0;
  for (int32_t size = n - 1; size > 1;) {
    const int32_t half = size / 2;
    place += before(place + half) ? 0 : half;
    size -= half;
  }
  return place;
}

// The ends alone tell whether the vector rises or falls.
template <class T>
int32_t locate(const T* vector, int32_t n, const T& v) {
  const T& last = vector[n - 1];
  if (vector[0] <= last) return bisect(n, v >= last, [&](int32_t i) { return v < vector[i]; });
  return bisect(n, v < last, [&](int32_t i) { return v >= vector[i]; });
}

// Values of another type are converted block by block.
template <class T>
void locate_all(const c_data* vector, const c_data* values, int32_t* places) {
  constexpr int32_t block = 1000;
  const int32_t n = vector->nelem(), m = values->nelem();
  const int size = c_data::ms_types[values->type].size;
  const int32_t steps = int32_t(3.0 * std::log(double(n) + 1) + 1);
  run_blocks(m, block, 200000 / steps, [&](int32_t, int32_t first, int32_t count) {
    const char* from = values->elems<char>() + int64_t(first) * size;
    const T* v = reinterpret_cast<const T*>(from);
    std::vector<T> converted;
    if (values->type != vector->type) {
      converted.resize(count);
      c_data::cvt(count, values->type, 0, from, vector->type, 0, converted.data());
      v = converted.data();
    }
    for (int32_t i = 0; i < count; ++i) places[first + i] = locate(vector->elems<T>(), n, v[i]);
  });
}

bool is_complex(const c_data* v) { return v->type == c_data::COMPLEX || v->type == c_data::DCOMPLEX; }

}  // namespace

void sf_value_locate(const s_arg& a) {
  const c_data *vector = a.args[0], *values = a.args[1];
  vector->check_array(s_arg::pos(0));
  vector->check_numstr(s_arg::pos(0));
  values->check_def(s_arg::pos(1));
  values->check_numstr(s_arg::pos(1));
  for (int i = 0; i < 2; ++i)
    if (is_complex(a.args[i])) throw c_error(err_invalid_type, s_arg::pos(i));

  if (values->is_array()) a.result->create_array(c_data::LONG, values->desc, c_data::no_zero);
  else a.result->set_i4(0);
  with_type(vector->type, [&](auto e) {
    using T = decltype(e);
    if constexpr (std::is_arithmetic_v<T> || std::is_same_v<T, std::string>)
      locate_all<T>(vector, values, a.result->elems<int32_t>());
  });
}

}  // namespace tq
