// ROBERTS: the edges of an image, from the differences across each square of four pixels.
#include "builtins/image/tq_edges.h"

namespace tq {

namespace {

struct s_roberts {
  static constexpr int first = 0;
  template <class F>
  static auto edge(F at) {
    return size_of(at(0, 0) - at(1, 1)) + size_of(at(1, 0) - at(0, 1));
  }
};

}  // namespace

void sf_roberts(const s_arg& a) { find_edges<s_roberts>(a); }

}  // namespace tq
