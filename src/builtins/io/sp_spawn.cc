// SPAWN: runs a program or a command of the shell and waits for its end.
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>
#include <cerrno>
#include <cstring>
#include <optional>
#include "core/tq_child.h"
#include "core/tq_clock.h"
#include "builtins/io/tq_files.h"
#include "io/tq_io.h"
#include "session/tq_session.h"

namespace tq {

TQ_KEYWORDS(sp_spawn, count, exit_status, noshell, sh, stderr);

namespace {

// Collects what the program writes. The file loses its name at once, so that nobody else opens it and nothing stays
// behind.
class c_temp_file {
public:
  c_temp_file() {
    std::string prefix = c_osdep::getenv("TEMP");
    if (prefix.empty()) prefix = c_osdep::getenv("TMP");
    const bool is_chosen = !prefix.empty();
    if (!is_chosen) prefix = "/tmp/";
    const std::string name = "tq_" + std::to_string(c_clock::ticks());
    // TEMP may end in the beginning of a file name or be just a folder, whose parent not everybody can write to.
    if (create(prefix + name) || create(prefix + "/" + name)) return;
    if (!is_chosen) fd = memfd_create(name.c_str(), MFD_CLOEXEC);  // containers may have no place for files
    if (fd < 0) throw c_error(err_can_not_open, prefix + name);
  }
  ~c_temp_file() { close(fd); }
  c_temp_file(const c_temp_file&) = delete;
  // Stores what the program has written, and returns the number of lines. Few programs tell when a full disk cuts it
  // off: then one more byte finds no place, either.
  int read_into(c_data* text) const {
    const std::vector<std::string> lines = read_lines("/proc/self/fd/" + std::to_string(fd));
    if (pwrite(fd, "", 1, lseek(fd, 0, SEEK_END)) < 0)
      throw c_error(err_write_error, std::string(std::strerror(errno)));
    set_texts(text, lines);
    return int(lines.size());
  }

  int fd = -1;

private:
  bool create(const std::string& name) {
    fd = open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (fd >= 0) ::unlink(name.c_str());
    return fd >= 0;
  }
};

}  // namespace

void sp_spawn(const s_arg& a) {
  for (int i = 1; i < a.count; ++i) check_target(a, i);
  for (const int key : {k_count, k_exit_status})
    if (a.key(key)) c_machine::check_output(a.key(key));
  const std::string shell = a.key_set(k_sh) ? "/bin/sh" : a.key_set(k_noshell) ? "" : c_osdep::shell();
  a.session->out->refresh();
  a.session->err->refresh();
  c_data count;
  if (!a.count) {
    if (shell.empty()) throw c_error(err_internal, "");
    run_in_shell(shell);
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
  status.set_i4(run_program(words, stops_both, out, err_file ? err_file->fd : a.key_set(k_stderr) ? out : -1));
  if (out_file) count.set_i4(out_file->read_into(&output));
  if (err_file) err_file->read_into(&errors);
  s_arg::put({{a.arg(1), &output}, {a.arg(2), &errors}, {out_file ? a.key(k_count) : nullptr, &count},
              {a.key(k_exit_status), &status}});
}

}  // namespace tq
