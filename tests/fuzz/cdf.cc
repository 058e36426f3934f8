// Feeds the CDF layer with any file: what can be opened is read, changed, closed and opened again.
// It stands on nothing else, so the layer's sources and this one make the program:
//   clang++ -std=c++20 -g -O1 -fsanitize=fuzzer,address,undefined -Isrc tests/fuzz/cdf.cc src/formats/cdf/*.cc -lz
// Run it as a user without rights, in a folder of its own, on copies of tests/lang/cdf/*.cdf.
#include <fstream>
#include "formats/cdf/tq_cdf_file.h"

using namespace tq;

static constexpr int64_t most_bytes = 1 << 22;

template <class F>
static void attempt(F&& f) {
  try {
    f();
  } catch (const c_error&) {
  }
}

// All of the first records, and the last value of the last one.
static void use_variable(c_cdf_file& file, s_cdf_variable& v, bool change) {
  int64_t size = v.value_bytes();
  s_cdf_slab slab;
  for (const int32_t n : v.dims) {
    if (__builtin_mul_overflow(size, n, &size) || size > most_bytes) return;
    slab.count.push_back(n);
  }
  slab.index.assign(v.dims.size(), 0);
  slab.interval.assign(v.dims.size(), 1);
  slab.rec_count = int32_t(std::min<int64_t>(std::max(v.max_rec, 0) + int64_t(1), most_bytes / size));
  std::string values(size_t(slab.rec_count * size), 0);
  attempt([&] { file.read(v, slab, values.data()); });
  if (change) attempt([&] { file.write(v, slab, values.data()); });

  slab.rec_start = std::max(v.max_rec, 0);
  slab.rec_count = 1;
  for (size_t i = 0; i < v.dims.size(); ++i) slab.index[i] = v.dims[i] - 1;
  slab.count.assign(v.dims.size(), 1);
  attempt([&] { file.read(v, slab, values.data()); });
  if (change) attempt([&] { file.write(v, slab, values.data()); });
}

static void use_file(bool change) {
  const auto file = c_cdf_file::open("input");
  for (e_cdf_kind kind : {cdf_r, cdf_z})
    for (int i = 0; i < file->n_variables(kind); ++i) use_variable(*file, file->variable(kind, i), change);
  if (!change) return;
  attempt([&] { file->delete_variable(cdf_z, 0); });
  attempt([&] { file->put_entry(0, cdf_r, 1, {cdf_char, 3, "new"}); });
  file->close();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  std::ofstream("input.cdf", std::ios::binary).write(reinterpret_cast<const char*>(data), std::streamsize(size));
  for (const bool change : {false, true, false}) attempt([&] { use_file(change); });
  return 0;
}
