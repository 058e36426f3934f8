// The main loop: reads lines, sorts them into statements, executive commands, batch files and shell escapes, carries
// them out and reports what goes wrong. Whatever a line does, the next one is read.
#include <algorithm>
#include <filesystem>
#include <utility>

#include "compiler/tq_compile.h"
#include "convert/tq_convert.h"
#include "core/tq_child.h"
#include "core/tq_failure.h"
#include "core/tq_osdep.h"
#include "core/tq_signal.h"
#include "core/tq_util.h"
#include "io/tq_io.h"
#include "session/tq_getopt.h"
#include "session/tq_input_scope.h"
#include "session/tq_session.h"

namespace tq {

static const char blanks[] = " \t\r\f\v";
static const char word_breaks[] = " \t\f\r";

enum e_command {
  cmd_compile, cmd_continue, cmd_edit, cmd_full_reset_session, cmd_go, cmd_out, cmd_reset_session, cmd_return,
  cmd_rnew, cmd_run, cmd_skip, cmd_step, cmd_stepover, cmd_trace
};
static const std::vector<std::string> command_names = {
    ".compile", ".continue", ".edit", ".full_reset_session", ".go", ".out", ".reset_session", ".return",
    ".rnew", ".run", ".skip", ".step", ".stepover", ".trace"};

void c_session::startup() {
  if (std::exchange(m_is_starting, true)) return;  // the files themselves have asked for a reset, and go on
  run_batch(ms_startup);
  m_is_starting = false;
  dlm_init();
}

void c_session::commander(const std::vector<std::string>& batch_files) {
  run_batch(batch_files);
  read_lines();
}

void c_session::print_error(const std::string& message) {
  const c_input* in = compiler->input();
  err->write_nl("% Error: " + message + (in ? in->place() : ""));
}

// Reports the exception that is being handled.
void c_session::report_caught() {
  ms_has_failed = true;
  const c_spare_memory spare;
  print_error(caught_error().print());
}

// Reads the current input to its end. Ctrl-C ends batch files before their next line, which would run in the scope of
// the routine that has been stopped.
void c_session::read_lines() {
  try {
    for (;;) {
      c_input* const in = compiler->input();
      const bool is_typed = in->kind == c_input::command;
      if (c_signal::ending || (c_signal::end_batch && !is_typed) || !in->read_line(1, std::string())) return;
      if (is_typed) c_signal::end_batch = 0;
      run_line(in->line);
    }
  } catch (...) {
    report_caught();
  }
}

// Up to a comment.
static std::vector<std::string> words_of(const std::string& line) {
  std::vector<std::string> words;
  split_line(line, words, word_breaks);
  words.erase(std::find_if(words.begin(), words.end(), [](const auto& word) { return word[0] == ';'; }), words.end());
  return words;
}

void c_session::run_line(const std::string& line) {
  try {
    const size_t first = line.find_first_not_of(blanks);
    if (first == std::string::npos) return;
    const std::string rest = line.substr(first + 1);
    switch (line[first]) {
      case '.': return run_command(line);
      case '@': return run_batch(words_of(rest));
      case '$': return run_shell(rest);
      default:
        if (compiler->compile() == 0) machine->run(command);
        else ms_has_failed = true;
    }
  } catch (...) {
    report_caught();
  }
}

// Without a command, the user's shell. The line ends of other systems are no part of a command.
void c_session::run_shell(const std::string& text) {
  const size_t end = text.find_last_not_of('\r') + 1;
  const std::string shell_command =
      text.find_first_not_of(blanks) == std::string::npos ? c_osdep::shell() : text.substr(0, end);
  out->refresh();
  err->refresh();
  // At the prompt Ctrl-C ends the command alone. A job must not go on without its work.
  run_program({"/bin/sh", "-c", shell_command}, input->has_editor() ? stops_program : stops_both);
}

// An error while a file is looked for drops the files behind it; errors of its lines don't.
void c_session::run_batch(const std::vector<std::string>& files) {
  try {
    machine->test_stack();  // a batch file may name itself
    for (const std::string& file : files) {
      const std::string path = file_find(file, fatal, "");
      std::error_code none;
      if (c_file_unit::ms_journal && std::filesystem::equivalent(path, c_file_unit::ms_journal->name, none))
        throw c_error(err_can_not_open, file + ", which is the running journal");
      const c_input_scope scope(compiler, path, c_compiler::main_level);
      read_lines();
    }
  } catch (...) {
    report_caught();
  }
}

// After an error in one of them there is no main program.
void c_session::compile_files(const std::vector<std::string>& files) {
  bool failed = false;
  for (const std::string& file : files) {
    const c_input_scope scope(compiler, file_find(file, fatal, ""), c_compiler::routine_file);
    if (ms_options->get_int_opt("print")) c_input::ms_echo = 1;
    failed |= compiler->compile() != 0;
  }
  if (!failed) return;
  ms_has_failed = true;
  main_module->reset();
}

// Values of the main level may be in use by routines that have stopped, so those end first.
void c_session::forget_variables() {
  machine->retall();
  auto& table = main_exec->variable_table;
  std::erase_if(table.names, [&](const auto& entry) {
    return entry.second >= table.first_id && entry.second < table.next_id;
  });
  table.next_id = table.first_id;
  main_exec->variables.clear();
}

// The main program makes way for the next one. When it is stopped, all that it has called ends with it.
void c_session::forget_main_program() {
  if (main_module->level) machine->retall();
  main_module->reset();
}

void c_session::run_command(const std::string& line) {
  std::vector<std::string> words = words_of(line);
  const std::string name = words[0];
  words.erase(words.begin());
  switch (keyword_match(name, command_names)) {
    case -2: throw c_error(err_ambiguous_command, name);
    case -1: throw c_error(err_illegal_command, name);
    case cmd_compile:
      forget_main_program();
      return compile_files(words);
    case cmd_rnew:
      forget_main_program();
      forget_variables();
      return compile_files(words);
    case cmd_run:
      forget_main_program();
      compile_files(words);
      machine->retall();
      if (!main_module->pcode.empty()) machine->run(main_module);
      return;
    case cmd_go:
      machine->retall();
      machine->run(main_module);
      return;
    case cmd_continue:
      machine->cont();
      return;
    case cmd_skip: {
      int n = 1;
      if (!words.empty() && c_cvt_util::read(words[0].c_str(), n) == words[0].c_str())
        throw c_error(err_read_error);
      return machine->skip(n);
    }
    case cmd_reset_session:
    case cmd_full_reset_session:
      machine->retall();
      reset();
      init();
      return startup();
  }
}

}  // namespace tq
