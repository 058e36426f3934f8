// SET_PLOT: chooses the graphics device by its name and resets it.
#include "builtins/tq_args.h"
#include "graphics/tq_graphics.h"
#include "session/tq_system.h"

namespace tq {

void sp_set_plot(const s_arg& a) {
  a.args[0]->check_scalar(s_arg::pos(0));
  a.args[0]->check_sg(s_arg::pos(0));
  a.session->graphics->set_plot(*a.args[0]->value.sg);
}

}  // namespace tq
