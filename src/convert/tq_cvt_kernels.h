// The table of element conversions: for each pair of convertible types one kernel for each way in which source and
// result may lie in memory. All of them apply the same rule to an element.
#pragma once
#include "core/tq_data.h"
#include "core/tq_thread.h"

namespace tq {

constexpr int n_convertible = 13;  // the types from BYTE to STRING

struct s_cvt_kernels {
  void (*one)(const void* src, void* dst);
  void (*aa)(int n, const void* src, void* dst);                     // contiguous both
  void (*pa)(int n, const void* const* src, void* dst);              // gathered by addresses
  void (*ap)(int n, const void* src, void* const* dst);              // scattered to addresses
  void (*pp)(int n, const void* const* src, void* const* dst);
  t_kernel chunk;                                                    // aa for the worker pool
};
extern const s_cvt_kernels cvt_table[n_convertible][n_convertible];  // [from][to]

inline const s_cvt_kernels* cvt_kernels(c_data::e_type from, c_data::e_type to) {
  return from < n_convertible && to < n_convertible ? &cvt_table[from][to] : nullptr;
}

}  // namespace tq
