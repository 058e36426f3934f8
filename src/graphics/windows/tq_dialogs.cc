// Dialogs. Ctrl-C in the terminal closes them and ends the program.
#include <FL/Fl.H>
#include <FL/Fl_File_Chooser.H>
#include <FL/Fl_Input.H>
#include <FL/fl_ask.H>
#include <FL/x.H>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "graphics/windows/tq_dialogs.h"
#include "core/tq_clock.h"
#include "core/tq_signal.h"
#include "graphics/tq_window_system.h"
#include "graphics/windows/tq_display.h"
#include "graphics/windows/tq_label.h"
#include "io/tq_io.h"

extern int fl_disable_transient_for;  // of the toolkit, which declares it nowhere

namespace tq {

// A dialog may have opened another, or a menu, which has to go first.
static void end_on_interrupt(void* wait) {
  if (c_signal::sigint || c_display::is_lost()) {
    if (Fl_Window* const menu = Fl::grab()) {
      Fl::e_keysym = FL_Escape;
      menu->handle(FL_KEYDOWN);
    } else if (Fl::modal()) {
      Fl::modal()->hide();
    }
  }
  Fl::repeat_timeout(0.1, end_on_interrupt, wait);
}

c_toolkit_wait::c_toolkit_wait() { Fl::add_timeout(0.1, end_on_interrupt, this); }
c_toolkit_wait::~c_toolkit_wait() { Fl::remove_timeout(end_on_interrupt, this); }

// After a dialog: tells if it was ended so.
static void check_end() {
  check_interrupt();
  c_window_system::open();
}

// The dialog grows with its text, but its buttons must stay on the screen: long lines break at blanks, long words
// before a letter (in UTF-8 other bytes follow its first), and of many lines the first are shown.
static std::string fit(std::string text) {
  constexpr size_t longest = 100, most = 40;
  for (size_t i = 0, start = 0, blank = 0, lines = 0; i < text.size(); ++i) {
    if (text[i] == ' ') blank = i;
    if (i - start >= longest && text[i] != '\n') {
      if (blank > start) text[i = blank] = '\n';
      else if ((text[i] & 0xc0) != 0x80) text.insert(i, 1, '\n');
    }
    if (text[i] != '\n') continue;
    if (++lines == most) return text.substr(0, i + 1) + "...";
    start = i + 1;
  }
  return text;
}

// The next dialog gets the keyboard. Returns the window that has it, 0 for one of Wayland.
static unsigned long take_keyboard() {
  const unsigned long owner = c_display::active();
  // A manager shows the window that a dialog belongs to, too, and gives it the keyboard afterwards. The toolkit would
  // take a plot for it, also while the user types elsewhere.
  fl_disable_transient_for = !fl_find(owner);
  Fl::add_timeout(0, [](void*) {
    fl_disable_transient_for = 0;  // what a dialog opens belongs to it
    if (Fl::modal() && Fl::modal()->shown()) c_display::activate(fl_xid(Fl::modal()));
  });
  return owner;
}

// A dialog that follows at once shall find the keyboard where it was.
static void return_keyboard(unsigned long owner) {
  if (owner) c_display::activate(owner);
  for (int i = 0; i < 20 && c_display::active() != owner; ++i) Fl::wait(0.01);
}

static double seconds() { return double(c_clock::ticks()) * c_clock::ms_cvt; }

// What the user types on for another program answers no question: keys count after a pause, or after two seconds.
// That begins when the question first gets the keyboard: who comes back to it needn't wait. The key that has answered
// the last one counts once it was let go. While it is held down, it repeats that it goes up and down.
static struct s_question {
  double pause;  // in seconds
  bool had_keyboard = false;
  bool is_held = false;  // the key that has answered the last one
  double end_of_pause = 0, end_of_wait = 0;  // times of day
} question;
static int skip_typing(int event, Fl_Window* window) {
  s_question& q = question;
  const double now = seconds();
  if (event == FL_FOCUS && !q.had_keyboard) q = {q.pause, true, true, now + q.pause, now + 2};
  if (event == FL_FOCUS || event == FL_KEYUP) q.is_held = q.is_held && Fl::get_key(Fl::event_key());
  if (event != FL_KEYDOWN || (now > q.end_of_pause && !q.is_held)) return Fl::handle_(event, window);
  q.end_of_pause = std::min(now + q.pause, q.end_of_wait);
  return 1;
}

std::string ask(const std::string& text, const std::vector<std::string>& buttons) {
  // The toolkit has places for three. Enter presses the middle one, which a single button takes.
  const char* places[3] = {};
  for (const std::string& b : buttons)
    places[buttons.size() == 1 || b == "CANCEL" ? 1 : b == "NO" ? 0 : 2] = b.c_str();
  const c_toolkit_wait wait;
  const unsigned long owner = take_keyboard();
  // Who has just answered types for the next question.
  static double answered = -1;
  question = {seconds() > answered + 1 ? 0.5 : 0.1};
  if (c_display::has_manager() && !fl_find(owner)) Fl::event_dispatch(skip_typing);
  const int pressed = fl_choice_n("%s", places[0], places[1], places[2], plain_text(fit(text)).c_str());
  Fl::event_dispatch(nullptr);
  answered = seconds();
  check_end();
  return_keyboard(owner);
  if (pressed >= 0) return places[pressed];
  return places[1] ? places[1] : places[0];  // it was closed
}

// The toolkit puts the folder before a name that is typed, and the cursor before that. The path of another folder it
// would garble, so it sees that once it leads to a file, or with Enter.
static void keep_cursor(Fl_Input* name) {
  static Fl_Callback* const complete = name->callback();
  name->callback([](Fl_Widget* widget, void* data) {
    Fl_Input* const name = static_cast<Fl_Input*>(widget);
    const std::string typed = name->value();
    const std::filesystem::path folder = static_cast<Fl_File_Chooser*>(name->window()->user_data())->directory();
    if (!typed.empty() && !typed.starts_with((folder / "").native())) {
      char expanded[FL_PATH_MAX];
      fl_filename_expand(expanded, typed.c_str());
      const std::string file = (folder / expanded).lexically_normal();
      const bool is_name = typed.find_first_of("/.~$") != 0;
      const bool is_enter = Fl::event_key() == FL_Enter || Fl::event_key() == FL_KP_Enter;
      if (!is_name && !is_enter && (access(file.c_str(), F_OK) != 0 || fl_filename_isdir(file.c_str()))) {
        const int at = name->position();
        name->value("");
        complete(widget, data);  // takes OK away
        name->value(typed.c_str());
        name->position(at);
        return;
      }
      if (file != typed) name->value(file.c_str());
    }
    complete(widget, data);
    if (name->position() == 0) name->position(name->size());
  });
}

// In the list of files, Enter would do nothing on the one that is chosen: it goes to its name. Another one, which keys
// have reached, is chosen first.
static Fl_Input* name_of_file = nullptr;
static int enter_name(int event, Fl_Window* window) {
  const bool is_enter = event == FL_KEYDOWN && (Fl::event_key() == FL_Enter || Fl::event_key() == FL_KP_Enter);
  const Fl_Browser* const list = dynamic_cast<Fl_Browser*>(Fl::focus());
  if (is_enter && name_of_file && list && list->value()) {
    std::string file = list->text(list->value());
    if (file.ends_with('/')) file.pop_back();  // a folder
    if (std::string(name_of_file->value()).ends_with('/' + file)) name_of_file->take_focus();
  }
  return Fl::handle_(event, window);
}

std::vector<std::string> pick_files() {
  Fl_File_Chooser chooser(".", nullptr, Fl_File_Chooser::MULTI, "TQ File Chooser");
  chooser.preview(0);
  const unsigned long owner = take_keyboard();
  Fl_Window* const window = chooser.newButton->window();
  window->hotspot(window->resizable());  // where the chooser would move it afterwards
  c_display::show_dialog(window);
  chooser.show();
  name_of_file = dynamic_cast<Fl_Input*>(Fl::focus());
  if (name_of_file) keep_cursor(name_of_file);
  const c_toolkit_wait wait;
  Fl::event_dispatch(enter_name);
  while (chooser.shown()) Fl::wait();
  Fl::event_dispatch(nullptr);
  check_end();
  return_keyboard(owner);
  std::vector<std::string> files;
  for (int i = 1; i <= chooser.count(); ++i) files.push_back(chooser.value(i));
  return files;
}

}  // namespace tq
