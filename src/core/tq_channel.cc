// Timers, files without a name, and parts of files that go from one to another.
#include "core/tq_channel.h"

#include <fcntl.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <memory>

#include "core/tq_error.h"

namespace tq {

c_channel::~c_channel() {
  if (fd >= 0) close(fd);
}

int open_timer(double seconds) {
  constexpr double longest = 1e9;
  const int64_t ns = seconds > 0 ? int64_t(std::min(seconds, longest) * 1e9) : 0;
  const itimerspec time = {{0, 0}, {ns / 1000000000, std::max<int64_t>(ns % 1000000000, 1)}};  // zero would stop it
  const int fd = timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC);
  if (fd < 0 || timerfd_settime(fd, 0, &time, nullptr) != 0) throw c_error(err_internal, "timer");
  return fd;
}

// Some file systems can't do without a name at first.
int nameless_file(const std::string& folder) {
  for (const std::string& place : {folder, std::string("/tmp")}) {
    int fd = open(place.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600);
    if (fd >= 0) return fd;
    std::string name = place + "/dtq.XXXXXX";
    fd = mkostemp(name.data(), O_CLOEXEC);
    if (fd < 0) continue;
    unlink(name.c_str());
    return fd;
  }
  throw c_error(err_can_not_open, "/tmp");
}

bool write_all(int fd, const char* data, size_t n) {
  while (n > 0) {
    const ssize_t written = write(fd, data, n);
    if (written <= 0) {
      if (written < 0 && errno == EINTR) continue;
      return false;
    }
    data += written;
    n -= written;
  }
  return true;
}

bool for_parts(int fd, int64_t place, int64_t n, const std::function<bool(const char*, size_t)>& take) {
  const auto part = std::make_unique<char[]>(std::min<int64_t>(n, file_part));
  for (const int64_t end = place + n; place < end;) {
    const size_t size = std::min<int64_t>(end - place, file_part);
    size_t got = 0;
    for (ssize_t more = 1; got < size && more > 0; got += std::max<ssize_t>(more, 0))
      more = pread(fd, part.get() + got, size - got, place + got);
    std::fill(part.get() + got, part.get() + size, '\0');  // it has become shorter
    if (!take(part.get(), size)) return false;
    place += size;
  }
  return true;
}

bool copy_contents(int from, int64_t place, int64_t n, int to) {
  return for_parts(from, place, n, [&](const char* data, size_t size) { return write_all(to, data, size); });
}

bool move_contents(int from, int64_t place, int64_t n, int to) {
  return for_parts(from, place, n, [&](const char* data, size_t size) {
    if (!write_all(to, data, size)) return false;
    fallocate(from, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, place, off_t(size));
    place += int64_t(size);
    return true;
  });
}

}  // namespace tq
