// The console window as the rest of the system finds it.
#include "io/tq_console.h"

#include "graphics/tq_window_system.h"

namespace tq {

c_console* c_console::ms_console = nullptr;

void c_console::open() { ms_console = &c_window_system::open().console(); }

}  // namespace tq
