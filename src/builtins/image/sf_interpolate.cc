// INTERPOLATE: the values of an array at fractional subscripts along its last one, two or three dimensions.
#include <algorithm>
#include "builtins/image/tq_sample.h"
#include "builtins/tq_args.h"
#include "builtins/tq_wide.h"
#include "core/tq_thread.h"

namespace tq {

// Computes values between the samples of an array, with coordinates taken as doubles.
// sf_interpolate gathers axes, coordinates and options in one s_interpolation, which the worker
// threads only read. The work is divided by the values of the last coordinate: interpolate_part
// finds the place of its results and calls the function for one, two or three dimensions. One and
// two dimensions go through the shared `sample`, three through s_pair and a sum of eight, where
// the cubic kernel has no effect.
TQ_KEYWORDS(sf_interpolate, cubic, grid, missing);

namespace {

// `values` is not owned. It may point into the memory that sf_interpolate holds, which has to live
// until the threads are done.
struct s_coordinate {
  s_sample_axis axis;
  int32_t count = 1;
  const double* values = nullptr;
};

struct s_interpolation {
  int n;              // coordinates: x, y, z
  s_coordinate c[3];
  int64_t block;      // elements at each place, for the dimensions that are not interpolated
  double cubic;       // parameter of the kernel; above 0 for linear interpolation
  bool grid;          // all combinations of coordinates
  c_data missing;     // undefined where the ends of the array go on for ever

  e_region region(int k, double x) const;
  bool is_missing(int k, double x) const;
  template <bool is_cubic>
  [[gnu::always_inline]] s_taps taps_at(int k, double x) const {
    return taps<is_cubic>(c[k].axis, region(k, x), x, cubic);
  }
  // A rough cost for one value of the last coordinate, from which run_blocks gets its sizes. A
  // linear grid in three dimensions with 100 by 50 places in x and y gives 6 * 5000 = 30000.
  int64_t work() const { return (cubic > 0 ? 6 : 20) * (grid ? int64_t(c[0].count) * (n > 2 ? c[1].count : 1) : 1); }
};

// What is no number lies beyond.
e_region s_interpolation::region(int k, double x) const {
  const int32_t count = c[k].axis.n;
  // Written as a negation so that NaN gets here as well. With 5 samples, -0.5 is below, 3.9
  // inside, 4 and 4.7 at the last sample, and 5 beyond.
  if (!(x < count)) return beyond;
  if (x < 0) return count == 1 && x > -1 ? last_sample : below;
  return x < count - 1 ? inside : last_sample;
}

// A vector goes on up to its length, other arrays end at the last sample.
bool s_interpolation::is_missing(int k, double x) const {
  if (!missing.is_defined()) return false;
  if (n > 1) return !c[k].axis.covers(x);
  const e_region r = region(k, x);
  return r == below || r == beyond;
}

// The second set of taps has a single one with offset 0 and weight 1, so that the two-dimensional
// `sample` serves a vector too.
template <bool cubic, class T>
void interpolate1(const s_interpolation& p, double x, const T* from, T* to) {
  if (p.is_missing(0, x)) std::fill_n(to, p.block, *p.missing.elems<T>());
  else sample<cubic>(from, p.taps_at<cubic>(0, x), {1, {0}, {1}}, to, p.block);
}

// What depends on y comes ready from the caller, because a whole row of a grid shares it.
template <bool cubic, class T>
void interpolate2(const s_interpolation& p, double x, bool no_y, const s_taps& y, const T* from, T* to) {
  if (no_y || p.is_missing(0, x)) std::fill_n(to, p.block, *p.missing.elems<T>());
  else sample<cubic>(from, p.taps_at<cubic>(0, x), y, to, p.block);
}

// In three dimensions every value is the sum of eight: on a sample and at an end the same one counts by halves.
struct s_pair {
  bool is_missing;
  int64_t at, step;
  double weight[2];

  s_pair(const s_interpolation& p, int k, double x) {
    const s_sample_axis& axis = p.c[k].axis;
    const e_region r = p.region(k, x);
    is_missing = p.is_missing(k, x);
    const int32_t i = r == inside ? int32_t(x) : r == below ? 0 : axis.n - 1;
    const bool is_between = r == inside && x != i;
    // At 2.25 the weights are 0.75 and 0.25. At exactly 2 the step is 0 and both halves fall on
    // the same element. NaN becomes the weight itself, so that it reaches the sum instead of
    // giving the last sample.
    const double f = is_between ? x - i : std::isnan(x) ? x : 0.5;
    at = i * axis.stride;
    step = is_between ? axis.stride : 0;
    weight[0] = 1 - f;
    weight[1] = f;
  }
};

template <class T>
void interpolate3(const s_interpolation& p, const s_pair& x, const s_pair& y, const s_pair& z, const T* from, T* to) {
  using A = weighted_t<T>;
  // One coordinate outside is enough. The flags can only be set when `missing` is defined, so it
  // can be read here.
  if (x.is_missing || y.is_missing || z.is_missing) {
    std::fill_n(to, p.block, *p.missing.elems<T>());
    return;
  }
  int64_t at[8];
  double weight[8];
  for (int k = 0; k < 8; ++k) {
    // The bits of k choose the corner: k = 5 is the upper neighbour in x and z and the lower one
    // in y.
    const int i = k & 1, j = k >> 1 & 1, l = k >> 2;
    at[k] = x.at + i * x.step + y.at + j * y.step + z.at + l * z.step;
    weight[k] = y.weight[j] * x.weight[i] * z.weight[l];
  }
  // Offsets and weights hold for the whole block, whose elements lie side by side.
  for (int64_t e = 0; e < p.block; ++e) {
    A sum = A(from[at[0] + e]) * weight[0];
    for (int k = 1; k < 8; ++k) sum += A(from[at[k] + e]) * weight[k];
    to[e] = to_sample<T>(sum);
  }
}

// The results that belong to value k of the last coordinate.
template <bool cubic, class T>
void interpolate_part(const s_interpolation& p, int32_t k, const T* from, T* to) {
  const s_coordinate &x = p.c[0], &y = p.c[1], &z = p.c[2];
  const int32_t nx = p.grid ? x.count : 1, ny = p.grid ? y.count : 1;
  // Without a grid the loops below run once, and xs[0] must then be value k.
  const double* const xs = p.grid ? x.values : x.values + k;
  if (p.n == 1) return interpolate1<cubic>(p, x.values[k], from, to + k * p.block);
  if (p.n == 2) {
    const bool no_y = p.is_missing(1, y.values[k]);
    const s_taps ty = p.taps_at<cubic>(1, y.values[k]);
    to += int64_t(k) * nx * p.block;
    for (int32_t i = 0; i < nx; ++i, to += p.block) interpolate2<cubic>(p, xs[i], no_y, ty, from, to);
    return;
  }
  const s_pair pz(p, 2, z.values[k]);
  // Each k has a range of results of its own, so threads don't meet: in a grid of 4 by 3 places, k
  // = 2 begins after 24 blocks.
  to += int64_t(k) * nx * ny * p.block;
  for (int32_t j = 0; j < ny; ++j) {
    const s_pair py(p, 1, y.values[p.grid ? j : k]);
    for (int32_t i = 0; i < nx; ++i, to += p.block) interpolate3(p, s_pair(p, 0, xs[i]), py, pz, from, to);
  }
}

template <class T>
void interpolate(const s_interpolation& p, const T* from, T* to) {
  const int32_t parts = p.c[p.n - 1].count;
  const int64_t work = p.work();
  // Costlier parts make smaller portions: a work of 30000 gives 1 + 3 = 4 values at a time.
  run_blocks(parts, int32_t(1 + 100000 / work), int32_t(2 + 200000 / work), [&](int32_t, int32_t k, int32_t count) {
    run_vectors([&] {
      const int32_t end = k + count;
      if (p.cubic > 0) for (; k < end; ++k) interpolate_part<false>(p, k, from, to);
      else for (; k < end; ++k) interpolate_part<true>(p, k, from, to);
    });
  });
}

// The dimensions that are left alone, then those of the grid or of the coordinates.
std::vector<int32_t> result_extents(const s_arg& a, const s_interpolation& p) {
  const c_array_desc& d = *a.args[0]->desc;
  std::vector<int32_t> extents(d.dims.begin(), d.dims.begin() + (d.ndim - p.n));
  const c_data* const x = a.args[1];
  // A scalar coordinate without a grid adds no dimension.
  if (p.grid) for (int k = 0; k < p.n; ++k) extents.push_back(p.c[k].count);
  else if (x->is_array()) extents.insert(extents.end(), x->desc->dims.begin(), x->desc->dims.begin() + x->desc->ndim);
  int64_t count = 1;
  for (int32_t n : extents) {
    count *= n;
    // Tested after each factor, so the product of 64 bits can't overflow before it is noticed.
    if (count > INT32_MAX) throw c_error(err_array_size, 0, INT32_MAX);
  }
  return extents;
}

}  // namespace

void sf_interpolate(const s_arg& a) {
  c_data* const array = a.args[0];
  array->check_array(s_arg::pos(0));
  array->check_num(s_arg::pos(0));
  // The arguments after the array are the coordinates, so their number decides how many dimensions
  // are interpolated.
  s_interpolation p{a.count - 1};
  for (int k = 0; k < p.n; ++k) {
    a.args[k + 1]->check_def(s_arg::pos(k + 1));
    a.args[k + 1]->check_pod(s_arg::pos(k + 1));
  }
  read_missing(a, k_missing, array->type, p.missing);
  p.cubic = cubic_parameter(a.key(k_cubic), s_arg::key_pos(k_cubic));
  p.grid = p.n > 1 && a.key_set(k_grid);

  const c_array_desc& d = *array->desc;
  if (int(d.ndim) < p.n) throw c_error(err_invalid_dimension, s_arg::pos(0), int(d.ndim));
  c_auto_mem<8> memory[3];
  for (int k = 0; k < p.n; ++k) {
    c_data* const v = a.args[k + 1];
    // The last p.n dimensions are meant: with 3 dimensions and 2 coordinates, x belongs to
    // dimension 1 and y to dimension 2.
    const unsigned dimension = d.ndim - p.n + k;
    p.c[k] = {{d.extent(dimension), d.fac(dimension)}, v->nelem(),
              static_cast<const double*>(arg_same(v->type, v, c_data::DOUBLE, 8, memory[k]))};
    if (k && !p.grid && p.c[k].count != p.c[k - 1].count) throw c_error(err_size_mismatch, s_arg::pos(k + 1));
  }
  // The stride of the first interpolated dimension is the number of elements in those before it.
  p.block = p.c[0].axis.stride;

  const std::vector<int32_t> extents = result_extents(a, p);
  // Happens when every dimension is interpolated at a single scalar place.
  if (extents.empty()) a.result->create_scalar(array->type);
  else a.result->create_array(array->type, unsigned(extents.size()), extents.data(), c_data::no_zero);
  with_type(array->type, [&](auto e) {
    using T = decltype(e);
    if constexpr (!std::is_same_v<T, std::string>) interpolate(p, array->elems<T>(), a.result->elems<T>());
  });
}

}  // namespace tq
