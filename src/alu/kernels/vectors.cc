// Finds the functions of SLEEF, and decides which arguments they get.
#include "alu/kernels/vectors.h"
#include <dlfcn.h>
#include <immintrin.h>
#include <algorithm>
#include <cmath>
#include <string>
#include "alu/kernels/angle.h"
#include "alu/kernels/formula.h"
#include "host/tq_late_library.h"

namespace tq::alu::vectors {

using formula::is_between;

namespace {

// SLEEF's functions of one name. Their results depend neither on how many elements are computed at a time nor on the
// others among them.
template <class... X>
struct s_versions {
  // Null means that SLEEF is not used for this name, neither for one number nor for arrays. Both
  // compute and compute_many test this pointer, so they choose alike.
  double (*one)(X...) = nullptr;
  void* many = nullptr;
  // Also tells which signature many has; calling it through the other one would break.
  bool has_eight = __builtin_cpu_supports("avx512f");

  explicit s_versions(const std::string& name) {
    // Opened once for each list of argument types and never closed, so the pointers found stay
    // valid. The processor test comes first because the functions looked up below need these
    // instructions.
    static void* const library =
        __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma") ? dlopen(sleef_file, RTLD_LAZY) : nullptr;
    if (!library) return;
    // For "sin" and eight at a time this looks up Sleef_finz_sind8_u10avx512f.
    const auto find = [&](const char* kind) { return dlsym(library, ("Sleef_finz_" + name + kind).c_str()); };
    many = find(has_eight ? "d8_u10avx512f" : "d4_u10avx2");
    if (many) one = reinterpret_cast<double (*)(X...)>(find("d1_u10purecfma"));
  }
};
template <class F, class... X>
[[gnu::always_inline]] inline const s_versions<X...>& versions() {
  // The lookup by name runs once per F, at the first call; initialization of a local static is
  // safe among threads.
  static const s_versions<X...> v(F::name);
  return v;
}

// Must stay a multiple of 8: whole vectors then never reach past a buffer of this size.
constexpr int32_t tile = 256;

// Both work on whole vectors.
template <class... X>
[[gnu::target("avx512f")]] void by_eight(void* function, int32_t n, double* result, const X*... x) {
  const auto f = reinterpret_cast<__m512d (*)(decltype(_mm512_loadu_pd(x))...)>(function);
  // With n = 10 this reads and writes 16 elements, so the buffers must have room up to the next
  // multiple of 8.
  for (int32_t i = 0; i < n; i += 8) _mm512_storeu_pd(result + i, f(_mm512_loadu_pd(x + i)...));
}
template <class... X>
[[gnu::target("avx2")]] void by_four(void* function, int32_t n, double* result, const X*... x) {
  const auto f = reinterpret_cast<__m256d (*)(decltype(_mm256_loadu_pd(x))...)>(function);
  for (int32_t i = 0; i < n; i += 4) _mm256_storeu_pd(result + i, f(_mm256_loadu_pd(x + i)...));
}

// The arguments that F holds for, and a harmless one in place of the others and behind the last.
template <class F>
struct s_valid {
  double x[tile];
  bool all, any;

  [[gnu::target("avx2")]] s_valid(const double* from, int32_t n) {
    int64_t outside = 0, inside = 0;
    for (int32_t i = 0; i < n; ++i) {
      const bool good = F::holds(from[i]);
      // 0.5 lies within the limits of every function below. The limits of a new one must include
      // it, too.
      x[i] = good ? from[i] : 0.5;
      outside |= !good;
      inside |= good;
    }
    // For n = 10 this fills x[10] to x[15], which covers vectors of four as well.
    std::fill(x + n, x + (n + 7) / 8 * 8, 0.5);
    all = !outside;
    any = inside;
  }
};

template <class F, class... X>
[[gnu::always_inline]] inline double compute(X... x) {
  const auto one = versions<F, X...>().one;
  // One argument outside the limits sends the whole call to the library.
  return one && (F::holds(x) && ...) ? one(x...) : F::library(x...);
}

template <class F, class... X>
void compute_many(int32_t n, double* result, const X*... x) {
  // A single number needs no buffers.
  if (n == 1) return void(*result = compute<F>(*x...));
  const s_versions<X...>& v = versions<F, X...>();
  const auto apply = [&](int32_t count, const auto&... valid) {
    double values[tile];
    // If one argument has no valid element, no result can come from SLEEF, and values stays unset
    // and unread.
    if ((valid.any && ...)) (v.has_eight ? by_eight<X...> : by_four<X...>)(v.many, count, values, valid.x...);
    // Results go through values, and the mixed loop reads x[i] before it writes result[i], so
    // result may be one of the operands.
    if ((valid.all && ...)) std::copy_n(values, count, result);
    else for (int32_t i = 0; i < count; ++i) result[i] = (F::holds(x[i]) && ...) ? values[i] : F::library(x[i]...);
  };
  if (!v.one)
    for (int32_t i = 0; i < n; ++i) result[i] = F::library(x[i]...);
  else
    for (; n > 0; n -= tile, result += tile, ((x += tile), ...)) {
      // 600 elements go as 256, 256 and 88.
      const int32_t count = std::min(n, tile);
      apply(count, s_valid<F>(x, count)...);
    }
}

// Whether x is zero, or neither tiny nor beyond a limit.
inline bool is_usual(double x, double limit) {
  // fabs turns -0 into +0, whose bits are all 0. With a limit of 300, 0 and 1e-5 pass, while 1e-15
  // and 301 go to the library.
  return is_between(std::fabs(x), 0x1p-40, limit) | (formula::bits(std::fabs(x)) == 0);
}

}  // namespace

// SLEEF's name, the C library's function, and the arguments for which SLEEF's raises no flags.
#define TQ_FUNCTION(function, sleef, standard, limits)                                                  \
  struct s_##function {                                                                                 \
    static constexpr const char* name = sleef;                                                          \
    static bool holds(double x) { return limits; }                                                      \
    static double library(double x) { return standard(x); }                                             \
  };                                                                                                    \
  double function(double x) { return compute<s_##function>(x); }                                        \
  void function(const double* x, double* result, int32_t n) { compute_many<s_##function>(n, result, x); }

TQ_FUNCTION(acos, "acos", std::acos, is_between(std::fabs(x), 0x1p-40, 1))
TQ_FUNCTION(alog, "log", std::log, is_between(x, 0x1p-1000, 0x1p900))
TQ_FUNCTION(alog10, "log10", std::log10, is_between(x, 0x1p-1000, 0x1p900))
TQ_FUNCTION(asin, "asin", std::asin, is_between(std::fabs(x), 0x1p-40, 1))
TQ_FUNCTION(atan, "atan", std::atan, is_usual(x, 0x1p60))
TQ_FUNCTION(cos, "cos", angle::cos, is_usual(x, 1e8))
TQ_FUNCTION(cosh, "cosh", std::cosh, is_usual(x, 300))
TQ_FUNCTION(exp, "exp", std::exp, is_usual(x, 700))
TQ_FUNCTION(sin, "sin", angle::sin, is_usual(x, 1e8))
TQ_FUNCTION(sinh, "sinh", std::sinh, is_usual(x, 300))
TQ_FUNCTION(tan, "tan", angle::tan, is_usual(x, 1e8))
TQ_FUNCTION(tanh, "tanh", std::tanh, is_usual(x, 300))

struct s_atan2 {
  static constexpr const char* name = "atan2";
  // Applied to y and x alike, this keeps their quotient between 2^-60 and 2^60. A zero in either
  // goes to the library.
  static bool holds(double v) { return is_between(std::fabs(v), 0x1p-30, 0x1p30); }
  static double library(double y, double x) { return std::atan2(y, x); }
};
double atan2(double y, double x) { return compute<s_atan2>(y, x); }
void atan2(const double* y, const double* x, double* result, int32_t n) { compute_many<s_atan2>(n, result, y, x); }

}  // namespace tq::alu::vectors
