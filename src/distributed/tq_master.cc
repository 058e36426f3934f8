// The master's side: hosts, slaves, and the requests to them. The helper gives slaves the files that they ask for while
// the master's own programs run.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <climits>
#include <cstdlib>
#include <sstream>

#include "core/tq_channel.h"
#include "core/tq_signal.h"
#include "distributed/tq_clone.h"
#include "distributed/tq_daemon.h"
#include "distributed/tq_distributed.h"
#include "io/tq_io.h"
#include "session/tq_session.h"

namespace tq {

static constexpr auto no_heap = c_dtq_socket::no_heap;

// ---- hosts ----

static auto find_name(std::vector<c_master::s_host_data>& hosts, const std::string& name) {
  return std::find_if(hosts.begin(), hosts.end(), [&](const auto& host) { return host.name == name; });
}

void c_master::add_host(const std::string& name) {
  if (find_name(m_hosts, name) == m_hosts.end()) m_hosts.push_back({name, {}});
}

void c_master::remove_host(const std::string& name) {
  const auto host = find_name(m_hosts, name);
  if (host == m_hosts.end()) throw c_error(err_internal, name);
  m_hosts.erase(host);
}

const std::string& c_master::find_host() {
  if (m_hosts.empty()) throw c_error(err_internal, "no host, HOST or DTQ_HOST required");
  const s_host_data* best = nullptr;
  double least = 0;
  for (const s_host_data& host : m_hosts) {
    double load = double(host.slaves.size());
    if (load > 0) load += state(host.slaves[0]).load;
    if (best && load >= least) continue;
    best = &host;
    least = load;
  }
  return best->name;
}

// ---- slaves ----

c_master::s_slave_data& c_master::find_slave(unsigned id) {
  for (const auto& slave : m_slaves)
    if (slave->id == id) return *slave;
  throw c_error(err_internal, "no such slave");
}

// The daemon of another user ends the connection at once. Once there is an answer, so is its sender: nobody but us gets
// our files.
static void shake_hands(c_dtq_socket& socket) {
  constexpr int refused = 3;
  bool speaks_ours;
  try {
    socket.put_handshake();
    speaks_ours = socket.get_handshake();
  } catch (const c_error& error) {
    if (error.code != err_socket) throw;
    throw c_error(err_dtq_connect, 0, refused);
  }
  if (!speaks_ours) throw c_error(err_dtq_version);
  if (!is_own_peer(socket.fd())) throw c_error(err_dtq_connect, 0, refused);
}

unsigned c_master::add_slave(const std::string& host, int port) {
  auto slave = std::make_unique<s_slave_data>(c_tcp_client(host, std::to_string(port)).fd);
  c_dtq_socket& socket = slave->socket;
  socket.ends_with_interrupt = true;
  shake_hands(socket);
  if (!m_helper)
    m_helper.emplace([this](s_dtq_peer& peer, const c_dtq_socket::s_header& header) { serve(peer, header); },
                     [](s_dtq_peer&) {});
  slave->host = host;
  slave->id = m_next_id++;
  add_host(host);
  find_name(m_hosts, host)->slaves.push_back(slave->id);
  const unsigned id = slave->id;
  m_slaves.push_back(std::move(slave));
  m_helper->add(m_slaves.back().get());
  try {
    clone(*m_slaves.back());
  } catch (...) {
    forget(id);
    throw;
  }
  return id;
}

// Slaves draw other random numbers than each other, their masters and their own slaves. The factor spreads the numbers
// of a slave's slaves over all that there are.
uint32_t c_master::number_of(const s_slave_data& slave) const {
  constexpr uint32_t spread = 10368889;
  const c_slave* const self = m_session->distributed->slave.get();
  return (self ? self->number() * spread : 0) + slave.id;
}

void c_master::clone(s_slave_data& slave) {
  bool is_applied = false;
  request(slave, OP_CLONE, [&](c_dtq_socket& to) { return send_clone(to, m_session, number_of(slave)); },
          [&](c_dtq_socket& from, const auto& header) {
            is_applied = header.value;
            slave.memory = from.get_i64();
          });
  if (!is_applied) throw c_error(err_internal, "clone");
}

// Takes in what the slave still sends until it has gone. The slave may be gone already, or hang.
void c_master::end(s_slave_data& slave, double patience) {
  try {
    c_dtq_turn turn(*m_helper, slave);
    slave.socket.put_sync_header(OP_EXIT, 0, 0);
    slave.socket.put_flush();
    for (;;) m_helper->serve(slave, turn.next(patience));
  } catch (const c_error&) {
  }
}

void c_master::forget(unsigned id) {
  const auto slave = std::find_if(m_slaves.begin(), m_slaves.end(), [&](const auto& s) { return s->id == id; });
  const auto host = find_name(m_hosts, (*slave)->host);
  if (host != m_hosts.end()) std::erase(host->slaves, id);
  {
    (*slave)->socket.ends_with_interrupt = false;
    const c_dtq_turn turn(*m_helper, **slave);
    m_helper->remove(slave->get());
  }
  m_slaves.erase(slave);
}

void c_master::remove_slave(unsigned id, double patience) {
  end(find_slave(id), patience);
  forget(id);
  print_reports();
}

// All are told before the first one is waited for, and have the same time.
void c_master::reset() {
  using clock = std::chrono::steady_clock;
  const auto end = clock::now() + std::chrono::seconds(c_socket::patience);
  for (const auto& slave : m_slaves) {
    try {
      const c_dtq_turn turn(*m_helper, *slave);
      slave->socket.put_sync_header(OP_EXIT, 0, 0);
      slave->socket.put_flush();
    } catch (const c_error&) {
    }
  }
  while (!m_slaves.empty()) {
    const double left = std::chrono::duration<double>(end - clock::now()).count();
    remove_slave(m_slaves.back()->id, std::max(left, 1.0));
  }
  m_helper.reset();
  m_next_id = 1;
}

// ---- requests ----

void c_master::request(s_slave_data& slave, e_dtq_op answer, const t_send& send, const t_receive& receive) {
  {
    c_dtq_turn turn(*m_helper, slave);
    uint32_t serial;
    try {
      serial = send(slave.socket);
    } catch (...) {
      slave.socket.put_cancel();
      throw;
    }
    slave.socket.put_flush();
    const auto header = turn.answer(serial);
    if (header.op != answer) throw c_error(err_socket);
    receive(slave.socket, header);
  }
  print_reports();
}

static void require(bool is_ready) {
  if (!is_ready) throw c_error(err_slave_not_ready);
}

void c_master::master_execute(unsigned id, const std::string& statement) {
  s_slave_data& slave = find_slave(id);
  bool is_accepted = false;
  request(slave, OP_EXECUTE,
          [&](c_dtq_socket& to) {
            const uint32_t serial = to.put_sync_header(OP_EXECUTE, 0, 0);
            to.put_string(statement);
            return serial;
          },
          [&](c_dtq_socket&, const auto& header) { is_accepted = header.value; });
  require(is_accepted);
  slave.status = 0;
}

void c_master::master_get_var(unsigned id, const std::string& name, c_data* result) {
  constexpr uint32_t has_value = 2;
  bool is_sent = false;
  try {
    request(find_slave(id), OP_PUTVAR,
            [&](c_dtq_socket& to) {
              const uint32_t serial = to.put_sync_header(OP_GETVAR, 0, 0);
              to.put_string(name);
              return serial;
            },
            [&](c_dtq_socket& from, const auto& header) {
              from.receive_data(header, nullptr, result, no_heap);
              is_sent = header.value & has_value;
            });
  } catch (c_error& error) {
    const char* const or_else = error.code == err_heap_not_allowed ? ", or its structure is newer than the slave" : "";
    if (error.text.empty()) error.text = name + or_else;  // the slave's error is about this variable
    throw;
  }
  require(is_sent);
}

// A slave that runs a statement can't take the value, so it isn't sent.
void c_master::master_set_var(unsigned id, const std::string& name, const c_data* value) {
  s_slave_data& slave = find_slave(id);
  if (!(slave.status & ready)) require(master_update_status(id).status & ready);
  bool is_stored = false;
  request(slave, OP_RECEIPT,
          [&](c_dtq_socket& to) { return to.send_data(&name, value, true, 0, no_heap); },
          [&](c_dtq_socket&, const auto& header) { is_stored = header.value; });
  require(is_stored);
}

std::string c_master::master_output(unsigned id, bool clear) {
  std::string text;
  request(find_slave(id), OP_OUTPUT, [&](c_dtq_socket& to) { return to.put_sync_header(OP_OUTPUT, clear, 0); },
          [&](c_dtq_socket& from, const auto&) { text = from.get_string(); });
  return text;
}

const c_master::s_slave_data& c_master::master_update_status(unsigned id) {
  s_slave_data& slave = find_slave(id);
  request(slave, OP_STATUS, [&](c_dtq_socket& to) { return to.put_sync_header(OP_STATUS, 0, 0); },
          [&](c_dtq_socket& from, const auto& header) {
            slave.status = header.value;
            slave.progress = from.get_f8();
            slave.load = from.get_f8();
          });
  return slave;
}

const c_master::s_slave_data& c_master::state(unsigned id) {
  try {
    return master_update_status(id);
  } catch (const c_error& error) {
    if (error.code != err_socket) throw;
    s_slave_data& slave = find_slave(id);
    slave.status = failed;
    return slave;
  }
}

// Asks again after ever longer pauses, which make the wait longer by a tenth at most. Slaves that have gone don't keep
// the others from being waited for.
void c_master::master_join(const std::vector<unsigned>& ids, e_join mode) {
  using clock = std::chrono::steady_clock;
  const double longest = std::max(0.5 / double(ids.size()), 0.01);
  for (const auto start = clock::now();;) {
    bool is_busy = false, has_gone = false;
    for (const unsigned id : ids) {
      const uint32_t status = state(id).status;
      if (mode == any && status & ready) return;
      is_busy |= !status;
      has_gone |= status == failed;
    }
    if (!is_busy && has_gone) throw c_error(err_socket);
    if (!is_busy) return;
    const double waited = std::chrono::duration<double>(clock::now() - start).count();
    wait_for_channel(-1, std::clamp(waited / 10, 0.001, longest));
  }
}

// ---- what slaves ask for; on either thread ----

void c_master::report(const std::string& text) {
  const std::lock_guard lock(m_report_mutex);
  m_reports.push_back(text);
}

void c_master::print_reports() {
  std::vector<std::string> reports;
  {
    const std::lock_guard lock(m_report_mutex);
    reports.swap(m_reports);
  }
  for (const std::string& text : reports) m_session->err->write_nl("% Error: " + text);
  if (!reports.empty()) c_session::ms_has_failed = true;
}

// Changes of a file, which have arrived in another one: only when all are there, the user's is touched.
struct s_arrived_changes {
  struct s_piece { int64_t place, size; };
  const c_channel contents;
  int64_t cut = 0;
  std::vector<s_piece> pieces;
  bool is_complete = true;

  s_arrived_changes(c_dtq_socket& from, uint32_t form, const std::string& folder) : contents(nameless_file(folder)) {
    const bool is_whole = form == whole_file;
    if (!is_whole) cut = from.get_i64();
    for (uint64_t n = is_whole ? 1 : from.get_u64(); n > 0; --n) take_piece(from, is_whole ? 0 : from.get_i64());
  }

  bool make(int file, int64_t size) const {
    if (cut >= 0 && cut < size && ftruncate(file, cut) != 0) return false;
    int64_t from = 0;
    for (const s_piece& piece : pieces) {
      if (piece.place >= 0) lseek(file, piece.place, SEEK_SET);
      else fcntl(file, F_SETFL, O_APPEND);
      if (!move_contents(contents.fd, from, piece.size, file)) return false;
      from += piece.size;
    }
    return true;
  }

private:
  void take_piece(c_dtq_socket& from, int64_t place) {
    pieces.push_back({place, from.get_i64()});
    is_complete &= receive_contents(from, contents.fd, pieces.back().size);
  }
};

// Of the files that are none, only devices may be written: others could keep us waiting.
void c_master::store_file(c_dtq_socket& from, const c_dtq_socket::s_header& header) {
  const std::string name = from.get_string();
  uint32_t failure = 0;
  try {
    const s_arrived_changes changes(from, header.value, name.substr(0, name.rfind('/') + 1));
    const std::lock_guard lock(m_store_mutex);
    const c_channel file(open(name.c_str(), O_WRONLY | O_CREAT | O_NONBLOCK | O_CLOEXEC | O_NOCTTY, 0666));
    struct stat info = {};
    if (file.fd < 0 || fstat(file.fd, &info) != 0 || !(S_ISREG(info.st_mode) || S_ISCHR(info.st_mode)))
      failure = err_can_not_open;
    else if (!changes.is_complete || !changes.make(file.fd, info.st_size))
      failure = err_write_error;
  } catch (...) {
    if (from.is_broken()) {
      report("the slave has gone before all of this file had come: " + name);
      throw;
    }
    failure = err_write_error;
  }
  const char* const what = failure == err_can_not_open ? "open" : "write";
  if (failure) report(std::string("can not ") + what + " file: " + name + " (for a slave)");
  if (header.value != changed_file) return;
  from.put_sync_header(OP_NOP, failure, header.serial);
  from.put_flush();
}

// The name that the directory has once one is in it; empty when one can't be.
static std::string canonical_directory(const std::string& directory) {
  char path[PATH_MAX];
  struct stat info;
  const bool serves = realpath(directory.c_str(), path) && stat(path, &info) == 0 && S_ISDIR(info.st_mode) &&
                      access(path, X_OK) == 0;
  return serves ? path : "";
}

static void put_answer(c_dtq_socket& to, e_dtq_op op, const std::string& text, uint32_t serial) {
  to.put_sync_header(op, !text.empty(), serial);
  if (!text.empty()) to.put_string(text);
  to.put_flush();
}

void c_master::serve(s_dtq_peer& peer, const c_dtq_socket::s_header& header) {
  c_dtq_socket& socket = peer.socket;
  switch (header.op) {
    case OP_NOP: case OP_CLONE: case OP_EXECUTE: case OP_OUTPUT: case OP_PUTVAR: case OP_STATUS: case OP_RECEIPT:
      return;  // answers that nobody waits for any more
    case OP_PUTFILE:
      if (header.value) store_file(socket, header);
      return;
    case OP_GETFILE: {
      const std::string name = socket.get_string(), their_name = socket.get_string();
      send_file(socket, name, their_name, header.serial);
      socket.put_sync_header(OP_NOP, 0, 0);
      return socket.put_flush();
    }
    case OP_FILEFIND: {
      const std::string name = socket.get_string(), path = socket.get_string();
      const bool serves = !name.empty() && !path.empty();
      return put_answer(socket, OP_FILEFIND, serves ? m_session->file_find(name, c_session::not_fatal, path) : "",
                        header.serial);
    }
    case OP_CHDIR: return put_answer(socket, OP_CHDIR, canonical_directory(socket.get_string()), header.serial);
    default: throw c_error(err_socket);
  }
}

// ---- tables ----

static std::string padded(const std::string& text, size_t width) {
  return text + std::string(width > text.size() ? width - text.size() : 0, ' ');
}

static std::string right(const std::string& text, size_t width) {
  return std::string(width > text.size() ? width - text.size() : 0, ' ') + text;
}

static std::string in_words(double v) {
  std::ostringstream text;
  text << v;
  return text.str();
}

void c_master::print_hosts(c_file_unit* unit) {
  size_t longest = 0;
  for (const s_host_data& host : m_hosts) longest = std::max(longest, host.name.size());
  const size_t width = longest + 5;
  unit->write_nl(padded("hostname ", width) + "slaves");
  unit->write_nl(std::string(longest + 11, '-'));
  for (const s_host_data& host : m_hosts)
    unit->write_nl(padded(host.name, width) + std::to_string(host.slaves.size()));
}

void c_master::print_slaves(c_file_unit* unit) {
  size_t width = 8;
  std::vector<unsigned> ids;
  for (const auto& slave : m_slaves) {
    width = std::max(width, slave->host.size());
    ids.push_back(slave->id);
  }
  print_slaves(unit, ids, width);
}

void c_master::print_slaves(c_file_unit* unit, const std::vector<unsigned>& ids, size_t width) {
  for (const unsigned id : ids) width = std::max(width, find_slave(id).host.size());
  unit->write_nl(padded("ID   hostname", width + 10) + "ready  error  progress  loadavg1  memory");
  unit->write_nl(std::string(width + 50, '-'));
  for (const unsigned id : ids) {
    const s_slave_data& s = state(id);
    unit->write_nl(padded(std::to_string(id), 5) + padded(s.host, width + 5) + (s.status & ready ? " yes   " : " no    ") +
                   (s.status & failed ? "error" : "clean") + right(in_words(s.progress), 10) +
                   right(in_words(s.load), 10) + right(std::to_string(s.memory), 7) + "M");
  }
}

}  // namespace tq
