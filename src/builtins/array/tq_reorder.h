// Copies the elements of an array in another order of the dimensions, each walked forwards or backwards. Serves
// TRANSPOSE, ROTATE and the matrices of LAPACK.
#pragma once
#include "core/tq_data.h"

namespace tq {

// The result gets the shape. Its dimension k walks through the source in steps of steps[k] elements; place `first`
// comes first.
void reorder(const c_data* source, int64_t first, const int64_t* steps, const c_array_desc& shape, c_data* result);

// Turns a matrix of plain elements, whose rows become columns.
void transpose(int elem_size, const void* source, int32_t width, int32_t height, void* result);

// The shape of a matrix. One with a single row is a vector, unless it holds structures.
inline c_array_desc matrix_shape(c_data::e_type t, int32_t width, int32_t height) {
  const int32_t extents[] = {width, height};
  c_array_desc shape;
  shape.reform(height == 1 && t != c_data::STRUCT ? 1 : 2, extents, width * height);
  return shape;
}

}  // namespace tq
