// Dialogs. Ctrl-C in the terminal closes them and ends the program.
#include <FL/Fl.H>
#include <FL/Fl_File_Chooser.H>
#include <FL/fl_ask.H>

#include <algorithm>

#include "graphics/windows/tq_dialogs.h"
#include "core/tq_signal.h"
#include "graphics/windows/tq_label.h"
#include "io/tq_io.h"

namespace tq {

// The toolkit's own dialog can't be asked to look at Ctrl-C, so a timer does.
static void end_on_interrupt(void*) {
  if (c_signal::sigint && Fl::modal()) Fl::modal()->hide();
  else Fl::repeat_timeout(0.1, end_on_interrupt);
}

std::string ask(const std::string& text, const std::vector<std::string>& buttons) {
  const bool has_cancel = std::find(buttons.begin(), buttons.end(), "CANCEL") != buttons.end();
  const bool is_question = buttons.back() == "NO";
  // The toolkit numbers the buttons from the right: Enter presses the last.
  const char* const last = buttons[0].c_str();
  Fl::add_timeout(0.1, end_on_interrupt);
  const int pressed = fl_choice("%s", is_question ? "NO" : nullptr, has_cancel ? "CANCEL" : nullptr, last,
                                plain_text(text).c_str());
  Fl::remove_timeout(end_on_interrupt);
  check_interrupt();
  if (pressed == 2) return last;
  if (pressed == 1) return "CANCEL";
  // Escape counts as the first button, whether there is one or not.
  if (Fl::event_key() == FL_Escape || !is_question) return has_cancel ? "CANCEL" : is_question ? "NO" : last;
  return "NO";
}

std::vector<std::string> pick_files() {
  Fl_File_Chooser chooser(".", nullptr, Fl_File_Chooser::MULTI, "TQ File Chooser");
  chooser.preview(0);
  chooser.show();
  while (chooser.shown()) {
    Fl::wait(0.1);
    check_interrupt();
  }
  std::vector<std::string> files;
  for (int i = 1; i <= chooser.count(); ++i) files.push_back(chooser.value(i));
  return files;
}

}  // namespace tq
