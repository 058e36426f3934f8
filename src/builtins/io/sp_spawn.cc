// SPAWN: runs a program or a command of the shell and waits for its end.
#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>
#include <cerrno>
#include <cstdlib>
#include <optional>
#include "core/tq_clock.h"
#include "builtins/io/tq_files.h"
#include "io/tq_io.h"
#include "session/tq_system.h"

namespace tq {

TQ_KEYWORDS(sp_spawn, count, exit_status, noshell, sh, stderr);

namespace {

// Collects what the child writes. Nobody else may have or open the file.
class c_temp_file {
public:
  c_temp_file() {
    std::string prefix = c_osdep::getenv("TEMP");
    if (prefix.empty()) prefix = c_osdep::getenv("TMP");
    if (prefix.empty()) prefix = "/tmp/";
    m_name = prefix + "tq_" + std::to_string(c_clock::ticks());
    fd = open(m_name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (fd < 0) throw c_error(err_can_not_open, m_name);
  }
  ~c_temp_file() {
    close(fd);
    ::unlink(m_name.c_str());
  }
  c_temp_file(const c_temp_file&) = delete;
  // Stores what the program has written, and returns the number of lines.
  int read_into(c_data* text) const {
    const std::vector<std::string> lines = read_lines(m_name);
    set_texts(text, lines);
    return int(lines.size());
  }

  int fd;

private:
  std::string m_name;
};

}  // namespace

// The child shares our memory until it runs its program, so large sessions start one as fast as small ones. It must
// not touch anything but its descriptors.
static int run(const std::vector<std::string>& words, int out, int err) {
  std::vector<char*> argv;
  for (const std::string& word : words) argv.push_back(const_cast<char*>(word.c_str()));
  argv.push_back(nullptr);
  const pid_t child = vfork();
  if (child < 0) throw c_error(err_internal, "");
  if (child == 0) {
    if (out >= 0) dup2(out, 1);
    if (err >= 0) dup2(err, 2);
    if (argv[0]) execvp(argv[0], argv.data());
    _exit(1);
  }
  int status = 0;
  while (waitpid(child, &status, 0) < 0)
    if (errno != EINTR) throw c_error(err_internal, "");
  return status;
}

void sp_spawn(const s_arg& a) {
  const std::string shell = a.key_set(k_sh) ? "/bin/sh" : a.key_set(k_noshell) ? "" : c_osdep::shell();
  a.session->out->refresh();
  a.session->err->refresh();
  c_data count;
  if (!a.count) {
    if (shell.empty() || std::system(shell.c_str()) == -1) throw c_error(err_internal, "");
    count.set_i4(0);
    return s_arg::put(a.key(k_count), std::move(count));
  }

  std::vector<std::string> words = texts_arg(a, 0);
  if (!shell.empty()) words = {shell, "-c", words[0]};
  std::optional<c_temp_file> out_file, err_file;
  if (a.count > 1) out_file.emplace();
  if (a.count > 2) err_file.emplace();
  const int out = out_file ? out_file->fd : -1;
  c_data status, output, errors;
  status.set_i4(run(words, out, err_file ? err_file->fd : a.key_set(k_stderr) ? out : -1));
  if (out_file) count.set_i4(out_file->read_into(&output));
  if (err_file) err_file->read_into(&errors);
  s_arg::put({{a.arg(1), &output}, {a.arg(2), &errors}, {out_file ? a.key(k_count) : nullptr, &count},
              {a.key(k_exit_status), &status}});
}

}  // namespace tq
