// Signals of the process: Ctrl-C and those that end the session become flags that the machine polls. Also the flags of
// arithmetic errors.
#include <poll.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cfenv>
#include <ctime>
#include <iterator>
#include <utility>

#include "core/tq_signal.h"
#include "core/tq_error.h"
#include "core/tq_channel.h"

namespace tq {

volatile std::sig_atomic_t c_signal::sigint = 0;
volatile std::sig_atomic_t c_signal::end_batch = 0;
volatile std::sig_atomic_t c_signal::was_interrupted = 0;
volatile std::sig_atomic_t c_signal::ending = 0;
volatile std::sig_atomic_t c_signal::leaving = 0;
volatile std::sig_atomic_t c_signal::terminal = 0;
std::atomic<int> c_signal::intdiv{0};
void (*c_signal::serve_windows)(int, int) = nullptr;

// Counts the raised flags. A wait listens to it, so that it also notices a signal that came before it had begun. Each
// process has its own: of several that wait, one takes the count.
static int raised = -1;

// The last three are what batch systems send before they kill.
static constexpr int ending_signals[] = {SIGTERM, SIGQUIT, SIGHUP, SIGPIPE, SIGXCPU, SIGUSR1, SIGUSR2};
static bool ends_session(int signal) {
  return std::find(std::begin(ending_signals), std::end(ending_signals), signal) != std::end(ending_signals);
}

// Whoever asks for the end again after a second doesn't want to wait for it. Before that it is the same request, sent
// to the process and to its group; and these two come again by themselves, as the end itself writes to what may be gone
// and needs time. A second Ctrl-C doesn't cut short what slaves still send either.
static bool is_impatient(int signal, timespec first) {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return signal != SIGPIPE && signal != SIGXCPU &&
         (now.tv_sec - first.tv_sec) * 1000000000 + now.tv_nsec - first.tv_nsec > 1000000000;
}

// Runs on any thread and at any moment, so it only stores the flag, or reaps children, and keeps errno.
extern "C" void tq_sigaction(int signal) {
  static timespec first;
  const int saved = errno;
  if (ends_session(signal)) {
    if (!c_signal::ending) {
      clock_gettime(CLOCK_MONOTONIC, &first);
      c_signal::ending = signal;
    } else if (is_impatient(signal, first)) {
      _exit(128 + signal);
    }
  }
  if (signal == SIGINT) {
    c_signal::was_interrupted = 1;
    if (!c_signal::ending && !c_signal::leaving) clock_gettime(CLOCK_MONOTONIC, &first);
  }
  if (c_signal::leaving ? signal == SIGINT && is_impatient(signal, first) : signal == SIGINT || c_signal::ending) {
    c_signal::sigint = 1;
    c_signal::end_batch = 1;
  }
  if (signal == SIGCONT || signal == SIGWINCH) c_signal::terminal = 1;
  if (signal != SIGCHLD) eventfd_write(raised, 1);
  if (signal == SIGCHLD)
    while (waitpid(-1, nullptr, WNOHANG) > 0) {}
  errno = saved;
}

c_signal::t_handler c_signal::set_sigfun(int signal, t_handler handler) {
  struct sigaction action = {}, old;
  action.sa_handler = handler;
  sigemptyset(&action.sa_mask);
  // What ends the session also ends its wait for whoever reads its output.
  action.sa_flags = signal == SIGALRM || ends_session(signal) ? 0 : SA_RESTART;
  if (sigaction(signal, &action, &old) != 0) throw c_error(err_internal, "signal");
  return old.sa_handler;
}

void c_signal::setup() {
  if (const int inherited = std::exchange(raised, eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)); inherited >= 0)
    close(inherited);
  set_sigfun(SIGCHLD, SIG_DFL);  // whoever waits for a program gets its status, also where our parent ignores its own
  set_sigfun(SIGXFSZ, tq_sigaction);  // a file that reaches its limit is an error of its writer, not our end
  set_sigfun(SIGINT, tq_sigaction);
  for (const int signal : ending_signals)
    if (set_sigfun(signal, tq_sigaction) == SIG_IGN) set_sigfun(signal, SIG_IGN);  // nohup
}

void c_signal::clear_interrupt() {
  sigint = 0;
  if (ending && !leaving) sigint = 1;
}

void c_signal::handle_child() { set_sigfun(SIGCHLD, tq_sigaction); }

void c_signal::handle_terminal() {
  set_sigfun(SIGCONT, tq_sigaction);
  set_sigfun(SIGWINCH, tq_sigaction);
}

bool c_signal::wait_for_input(int fd) {
  if (serve_windows) serve_windows(fd, raised);
  pollfd channels[] = {{fd, POLLIN, 0}, {raised, POLLIN, 0}};
  while (poll(channels, 2, -1) < 0 && errno == EINTR) {}
  eventfd_t count;
  return eventfd_read(raised, &count) != 0;  // also what came as the wait ended: Ctrl-C goes before the text behind it
}

void c_signal::clear_math() {
  intdiv = 0;
  std::feclearexcept(FE_ALL_EXCEPT);
}

void check_interrupt() {
  if (!c_signal::sigint) return;
  c_signal::clear_interrupt();
  throw c_error(err_control_c);
}

bool wait_for_channel(int fd, double seconds) {
  const c_channel timer(open_timer(seconds)), both(epoll_create1(EPOLL_CLOEXEC));
  epoll_event event = {EPOLLIN, {}};
  if (epoll_ctl(both.fd, EPOLL_CTL_ADD, timer.fd, &event) != 0 ||
      (fd >= 0 && epoll_ctl(both.fd, EPOLL_CTL_ADD, fd, &event) != 0))
    throw c_error(err_socket);
  while (!c_signal::wait_for_input(both.fd)) check_interrupt();
  pollfd channel = {fd, POLLIN, 0};
  return fd >= 0 && poll(&channel, 1, 0) > 0;
}

}  // namespace tq
