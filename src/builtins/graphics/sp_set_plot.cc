// SET_PLOT: chooses the graphics device by its name and resets it.
#include "builtins/tq_args.h"
#include "graphics/tq_graphics.h"
#include "session/tq_session.h"

namespace tq {

void sp_set_plot(const s_arg& a) {
  a.session->graphics->set_plot(text_arg(a, 0));
}

}  // namespace tq
