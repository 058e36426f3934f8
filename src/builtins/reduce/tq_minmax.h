// The smallest and the largest element of a value with their places. Serves MIN, MAX and HISTOGRAM, the scaling of
// images and the ranges of plots.
#pragma once
#include "core/tq_data.h"

namespace tq {

// The extremes of a run of numbers. With skip_nan only finite ones count, unless there are none.
template <class T> struct s_range { T min, max; };
template <class T> s_range<T> minmax(int32_t n, const T* v, bool skip_nan);
extern template s_range<double> minmax(int32_t, const double*, bool);

// The same for a value, whose type the extremes get; places are LONG and count through the whole array. dim 0 stands
// for all elements, else each line along dimension dim (from 1) has its own result. Outputs are new cells, or null.
void minimaxi(const c_data* value, c_data* min, c_data* max, c_data* min_place, c_data* max_place, unsigned dim,
              bool skip_nan);

// The limits of a scale for the numbers of a value. A NaN in front, which would hide the others, counts only if there
// is nothing else.
void find_limits(const c_data* value, c_data* min, c_data* max, bool skip_nan);

}  // namespace tq
