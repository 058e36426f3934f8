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
template <class T, class V>
int32_t locate(const T* vector, int32_t n, const V& v) {
  const T& last = vector[n - 1];
  if (vector[0] <= last) return bisect(n, v >= last, [&](int32_t i) { return v < vector[i]; });
  return bisect(n, v < last, [&](int32_t i) { return v >= vector[i]; });
}

template <class T>
bool is_nan(const T& v) {
  if constexpr (std::is_floating_point_v<T>) return std::isnan(v);
  else return false;
}

// The values meet the vector's elements as a V, which holds both exactly. NaN elements at the ends, where sorting puts
// them, tell no direction: the search is among the others. A NaN value lies before all.
template <class T, class V>
void locate_all(const c_data* vector, const c_data* values, int32_t* places) {
  const T* const elements = vector->elems<T>();
  int32_t begin = 0, end = vector->nelem();
  while (begin < end && is_nan(elements[end - 1])) --end;
  while (begin < end && is_nan(elements[begin])) ++begin;
  const int32_t n = end - begin, m = values->nelem();
  const int32_t steps = int32_t(3.0 * std::log(double(n) + 1) + 1);
  run_blocks(m, 1000, 200000 / steps, [&](int32_t, int32_t first, int32_t count) {
    const V* v = values->elems<V>() + first;
    std::vector<V> converted;
    if (values->type != type_of<V>())
      with_type(values->type, [&](auto e) {
        using S = decltype(e);
        if constexpr (std::is_arithmetic_v<S> && std::is_arithmetic_v<V>)
          converted.assign(values->elems<S>() + first, values->elems<S>() + first + count);
        v = converted.data();
      });
    for (int32_t i = 0; i < count; ++i)
      places[first + i] = !n || is_nan(v[i]) ? -1 : begin + locate(elements + begin, n, v[i]);
  });
}

bool is_complex(const c_data* v) { return v->type == c_data::COMPLEX || v->type == c_data::DCOMPLEX; }
bool is_long64(const c_data* v) { return v->type == c_data::LONG64 || v->type == c_data::ULONG64; }

}  // namespace

void sf_value_locate(const s_arg& a) {
  const c_data *vector = a.args[0], *values = a.args[1];
  vector->check_array(s_arg::pos(0));
  vector->check_numstr(s_arg::pos(0));
  values->check_def(s_arg::pos(1));
  values->check_numstr(s_arg::pos(1));
  for (int i = 0; i < 2; ++i)
    if (is_complex(a.args[i])) throw c_error(err_invalid_type, s_arg::pos(i));

  // Texts and numbers meet as what the vector holds.
  c_data converted;
  if ((vector->type == c_data::STRING) != (values->type == c_data::STRING)) {
    const c_data::e_type t = vector->type == c_data::STRING ? c_data::STRING : c_data::DOUBLE;
    converted.create_vector(t, values->nelem(), c_data::zero);
    c_data::cvt(values->nelem(), values->type, 0, values->data(), t, 0, converted.data());
  }
  if (values->is_array()) a.result->create_array(c_data::LONG, values->desc, c_data::no_zero);
  else a.result->set_i4(0);
  if (converted.is_array()) values = &converted;
  int32_t* const places = a.result->elems<int32_t>();
  with_type(vector->type, [&](auto e) {
    using T = decltype(e);
    if constexpr (std::is_arithmetic_v<T> || std::is_same_v<T, std::string>) {
      if (values->type == vector->type) return locate_all<T, T>(vector, values, places);
    }
    if constexpr (std::is_arithmetic_v<T>) {
      if (is_long64(vector) || is_long64(values)) locate_all<T, long double>(vector, values, places);
      else locate_all<T, double>(vector, values, places);
    }
  });
}

}  // namespace tq
