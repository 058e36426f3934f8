// The transform works on several sequences at once, side by side in the lanes of vectors. Each pass reads one buffer
// and writes the other so that the results come out in their natural order. A long sequence is treated as a table: the
// first passes work on its columns, the others on its rows.
#include "builtins/signal/tq_fft.h"
#include <algorithm>
#include <cmath>
#include <vector>
#include "builtins/tq_wide.h"
#include "core/tq_thread.h"
#include "core/tq_util.h"

namespace tq {

namespace {

template <class R> constexpr int lanes = 32 / sizeof(R);
template <class R> struct s_vector { typedef R type __attribute__((vector_size(32))); };

// A complex number, or one in each lane.
template <class V>
struct s_complex {
  V re, im;
  friend s_complex operator+(const s_complex& a, const s_complex& b) { return {a.re + b.re, a.im + b.im}; }
  friend s_complex operator-(const s_complex& a, const s_complex& b) { return {a.re - b.re, a.im - b.im}; }
  friend s_complex operator*(const s_complex& a, const s_complex& b) {
    return {a.re * b.re - a.im * b.im, a.im * b.re + a.re * b.im};
  }
};
template <class R> using t_value = s_complex<typename s_vector<R>::type>;

// As many numbers, in double precision.
template <class R>
struct s_exact {
  double re[lanes<R>], im[lanes<R>];

  t_value<R> rounded() const {
    t_value<R> v;
    for (int k = 0; k < lanes<R>; ++k) v.re[k] = R(re[k]);
    for (int k = 0; k < lanes<R>; ++k) v.im[k] = R(im[k]);
    return v;
  }
  void turn(const s_exact& by) {
    for (int k = 0; k < lanes<R>; ++k) {
      const double x = re[k];
      re[k] = x * by.re[k] - im[k] * by.im[k];
      im[k] = im[k] * by.re[k] + x * by.im[k];
    }
  }
};

// The factors in the order of their passes: those whose squares divide n stand on both sides of the others.
std::vector<int32_t> factors_of(int32_t n) {
  std::vector<int32_t> f;
  for (; n % 16 == 0; n /= 16) f.push_back(4);
  for (int64_t j = 3; j == 3 || j * j <= n; j += 2)
    for (; n % (j * j) == 0; n /= int32_t(j * j)) f.push_back(int32_t(j));
  if (n > 4 && n % 4 == 0) {
    f.push_back(2);
    n /= 4;
  }
  const size_t squares = f.size();
  if (n == 4) {
    f.push_back(4);
    n = 1;
  }
  for (int32_t j = 2; n > 1; ++j)
    if (n % j == 0) {
      f.push_back(j);
      n /= j;
    }
  for (size_t i = squares; i > 0; --i) f.push_back(f[i - 1]);
  return f;
}

// Combines `factor` values into as many, which are then turned by multiples of an angle that grows with their place.
template <class R>
struct s_pass {
  int32_t factor;
  int32_t rest;  // length of the sequences that are left to transform afterwards
  std::vector<double> c, s;  // cosine and sine of the angle at each place, and a few more for lanes beyond the end
  std::vector<s_complex<R>> roots;  // of 1, for factors without a formula of their own
};

template <class R>
struct s_plan {
  bool forward;
  R sin120, sin72, cos72, sin144, cos144;
  std::vector<s_pass<R>> passes;

  explicit s_plan(const s_fft_line& line);

private:
  // Angles come from one another, so that their errors grow with the length: all have double precision.
  void make_angles(s_pass<R>& p, double half_angle);
  void make_roots(s_pass<R>& p, double angle);
};

template <class R>
s_plan<R>::s_plan(const s_fft_line& line) : forward(line.forward) {
  // In single precision, too, these are the sines and cosines of the rounded angles.
  constexpr bool single = sizeof(R) == 4;
  const R sign = forward ? -1 : 1;
  sin120 = sign * (single ? R(0.86602539f) : R(0.8660254037844387));
  sin72 = sign * (single ? R(0.95105654f) : R(0.9510565162951535));
  cos72 = single ? R(0.30901697f) : R(0.30901699437494745);
  cos144 = cos72 * cos72 - sin72 * sin72;
  sin144 = 2 * cos72 * sin72;

  const double turn = sign * 2 * M_PI;
  int32_t length = line.n;
  for (int32_t f : factors_of(line.n)) {
    s_pass<R>& p = passes.emplace_back();
    p.factor = f;
    p.rest = length / f;
    if (p.rest > 1) make_angles(p, turn / 2 / length);
    if (f > 5) make_roots(p, turn / f);
    length = p.rest;
  }
}

template <class R>
void s_plan<R>::make_angles(s_pass<R>& p, double half_angle) {
  const double sine = std::sin(half_angle);
  const double cd = 2 * (sine * sine), sd = std::sin(2 * half_angle);
  p.c.resize(p.rest + lanes<R>);
  p.s.resize(p.rest + lanes<R>);
  double c = 1, s = 0;
  // Each angle comes from the one before it, with a correction of the length.
  const auto advance = [&] {
    const double x = c - (cd * c + sd * s), y = (sd * c - cd * s) + s, length = 2 - (x * x + y * y);
    c = length * x;
    s = length * y;
  };
  const int32_t last = p.factor == 2 ? p.rest / 2 : p.rest - 1;
  for (int32_t i = 1; i <= last; ++i) {
    if (i > 1 || p.factor == 4) {
      advance();
    } else {
      c = 1 - cd;
      s = sd;
    }
    p.c[i] = c;
    p.s[i] = s;
  }
  for (int32_t i = last + 1; i < p.rest; ++i) {
    p.c[i] = -p.c[p.rest - i];
    p.s[i] = p.s[p.rest - i];
  }
}

template <class R>
void s_plan<R>::make_roots(s_pass<R>& p, double angle) {
  const int32_t k = p.factor;
  const double c = std::cos(angle), s = std::sin(angle);
  p.roots.resize(k + 1);
  p.roots[k] = {1, 0};
  s_complex<double> r{1, 0};
  for (int32_t j = 1, q = k - 1; j <= q; ++j, --q) {
    r = {r.re * c - r.im * s, r.re * s + r.im * c};
    p.roots[j] = {R(r.re), R(r.im)};
    p.roots[q] = {R(r.re), R(-r.im)};
  }
}

// ---- the formulas for small factors: v[k] becomes the kth result ----

template <class R> struct s_radix2 {
  static constexpr int factor = 2;
  static void combine(const s_plan<R>&, t_value<R>* v) {
    const t_value<R> d = v[0] - v[1];
    v[0] = v[0] + v[1];
    v[1] = d;
  }
};

template <class R> struct s_radix3 {
  static constexpr int factor = 3;
  static void combine(const s_plan<R>& plan, t_value<R>* v) {
    const t_value<R> sum = v[1] + v[2], difference = v[1] - v[2];
    const t_value<R> a{R(-0.5) * sum.re + v[0].re, R(-0.5) * sum.im + v[0].im};
    const t_value<R> b{difference.re * plan.sin120, difference.im * plan.sin120};
    v[0] = v[0] + sum;
    v[1] = {a.re - b.im, a.im + b.re};
    v[2] = {a.re + b.im, a.im - b.re};
  }
};

template <class R> struct s_radix4 {
  static constexpr int factor = 4;
  static void combine(const s_plan<R>& plan, t_value<R>* v) {
    const t_value<R> a = v[0] + v[2], b = v[0] - v[2], c = v[1] + v[3], d = v[1] - v[3];
    v[0] = a + c;
    v[2] = a - c;
    const t_value<R> left{b.re - d.im, b.im + d.re}, right{b.re + d.im, b.im - d.re};
    v[1] = plan.forward ? right : left;
    v[3] = plan.forward ? left : right;
  }
};

template <class R> struct s_radix5 {
  static constexpr int factor = 5;
  static void combine(const s_plan<R>& p, t_value<R>* v) {
    const t_value<R> a = v[0], kp = v[1] + v[4], km = v[1] - v[4], jp = v[2] + v[3], jm = v[2] - v[3];
    v[0] = a + kp + jp;
    t_value<R> x{kp.re * p.cos72 + jp.re * p.cos144 + a.re, kp.im * p.cos72 + jp.im * p.cos144 + a.im};
    t_value<R> y{km.re * p.sin72 + jm.re * p.sin144, km.im * p.sin72 + jm.im * p.sin144};
    v[1] = {x.re - y.im, x.im + y.re};
    v[4] = {x.re + y.im, x.im - y.re};
    x = {kp.re * p.cos144 + jp.re * p.cos72 + a.re, kp.im * p.cos144 + jp.im * p.cos72 + a.im};
    y = {km.re * p.sin144 - jm.re * p.sin72, km.im * p.sin144 - jm.im * p.sin72};
    v[2] = {x.re - y.im, x.im + y.re};
    v[3] = {x.re + y.im, x.im - y.re};
  }
};

// ---- passes over the sequences in the lanes ----

// Lane k holds a sequence of its own, or the values of column `column` + k of a table with more than one column.
template <class R>
struct s_lanes {
  const s_plan<R>& plan;
  int32_t columns = 1, column = 0;
  t_value<R>* scratch = nullptr;  // for factors without a formula: as many values as the factor
};

// The turns at place i of a pass. Where the angle is zero the values stay as they are.
template <class R>
struct s_turn {
  s_exact<R> exact;
  t_value<R> angle;
  int unturned;  // lane, or -1

  s_turn(const s_pass<R>& p, const s_lanes<R>& l, int32_t i) {
    const int64_t at = int64_t(i) * l.columns + l.column;
    unturned = at ? -1 : 0;
    for (int k = 0; k < lanes<R>; ++k) {
      exact.re[k] = p.c[at + (l.columns > 1 ? k : 0)];
      exact.im[k] = p.s[at + (l.columns > 1 ? k : 0)];
    }
    angle = exact.rounded();
  }
  void operator()(const t_value<R>& by, t_value<R>& v) const {
    const t_value<R> turned = by * v;
    if (unturned < 0) {
      v = turned;
    } else {
      const R re = v.re[0], im = v.im[0];
      v = turned;
      v.re[0] = re;
      v.im[0] = im;
    }
  }
};

// `done` transforms of shorter sequences lie side by side in `from`; those in `to` are longer by the factor.
template <class Radix, class R>
void run_pass(const s_pass<R>& p, const s_lanes<R>& l, int64_t done, int64_t rest, const t_value<R>* from,
              t_value<R>* to) {
  constexpr int f = Radix::factor;
  int32_t i = 0;
  if (l.columns == 1) {
    for (int64_t q = 0; q < done; ++q) {
      t_value<R> v[f];
#pragma GCC unroll 5
      for (int k = 0; k < f; ++k) v[k] = from[q + done * rest * k];
      Radix::combine(l.plan, v);
#pragma GCC unroll 5
      for (int k = 0; k < f; ++k) to[q + done * k] = v[k];
    }
    i = 1;
  }
  for (; i < rest; ++i) {
    const s_turn<R> turn(p, l, i);
    t_value<R> by[f];
    by[1] = turn.angle;
#pragma GCC unroll 5
    for (int k = 2; k < f; ++k) by[k] = turn.angle * by[k - 1];
    const t_value<R>* const x = from + done * i;
    t_value<R>* const y = to + done * f * i;
    for (int64_t q = 0; q < done; ++q) {
      t_value<R> v[f];
#pragma GCC unroll 5
      for (int k = 0; k < f; ++k) v[k] = x[q + done * rest * k];
      Radix::combine(l.plan, v);
      y[q] = v[0];
#pragma GCC unroll 5
      for (int k = 1; k < f; ++k) {
        turn(by[k], v[k]);
        y[q + done * k] = v[k];
      }
    }
  }
}

// One result of an odd factor after the other, from the sums and differences of the values that lie opposite.
template <class R>
void combine_odd(const s_pass<R>& p, const t_value<R>* x, int64_t x_step, t_value<R>* y, int64_t y_step,
                 t_value<R>* scratch) {
  const int32_t f = p.factor, half = f / 2;
  t_value<R>*const sums = scratch, *const differences = scratch + half;
  t_value<R> all = x[0];
  for (int32_t i = 0; i < half; ++i) {
    const t_value<R> a = x[(i + 1) * x_step], b = x[(f - 1 - i) * x_step];
    sums[i] = a + b;
    differences[i] = a - b;
    all = sums[i] + all;
  }
  y[0] = all;
  for (int32_t j = 1; j <= half; ++j) {
    t_value<R> a = x[0], b{};
    for (int32_t i = 0, at = j; i < half; ++i) {
      const s_complex<R> root = p.roots[at];
      a = {sums[i].re * root.re + a.re, sums[i].im * root.re + a.im};
      b = {differences[i].re * root.im + b.re, differences[i].im * root.im + b.im};
      at += j;
      if (at > f) at -= f;
    }
    y[j * y_step] = {a.re - b.im, a.im + b.re};
    y[(f - j) * y_step] = {a.re + b.im, a.im - b.re};
  }
}

template <class R>
void run_odd_pass(const s_pass<R>& p, const s_lanes<R>& l, int64_t done, int64_t rest, const t_value<R>* from,
                  t_value<R>* to) {
  for (int32_t i = 0; i < rest; ++i) {
    t_value<R>* const y = to + done * p.factor * i;
    for (int64_t q = 0; q < done; ++q)
      combine_odd(p, from + done * i + q, done * rest, y + q, done, l.scratch);
    if (l.columns == 1 && !i) continue;
    const s_turn<R> turn(p, l, i);
    s_exact<R> by = turn.exact;  // errors grow with the factor
    for (int32_t k = 1; k < p.factor; ++k, by.turn(turn.exact)) {
      const t_value<R> angle = by.rounded();
      for (int64_t q = 0; q < done; ++q) turn(angle, y[q + done * k]);
    }
  }
}

// The passes from `first` to before `last`, over sequences of n values. Returns the buffer with the results.
template <class R>
t_value<R>* run_passes(const s_lanes<R>& l, size_t first, size_t last, int64_t n, t_value<R>* from, t_value<R>* to) {
  int64_t done = 1;
  for (size_t i = first; i < last; ++i) {
    const s_pass<R>& p = l.plan.passes[i];
    const int64_t rest = n / done / p.factor;
    switch (p.factor) {
      case 2: run_pass<s_radix2<R>>(p, l, done, rest, from, to); break;
      case 3: run_pass<s_radix3<R>>(p, l, done, rest, from, to); break;
      case 4: run_pass<s_radix4<R>>(p, l, done, rest, from, to); break;
      case 5: run_pass<s_radix5<R>>(p, l, done, rest, from, to); break;
      default: run_odd_pass(p, l, done, rest, from, to);
    }
    done *= p.factor;
    std::swap(from, to);
  }
  return from;
}

// ---- between memory and lanes ----

// Where sequences lie: their first values, and from each value to the next one. After `group` sequences comes a gap.
struct s_layout {
  int64_t begin, next, step;
  int64_t group = INT64_MAX, next_group = 0;

  int64_t place(int64_t k) const { return begin + k / group * next_group + k % group * next; }
};

// The places of up to eight sequences.
struct s_places {
  int64_t begin[8], step;
  int used;

  s_places(const s_layout& l, int64_t first, int used) : step(l.step), used(used) {
    for (int k = 0; k < used; ++k) begin[k] = l.place(first + k);
  }
  bool fill(int lanes) const { return used == lanes && begin[lanes - 1] - begin[0] == lanes - 1; }
};

template <class R>
void load(const std::complex<R>* data, const s_places& at, int64_t n, t_value<R>* v) {
  constexpr int w = lanes<R>;
  if (at.fill(w)) {
    const R* x = reinterpret_cast<const R*>(data + at.begin[0]);
    for (int64_t i = 0; i < n; ++i, x += 2 * at.step)
      for (int k = 0; k < w; ++k) {
        v[i].re[k] = x[2 * k];
        v[i].im[k] = x[2 * k + 1];
      }
    return;
  }
  for (int64_t i = 0; i < n; ++i)
    for (int k = 0; k < w; ++k) {
      const std::complex<R> x = data[at.begin[k < at.used ? k : 0] + i * at.step];
      v[i].re[k] = x.real();
      v[i].im[k] = x.imag();
    }
}

template <class R>
void store(const t_value<R>* v, int64_t n, R scale, std::complex<R>* data, const s_places& at) {
  constexpr int w = lanes<R>;
  if (at.fill(w)) {
    R* x = reinterpret_cast<R*>(data + at.begin[0]);
    for (int64_t i = 0; i < n; ++i, x += 2 * at.step)
      for (int k = 0; k < w; ++k) {
        x[2 * k] = v[i].re[k] * scale;
        x[2 * k + 1] = v[i].im[k] * scale;
      }
    return;
  }
  for (int64_t i = 0; i < n; ++i)
    for (int k = 0; k < at.used; ++k) data[at.begin[k] + i * at.step] = {v[i].re[k] * scale, v[i].im[k] * scale};
}

// Sends `count` sequences of n values through the passes from `first` to before `last`.
template <class R>
struct s_job {
  const s_plan<R>& plan;
  size_t first, last;
  int64_t n, count;
  bool columns;  // whether the sequences are the columns of a table
  const std::complex<R>* from;
  s_layout from_layout;
  std::complex<R>* to;
  s_layout to_layout;
  R scale;

  void run() const;

private:
  void run_group(int32_t group, t_value<R>* buffer) const;
};

template <class R>
void s_job<R>::run() const {
  int64_t buffer_size = 2 * n;
  for (size_t i = first; i < last; ++i)
    if (plan.passes[i].factor > 5) buffer_size = std::max(buffer_size, 2 * n + plan.passes[i].factor);
  const auto groups = int32_t((count - 1) / lanes<R> + 1);
  const int32_t parts = n * count < 20000 ? 1 : std::min(groups, pool_threads());
  // Workers take no memory of their own, so that nothing can fail halfway.
  c_auto_mem<16> memory;
  auto* const buffers = static_cast<t_value<R>*>(memory.alloc(size_t(buffer_size) * parts * sizeof(t_value<R>)));
  run_blocks(groups, (groups - 1) / parts + 1, parts > 1 ? 2 : INT32_MAX, [&](int32_t part, int32_t group, int32_t n) {
    run_vectors([&] {
      for (int32_t end = group + n; group < end; ++group) run_group(group, buffers + buffer_size * part);
    });
  });
}

template <class R>
void s_job<R>::run_group(int32_t group, t_value<R>* buffer) const {
  const int64_t begin = int64_t(group) * lanes<R>;
  const int used = int(std::min<int64_t>(lanes<R>, count - begin));
  s_lanes<R> l{plan};
  if (columns) {
    l.columns = int32_t(count);
    l.column = int32_t(begin);
  }
  l.scratch = buffer + 2 * n;
  load(from, s_places(from_layout, begin, used), n, buffer);
  store(run_passes(l, first, last, n, buffer, buffer + n), n, scale, to, s_places(to_layout, begin, used));
}

// The number of first passes that make the table closest to a square, and its rows.
template <class R>
size_t split(const s_plan<R>& plan, int64_t n, int64_t& rows) {
  size_t passes = 1;
  rows = plan.passes[0].factor;
  for (; rows * plan.passes[passes].factor <= n / rows; ++passes) rows *= plan.passes[passes].factor;
  return passes;
}

// ---- lengths with a large prime factor, whose pass would take time that grows with its square ----

bool has_large_factor(int32_t n) {
  for (int32_t j = 2; j <= 500 && n > 1; ++j)
    while (n % j == 0) n /= j;
  return n > 1;
}

// The shortest length of at least n for which the passes are fast.
int32_t fast_length(int64_t n) {
  int64_t best = INT64_MAX;
  for (const int64_t factor : {4, 5, 6}) {
    int64_t length = factor;
    while (length < n) length *= 2;
    best = std::min(best, length);
  }
  if (best > INT32_MAX) throw c_error(err_too_many_elements);
  return int32_t(best);
}

// As j * k is half of j^2 + k^2 - (k - j)^2, the transform is a convolution with a chirp, between products with it.
template <class R>
void transform_by_chirp(const s_fft_line& line, std::complex<R>* data, R scale) {
  using t_number = std::complex<double>;
  const int32_t n = line.n, length = fast_length(2 * int64_t(n) - 1);
  // Short sequences go together.
  const int64_t sequences = line.count / n, group = std::clamp<int64_t>((1 << 18) / length, 1, sequences);
  c_auto_mem<16> memory;
  auto* const chirp = static_cast<t_number*>(memory.alloc((n + (1 + group) * length) * sizeof(t_number)));
  t_number *const wave = chirp + n, *const room = wave + length;
  std::fill(wave + n, wave + length, t_number(0));
  for (int64_t j = 0; j < n; ++j) {
    const double half_turns = double(j * j % (int64_t(2) * n)) / n;
    chirp[j] = std::polar(1.0, (line.forward ? -M_PI : M_PI) * half_turns);
    wave[j] = wave[j ? length - j : 0] = std::conj(chirp[j]);
  }
  fft(s_fft_line{length, 1, length, true}, wave, 1.0 / length);

  for (int64_t first = 0; first < sequences; first += group) {
    const int64_t used = std::min(group, sequences - first);
    const s_fft_line lines{length, 1, length * used, true}, back{length, 1, length * used, false};
    const auto each = [&](auto&& f) {
      for (int64_t i = 0; i < used; ++i) {
        const int64_t k = first + i;
        f(data + k / line.inner * n * line.inner + k % line.inner, room + i * length);
      }
    };
    each([&](const std::complex<R>* x, t_number* y) {
      for (int32_t j = 0; j < n; ++j) y[j] = t_number(x[j * line.inner]) * chirp[j];
      std::fill(y + n, y + length, t_number(0));
    });
    fft(lines, room, 1.0);
    each([&](const std::complex<R>*, t_number* y) {
      for (int32_t j = 0; j < length; ++j) y[j] *= wave[j];
    });
    fft(back, room, 1.0);
    each([&](std::complex<R>* x, const t_number* y) {
      for (int32_t j = 0; j < n; ++j) x[j * line.inner] = std::complex<R>(y[j] * chirp[j] * double(scale));
    });
  }
}

}  // namespace

template <class R>
void fft(const s_fft_line& line, std::complex<R>* data, R scale) {
  if (has_large_factor(line.n)) return transform_by_chirp(line, data, scale);
  const s_plan<R> plan(line);
  const int64_t n = line.n, inner = line.inner, sequences = line.count / n;
  const size_t passes = plan.passes.size();
  constexpr int64_t longest = 4096;  // whose buffers stay in the cache
  if (passes == 1 || (sequences >= lanes<R> && n <= longest)) {
    const s_layout all{0, 1, inner, inner, n * inner};
    return s_job<R>{plan, 0, passes, n, sequences, false, data, all, data, all, scale}.run();
  }
  int64_t rows;
  const size_t columns_done = split(plan, n, rows);
  const int64_t columns = n / rows;
  c_auto_mem<16> memory;
  auto* const table = static_cast<std::complex<R>*>(memory.alloc(size_t(n) * sizeof(std::complex<R>)));
  for (int64_t k = 0; k < sequences; ++k) {
    const int64_t begin = k / inner * n * inner + k % inner;
    s_job<R>{plan, 0, columns_done, rows, columns, true, data, {begin, inner, inner * columns}, table,
             {0, 1, columns}, 1}.run();
    s_job<R>{plan, columns_done, passes, columns, rows, false, table, {0, columns, 1}, data,
             {begin, inner, inner * rows}, scale}.run();
  }
}

template void fft(const s_fft_line&, std::complex<float>*, float);
template void fft(const s_fft_line&, std::complex<double>*, double);

}  // namespace tq
