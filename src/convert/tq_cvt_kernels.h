// The table of element conversions: for each pair of convertible types the same rule for one element, for many, and for
// the worker pool.
#pragma once
#include "core/tq_data.h"
#include "core/tq_thread.h"

namespace tq {

constexpr int n_convertible = 13;  // the types from BYTE to STRING

struct s_cvt_kernels {
  void (*one)(const void* src, void* dst);
  void (*many)(int n, const void* src, void* dst);
  t_kernel chunk;
};
extern const s_cvt_kernels cvt_table[n_convertible][n_convertible];  // [from][to]

inline const s_cvt_kernels* cvt_kernels(c_data::e_type from, c_data::e_type to) {
  return from < n_convertible && to < n_convertible ? &cvt_table[from][to] : nullptr;
}

}  // namespace tq
