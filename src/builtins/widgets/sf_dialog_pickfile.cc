// DIALOG_PICKFILE: lets the user choose files. One is returned as a scalar, none as an empty string.
#include "builtins/tq_args.h"
#include "graphics/tq_window_system.h"

namespace tq {

TQ_KEYWORDS(sf_dialog_pickfile, multiple_files);

void sf_dialog_pickfile(const s_arg& a) {
  const std::vector<std::string> files = c_window_system::open().pick_files();
  if (files.size() == 1) a.result->set_sg(files[0]);
  else set_texts(a.result, files);
}

}  // namespace tq
