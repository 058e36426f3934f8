// The program `tq`: finds the installation that it belongs to, loads the system's library and hands over to it.
#include <dlfcn.h>
#include <malloc.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <new>
#include <system_error>
#include <thread>

namespace fs = std::filesystem;

using entry = int (*)(int argc, char** argv, char** envp);

// Asks the library whether the machine has memory of this size.
static bool (*has_memory)(size_t size) = nullptr;

// The system promises more memory than it has, and ends the process when that comes out. So each thread asks from time
// to time whether there is some. Once refused, it may use more of the rest: to report that, and to free what it holds.
static bool may_take(size_t size) {
  static thread_local bool is_short = false;
  const bool was_short = is_short;
  is_short = !has_memory(size + (size_t(64) << 20));
  return !is_short || (was_short && has_memory(size + (size_t(16) << 20)));
}

// Texts and other objects take their memory here, those of the library too.
void* operator new(size_t size) {
  static thread_local size_t unasked = 0;
  unasked += size;
  if (unasked >> 24 && has_memory) {
    unasked = 0;
    if (!may_take(size)) throw std::bad_alloc();
  }
  if (void* p = std::malloc(size ? size : 1)) return p;
  throw std::bad_alloc();
}
void* operator new(size_t size, const std::nothrow_t&) noexcept { return std::malloc(size ? size : 1); }
void operator delete(void* p) noexcept { std::free(p); }
void operator delete(void* p, size_t) noexcept { std::free(p); }

static rlim_t address_space() {
  rlimit space;
  return getrlimit(RLIMIT_AS, &space) ? RLIM_INFINITY : space.rlim_cur;
}

// BLAS never stops asking for a buffer that it doesn't get, so that the program would not end. It takes the first one
// when it is loaded, and one for each thread later. Of limited address space the interpreter takes up to ten gigabytes,
// a thread a quarter of one.
static bool can_start() { return address_space() >> 20 >= 200; }
static bool can_map_buffers() { return address_space() >> 30 >= 10 + std::thread::hardware_concurrency() / 4; }

int main(int argc, char** argv) {
  std::error_code failed;
  const fs::path bin = fs::read_symlink("/proc/self/exe", failed).parent_path();
  const fs::path installation = bin.parent_path();
  // Another session's is that of its own installation, which may be another version.
  const char* const known = std::getenv("TQ_DIR");
  const bool is_complete = fs::exists(installation / "etc" / "font3.hf", failed);
  setenv("TQ_DIR", installation.c_str(), is_complete && !(known && !*known));

  // The threads of BLAS wait for each other by spinning. They shall soon give the processors back, which others may
  // need, such as the thread that they wait for.
  setenv("GOMP_SPINCOUNT", "4000", 0);
  if (!can_map_buffers()) {
    for (const char* name : {"OPENBLAS_NUM_THREADS", "OMP_NUM_THREADS"}) setenv(name, "1", 1);
    mallopt(M_ARENA_MAX, 1);  // else each thread sets 64 MB aside for itself
  }

  if (!can_start()) {
    std::fputs("tq: out of memory: the limit of address space (ulimit -v) is below 200 MB\n", stderr);
    return 1;
  }

  // The library lies beside the program where it was built, and in lib where it is installed.
  fs::path library = bin / "libtq.so";
  if (!fs::exists(library, failed)) library = installation / "lib" / "libtq.so";

  // Modules that are loaded later refer to symbols of the library, so it makes them global.
  void* handle = dlopen(library.c_str(), RTLD_LAZY | RTLD_GLOBAL);
  const auto tqmain = handle ? reinterpret_cast<entry>(dlsym(handle, "tqmain")) : nullptr;
  if (!tqmain) {
    std::fprintf(stderr, "tq: %s\n", dlerror());
    return 1;
  }
  has_memory = reinterpret_cast<bool (*)(size_t)>(dlsym(handle, "tq_has_memory"));
  return tqmain(argc, argv, environ);
}
