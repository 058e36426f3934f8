// Reordered copies. Where the result's rows are the source's columns, square tiles are copied, so that each line of the
// cache is read and written as a whole.
#include "builtins/array/tq_reorder.h"
#include <cstdlib>
#include "core/tq_thread.h"
#include "subscript/tq_copy.h"

namespace tq {

namespace {

struct s_walk {
  const c_array_desc* shape;
  const int64_t* steps;
  unsigned column;  // dimension of the result that walks through neighbours in the source
};

// Where block number k of all dimensions but the first and the column begins, in the source and in the result.
void block_start(const s_walk& w, int64_t k, int64_t& from, int64_t& to) {
  from = to = 0;
  for (unsigned i = 1; i < w.shape->ndim; ++i) {
    if (i == w.column) continue;
    const int64_t at = k % w.shape->extent(i);
    k /= w.shape->extent(i);
    from += at * w.steps[i];
    to += at * w.shape->fac(i);
  }
}

template <class T>
void copy_tiles(const T* source, const s_walk& w, T* result) {
  constexpr int side = std::max<int>(16, 64 / sizeof(T));
  const c_array_desc& d = *w.shape;
  const int32_t width = d.extent(0), height = d.extent(w.column);
  const int64_t across = w.steps[0], along = w.steps[w.column], row = d.fac(w.column);
  const auto copy_tile = [&](const T* from, T* to, int32_t n, int32_t h) {
    T tile[side][side];
    for (int32_t i = 0; i < n; ++i) {
      __builtin_prefetch(from + (i + side) * across);  // for the tile on the right
      for (int32_t j = 0; j < h; ++j) tile[j][i] = from[i * across + j * along];
    }
    for (int32_t j = 0; j < h; ++j) std::copy_n(tile[j], n, to + j * row);
  };

  // The work is shared out in patches, whose tiles are copied column by column.
  const int32_t patch_width = std::min(width, 64 * side), patch_height = std::min(height, 8 * side);
  const int32_t columns = (width - 1) / patch_width + 1, patches = ((height - 1) / patch_height + 1) * columns;
  const int64_t blocks = d.nelem / width / height;
  const int32_t limit = 100000 / (patch_width * patch_height) + 2;
  run_blocks(int32_t(blocks * patches), 1, limit, [&](int32_t number, int32_t, int32_t) {
    int64_t from, to;
    block_start(w, number / patches, from, to);
    const int32_t left = number % columns * patch_width, right = std::min(width, left + patch_width);
    const int32_t top = number % patches / columns * patch_height, bottom = std::min(height, top + patch_height);
    for (int32_t x = left; x < right; x += side)
      for (int32_t y = top; y < bottom; y += side)
        copy_tile(source + from + x * across + y * along, result + to + y * row + x, std::min(side, right - x),
                  std::min(side, bottom - y));
  });
}

// The dimension that makes tiles worth while, or 0.
unsigned find_column(const c_array_desc& shape, const int64_t* steps) {
  if (std::abs(steps[0]) == 1) return 0;
  for (unsigned k = 1; k < shape.ndim; ++k)
    if (std::abs(steps[k]) == 1 && shape.extent(k) > 1) return k;
  return 0;
}

// Calls f with a plain element of this size.
template <class F>
void with_size(int size, F&& f) {
  switch (size) {
    case 1: return f(uint8_t());
    case 2: return f(uint16_t());
    case 4: return f(uint32_t());
    case 8: return f(uint64_t());
    default: return f(std::complex<double>());
  }
}

}  // namespace

void transpose(int elem_size, const void* source, int32_t width, int32_t height, void* result) {
  with_size(elem_size, [&](auto e) {
    using T = decltype(e);
    const T* const from = static_cast<const T*>(source);
    T* const to = static_cast<T*>(result);
    if (int64_t(width) * height <= 256) {
      for (int32_t x = 0; x < width; ++x)
        for (int32_t y = 0; y < height; ++y) to[x * height + y] = from[y * width + x];
      return;
    }
    const int32_t extents[] = {height, width};
    const int64_t steps[] = {width, 1};
    c_array_desc shape;
    shape.reform(2, extents, width * height);
    copy_tiles(from, {&shape, steps, 1}, to);
  });
}

void reorder(const c_data* source, int64_t first, const int64_t* steps, const c_array_desc& shape, c_data* result) {
  c_data::e_type t;
  unsigned sid;
  const c_struct_desc* layout;
  int size;
  source->get_type_info(t, sid, layout, size);
  result->create_array(t, sid, layout, &shape, c_data::no_zero);

  const unsigned char* from = source->elems<unsigned char>() + first * size;
  const s_walk walk{&shape, steps, c_data::ms_types[t].is_plain ? find_column(shape, steps) : 0};
  if (walk.column)
    return with_size(size, [&](auto e) {
      using T = decltype(e);
      copy_tiles(reinterpret_cast<const T*>(from), walk, result->elems<T>());
    });
  boost::container::small_vector<s_axis, 8> axes;
  for (unsigned k = 0; k < shape.ndim; ++k) axes.push_back({shape.extent(k), 0, steps[k] * size});
  copy_elements(s_copy::read, {t, sid, size, layout ? layout->plain_copy : 0, const_cast<unsigned char*>(from),
                               result->elems<unsigned char>(), axes.data(), int(axes.size())});
}

}  // namespace tq
