// TCP connections between masters and the daemon, which serves each master with a process of its own.
#pragma once
#include <sys/socket.h>
#include <string>

namespace tq {

extern const char* const dtq_default_port;

// Listens on the loopback address unless a host is named, whose address others may reach. It leaves the terminal, or
// stays in the foreground, where the slaves' output can be seen.
class c_tcp_server {
public:
  c_tcp_server(const std::string& host, const std::string& port, const std::string& log_file, int foreground);
  ~c_tcp_server();
  c_tcp_server(const c_tcp_server&) = delete;

  // Serves each connection in a child process, where this returns 0 after the handler has run. In the server itself it
  // returns when a signal ends it, in the foreground also after Ctrl-C.
  int serve_requests(void (*handler)(int fd));

private:
  void bind_and_listen(const std::string& host, const std::string& port);
  int daemonize();
  void log(const std::string& text);
  void pause(const char* what);

  int m_foreground;
  int m_fd = -1;
  int m_log = -1;
};

// A connection to a daemon. A host that begins with "/" is a socket file that leads to it, such as SSH makes for its
// own user only; the port then counts for nothing. Error 30 when there is no daemon; Ctrl-C ends the attempt.
class c_tcp_client {
public:
  c_tcp_client(const std::string& host, const std::string& port);
  int fd = -1;  // whoever uses it closes it
};

// Whether the other end of the connection may be trusted as far as its user goes. On this machine it must belong to
// ours: whoever controls a session can do all that its user can. What comes from another machine has been let in by
// --host.
bool is_own_peer(int fd);

// The peer for the log, or null for other families than IPv4 and IPv6. The text stays until the next call.
const char* sock_ntop(const sockaddr* address, socklen_t length);

}  // namespace tq
