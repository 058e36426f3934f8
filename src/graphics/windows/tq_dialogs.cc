// Dialogs. Ctrl-C in the terminal closes them and ends the program.
#include <FL/Fl.H>
#include <FL/Fl_File_Chooser.H>
#include <FL/Fl_Input.H>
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

// Long lines break at blanks: the dialog grows with its text, and its buttons would leave the screen.
static std::string fold(std::string text) {
  constexpr size_t longest = 100;
  size_t blank = 0;
  for (size_t i = 0, start = 0; i < text.size(); ++i) {
    if (text[i] == '\n') start = blank = i + 1;
    if (text[i] == ' ') blank = i;
    if (i - start < longest || blank <= start) continue;
    text[blank] = '\n';
    start = ++blank;
  }
  return text;
}

std::string ask(const std::string& text, const std::vector<std::string>& buttons) {
  // The toolkit has places for three. Enter presses the middle one, which a single button takes.
  const char* places[3] = {};
  for (const std::string& b : buttons)
    places[buttons.size() == 1 || b == "CANCEL" ? 1 : b == "NO" ? 0 : 2] = b.c_str();
  Fl::add_timeout(0.1, end_on_interrupt);
  const int pressed = fl_choice_n("%s", places[0], places[1], places[2], plain_text(fold(text)).c_str());
  Fl::remove_timeout(end_on_interrupt);
  check_interrupt();
  if (pressed >= 0) return places[pressed];
  return places[1] ? places[1] : places[0];  // it was closed
}

std::vector<std::string> pick_files() {
  Fl_File_Chooser chooser(".", nullptr, Fl_File_Chooser::MULTI, "TQ File Chooser");
  chooser.preview(0);
  chooser.show();
  // The folder stands there, chosen. Typed over, it would come back with each letter.
  if (Fl_Input* const name = dynamic_cast<Fl_Input*>(Fl::focus())) name->position(name->size());
  while (chooser.shown()) {
    Fl::wait(0.1);
    check_interrupt();
  }
  std::vector<std::string> files;
  for (int i = 1; i <= chooser.count(); ++i) files.push_back(chooser.value(i));
  return files;
}

}  // namespace tq
