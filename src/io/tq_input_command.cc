// The command line. A terminal gets an editor with history; anything else that is connected to the standard input is
// read line by line, without a prompt. Where the output goes to a file, the editor shows itself with the errors.
#include <fcntl.h>
#include <histedit.h>
#include <poll.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <clocale>
#include <cstdlib>
#include <cstring>
#include <cwchar>
#include <filesystem>
#include <utility>

#include "core/tq_channel.h"
#include "core/tq_osdep.h"
#include "core/tq_signal.h"
#include "core/tq_util.h"
#include "io/tq_console.h"
#include "io/tq_io.h"
#include "io/tq_stream.h"
#include "session/tq_session.h"

namespace tq {

int c_input_command::ms_hist = 1;

static const char blanks[] = " \t\r\f\v\n";

// The lines typed so far, in this session and before.
class c_history {
public:
  History* const list = history_init();

  c_history() {
    if (!list) throw c_error(err_never_happens, "EditLine history");
    constexpr int most = 1000;
    ::history(list, &m_event, H_SETSIZE, most);
    const std::string home = c_osdep::get_home();
    if (!c_input_command::ms_hist || home.empty()) return;
    // Who links it to /dev/null wants none. The library would even change who may write there.
    std::error_code failed;
    const std::string file = home + "/.tq_history";
    const bool is_there = std::filesystem::exists(file, failed);
    if (is_there && !std::filesystem::is_regular_file(file, failed)) return;
    m_file = file;
    const int n = ::history(list, &m_event, H_LOAD, m_file.c_str());
    if (n > most || (n < 0 && is_there)) shorten();
  }
  ~c_history() { history_end(list); }
  void keep(const char* line);
  std::vector<std::string> lines();  // without their ends, the oldest first

private:
  void append(const char* line);
  void shorten();
  HistEvent m_event;
  std::string m_file;
};

static int n_characters(const std::string& text) {
  return int(std::count_if(text.begin(), text.end(), [](char byte) { return (byte & 0xc0) != 0x80; }));
}

// Where lines are typed: a terminal or the console window.
struct c_input_command::s_editor {
  std::string prompt;
  c_history history;

  virtual ~s_editor() = default;
  // A line typed behind the prompt; false at the end of the input and after Ctrl-C.
  virtual bool read_line(std::string& line) = 0;
  virtual int read_key(bool wait) = 0;
  virtual void end_line() const {}
  virtual bool shows_output() const { return true; }  // else the output goes elsewhere
};

struct s_console_editor : c_input_command::s_editor {
  s_console_editor() { c_console::get()->set_history(history.lines()); }
  bool read_line(std::string& line) override {
    if (!c_console::get()->read_line(prompt, line)) return false;
    g_session->out->column = g_session->err->column = 0;
    history.keep((line + "\n").c_str());
    return true;
  }
  int read_key(bool wait) override { return c_console::get()->read_key(wait); }
};

struct s_terminal_editor : c_input_command::s_editor {
  EditLine* editor = nullptr;
  FILE* const screen = isatty(STDOUT_FILENO) ? stdout : stderr;

  s_terminal_editor();
  ~s_terminal_editor() override { el_end(editor); }
  bool read_line(std::string& line) override;
  int read_key(bool wait) override;
  bool shows_output() const override { return screen == stdout; }
  // After a line end that was typed, not written.
  void begin_line() const {
    if (screen == stdout) g_session->out->column = 0;
    g_session->err->column = 0;
  }
  void end_line() const override {
    fputc('\n', screen);
    fflush(screen);
  }
  static s_terminal_editor& of(EditLine* editor);
  static const char* get_prompt(EditLine* editor);
  static int get_char(EditLine* editor, wchar_t* c);
  static void show_again(EditLine* editor);
  static void take_terminal(EditLine* editor);
  static int leave_line(EditLine* editor);
};

void c_history::keep(const char* line) {
  if (!c_input_command::ms_hist || !line[strspn(line, blanks)]) return;
  ::history(list, &m_event, H_ENTER, line);
  if (!m_file.empty()) append(line);
}

// Only this line, so that sessions in other terminals keep theirs. A new file gets the head of such files, too.
void c_history::append(const char* line) {
  const int fd = open(m_file.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600);
  if (fd < 0) return;
  FILE* const out = fdopen(fd, "a");
  fseek(out, 0, SEEK_END);
  History* const one = history_init();
  ::history(one, &m_event, H_SETSIZE, 1);
  ::history(one, &m_event, H_ENTER, line);
  ::history(one, &m_event, H_SAVE_FP, out);
  history_end(one);
  fclose(out);
}

// Writes what the session has read. The old file, which may be a link, stays until the new one is complete: the process
// can be ended at any moment.
void c_history::shorten() {
  std::error_code failed;
  const std::string linked = std::filesystem::canonical(m_file, failed);
  const std::string file = failed ? m_file : linked;
  std::string draft = file + ".XXXXXX";
  const int fd = mkstemp(draft.data());
  if (fd < 0) return;
  FILE* const out = fdopen(fd, "w");
  const bool is_written = ::history(list, &m_event, H_SAVE_FP, out) >= 0;
  if (fclose(out) != 0 || !is_written || rename(draft.c_str(), file.c_str()) != 0) unlink(draft.c_str());
}

std::vector<std::string> c_history::lines() {
  std::vector<std::string> lines;
  for (int found = ::history(list, &m_event, H_LAST); found >= 0; found = ::history(list, &m_event, H_PREV)) {
    lines.push_back(m_event.str);
    if (!lines.back().empty() && lines.back().back() == '\n') lines.back().pop_back();
  }
  return lines;
}

s_terminal_editor& s_terminal_editor::of(EditLine* editor) {
  s_terminal_editor* self = nullptr;
  el_get(editor, EL_CLIENTDATA, &self);
  return *self;
}

const char* s_terminal_editor::get_prompt(EditLine* editor) { return of(editor).prompt.c_str(); }

// Writes the prompt and the typed text over themselves.
void s_terminal_editor::show_again(EditLine* editor) {
  fputc('\r', of(editor).screen);
  el_set(editor, EL_REFRESH);
}

// What has been typed stays on the screen; the next prompt stands below it.
int s_terminal_editor::leave_line(EditLine* editor) {
  const LineInfoW* typed = el_wline(editor);
  // A long line began some rows higher.
  int width = 0;
  char* up = nullptr;
  el_get(editor, EL_GETTC, "co", &width);
  el_get(editor, EL_GETTC, "up", &up);
  int place = n_characters(of(editor).prompt);
  for (const wchar_t* c = typed->buffer; c < typed->cursor; ++c) place += std::abs(wcwidth(*c));  // -1 for a tab
  for (int row = up && width > 0 ? place / width : 0; row > 0; row--) fputs(up, of(editor).screen);
  el_cursor(editor, int(typed->lastchar - typed->cursor));
  show_again(editor);
  fputs("^C", of(editor).screen);
  of(editor).end_line();
  return -1;
}

// The next character typed. The editor's own reading would go on after Ctrl-C, which ends the line here.
int s_terminal_editor::get_char(EditLine* editor, wchar_t* c) {
  mbstate_t state = {};
  for (;;) {
    if (!c_signal::wait_for_input(STDIN_FILENO)) {
      if (c_signal::ending) return -1;
      if (c_signal::sigint) return leave_line(editor);
      take_terminal(editor);
      continue;
    }
    char byte;
    const ssize_t n = ::read(STDIN_FILENO, &byte, 1);
    if (n < 0 && errno == EINTR) continue;
    if (n <= 0) return int(n);
    const size_t used = mbrtowc(c, &byte, 1, &state);
    if (used <= 1) return 1;
    if (used == size_t(-1)) state = {};  // no character: passed over
  }
}

// After the shell had the terminal its mode is another one, and after a change of its size the line breaks elsewhere.
void s_terminal_editor::take_terminal(EditLine* editor) {
  if (!std::exchange(c_signal::terminal, 0)) return;
  el_resize(editor);
  el_set(editor, EL_PREP_TERM, 0);
  el_set(editor, EL_PREP_TERM, 1);
  show_again(editor);
}

s_terminal_editor::s_terminal_editor() {
  // The editor asks the locale for the characters. Without one it would pass over all that are not ASCII.
  setlocale(LC_CTYPE, "");
  if (MB_CUR_MAX == 1) setlocale(LC_CTYPE, "C.UTF-8");
  editor = el_init("TQ", stdin, screen, stderr);
  if (!editor) throw c_error(err_never_happens, "EditLine editline");
  el_set(editor, EL_CLIENTDATA, this);
  el_set(editor, EL_PROMPT, get_prompt);
  el_set(editor, EL_GETCFN, get_char);
  el_set(editor, EL_EDITOR, "emacs");
  el_set(editor, EL_BIND, "^I", "ed-insert", nullptr);  // tabs of pasted code stay in it
  el_set(editor, EL_HIST, ::history, history.list);
  el_source(editor, nullptr);
  c_signal::handle_terminal();
}

bool s_terminal_editor::read_line(std::string& line) {
  c_signal::terminal = 0;
  el_set(editor, EL_PREP_TERM, 1);  // before the prompt invites to type: a Ctrl-D that comes earlier would be lost
  int n;
  const char* text = el_gets(editor, &n);
  begin_line();
  if (!text || n <= 0) return false;
  history.keep(text);
  line = text;
  if (line.back() == '\n') line.pop_back();
  return true;
}

c_input_command::c_input_command() {
  if (c_console::get()) m.reset(new s_console_editor);
  else if (isatty(STDIN_FILENO) && (isatty(STDOUT_FILENO) || isatty(STDERR_FILENO))) m.reset(new s_terminal_editor);
}

c_input_command::~c_input_command() = default;

// Whether the first word is JOURNAL, or the line runs the journal itself: those are not part of a journal.
static bool is_journal_command(const std::string& line) {
  const size_t at = line.find_first_not_of(blanks);
  if (at != std::string::npos && line[at] == '@' && c_file_unit::ms_journal)
    return line.find(std::filesystem::path(c_file_unit::ms_journal->name).stem()) != std::string::npos;
  if (at == std::string::npos || upper(line.substr(at, 7)) != "JOURNAL") return false;
  const char next = at + 7 < line.size() ? line[at + 7] : 0;
  return !isalnum(static_cast<unsigned char>(next)) && next != '_' && next != '$';
}

// There is one, whatever a program has stored in !PROMPT.
static std::string statement_prompt() { return g_session->get_sysvar_string("PROMPT", "TQ> "); }

// Inside a statement an empty line is kept, which ends it. Comments between its lines are no part of it.
int c_input_command::skips_line() {
  if (verbatim || (continued && line.find_first_not_of(blanks) == std::string::npos)) return 0;
  return empty();
}

int c_input_command::read_line(int mode, const std::string& data_prompt) {
  // Pressed when there was nothing left to stop. The prompt stands below the "^C".
  if (mode == 1 && c_signal::sigint) {
    c_signal::clear_interrupt();
    if (m) m->end_line();
  }
  do {
    if (m) {
      m->prompt = mode >= 2 ? data_prompt : mode == 0 ? "" : continued ? " > " : statement_prompt();
      token_start = token_end = n_characters(m->prompt);  // a mark below stands under the typed text
    } else {
      token_start = token_end = 0;
    }
    const bool found = m ? m->read_line(line) : c_stream::standard_input().read_line(line);
    if (!found) {
      line.clear();
      if (c_signal::ending) return 0;
      if (!c_signal::sigint) {
        // What follows would stand behind the prompt. The session itself ends the last line of its output.
        if (m && (mode >= 2 || continued || !m->shows_output())) m->end_line();
        return 0;
      }
      // Ctrl-C drops what was typed, and ends the program or the statement that goes on with it.
      c_signal::clear_interrupt();
      if (mode >= 2 || continued) throw c_error(err_control_c);
    }
    if (!m && !line_number++) drop_mark(line);
  } while (mode != 3 && skips_line());
  if (!is_journal_command(line)) c_file_unit::journal_line(mode >= 2 ? "; " + line : line);
  return 1;
}

// Whether there is a key to read already. Windows are served also by a loop that waits for none.
static bool has_key() {
  const c_channel at_once(open_timer(0));
  pollfd typed = {STDIN_FILENO, POLLIN, 0};
  return c_signal::wait_for_input(at_once.fd) && poll(&typed, 1, 0) > 0;  // not where Ctrl-C ends it
}

int c_input_command::get_kbrd(int wait) {
  if (m) return m->read_key(wait);
  c_stream& input = c_stream::standard_input();
  if (!wait && !input.is_ahead() && !has_key()) return -1;
  unsigned char key;
  return input.read(&key, 1) == 1 ? key : -1;
}

// The terminal hands over single keys only while one is waited for.
int s_terminal_editor::read_key(bool wait) {
  termios before;
  tcgetattr(STDIN_FILENO, &before);
  termios single = before;
  single.c_lflag &= ~(ICANON | ECHO);
  single.c_cc[VMIN] = 1;
  single.c_cc[VTIME] = 0;
  bool is_ready;
  do {
    tcsetattr(STDIN_FILENO, TCSANOW, &single);  // again after the shell had the terminal
    is_ready = wait ? c_signal::wait_for_input(STDIN_FILENO) : has_key();
  } while (wait && !is_ready && !c_signal::sigint);
  unsigned char key;
  const bool found = is_ready && ::read(STDIN_FILENO, &key, 1) == 1;
  tcsetattr(STDIN_FILENO, TCSANOW, &before);
  return found ? key : -1;
}

}  // namespace tq
