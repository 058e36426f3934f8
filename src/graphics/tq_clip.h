// Cuts lines and polygons to a rectangle. Coordinates of drawings may be any numbers, those of devices are whole and
// small: what lies far outside is cut in double precision before it is converted.
#pragma once
#include <algorithm>
#include <cmath>
#include <vector>

namespace tq {

struct s_point {
  double x, y;
};
struct s_box {
  double x0, y0, x1, y1;
  bool holds(double x, double y) const { return x >= x0 && x <= x1 && y >= y0 && y <= y1; }
};

// False when none of the line lies inside, or an end isn't finite. Ends that lie inside stay exactly as they are.
inline bool clip_line(const s_box& box, double& x0, double& y0, double& x1, double& y1) {
  if (box.holds(x0, y0) && box.holds(x1, y1)) return true;
  const double dx = x1 - x0, dy = y1 - y0;
  if (!std::isfinite(dx) || !std::isfinite(dy)) return false;
  double first = 0, last = 1;                             // the part that is left
  const auto cut = [&](double extent, double distance) {  // to one side: its distance from the line's begin
    if (extent == 0) return distance >= 0;
    const double t = distance / extent;
    if (extent < 0)
      first = std::max(first, t);
    else
      last = std::min(last, t);
    return first <= last;
  };
  if (!cut(-dx, x0 - box.x0) || !cut(dx, box.x1 - x0) || !cut(-dy, y0 - box.y0) || !cut(dy, box.y1 - y0)) return false;
  if (last < 1) x1 = x0 + last * dx, y1 = y0 + last * dy;
  if (first > 0) x0 += first * dx, y0 += first * dy;
  // Where coordinates are huge, rounding leaves ends outside.
  for (double* x : {&x0, &x1}) *x = std::clamp(*x, box.x0, box.x1);
  for (double* y : {&y0, &y1}) *y = std::clamp(*y, box.y0, box.y1);
  return true;
}

// Corners that aren't finite, or so far away that differences aren't, are left out.
inline std::vector<s_point> clip_polygon(const s_box& box, int n, const double* x, const double* y) {
  std::vector<s_point> points, all;
  for (int i = 0; i < n; ++i)
    if (std::abs(x[i]) < 1e300 && std::abs(y[i]) < 1e300) points.push_back({x[i], y[i]});
  if (std::all_of(points.begin(), points.end(), [&](const s_point& p) { return box.holds(p.x, p.y); })) return points;
  const auto cut = [&](double s_point::*along, double s_point::*across, double limit, double sign) {
    all.swap(points);
    points.clear();
    for (size_t i = 0; i < all.size(); ++i) {
      const s_point &a = all[i ? i - 1 : all.size() - 1], &b = all[i];
      const double from = sign * (a.*along - limit), to = sign * (b.*along - limit);  // negative: outside
      if ((from < 0) != (to < 0)) {
        s_point& p = points.emplace_back();
        p.*along = limit;
        p.*across = a.*across + (b.*across - a.*across) * (from / (from - to));
      }
      if (to >= 0) points.push_back(b);
    }
  };
  cut(&s_point::x, &s_point::y, box.x0, 1);
  cut(&s_point::x, &s_point::y, box.x1, -1);
  cut(&s_point::y, &s_point::x, box.y0, 1);
  cut(&s_point::y, &s_point::x, box.y1, -1);
  return points;
}

}  // namespace tq
