// SOBEL: the edges of an image, from the differences across the eight neighbours of each pixel.
#include "builtins/image/tq_edges.h"

namespace tq {

namespace {

struct s_sobel {
  static constexpr int first = 1;
  template <class F>
  static auto edge(F at) {
    const auto left = at(-1, -1) + 2 * at(-1, 0) + at(-1, 1), right = at(1, -1) + 2 * at(1, 0) + at(1, 1);
    const auto above = at(-1, -1) + 2 * at(0, -1) + at(1, -1), below = at(-1, 1) + 2 * at(0, 1) + at(1, 1);
    return size_of(left - right) + size_of(below - above);
  }
};

}  // namespace

void sf_sobel(const s_arg& a) { find_edges<s_sobel>(a); }

}  // namespace tq
