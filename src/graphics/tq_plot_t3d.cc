// The matrices through which drawings are seen.
#include <algorithm>
#include <cmath>

#include "graphics/tq_plot.h"

namespace tq {

// Row-major product a times b. The result must not overlap either input, since entries are still
// read after others are written.
void c_plot_t3d::mm(const double* a, const double* b, double* out) {
  for (int r = 0; r < 4; ++r)
    for (int c = 0; c < 4; ++c)
      out[4 * r + c] = a[4 * r] * b[c] + a[4 * r + 1] * b[4 + c] + a[4 * r + 2] * b[8 + c] + a[4 * r + 3] * b[12 + c];
}

void c_plot_t3d::reset() { *this = c_plot_t3d(); }

// The operation is multiplied from the left, so it acts on points after all that the matrix did
// before.
void c_plot_t3d::compose(const double* operation) {
  double before[16];
  std::copy_n(m_matrix, 16, before);
  mm(operation, before, m_matrix);
}

void c_plot_t3d::translate(double tx, double ty, double tz) {
  const double m[] = {1, 0, 0, tx, 0, 1, 0, ty, 0, 0, 1, tz, 0, 0, 0, 1};
  compose(m);
}

void c_plot_t3d::scale(double sx, double sy, double sz) {
  const double m[] = {sx, 0, 0, 0, 0, sy, 0, 0, 0, 0, sz, 0, 0, 0, 0, 1};
  compose(m);
}

// An angle of 0 leaves the matrix as it is, to the last bit.
void c_plot_t3d::rotate(double ax, double ay, double az) {
  if (ax != 0) {
    const double s = std::sin(ax), c = std::cos(ax), m[] = {1, 0, 0, 0, 0, c, -s, 0, 0, s, c, 0, 0, 0, 0, 1};
    compose(m);
  }
  if (ay != 0) {
    const double s = std::sin(ay), c = std::cos(ay), m[] = {c, 0, s, 0, 0, 1, 0, 0, -s, 0, c, 0, 0, 0, 0, 1};
    compose(m);
  }
  if (az != 0) {
    const double s = std::sin(az), c = std::cos(az), m[] = {c, -s, 0, 0, s, c, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    compose(m);
  }
}

void c_plot_t3d::fit_cube() {
  double low[3], extent[3];
  for (int axis = 0; axis < 3; ++axis) {
    double high = 0;
    // The bits of the number are x, y and z: corner 5 is (1, 0, 1).
    for (int corner = 0; corner < 8; ++corner) {
      const auto row = [&](int r) {
        const double* m = m_matrix + 4 * r;
        return m[0] * (corner & 1) + m[1] * (corner >> 1 & 1) + m[2] * (corner >> 2 & 1) + m[3];
      };
      const double v = row(axis) / row(3);
      low[axis] = corner ? std::min(low[axis], v) : v;
      high = corner ? std::max(high, v) : v;
    }
    // A flat axis counts as 1, which keeps the division below finite.
    extent[axis] = high == low[axis] ? 1 : high - low[axis];
  }
  // The low end must reach 0 first, as scaling then leaves it there. With low -0.707 and extent
  // 1.414, the axis ends up as 0 to 1.
  translate(-low[0], -low[1], -low[2]);
  scale(1 / extent[0], 1 / extent[1], 1 / extent[2]);
}

void c_plot_t3d::view(double ax, double az) {
  constexpr double degree = 0.017453292519943295;
  reset();
  translate(-0.5, -0.5, -0.5);
  // The x turn comes first and brings the z axis upright, so az turns the cube about its own z
  // axis.
  rotate(-M_PI / 2, az * degree, 0);
  // A call of its own, because the tilt must follow the turn by az.
  rotate(ax * degree, 0, 0);
  fit_cube();
}

}  // namespace tq
