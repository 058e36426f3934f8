// Turns of the two threads that serve a connection, and the transfer of files, which both do.
#include "distributed/tq_dtq_link.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <memory>

#include "core/tq_channel.h"
#include "core/tq_signal.h"

namespace tq {

// ---- the helper ----

// Signals are the interpreter's.
c_dtq_helper::c_dtq_helper(t_serve serve, t_ended ended)
    : m_serve(std::move(serve)), m_ended(std::move(ended)), m_wake(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  m_thread = std::thread(&c_dtq_helper::run, this);
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

c_dtq_helper::~c_dtq_helper() {
  {
    const std::lock_guard lock(m_mutex);
    m_stop = true;
  }
  wake();
  m_thread.join();
  close(m_wake);
}

void c_dtq_helper::wake() { eventfd_write(m_wake, 1); }

void c_dtq_helper::add(s_dtq_peer* peer) {
  const std::lock_guard lock(m_mutex);
  m_peers.push_back(peer);
  wake();
}

void c_dtq_helper::remove(s_dtq_peer* peer) {
  const std::lock_guard lock(m_mutex);
  std::erase(m_peers, peer);
}

void c_dtq_helper::take(s_dtq_peer& peer) {
  std::unique_lock lock(m_mutex);
  const auto self = std::this_thread::get_id();
  while (peer.m_depth && peer.m_user != self) {
    m_freed.wait_for(lock, std::chrono::milliseconds(100));
    if (peer.socket.ends_with_interrupt) check_interrupt();
  }
  peer.m_user = self;
  ++peer.m_depth;
}

void c_dtq_helper::release(s_dtq_peer& peer) {
  {
    const std::lock_guard lock(m_mutex);
    if (--peer.m_depth) return;
  }
  m_freed.notify_all();
  wake();
}

void c_dtq_helper::serve(s_dtq_peer& peer, const c_dtq_socket::s_header& header) const {
  try {
    m_serve(peer, header);
  } catch (const c_error&) {
    if (peer.socket.is_broken()) throw;
  }
}

void c_dtq_helper::serve_next(s_dtq_peer& peer) {
  try {
    if (peer.socket.has_message()) serve(peer, peer.socket.get_sync_header());
  } catch (...) {
    if (!peer.socket.is_broken()) return;  // short of memory, perhaps
    m_ended(peer);
  }
}

// Waits for the connections that nobody uses. A change of these wakes it.
void c_dtq_helper::run() {
  std::vector<pollfd> channels;
  std::vector<s_dtq_peer*> peers;
  std::unique_lock lock(m_mutex);
  while (!m_stop) {
    channels = {{m_wake, POLLIN, 0}};
    peers.clear();
    bool has_input = false;
    for (s_dtq_peer* peer : m_peers) {
      if (peer->m_depth || peer->socket.is_broken()) continue;
      peers.push_back(peer);
      channels.push_back({peer->socket.fd(), POLLIN, 0});
      has_input |= peer->socket.has_input();
    }
    lock.unlock();
    poll(channels.data(), channels.size(), has_input ? 0 : -1);
    eventfd_t count;
    eventfd_read(m_wake, &count);
    lock.lock();
    for (size_t i = 0; i < peers.size() && !m_stop; ++i) {
      // It may have been taken, or be gone.
      if (std::find(m_peers.begin(), m_peers.end(), peers[i]) == m_peers.end() || peers[i]->m_depth) continue;
      // What had arrived may have been read since.
      if (!peers[i]->socket.has_input() && poll(&channels[i + 1], 1, 0) <= 0) continue;
      peers[i]->m_user = std::this_thread::get_id();
      peers[i]->m_depth = 1;
      lock.unlock();
      serve_next(*peers[i]);
      lock.lock();
      peers[i]->m_depth = 0;
      m_freed.notify_all();
    }
  }
}

// ---- the interpreter's turns ----

c_dtq_turn::c_dtq_turn(c_dtq_helper& helper, s_dtq_peer& peer) : m_helper(helper), m_peer(peer) { helper.take(peer); }
c_dtq_turn::~c_dtq_turn() { m_helper.release(m_peer); }

c_dtq_socket::s_header c_dtq_turn::next(double patience) {
  while (!m_peer.socket.has_message())
    if (!wait_for_channel(m_peer.socket.fd(), patience)) throw c_error(err_dtq_timeout);
  return m_peer.socket.get_sync_header();
}

c_dtq_socket::s_header c_dtq_turn::answer(uint32_t serial) {
  for (;;) {
    const auto header = next(m_peer.socket.most_wait);
    if (header.answered != serial) {
      m_helper.serve(m_peer, header);
      continue;
    }
    if (header.op == OP_NOP && header.value && header.value < err_count) throw c_error(e_errno(header.value));
    return header;
  }
}

// ---- files ----

// Their parts are blocks of 4096 bytes, which need no padding but the last.
void send_contents(c_dtq_socket& to, int fd, int64_t from, int64_t n) {
  to.put_i64(n);
  for_parts(fd, from, n, [&](const char* data, size_t size) {
    to.put_mem(data, size);
    return true;
  });
}

void send_file(c_dtq_socket& to, const std::string& path, const std::string& name, uint32_t answered) {
  const c_channel file(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC | O_NOCTTY));
  struct stat info;
  if (file.fd < 0 || fstat(file.fd, &info) != 0 || !S_ISREG(info.st_mode)) {
    to.put_sync_header(OP_PUTFILE, no_file, answered);
    return to.put_flush();
  }
  to.put_sync_header(OP_PUTFILE, whole_file, answered);
  to.put_string(name);
  send_contents(to, file.fd, 0, info.st_size);
  to.put_flush();
}

bool receive_contents(c_dtq_socket& from, int fd, int64_t n) {
  const auto part = std::make_unique<char[]>(std::clamp<int64_t>(n, 0, file_part));
  bool done = true;
  while (n > 0) {
    const size_t size = std::min<int64_t>(n, file_part);
    from.get_mem(part.get(), size);
    done = done && write_all(fd, part.get(), size);
    n -= size;
  }
  return done;
}

}  // namespace tq
