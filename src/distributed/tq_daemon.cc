// The daemon: its socket, its life in the background, its log and its children; and the way to it.
#include "distributed/tq_daemon.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fstream>
#include <memory>

#include "core/tq_channel.h"
#include "core/tq_signal.h"
#include "distributed/tq_dtq_socket.h"

namespace tq {

const char* const dtq_default_port = "30303";

using t_addresses = std::unique_ptr<addrinfo, decltype(&freeaddrinfo)>;

// The addresses of a host in the order in which they are to be tried; null when there are none.
static t_addresses resolve(const std::string& host, const std::string& port, int flags) {
  // The system would take the lowest bits of other numbers.
  char* end;
  const long number = std::strtol(port.c_str(), &end, 10);
  const bool serves = *end || (number >= 0 && number <= 65535);
  addrinfo wanted = {}, *found = nullptr;
  wanted.ai_flags = flags;
  wanted.ai_family = AF_UNSPEC;
  wanted.ai_socktype = SOCK_STREAM;
  const char* const name = host.empty() ? nullptr : host.c_str();
  if (!serves || getaddrinfo(name, port.c_str(), &wanted, &found) != 0) found = nullptr;
  return {found, freeaddrinfo};
}

// Messages are sent whole: none has to wait for more. A peer whose machine has gone is noticed within some minutes.
static void set_options(int fd) {
  const int on = 1, idle = 60, interval = 20;
  setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  setsockopt(fd, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
  setsockopt(fd, IPPROTO_TCP, TCP_KEEPIDLE, &idle, sizeof idle);
  setsockopt(fd, IPPROTO_TCP, TCP_KEEPINTVL, &interval, sizeof interval);
}

const char* sock_ntop(const sockaddr* address, socklen_t length) {
  static char text[128];
  char host[INET6_ADDRSTRLEN];
  const bool is_v6 = address->sa_family == AF_INET6;
  if (!is_v6 && address->sa_family != AF_INET) return nullptr;
  const auto* v4 = reinterpret_cast<const sockaddr_in*>(address);
  const auto* v6 = reinterpret_cast<const sockaddr_in6*>(address);
  const void* bytes = is_v6 ? static_cast<const void*>(&v6->sin6_addr) : &v4->sin_addr;
  if (!inet_ntop(address->sa_family, bytes, host, sizeof host)) return nullptr;
  const int port = ntohs(is_v6 ? v6->sin6_port : v4->sin_port);
  if (port == 0) snprintf(text, sizeof text, "%s", host);
  else snprintf(text, sizeof text, is_v6 ? "[%s]:%d" : "%s:%d", host, port);
  return text;
}

// ---- who the peer is ----

// An address as the tables of the system show it: hexadecimal words, then the port.
static std::string table_form(const sockaddr_storage& address, bool as_v6) {
  uint32_t words[4] = {0, 0, htonl(0xffff), 0};
  int port;
  if (address.ss_family == AF_INET6) {
    const auto& v6 = reinterpret_cast<const sockaddr_in6&>(address);
    memcpy(words, &v6.sin6_addr, sizeof words);
    port = ntohs(v6.sin6_port);
  } else {
    const auto& v4 = reinterpret_cast<const sockaddr_in&>(address);
    words[3] = v4.sin_addr.s_addr;
    port = ntohs(v4.sin_port);
  }
  char text[48];
  if (as_v6) snprintf(text, sizeof text, "%08X%08X%08X%08X:%04X", words[0], words[1], words[2], words[3], port);
  else snprintf(text, sizeof text, "%08X:%04X", words[3], port);
  return text;
}

static bool is_loopback(const sockaddr_storage& address) {
  if (address.ss_family == AF_INET)
    return ntohl(reinterpret_cast<const sockaddr_in&>(address).sin_addr.s_addr) >> 24 == 127;
  const in6_addr& v6 = reinterpret_cast<const sockaddr_in6&>(address).sin6_addr;
  return IN6_IS_ADDR_LOOPBACK(&v6) || (IN6_IS_ADDR_V4MAPPED(&v6) && v6.s6_addr[12] == 127);
}

bool is_own_peer(int fd) {
  sockaddr_storage here = {}, there = {};
  socklen_t here_size = sizeof here, there_size = sizeof there;
  if (getsockname(fd, reinterpret_cast<sockaddr*>(&here), &here_size) != 0 ||
      getpeername(fd, reinterpret_cast<sockaddr*>(&there), &there_size) != 0)
    return false;
  if (here.ss_family == AF_UNIX) {
    ucred peer = {};
    socklen_t size = sizeof peer;
    return getsockopt(fd, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == geteuid();
  }
  // The peer's socket has the addresses the other way round. One of IPv4 may be in the table of IPv6.
  constexpr unsigned established = 1;
  for (const bool as_v6 : {false, true}) {
    const std::string local = table_form(there, as_v6), remote = table_form(here, as_v6);
    std::ifstream table(as_v6 ? "/proc/net/tcp6" : "/proc/net/tcp");
    for (std::string line; std::getline(table, line);) {
      char from[48], to[48];
      unsigned state, user;
      if (sscanf(line.c_str(), " %*[0-9]: %47s %47s %x %*s %*s %*s %u", from, to, &state, &user) != 4) continue;
      if (local == from && remote == to) return state == established && user == geteuid();
    }
  }
  return !is_loopback(there);
}

// ---- the server ----

c_tcp_server::c_tcp_server(const std::string& host, const std::string& port, const std::string& log_file,
                           int foreground)
    : m_foreground(foreground) {
  bind_and_listen(host, port);
  if (!log_file.empty()) {
    m_log = open(log_file.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0666);
    if (m_log < 0) throw c_error(err_can_not_open, log_file);
  }
  if (daemonize() != 0) throw c_error(err_dtq_start, 0, errno);
  sockaddr_storage address = {};
  socklen_t size = sizeof address;
  getsockname(m_fd, reinterpret_cast<sockaddr*>(&address), &size);
  const bool is_v6 = address.ss_family == AF_INET6;
  const int number = ntohs(is_v6 ? reinterpret_cast<sockaddr_in6&>(address).sin6_port
                                 : reinterpret_cast<sockaddr_in&>(address).sin_port);
  log(": DTQ daemon started on port " + (port == "0" ? std::to_string(number) : port));
}

c_tcp_server::~c_tcp_server() {
  if (m_fd >= 0) {  // in the slaves that it has started it is closed
    log(": DTQ daemon stopped ");
    close(m_fd);
  }
  if (m_log >= 0) close(m_log);
}

// Everything that can fail happens while there is someone to be told.
void c_tcp_server::bind_and_listen(const std::string& host, const std::string& port) {
  enum e_step { resolving = 1, option = 2, binding = 3, listening = 4 };
  constexpr int backlog = 15;
  const auto addresses = resolve(host.empty() ? "127.0.0.1" : host, port, AI_PASSIVE);
  if (!addresses) throw c_error(err_dtq_start, 0, resolving);
  for (const addrinfo* a = addresses.get(); a && m_fd < 0; a = a->ai_next) {
    const int fd = socket(a->ai_family, a->ai_socktype | SOCK_CLOEXEC, a->ai_protocol);
    if (fd < 0) continue;
    const int on = 1;
    if (setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0) {
      close(fd);
      throw c_error(err_dtq_start, 0, option);
    }
    if (bind(fd, a->ai_addr, a->ai_addrlen) == 0) m_fd = fd;
    else close(fd);
  }
  if (m_fd < 0) throw c_error(err_dtq_start, 0, binding);
  if (listen(m_fd, backlog) != 0) throw c_error(err_dtq_start, 0, listening);
  fcntl(m_fd, F_SETFL, fcntl(m_fd, F_GETFL) | O_NONBLOCK);
}

// What this process has opened itself is closed when it runs another program, and needed. The rest was left to it by
// whoever has started it, and may keep that one waiting.
int c_tcp_server::daemonize() {
  const c_channel null(open("/dev/null", O_RDWR | O_CLOEXEC));
  dup2(null.fd, STDIN_FILENO);  // the terminal's keys are not for slaves
  if (m_foreground) return 0;
  pid_t child = fork();
  if (child < 0) return -1;
  if (child > 0) _exit(0);
  if (setsid() < 0) return -2;
  c_signal::set_sigfun(SIGHUP, SIG_IGN);
  child = fork();
  if (child < 0) return -3;
  if (child > 0) _exit(0);
  if (chdir("/") != 0) return -3;
  for (int fd = 3; fd < 64; ++fd)
    if (const int flags = fcntl(fd, F_GETFD); flags >= 0 && !(flags & FD_CLOEXEC)) close(fd);
  for (const int fd : {STDOUT_FILENO, STDERR_FILENO}) dup2(null.fd, fd);
  return 0;
}

void c_tcp_server::log(const std::string& text) {
  if (m_log < 0) return;
  const time_t now = time(nullptr);
  std::string date = ctime(&now);
  date.pop_back();
  const std::string line = date + text + "\n";
  if (write(m_log, line.data(), line.size()) < 0) return;  // there is no one to tell
}

// One failure must not end the service: others end, and give back what was short.
void c_tcp_server::pause(const char* what) {
  log(std::string(": DTQ ") + what + " failed: " + strerror(errno));
  poll(nullptr, 0, 1000);
}

int c_tcp_server::serve_requests(void (*handler)(int fd)) {
  c_signal::handle_child();
  for (;;) {
    c_signal::wait_for_input(m_fd);
    if (c_signal::ending || (m_foreground && c_signal::sigint)) return -1;
    c_signal::clear_interrupt();
    sockaddr_storage address = {};
    socklen_t size = sizeof address;
    const int fd = accept4(m_fd, reinterpret_cast<sockaddr*>(&address), &size, SOCK_CLOEXEC);
    if (fd < 0) {
      if (errno != ECONNABORTED && errno != EINTR && errno != EAGAIN) pause("accept");
      continue;
    }
    set_options(fd);
    const char* const known = sock_ntop(reinterpret_cast<sockaddr*>(&address), size);
    const std::string peer = known ? known : "???";
    log(": DTQ connect from " + peer);
    const pid_t child = fork();
    if (child == 0) {
      close(std::exchange(m_fd, -1));
      setpgid(0, 0);  // so that all that it starts can be ended with it
      c_signal::setup();
      c_signal::set_sigfun(SIGPIPE, [](int) {});  // whoever watched its output may go before it
      handler(fd);
      log(": DTQ disconnect from " + peer);
      return 0;
    }
    if (child < 0) pause("fork");
    close(fd);
  }
}

// ---- the client ----

static bool connect_within(int fd, const sockaddr* address, socklen_t size, double seconds) {
  if (connect(fd, address, size) == 0) return true;
  if (errno != EINPROGRESS) return false;
  // A socket that is being connected can be written when that has ended, either way.
  const auto end = std::chrono::steady_clock::now() + std::chrono::duration<double>(seconds);
  pollfd channel = {fd, POLLOUT, 0};
  while (poll(&channel, 1, 100) <= 0) {
    check_interrupt();
    if (std::chrono::steady_clock::now() > end) return false;
  }
  int failure = 0;
  socklen_t failure_size = sizeof failure;
  return getsockopt(fd, SOL_SOCKET, SO_ERROR, &failure, &failure_size) == 0 && failure == 0;
}

// A connected socket, or -1.
static int connected_socket(const sockaddr* address, socklen_t size) {
  const int fd = socket(address->sa_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (fd < 0) return -1;
  try {
    if (connect_within(fd, address, size, c_socket::patience)) {
      set_options(fd);
      return fd;
    }
  } catch (...) {
    close(fd);
    throw;
  }
  close(fd);
  return -1;
}

static int connected_to_file(const std::string& name) {
  sockaddr_un address = {};
  address.sun_family = AF_UNIX;
  if (name.size() >= sizeof address.sun_path) return -1;
  name.copy(address.sun_path, name.size());
  return connected_socket(reinterpret_cast<const sockaddr*>(&address), sizeof address);
}

c_tcp_client::c_tcp_client(const std::string& host, const std::string& port) {
  if (host.compare(0, 1, "/") == 0) {
    fd = connected_to_file(host);
  } else {
    const auto addresses = resolve(host, port, 0);
    if (!addresses) throw c_error(err_dtq_connect, 0, 1);
    for (const addrinfo* a = addresses.get(); a && fd < 0; a = a->ai_next)
      fd = connected_socket(a->ai_addr, a->ai_addrlen);
  }
  if (fd < 0) throw c_error(err_dtq_connect, 0, 2);
}

}  // namespace tq
