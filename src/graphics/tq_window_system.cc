// Loads the library of windows and opens the display.
#include <dlfcn.h>
#include <fcntl.h>
#include <unistd.h>

#include <filesystem>

#include "core/tq_error.h"
#include "core/tq_osdep.h"
#include "core/tq_signal.h"
#include "graphics/tq_window_system.h"
#include "session/tq_session.h"

namespace tq {

static c_window_system* opened = nullptr;  // until the process ends, as the toolkit wants it

c_window_system* c_window_system::get() { return opened && !opened->is_lost() ? opened : nullptr; }

// A slave's windows open where its master wants them.
static std::string display_name() {
  if (!c_session::ms_slave) return c_osdep::getenv("DISPLAY");
  return *static_cast<const std::string*>(g_session->get_sysvar_field("SLAVE", "DISPLAY"));
}

// The library of windows lies beside this one. It is opened with it, as an upgrade puts others in the place of both.
static int open_library() {
  Dl_info self;
  dladdr(reinterpret_cast<void*>(&c_window_system::open), &self);
  const std::filesystem::path path = std::filesystem::path(self.dli_fname).replace_filename("libtqwindows.so");
  const int first = ::open(path.c_str(), O_PATH | O_CLOEXEC);
  const int file = fcntl(first, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);  // never in the place of a closed channel
  close(first);
  return file;
}
static const int library_file = open_library();

c_window_system& c_window_system::open() {
  const std::string display = display_name();
  if (!opened) {
    void* const library = dlopen(("/proc/self/fd/" + std::to_string(library_file)).c_str(), RTLD_NOW | RTLD_NODELETE);
    if (!library) throw c_error(err_can_not_open_display, dlerror());
    using t_open = c_window_system* (*)(const std::string& display);
    opened = reinterpret_cast<t_open>(dlsym(library, "tq_open_windows"))(display);
    c_signal::serve_windows = [](int fd, int raised) {
      pollfd channels[] = {{fd, POLLIN, 0}, {raised, POLLIN, 0}};
      if (c_window_system* const windows = get()) windows->wait(channels, 2, 1e20);
    };
  }
  if (opened->is_lost())
    throw c_error(err_can_not_open_display,
                  "the connection to " + display + " was lost, a new session can open windows");
  return *opened;
}

}  // namespace tq
