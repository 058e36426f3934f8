// REBIN: makes each dimension of an array smaller or larger by a whole factor, by means of blocks and by interpolation.
#include <cmath>
#include <limits>
#include "builtins/reduce/tq_lines.h"
#include "builtins/tq_args.h"

namespace tq {

TQ_KEYWORDS(sf_rebin, sample);

namespace {

template <class T> struct s_work { using type = double; };
template <class T> struct s_work<std::complex<T>> { using type = std::complex<double>; };
// Elements are computed in double precision.
template <class T> using work_t = typename s_work<T>::type;

// Integers are cut towards zero. Means of the largest ones may have been rounded up, beyond their type.
template <class T>
T to_element(work_t<T> v) {
  if constexpr (std::is_integral_v<T>) {
    if (v >= std::ldexp(1.0, std::numeric_limits<T>::digits)) return std::numeric_limits<T>::max();
  }
  return T(v);
}

// One dimension of an array, whose neighbours lie `inner` elements apart.
struct s_pass {
  int64_t inner, outer;
  int32_t extent, wanted;
  bool sample;
};

template <class T>
struct s_mean {
  work_t<T> sum;
  void start(const T& v, int32_t) { sum = work_t<T>(v); }
  void add(const T& v, int32_t) { sum += work_t<T>(v); }
};

template <class T>
void shrink(const s_pass& p, const T* from, T* to) {
  const int32_t factor = p.extent / p.wanted;
  if (p.inner < 64) {  // short rows stay in the cache, and groups of lines would not be filled
    for (int64_t row = 0; row < p.outer * p.wanted; ++row, from += factor * p.inner)
      for (int64_t k = 0; k < p.inner; ++k) {
        work_t<T> sum = work_t<T>(from[k]);
        for (int32_t i = 1; i < factor; ++i) sum += work_t<T>(from[i * p.inner + k]);
        *to++ = to_element<T>(sum / work_t<T>(factor));
      }
    return;
  }
  const int32_t lines[] = {int32_t(p.inner), factor, int32_t(p.outer * p.wanted)};
  c_array_desc shape;
  shape.reform(3, lines, lines[0] * lines[1] * lines[2]);
  fold_lines<s_mean<T>>(s_lines(shape, 1), from,
                        [=](int32_t k, const auto& mean) { to[k] = to_element<T>(mean.sum / work_t<T>(factor)); });
}

// What an element of a dimension that grows is made of: x[i] alone, or the weighted mean of it and the next one.
struct s_blend {
  int32_t i;
  bool alone;
  double weight, weight_of_next;
};

template <class T>
std::vector<s_blend> blends(const s_pass& p) {
  std::vector<s_blend> all(p.wanted);
  const int32_t factor = p.wanted / p.extent;
  // Integers are cut, so their mean must be exact: the weights are whole numbers, whose sum is the factor.
  const double unit = std::is_integral_v<T> ? 1 : factor;
  for (int32_t j = 0; j < p.wanted; ++j) {
    const int32_t i = j / factor, beyond = j % factor;
    all[j] = {i, p.sample || !beyond || i == p.extent - 1, (factor - beyond) / unit, beyond / unit};
  }
  return all;
}

template <class T>
void grow(const s_pass& p, const T* from, T* to) {
  const std::vector<s_blend> all = blends<T>(p);
  const int64_t inner = p.inner;
  const double factor = p.wanted / p.extent;
  const auto blend_row = [&](const s_blend& b, const T* x, T* y) {
    if (!b.alone)
      for (int64_t k = 0; k < inner; ++k) {
        const work_t<T> sum = b.weight * work_t<T>(x[k]) + b.weight_of_next * work_t<T>(x[inner + k]);
        if constexpr (!std::is_integral_v<T>) y[k] = T(sum);
        else y[k] = x[k] == x[inner + k] ? x[k] : to_element<T>(sum / factor);  // LONG64 may have been rounded
      }
    else if (inner == 1) *y = *x;  // a call for each element would cost more than all else
    else std::copy_n(x, inner, y);
  };
  run_blocks(int32_t(p.outer * p.wanted), int32_t(1 + 16384 / inner), int32_t(2 + 200000 / inner),
             [&](int32_t, int32_t first, int32_t count) {
               for (int32_t row = first; count-- > 0; ++row) {
                 const s_blend& b = all[row % p.wanted];
                 blend_row(b, from + (int64_t(row / p.wanted) * p.extent + b.i) * inner, to + row * inner);
               }
             });
}

// Dimension by dimension, those that shrink first. Each pass rounds to the element type.
template <class T>
void rebin(const T* from, std::vector<int32_t> extents, const std::vector<int32_t>& wanted, bool sample, T* result) {
  std::vector<unsigned> order;
  for (unsigned k = 0; k < extents.size(); ++k)
    if (wanted[k] < extents[k]) order.push_back(k);
  for (unsigned k = 0; k < extents.size(); ++k)
    if (wanted[k] > extents[k]) order.push_back(k);

  c_auto_mem<1> memory[2];  // what one pass writes, the next one reads
  int side = 0;
  for (unsigned k : order) {
    s_pass p{1, 1, extents[k], wanted[k], sample};
    for (unsigned i = 0; i < extents.size(); ++i) (i < k ? p.inner : p.outer) *= i == k ? 1 : extents[i];
    T* to = result;
    if (k != order.back()) to = static_cast<T*>(memory[side].alloc(p.inner * p.wanted * p.outer * sizeof(T)));
    if (p.wanted < p.extent) shrink(p, from, to);
    else grow(p, from, to);
    extents[k] = wanted[k];
    from = to;
    side = 1 - side;
  }
}

void check_factor(int32_t extent, int32_t wanted, int position) {
  if (std::max(extent, wanted) % std::min(extent, wanted)) throw c_error(err_invalid_dimension, position, wanted);
}

}  // namespace

void sf_rebin(const s_arg& a) {
  c_data* const array = a.args[0];
  array->check_array(s_arg::pos(0));
  array->check_num(s_arg::pos(0));
  for (int i = 1; i < a.count; ++i) a.args[i]->check_scalar(s_arg::pos(i));
  c_array_desc shape;
  shape.init(a.count - 1, a.args + 1, c_array_desc::drop_trailing);

  const c_array_desc& d = *array->desc;
  std::vector<int32_t> extents(d.dims.begin(), d.dims.begin() + d.ndim);
  std::vector<int32_t> wanted(shape.dims.begin(), shape.dims.begin() + shape.ndim);
  extents.resize(std::max(d.ndim, shape.ndim), 1);
  wanted.resize(extents.size(), 1);
  for (size_t k = 0; k < extents.size(); ++k) check_factor(extents[k], wanted[k], s_arg::pos(int(k) + 1));
  if (extents == wanted) return a.result->assign(array);

  a.result->create_array(array->type, &shape, c_data::no_zero);
  with_type(array->type, [&](auto e) {
    using T = decltype(e);
    if constexpr (!std::is_same_v<T, std::string>)
      rebin(array->elems<T>(), extents, wanted, a.key_set(k_sample), a.result->elems<T>());
  });
}

}  // namespace tq
