// Starting programs and waiting for them.
#include "core/tq_child.h"

#include <poll.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "core/tq_error.h"
#include "core/tq_signal.h"

namespace tq {

namespace {

// Ctrl-C and Ctrl-\ leave the session alone as long as this lives.
class c_deaf {
public:
  c_deaf() : m_int(c_signal::set_sigfun(SIGINT, SIG_IGN)), m_quit(c_signal::set_sigfun(SIGQUIT, SIG_IGN)) {}
  ~c_deaf() {
    c_signal::set_sigfun(SIGINT, m_int);
    c_signal::set_sigfun(SIGQUIT, m_quit);
  }

private:
  const c_signal::t_handler m_int, m_quit;
};

// The child shares our memory until it runs its program, so large sessions start one as fast as small ones. It must
// not touch anything but its descriptors.
pid_t start(const std::vector<std::string>& words, int out, int err) {
  std::vector<char*> argv;
  for (const std::string& word : words) argv.push_back(const_cast<char*>(word.c_str()));
  argv.push_back(nullptr);
  const pid_t child = vfork();
  if (child < 0) throw c_error(err_internal, std::strerror(errno));
  if (child == 0) {
    if (out >= 0) dup2(out, 1);
    if (err >= 0) dup2(err, 2);
    if (argv[0]) execvp(argv[0], argv.data());
    _exit(1);
  }
  return child;
}

// A signal that comes just before the pause is seen after it, and so is the end of a child that can't be watched, as on
// older systems.
int wait_for(pid_t child) {
  pollfd end = {int(syscall(SYS_pidfd_open, child, 0)), POLLIN, 0};
  const int pause = end.fd < 0 ? 10 : 500;
  int status = 0;
  pid_t ended;
  while ((ended = waitpid(child, &status, WNOHANG)) == 0 && !c_signal::ending) poll(&end, 1, pause);
  if (end.fd >= 0) close(end.fd);
  if (ended < 0) throw c_error(err_internal, "");
  if (ended == 0) {
    kill(child, c_signal::ending);
    check_interrupt();
  }
  return status;
}

}  // namespace

int run_program(const std::vector<std::string>& words, e_ctrl_c ctrl_c, int out, int err) {
  const pid_t child = start(words, out, err);
  if (ctrl_c == stops_both) return wait_for(child);
  const c_deaf deaf;
  return wait_for(child);
}

int run_in_shell(const std::string& command) { return run_program({"/bin/sh", "-c", command}, stops_program); }

}  // namespace tq
