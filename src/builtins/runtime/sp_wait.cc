// WAIT, seconds: does nothing for this long, or until Ctrl-C is typed.
#include <algorithm>

#include "builtins/tq_args.h"
#include "core/tq_clock.h"
#include "core/tq_signal.h"
#include "graphics/tq_window_system.h"

namespace tq {

void sp_wait(const s_arg& a) {
  const double seconds = double_arg(a, 0);
  if (seconds < 0) throw c_error(err_positive_required);

  constexpr double longest_nap = 0.1;
  const int64_t start = c_clock::ticks();
  double left = seconds;
  do {
    const double nap = std::min(left, longest_nap);
    if (c_window_system* const windows = c_window_system::get()) windows->wait(nullptr, 0, nap);
    else if (nap > 0) c_clock::sleep(nap);
    left = seconds - double(c_clock::ticks() - start) * c_clock::ms_cvt;
  } while (left > 0 && !c_signal::sigint);
}

}  // namespace tq
