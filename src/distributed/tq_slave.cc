// The slave's side: the interpreter's thread takes the master's messages while no statement runs, the helper while one
// does.
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <fstream>

#include "core/tq_failure.h"
#include "core/tq_random.h"
#include "core/tq_signal.h"
#include "distributed/tq_clone.h"
#include "distributed/tq_daemon.h"
#include "distributed/tq_distributed.h"
#include "io/tq_io.h"
#include "session/tq_getopt.h"
#include "session/tq_input_scope.h"
#include "session/tq_session.h"

namespace tq {

static constexpr auto no_heap = c_dtq_socket::no_heap;

c_slave::c_slave(c_session* session, int fd)
    : m_session(session), m_master(fd), m_output(new c_file_unit),
      m_helper([this](s_dtq_peer&, const c_dtq_socket::s_header& header) { serve_busy(header); },
               [this](s_dtq_peer&) { end_statement(); }) {
  m_turn.emplace(m_helper, m_master);
  find_progress();
  m_output->number = -1;
  m_output->open(nullptr, c_file_unit::string_write);
  if (!c_session::ms_options->get_int_opt("fg")) session->redirect(m_output.get());
  use();
}

c_slave::~c_slave() { m_session->redirect(nullptr); }

void c_slave::finish() {
  if (!m_turn) m_turn.emplace(m_helper, m_master);
}

void c_slave::run() {
  c_dtq_socket& socket = m_master.socket;
  if (!is_own_peer(socket.fd())) throw c_error(err_dtq_connect, 0, 0);
  socket.put_handshake();
  if (!socket.get_handshake()) throw c_error(err_dtq_version);
  m_helper.add(&m_master);  // not earlier: it would serve whom we refuse
  socket.most_wait = c_socket::for_long;  // a master may be storing large files; one that has gone is noticed
  while (!m_stop && !c_signal::ending && !socket.is_broken()) {
    try {
      if (socket.has_message()) serve(socket.get_sync_header());
      else if (!c_signal::wait_for_input(socket.fd())) c_signal::clear_interrupt();
    } catch (...) {
      // The connection has ended.
    }
  }
}

// ---- messages while no statement runs ----

// The number of an error goes to the master, whose request has failed.
void c_slave::serve(const c_dtq_socket::s_header& header) {
  c_dtq_socket& socket = m_master.socket;
  try {
    handle(header);
  } catch (...) {
    socket.put_cancel();
    if (socket.is_broken()) throw;
    const c_spare_memory spare;
    socket.put_sync_header(OP_NOP, caught_error().code, header.serial);
    socket.put_flush();
  }
}

void c_slave::handle(const c_dtq_socket::s_header& header) {
  c_dtq_socket& socket = m_master.socket;
  switch (header.op) {
    case OP_CLONE: return receive_clone(header);
    case OP_EXECUTE: return execute(socket.get_string(), header.serial);
    case OP_OUTPUT:
      socket.put_sync_header(OP_OUTPUT, 1, header.serial);
      socket.put_string(m_output->get_buffer());
      if (header.value) m_output->clear_buffer();
      break;
    case OP_PUTVAR: return set_var(header);
    case OP_GETVAR: {
      const std::string name = socket.get_string();
      socket.send_data(&name, variable(name), true, header.serial, no_heap);
      break;
    }
    case OP_STRUCT:
      socket.receive_struct(header, no_heap);
      return;
    case OP_STATUS:
      find_progress();
      return send_status(header.serial, c_master::ready | m_failed * c_master::failed);
    default: return serve_busy(header);
  }
  socket.put_flush();
}

void c_slave::receive_clone(const c_dtq_socket::s_header& header) {
  c_dtq_socket& socket = m_master.socket;
  bool is_applied = false;
  try {
    enter(tq::receive_clone(socket, header, m_session));
    m_sends_changes = header.value & takes_changes;
    m_number = header.value >> number_shift;
    m_session->machine->random->init(c_random::first_seed + int32_t(m_number));
    m_output->clear_buffer();  // the master has told its user the same when it started
    is_applied = true;
  } catch (const c_error&) {
    if (socket.is_broken()) throw;
  }
  const int64_t memory = int64_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE) / (1 << 20);
  socket.put_sync_header(OP_CLONE, is_applied, header.serial);
  socket.put_i64(memory);
  socket.put_flush();
}

// On the main level, where nothing stays stopped.
bool c_slave::run_as_typed(const std::string& statement) {
  c_compiler* const compiler = m_session->compiler;
  c_machine* const machine = m_session->machine;
  const c_input_scope scope(compiler, statement, c_compiler::main_level, c_input::string);
  bool done = true;
  while (done && compiler->input()->read_line(1, ""))
    done = compiler->compile() == 0 && machine->run(m_session->command);
  machine->retall();
  return done;
}

// The master hears at once that the statement runs, and asks later how it has ended.
void c_slave::execute(const std::string& statement, uint32_t serial) {
  find_progress();
  m_master.socket.put_sync_header(OP_EXECUTE, 1, serial);
  m_master.socket.put_flush();
  c_signal::clear_interrupt();
  m_is_busy = true;
  m_turn.reset();
  try {
    m_failed = !run_as_typed(statement);
  } catch (...) {
    m_failed = true;
  }
  finish();
  alarm(0);
  m_is_busy = false;
}

// The variable may have got another value as a whole.
void c_slave::find_progress() {
  m_progress = static_cast<const double*>(m_session->get_sysvar_field("SLAVE", "PROGRESS"));
}

c_data* c_slave::variable(const std::string& name) {
  const uint64_t address = m_session->main_exec->add_var(name);
  const unsigned kind = unsigned(address >> 32);
  c_common* block = kind >= arch::kind_common ? m_session->get_common(kind) : nullptr;
  return (block ? block->values.data() : m_session->main_exec->variables.data()) + uint32_t(address);
}

void c_slave::set_var(const c_dtq_socket::s_header& header) {
  c_dtq_socket& socket = m_master.socket;
  std::string name;
  c_data value(c_data::seg_temp);
  socket.receive_data(header, &name, &value, no_heap);
  variable(name)->free_and_move(&value);
  socket.put_sync_header(OP_RECEIPT, 1, header.serial);
  socket.put_flush();
}

// ---- messages while one runs, on the helper's thread or on that of the statement, when it waits for an answer ----

void c_slave::serve_busy(const c_dtq_socket::s_header& header) {
  c_dtq_socket& socket = m_master.socket;
  switch (header.op) {
    case OP_NOP: case OP_PUTFILE: case OP_FILEFIND: case OP_CHDIR: return;  // answers that came too late
    case OP_EXECUTE:
      socket.get_string();
      socket.put_sync_header(OP_EXECUTE, 0, header.serial);
      break;
    case OP_OUTPUT:
      socket.put_sync_header(OP_OUTPUT, 0, header.serial);
      socket.put_string("SLAVE not ready, OUTPUT not available");
      break;
    case OP_PUTVAR: socket.put_sync_header(OP_RECEIPT, 0, header.serial); break;
    case OP_GETVAR: {
      const std::string name = socket.get_string();
      socket.send_data(&name, nullptr, true, header.serial, no_heap);
      break;
    }
    case OP_STATUS: return send_status(header.serial, 0);
    case OP_EXIT: return end_statement();
    default: throw c_error(err_socket);
  }
  socket.put_flush();
}

static double load_average() {
  std::ifstream file("/proc/loadavg");
  double load = 0;
  file >> load;
  return load;
}

void c_slave::send_status(uint32_t serial, uint32_t status) {
  c_dtq_socket& socket = m_master.socket;
  double progress;
  __atomic_load(m_progress, &progress, __ATOMIC_RELAXED);  // the statement may be changing it
  socket.put_sync_header(OP_STATUS, status, serial);
  socket.put_f8(progress);
  socket.put_f8(load_average());
  socket.put_flush();
}

// Ends what runs, here and in the programs that it has started. The session then leaves as after any such signal. What
// doesn't listen is killed when the master has lost its patience too.
void c_slave::end_statement() {
  if (m_stop.exchange(true) || !m_is_busy) return;
  const bool leads_group = getpgrp() == getpid();
  kill(leads_group ? 0 : getpid(), SIGTERM);
  if (!leads_group) return;
  c_signal::set_sigfun(SIGALRM, [](int) { kill(0, SIGKILL); });
  alarm(c_socket::patience);
}

// ---- the master's files ----

std::string c_slave::full_name(const std::string& name) const {
  if (!name.empty() && name[0] == '/') return name;
  return (m_directory == "/" ? "" : m_directory) + "/" + name;
}

bool c_slave::get_file(const std::string& master_name, int fd) {
  c_dtq_turn turn(m_helper, m_master);
  c_dtq_socket& socket = m_master.socket;
  const uint32_t serial = socket.put_sync_header(OP_GETFILE, 0, 0);
  socket.put_string(master_name);
  socket.put_string("/tmp/dtq." + std::to_string(getpid()));  // a name that the answer repeats; it is not used
  socket.put_flush();
  if (!turn.answer(serial).value) return false;
  socket.get_string();
  if (!receive_contents(socket, fd, socket.get_i64())) throw c_error(err_write_error);
  return true;
}

void c_slave::put_file(const std::string& path, const std::string& master_name) {
  c_dtq_turn turn(m_helper, m_master);
  send_file(m_master.socket, path, master_name, 0);
}

void c_slave::change_file(const std::string& master_name, int fd, int64_t cut,
                          const std::vector<s_piece>& pieces) {
  c_dtq_turn turn(m_helper, m_master);
  c_dtq_socket& socket = m_master.socket;
  const uint32_t serial = socket.put_sync_header(OP_PUTFILE, changed_file, 0);
  socket.put_string(master_name);
  socket.put_i64(cut);
  socket.put_u64(pieces.size());
  for (const s_piece& piece : pieces) {
    socket.put_i64(piece.place);
    send_contents(socket, fd, piece.from, piece.size);
  }
  socket.put_flush();
  turn.answer(serial);
}

std::string c_slave::file_find(const std::string& name) {
  std::string wanted = name, path = m_directory;
  if (!name.empty() && name[0] == '/') {  // the master looks along a path only
    wanted.erase(0, name.find_first_not_of('/'));
    path = "/";
  } else if (const std::string more = m_session->get_sysvar_string("PATH"); !more.empty()) {
    path += (m_master.socket.peer_system() == 'W' ? ";" : ":") + more;
  }
  if (wanted.empty()) return "";
  c_dtq_turn turn(m_helper, m_master);
  c_dtq_socket& socket = m_master.socket;
  const uint32_t serial = socket.put_sync_header(OP_FILEFIND, 0, 0);
  socket.put_string(wanted);
  socket.put_string(path);
  socket.put_flush();
  std::string found = turn.answer(serial).value ? socket.get_string() : "";
  if (found.compare(0, 2, "//") == 0) found.erase(0, 1);
  return found;
}

void c_slave::chdir(const std::string& directory) {
  c_dtq_turn turn(m_helper, m_master);
  c_dtq_socket& socket = m_master.socket;
  const uint32_t serial = socket.put_sync_header(OP_CHDIR, 0, 0);
  socket.put_string(full_name(directory));
  socket.put_flush();
  const std::string found = turn.answer(serial).value ? socket.get_string() : "";
  if (found.empty()) throw c_error(err_directory_operation);
  enter(found);
}

// What is not opened through the master, as by FILE_DELETE and SPAWN, finds relative names in the same directory, if
// this machine has it too. Else it must not find others in its place: nothing can be made or deleted among our channels.
void c_slave::enter(const std::string& directory) {
  m_directory = directory;
  if (::chdir(directory.c_str()) != 0 && ::chdir("/proc/self/fdinfo") != 0) throw c_error(err_directory_operation);
}

}  // namespace tq
