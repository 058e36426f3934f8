// The copy kernels: move elements between selected places and a dense run, or put one element into all places.
#pragma once
#include "subscript/tq_subscript.h"

namespace tq {

struct s_copy {
  enum e_mode { read, store, fill };  // fill: `dense` is the one element

  c_data::e_type type;
  unsigned sid;
  int size;
  int plain;  // structures that may be copied as bytes
  unsigned char* base;
  unsigned char* dense;
  const s_axis* axes;  // the first varies fastest
  int n_axes;
};

// Large copies of plain elements run on the thread pool.
void copy_elements(s_copy::e_mode mode, s_copy c);

}  // namespace tq
