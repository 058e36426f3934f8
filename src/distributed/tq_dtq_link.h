// A connection is served by two threads in turn: by the interpreter's, which sends requests and waits for their answers,
// and by a helper at all other times, while programs run. The helper moves bytes only; it touches no cells, tables or
// units.
#pragma once
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>
#include "distributed/tq_dtq_socket.h"

namespace tq {

// The other end of a connection.
struct s_dtq_peer {
  explicit s_dtq_peer(int fd) : socket(fd) {}
  c_dtq_socket socket;

private:
  friend class c_dtq_helper;
  std::thread::id m_user;  // who has the connection now
  int m_depth = 0;         // how often it has taken it
};

class c_dtq_helper {
public:
  // Deals with one message that is no awaited answer. Runs on either thread. What it leaves unread is skipped.
  using t_serve = std::function<void(s_dtq_peer&, const c_dtq_socket::s_header&)>;
  // Told when the helper finds a connection ended.
  using t_ended = std::function<void(s_dtq_peer&)>;

  c_dtq_helper(t_serve serve, t_ended ended);
  ~c_dtq_helper();
  c_dtq_helper(const c_dtq_helper&) = delete;

  void add(s_dtq_peer* peer);
  void remove(s_dtq_peer* peer);  // by the thread that has it
  void take(s_dtq_peer& peer);    // waits until it is free
  void release(s_dtq_peer& peer);
  // Reads a message and deals with it. A message that can't be dealt with is no failure of the connection.
  void serve(s_dtq_peer& peer, const c_dtq_socket::s_header& header) const;

private:
  void run();
  void serve_next(s_dtq_peer& peer);
  void wake();

  const t_serve m_serve;
  const t_ended m_ended;
  std::mutex m_mutex;  // of what follows, and of who uses each connection
  std::condition_variable m_freed;
  std::vector<s_dtq_peer*> m_peers;
  bool m_stop = false;
  int m_wake;
  std::thread m_thread;
};

// The interpreter's turn with a connection.
class c_dtq_turn {
public:
  c_dtq_turn(c_dtq_helper& helper, s_dtq_peer& peer);
  ~c_dtq_turn();
  c_dtq_turn(const c_dtq_turn&) = delete;

  // The next message. Windows are served while we wait. Ctrl-C ends the wait, and error 139 after some seconds.
  c_dtq_socket::s_header next(double patience);
  // The message that answers a request; all that comes before it is dealt with. Error when the peer refuses.
  c_dtq_socket::s_header answer(uint32_t serial);

private:
  c_dtq_helper& m_helper;
  s_dtq_peer& m_peer;
};

// How OP_PUTFILE announces a file.
enum e_file_form : uint32_t {
  no_file = 0,
  whole_file = 1,  // name, size, contents
  // Name, size that the file is cut to (-1: it isn't), number of pieces, and of each its place (-1: the end), size and
  // contents. The answer is an OP_NOP with the number of an error, or 0.
  changed_file = 2
};

// A file that can't be read is announced as none.
void send_file(c_dtq_socket& to, const std::string& path, const std::string& name, uint32_t answered);
// A part of an open file: its size, then the contents.
void send_contents(c_dtq_socket& to, int fd, int64_t from, int64_t n);
// Contents of this size. False when they could not be written; they have been read all the same.
bool receive_contents(c_dtq_socket& from, int fd, int64_t n);

}  // namespace tq
