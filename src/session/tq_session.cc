// The session object: how it is made, emptied for a fresh start, and ended.
#include <cstdio>
#include <cstdlib>

#include "compiler/tq_compile.h"
#include "core/tq_osdep.h"
#include "core/tq_signal.h"
#include "distributed/tq_distributed.h"
#include "graphics/tq_graphics.h"
#include "io/tq_io.h"
#include "session/tq_getopt.h"
#include "session/tq_modules.h"
#include "session/tq_session.h"

namespace tq {

c_session* g_session = nullptr;

c_session::c_session() {
  g_session = this;  // what init makes finds the session through it
  distributed = std::make_unique<c_distributed>(this);
  init();
}

c_session::~c_session() {
  for (const auto close : at_end) close();
  reset();
  distributed.reset();
  try {
    out->write();
    if (out == err) out->flush();  // with --output, where a full disk must not go unnoticed
    out->refresh();
    err->refresh();
  } catch (const c_error& error) {
    ms_has_failed = true;
    if (!c_signal::ending) std::fprintf(stderr, "%% Error: %s\n", error.print().c_str());
  }
  delete compiler;
  delete input;  // gives the terminal its mode back
  delete ms_options;
  ms_options = nullptr;
}

// The only way out of a running session, also after a signal: whatever must be closed is closed by its reset. Who types
// has seen the errors; who runs a job learns of them by its status.
void c_session::exit() {
  c_signal::leaving = 1;
  c_signal::clear_interrupt();
  const bool is_job = !g_session->input->has_editor();
  delete g_session;
  g_session = nullptr;
  int status = is_job && ms_has_failed;
  if (is_job && c_signal::was_interrupted) status = 128 + SIGINT;
  if (c_signal::ending) status = 128 + c_signal::ending;
  std::exit(status);
}

// Closes the user's units but for a running journal. What can't be written any more is reported, and the others are
// closed all the same.
void c_session::close_files() {
  for (int lun = 1; lun <= max_lun; ++lun) {
    c_file_unit* unit = get_file_unit(lun);
    if (!unit->is_open() || unit == c_file_unit::ms_journal) continue;
    try {
      unit->close();
    } catch (const c_error& error) {
      ms_has_failed = true;
      print_error(error.print());
    }
  }
}

// Finishes the output files of the devices, in the same way.
void c_session::close_graphics() {
  graphics->close([&](const std::string& message) {
    ms_has_failed = true;
    print_error(message);
  });
}

template <class T>
static void delete_all(T& objects) {
  for (auto* object : objects) delete object;
  objects.clear();
}

// Releases all that the session holds but the command line, the compiler with its inputs, the standard units and the
// directory stack. All files are whole before slaves are waited for, as one may hang until the process is killed; the
// journal stays open for what they report. Values go before the structures that describe them, and routines before the
// libraries they are in.
void c_session::reset() {
  close_graphics();
  close_files();
  err->refresh();  // with --output, it is a file too
  distributed->reset();
  c_file_unit::ms_journal = nullptr;
  close_files();
  graphics.reset();
  delete machine;
  machine = nullptr;
  delete main_module;
  main_module = nullptr;
  delete main_exec;
  main_exec = command = nullptr;
  delete_all(functions.values);
  delete_all(procedures.values);
  delete_all(m_replaced);
  delete_all(commons.values);
  heap_cells.clear();
  heap_ids.clear();
  heap_free.clear();
  first_own_heap_id = 0;
  containers.clear();
  sysvars.clear();
  delete_all(modules);
  delete_all(libraries);
  delete_all(structures.values);

  functions.clear();
  procedures.clear();
  commons.clear();
  sysvar_names.clear();
  structures.clear();
  layouts.clear();
  sources.clear();
  breakpoints.clear();
}

void c_session::emit_lineno() { compiler->emit_lineno(); }

std::vector<std::string>& c_session::get_args() { return ms_options->arguments; }

}  // namespace tq
