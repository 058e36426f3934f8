// Copies of the master's files.
#include "distributed/tq_file_copy.h"

#include <fcntl.h>
#include <stdlib.h>
#include <sys/sendfile.h>
#include <unistd.h>

#include <utility>

#include "core/tq_osdep.h"
#include "distributed/tq_distributed.h"
#include "session/tq_system.h"

namespace tq {

static c_slave* this_slave() { return c_session::ms_slave && g_session ? g_session->distributed->slave.get() : nullptr; }

// An open file without a name, which its descriptor still leads to.
static int nameless_file() {
  char name[] = "/tmp/dtq.XXXXXX";
  const int fd = mkostemp(name, O_CLOEXEC);
  if (fd < 0) throw c_error(err_can_not_open, name);
  unlink(name);
  return fd;
}

static constexpr char local_prefix[] = "local:";
static bool is_local(const std::string& name) { return name.size() > 6 && name.compare(0, 6, local_prefix) == 0; }

c_file_copy::c_file_copy(const std::string& name, int use) : m_path(name) {
  c_slave* const slave = this_slave();
  if (!slave) return;
  if (is_local(name)) {
    m_path = name.substr(6);
    if (m_path[0] != '/') throw c_error(err_internal, name);
    return;
  }
  m_master_name = slave->full_name(name);
  m_is_written = use & to_write;
  m_fd = nameless_file();
  m_path = "/proc/self/fd/" + std::to_string(m_fd);
  try {
    if (use & to_read && !slave->get_file(m_master_name, m_fd) && !m_is_written) m_path.clear();
  } catch (...) {
    close(m_fd);
    throw;
  }
}

c_file_copy::c_file_copy(c_file_copy&& other) noexcept
    : m_path(std::move(other.m_path)), m_master_name(std::move(other.m_master_name)),
      m_fd(std::exchange(other.m_fd, -1)), m_is_written(other.m_is_written) {}

c_file_copy::~c_file_copy() {
  if (m_fd >= 0) close(m_fd);
}

// Takes the master's file as it is now, if there is one, and adds what has been added to another copy.
void c_file_copy::take_latest(const c_file_copy& grown, int64_t size_before) {
  m_fd = nameless_file();
  if (!this_slave()->get_file(grown.m_master_name, m_fd)) return;
  m_path = "/proc/self/fd/" + std::to_string(m_fd);
  off_t from = size_before;
  ssize_t n = lseek(m_fd, 0, SEEK_END) < 0 ? -1 : 1;
  while (n > 0) n = sendfile(m_fd, grown.m_fd, &from, size_t(1) << 30);
  if (n < 0) throw c_error(err_write_error);
}

bool c_file_copy::send_back(int64_t size_before) {
  if (m_fd < 0 || !m_is_written) return true;
  try {
    c_file_copy latest;
    if (size_before >= 0) latest.take_latest(*this, size_before);
    this_slave()->put_file(latest.m_path.empty() ? m_path : latest.m_path, m_master_name);
  } catch (const c_error&) {
    return false;
  }
  return true;
}

std::string c_file_copy::full_name(const std::string& name) {
  const c_slave* const slave = this_slave();
  if (!slave) return c_osdep::get_abs_path(name);
  return is_local(name) ? name.substr(6) : slave->full_name(name);
}

}  // namespace tq
