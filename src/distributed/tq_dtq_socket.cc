// Bytes and messages of a connection between two sessions.
#include "distributed/tq_dtq_socket.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>

#include "core/tq_signal.h"

namespace tq {

static constexpr uint32_t sync_mark[] = {0xa5a5a5a5, 0x5a5a5a5a};
static constexpr char handshake[] = {'D', 'T', 'Q', '0', '0', '1', 'L', ' '};

// ---- ranges of bytes ----

c_socket::c_socket(int fd) : m_fd(fd) {}
c_socket::~c_socket() { close(m_fd); }

void c_socket::fail() {
  m_broken = true;
  throw c_error(err_socket);
}

int c_socket::wait(int events) {
  using clock = std::chrono::steady_clock;
  const auto start = clock::now();
  while (clock::now() - start < std::chrono::seconds(c_signal::ending ? patience : most_wait)) {
    pollfd channel = {m_fd, short(events), 0};
    const int n = poll(&channel, 1, 500);
    if (n > 0) return channel.revents;
    if (n < 0 && errno != EINTR) break;
    if (n == 0 && ends_with_interrupt && c_signal::sigint) {
      m_broken = true;
      c_signal::clear_interrupt();
      throw c_error(err_control_c);
    }
  }
  fail();
}

void c_socket::take_in() {
  constexpr size_t part = 1 << 18;
  if (!has_arrived()) {
    m_arrived.clear();
    m_next = 0;
  }
  const size_t size = m_arrived.size();
  m_arrived.resize(size + part);
  const ssize_t n = recv(m_fd, m_arrived.data() + size, part, MSG_DONTWAIT);
  m_arrived.resize(size + (n > 0 ? n : 0));
  if (n == 0 || (n < 0 && errno != EAGAIN && errno != EINTR)) fail();
}

void c_socket::write(const void* data, int64_t n) {
  if (m_broken) fail();
  const char* from = static_cast<const char*>(data);
  while (n > 0) {
    const ssize_t done = send(m_fd, from, n, MSG_NOSIGNAL | MSG_DONTWAIT);
    if (done >= 0) {
      from += done;
      n -= done;
    } else if (errno == EAGAIN || errno == ENOBUFS) {
      if (wait(POLLIN | POLLOUT) & POLLIN) take_in();
    } else if (errno != EINTR) {
      fail();
    }
  }
}

int64_t c_socket::read_arrived(char* to, int64_t max) {
  if (m_broken) fail();
  if (has_arrived()) {
    const int64_t n = std::min<int64_t>(max, m_arrived.size() - m_next);
    std::copy_n(m_arrived.data() + m_next, n, to);
    m_next += n;
    if (!has_arrived()) std::vector<char>().swap(m_arrived), m_next = 0;
    return n;
  }
  const ssize_t n = recv(m_fd, to, max, MSG_DONTWAIT);
  if (n < 0 && (errno == EAGAIN || errno == EINTR)) return 0;
  if (n <= 0) fail();
  return n;
}

int64_t c_socket::read(void* data, int64_t min, int64_t max) {
  int64_t got = 0;
  while (got < min) {
    const int64_t n = read_arrived(static_cast<char*>(data) + got, max - got);
    if (n == 0) wait(POLLIN);
    got += n;
  }
  return got;
}

// ---- output ----

void c_dtq_socket::put_out() {
  m_has_left = true;
  write(m_out, std::exchange(m_out_end, 0));
}

void c_dtq_socket::put_flush() {
  put_out();
  m_has_left = false;
}

void c_dtq_socket::put_cancel() {
  m_out_end = 0;
  m_broken |= m_has_left;
}

void c_dtq_socket::put(const void* data, int64_t n) {
  if (m_out_end + n > buffer_size) put_out();
  std::copy_n(static_cast<const char*>(data), n, m_out + m_out_end);
  m_out_end += n;
}

static int64_t padding(int64_t n, int64_t prefix) { return -(n + prefix) & 7; }

// What is large goes out of the memory where it lies.
void c_dtq_socket::put_mem(const void* data, int64_t n, int64_t prefix) {
  static const char zeros[8] = {};
  if (n < buffer_size) {
    put(data, n);
  } else {
    put_out();
    write(data, n);
  }
  put(zeros, padding(n, prefix));
}

void c_dtq_socket::put_string(const std::string& text) {
  put_u32(uint32_t(text.size()));
  if (text.empty()) put_u32(0);
  else put_mem(text.data(), text.size(), 4);
}

uint32_t c_dtq_socket::put_header(e_dtq_op op, uint32_t value, uint32_t answered) {
  const s_header header = {m_serial++, answered, op, value};
  put(&header, sizeof header);
  return header.serial;
}

uint32_t c_dtq_socket::put_sync_header(e_dtq_op op, uint32_t value, uint32_t answered) {
  put(sync_mark, sizeof sync_mark);
  return put_header(op, value, answered);
}

void c_dtq_socket::put_handshake() {
  put(handshake, sizeof handshake);
  put_flush();
}

// ---- input ----

// Moves what is unread to the beginning of the buffer.
int64_t c_dtq_socket::make_room() {
  std::copy(m_in + m_in_at, m_in + m_in_end, m_in);
  m_in_end -= std::exchange(m_in_at, 0);
  return buffer_size - m_in_end;
}

void c_dtq_socket::read_buff(int64_t n) {
  const int64_t room = make_room();
  if (m_in_end < n) m_in_end += read(m_in + m_in_end, n - m_in_end, room);
}

void c_dtq_socket::take(void* data, int64_t n) {
  char* to = static_cast<char*>(data);
  if (n >= buffer_size) {
    const int64_t unread = m_in_end - m_in_at;
    std::copy_n(m_in + m_in_at, unread, to);
    m_in_at = m_in_end = 0;
    read(to + unread, n - unread, n - unread);
    return;
  }
  if (m_in_end - m_in_at < n) read_buff(n);
  std::copy_n(m_in + m_in_at, n, to);
  m_in_at += n;
}

void c_dtq_socket::get_mem(void* data, int64_t n, int64_t prefix) {
  char dropped[8];
  take(data, n);
  take(dropped, padding(n, prefix));
}

uint64_t c_dtq_socket::get_count(uint64_t most) {
  const uint64_t n = get_u64();
  if (n > most) throw c_error(err_socket);
  return n;
}

// The length may be a lie: memory is taken as the text arrives.
std::string c_dtq_socket::get_string() {
  constexpr size_t step = 1 << 20;
  const size_t size = get_u32();
  std::string text;
  if (size == 0) {
    get_u32();
    return text;
  }
  if (size > c_data::max_text) throw c_error(err_socket);
  while (text.size() < size) {
    const size_t at = text.size(), n = std::min(size - at, std::max(step, at));
    text.resize(at + n);
    take(&text[at], n);
  }
  char dropped[8];
  take(dropped, padding(size, 4));
  return text;
}

static bool is_mark(const char* bytes) { return std::memcmp(bytes, sync_mark, sizeof sync_mark) == 0; }

// A message that was left in its middle can end at any multiple of 4 bytes.
bool c_dtq_socket::has_message() {
  for (;;) {
    for (; m_in_end - m_in_at >= mark_size; m_in_at += 4)
      if (is_mark(m_in + m_in_at)) return true;
    const int64_t room = make_room(), n = read_arrived(m_in + m_in_end, room);
    if (n == 0) return false;
    m_in_end += n;
  }
}

c_dtq_socket::s_header c_dtq_socket::get_sync_header() {
  while (!has_message()) read_buff(m_in_end - m_in_at + 1);
  get_u64();
  s_header header = get_header();
  while (is_mark(reinterpret_cast<const char*>(&header))) header = get_header();
  return header;
}

bool c_dtq_socket::get_handshake() {
  char peer[sizeof handshake];
  take(peer, sizeof peer);
  m_peer_system = peer[6];
  return std::equal(peer, peer + 6, handshake) && (peer[6] == 'L' || peer[6] == 'W') && (peer[7] == ' ' || peer[7] == '@');
}

}  // namespace tq
