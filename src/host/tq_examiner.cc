#include "host/tq_examiner.h"
#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <vector>
#include "core/tq_osdep.h"
#include "core/tq_signal.h"

namespace tq {

// Starts the program `tqexamine`, which ends when this end of the socket closes. It is a process group of its own, as
// Ctrl-C is not for it.
static int start_examiner(pid_t& child) {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends)) return -1;
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_adddup2(&files, ends[1], 0);
  for (const int output : {1, 2}) posix_spawn_file_actions_addopen(&files, output, "/dev/null", O_WRONLY, 0);
  posix_spawn_file_actions_addclosefrom_np(&files, 3);
  posix_spawnattr_t how;
  posix_spawnattr_init(&how);
  posix_spawnattr_setflags(&how, POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);
  sigset_t signals;
  sigfillset(&signals);
  posix_spawnattr_setsigdefault(&how, &signals);
  sigemptyset(&signals);
  posix_spawnattr_setsigmask(&how, &signals);

  const std::string program = c_osdep::getenv("TQ_DIR") + "/bin/tqexamine";
  char* const argv[] = {const_cast<char*>(program.c_str()), nullptr};
  char checks_memory[] = "MALLOC_CHECK_=3";
  std::vector<char*> variables{checks_memory};
  for (char** v = environ; *v; ++v) variables.push_back(*v);
  variables.push_back(nullptr);
  const int failed = posix_spawn(&child, program.c_str(), &files, &how, argv, variables.data());
  posix_spawnattr_destroy(&how);
  posix_spawn_file_actions_destroy(&files);
  close(ends[1]);
  if (!failed) return ends[0];
  close(ends[0]);
  return -1;
}

// Whether the examiner comes to an answer. Ctrl-C ends the wait.
static bool is_answered(int examiner, const std::string& request, e_file_state& answer) {
  if (send(examiner, request.data(), request.size(), MSG_NOSIGNAL) < 0) return false;
  while (!c_signal::wait_for_input(examiner))
    if (c_signal::sigint) return false;
  return recv(examiner, &answer, 1, 0) == 1;
}

e_file_state examine_file(e_file_library library, const std::string& file) {
  static int examiner = -1;
  static pid_t process;
  if (access(file.c_str(), R_OK)) return e_file_state::sound;
  const std::string request = char(library) + c_osdep::get_abs_path(file);
  // An earlier file may have left damage behind: only a new process tells for sure.
  for (bool is_new = false; !is_new;) {
    is_new = examiner < 0;
    if (is_new && (examiner = start_examiner(process)) < 0) return e_file_state::sound;
    e_file_state answer;
    if (is_answered(examiner, request, answer)) return answer;
    close(examiner);
    examiner = -1;
    kill(process, SIGKILL);  // after Ctrl-C it is still at work
    waitpid(process, nullptr, 0);
    check_interrupt();
  }
  return e_file_state::damaged;
}

}  // namespace tq
