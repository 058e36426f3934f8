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
  // The toolkit has places for three. Enter presses the middle one, which a single button takes.
  const char* places[3] = {};
  for (const std::string& b : buttons)
    places[buttons.size() == 1 || b == "CANCEL" ? 1 : b == "NO" ? 0 : 2] = b.c_str();
  Fl::add_timeout(0.1, end_on_interrupt);
  const int pressed = fl_choice("%s", places[0], places[1], places[2], plain_text(text).c_str());
  Fl::remove_timeout(end_on_interrupt);
  check_interrupt();
  // Escape counts as the first place, whether there is a button or not.
  const bool is_escape = pressed == 0 && Fl::event_key() == FL_Escape;
  return places[(is_escape && places[1]) || !places[pressed] ? 1 : pressed];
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
