// Buffered bytes: the common buffer, and the files, compressed files, channels and texts behind it.
#include "io/tq_stream.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <cerrno>
#include <optional>
#include <utility>

#include "core/tq_signal.h"
#include "io/tq_file_copy.h"

namespace tq {

namespace {

constexpr size_t buffer_size = 65536;

class c_file_stream : public c_stream {
public:
  explicit c_file_stream(int channel) : c_stream(buffer_size), m_fd(channel) {}
  c_file_stream(int fd, c_file_copy file) : c_stream(buffer_size), m_fd(fd), m_file(std::move(file)) {
    m_seekable = lseek(fd, 0, SEEK_CUR) >= 0;
  }
  ~c_file_stream() override {
    if (m_file && m_fd >= 0) ::close(m_fd);
  }
  bool close() override {
    const bool flushed = flush();
    if (!m_file) return flushed;
    return ::close(std::exchange(m_fd, -1)) == 0 && flushed && m_file->send_back();
  }
  bool share() override { return flush() && (!m_file || m_file->send_back()); }
  bool seek(int64_t position) override {
    if (!m_seekable || !c_stream::seek(position)) return false;
    set_appending(false);
    return true;
  }
  bool append() override {
    if (!c_stream::append()) return false;
    set_appending(true);
    return true;
  }
  // To look for more is not to move: what is written next is still appended. An instrument that is silent has not ended,
  // and waits for what is written to it; nobody writes to the standard input, which may be a socket, too.
  bool at_end() override {
    pollfd channel{m_fd, POLLIN, 0};
    const bool is_dialog = m_file && !m_seekable && (fcntl(m_fd, F_GETFL) & O_ACCMODE) == O_RDWR;
    if (is_dialog && poll(&channel, 1, 0) == 0) return false;
    const bool is_appending = m_appending;
    const bool is_end = c_stream::at_end();
    set_appending(is_appending);
    return is_end;
  }
  int64_t size() override {
    struct stat info;
    if (!m_seekable || fstat(m_fd, &info) != 0 || !S_ISREG(info.st_mode)) return 0;
    return is_writing() ? std::max<int64_t>(info.st_size, position()) : info.st_size;
  }
  bool truncate() override {
    if (!m_seekable || !seek(position())) return false;
    const int64_t size_before = size();
    if (ftruncate(m_fd, position()) != 0) return false;
    if (m_file) m_file->note_cut(position(), size_before);
    return true;
  }

protected:
  int64_t get(char* data, size_t n, int64_t place) override {
    // Ctrl-C ends the wait for a pipe or terminal.
    while (!m_seekable && !c_signal::wait_for_input(m_fd))
      if (c_signal::sigint) return -1;
    set_appending(false);
    ssize_t got;
    do got = m_seekable ? pread(m_fd, data, n, place) : ::read(m_fd, data, n);
    while (got < 0 && errno == EINTR);
    return got;
  }
  int64_t put(const char* data, size_t n, int64_t place) override {
    ssize_t done;
    for (;;) {
      if (c_signal::ending && !wait_for_room()) return -1;
      done = m_seekable && !m_appending ? pwrite(m_fd, data, n, place) : ::write(m_fd, data, n);
      if (done >= 0 || (errno != EINTR && errno != EAGAIN)) break;
      wait_for_room();
    }
    if (done < 0 && !m_file && c_master_files::get()) return int64_t(n);  // a slave works on when nobody watches it
    if (done <= 0) return done;
    if (m_appending) found_at(place = lseek(m_fd, 0, SEEK_CUR) - done);
    if (m_file) m_file->note_write(place, done, m_appending);
    return done;
  }

private:
  // Whoever reads from a pipe may be slow, or have stopped, which must not keep the session from its end.
  bool wait_for_room() const {
    pollfd channel{m_fd, POLLOUT, 0};
    return poll(&channel, 1, 100) > 0;
  }

  void set_appending(bool on) {
    if (m_appending == on) return;
    m_appending = on;
    const int flags = fcntl(m_fd, F_GETFL);
    fcntl(m_fd, F_SETFL, on ? flags | O_APPEND : flags & ~O_APPEND);
  }

  int m_fd;
  std::optional<c_file_copy> m_file;  // a channel of the process is none of ours and stays open
  bool m_seekable = false;
  bool m_appending = false;
};

// Positions count uncompressed bytes.
class c_gzip_stream : public c_stream {
public:
  c_gzip_stream(gzFile file, bool for_writing, c_file_copy copy)
      : c_stream(buffer_size), m_file(file), m_for_writing(for_writing), m_copy(std::move(copy)) {}
  ~c_gzip_stream() override {
    if (m_file) gzclose(m_file);
  }
  // What has been buffered leaves the compressor too.
  bool flush() override {
    return c_stream::flush() && (!m_for_writing || gzflush(m_file, Z_FULL_FLUSH) == Z_OK);
  }
  bool close() override {
    const bool flushed = c_stream::flush();
    const int status = gzclose(m_file);
    m_file = nullptr;
    return flushed && (!m_for_writing || status == Z_OK) && m_copy.send_back();
  }
  // Stops at the end of the data. There is no way back but from the start.
  bool seek(int64_t target) override {
    if (target < position() && (gzrewind(m_file) != 0 || !c_stream::seek(0))) return false;
    char skipped[4096];
    while (position() < target) {
      const size_t n = std::min<int64_t>(sizeof skipped, target - position());
      if (read(skipped, n) < n) return !failed();
    }
    return true;
  }
  int64_t size() override { return 0; }

protected:
  int64_t get(char* data, size_t n, int64_t) override {
    const int got = gzread(m_file, data, unsigned(n));
    // A file that breaks off is damaged, not at its end.
    int status = Z_OK;
    if (got == 0) gzerror(m_file, &status);
    return status == Z_BUF_ERROR ? -1 : got;
  }
  int64_t put(const char* data, size_t n, int64_t) override {
    const int done = gzwrite(m_file, data, unsigned(std::min<size_t>(n, 1u << 30)));
    return done > 0 ? done : -1;
  }

private:
  gzFile m_file;
  bool m_for_writing;
  c_file_copy m_copy;
};

}  // namespace

std::unique_ptr<c_stream> c_stream::open_file(const std::string& path, e_access access, bool truncate) {
  int flags = O_CLOEXEC | O_NOCTTY;
  flags |= access == for_reading ? O_RDONLY : access == for_writing ? O_WRONLY | O_CREAT : O_RDWR | O_CREAT;
  if (truncate) flags |= O_TRUNC;
  // The first read, which Ctrl-C can end, waits for the writer of a pipe, not the opening.
  if (access == for_reading) flags |= O_NONBLOCK;
  const bool is_empty = access == for_writing || truncate;
  c_file_copy file(path, (is_empty ? 0 : c_file_copy::to_read) | (access == for_reading ? 0 : c_file_copy::to_write));
  const int fd = ::open(file.path().c_str(), flags, 0666);
  if (fd < 0) return nullptr;
  if (access == for_reading) fcntl(fd, F_SETFL, fcntl(fd, F_GETFL) & ~O_NONBLOCK);
  auto stream = std::make_unique<c_file_stream>(fd, std::move(file));
  struct stat info;
  if (fstat(fd, &info) != 0 || S_ISDIR(info.st_mode)) return nullptr;
  return stream;
}

std::unique_ptr<c_stream> c_stream::open_gzip(const std::string& path, e_access access) {
  c_file_copy copy(path, access == for_reading ? c_file_copy::to_read : c_file_copy::to_write);
  const gzFile file = gzopen(copy.path().c_str(), access == for_reading ? "rbe" : "wbe");
  if (!file) return nullptr;
  gzbuffer(file, 2 * buffer_size);
  return std::make_unique<c_gzip_stream>(file, access == for_writing, std::move(copy));
}

std::unique_ptr<c_stream> c_stream::open_channel(int fd) { return std::make_unique<c_file_stream>(fd); }

c_stream& c_stream::standard_input() {
  static c_file_stream input(STDIN_FILENO);
  return input;
}

// ---- reading ----

int64_t c_stream::take(char* data, size_t n, int64_t place) {
  const int64_t got = get(data, n, place);
  m_failed = got < 0;
  return std::max<int64_t>(got, 0);
}

// Gets the next bytes once all in the buffer are used.
bool c_stream::fill() {
  if (m_writing && !flush()) {
    m_failed = true;
    return false;
  }
  if (!m_buffer) m_buffer.reset(new char[m_capacity]);
  m_writing = false;
  m_begin += m_at;
  m_at = m_end = 0;
  m_end = take(m_buffer.get(), std::min(m_fill, m_capacity), m_begin);
  m_fill = std::min(m_capacity, 2 * m_fill);
  return m_end > 0;
}

size_t c_stream::read(void* data, size_t n) {
  char* to = static_cast<char*>(data);
  size_t done = 0;
  m_failed = false;
  while (done < n) {
    if (m_writing || m_at == m_end) {
      // Large amounts go straight to their place.
      if (!m_writing && n - done >= m_capacity) {
        m_begin += m_at;
        m_at = m_end = 0;
        const size_t got = take(to + done, n - done, m_begin);
        if (!got) break;
        m_begin += got;
        done += got;
        continue;
      }
      if (!fill()) break;
    }
    const size_t part = std::min(n - done, m_end - m_at);
    memcpy(to + done, m_buffer.get() + m_at, part);
    m_at += part;
    done += part;
  }
  return done;
}

bool c_stream::read_line(std::string& line) {
  line.clear();
  m_failed = false;
  bool found = false;
  for (;;) {
    if ((m_writing || m_at == m_end) && !fill()) return found;
    found = true;
    const char* from = m_buffer.get() + m_at;
    const char* end = static_cast<const char*>(memchr(from, '\n', m_end - m_at));
    const size_t part = end ? end - from : m_end - m_at;
    line.append(from, part);
    m_at += part;
    if (end) {
      ++m_at;
      return true;
    }
  }
}

bool c_stream::at_end() {
  return (m_writing || m_at == m_end) && !fill();
}

// ---- writing ----

bool c_stream::flush() {
  if (!m_writing) return true;
  size_t done = 0;
  bool good = true;
  while (done < m_at && good) {
    const int64_t part = put(m_buffer.get() + done, m_at - done, m_begin);
    good = part > 0;
    if (!good) break;
    done += part;
    m_begin += part;
  }
  if (done) memmove(m_buffer.get(), m_buffer.get() + done, m_at - done);
  m_at -= done;
  return good;
}

// What was read ahead is dropped; the next byte goes to the current position.
void c_stream::start_writing() {
  if (m_writing) return;
  if (!m_buffer) m_buffer.reset(new char[m_capacity]);
  m_begin += m_at;
  m_at = m_end = 0;
  m_writing = true;
}

size_t c_stream::write_slow(const char* data, size_t n) {
  if (!n) return 0;
  start_writing();
  if (n <= m_capacity - m_at) return write(data, n);
  if (!flush()) return 0;
  size_t done = 0;
  while (n - done >= m_capacity) {
    const int64_t part = put(data + done, n - done, m_begin);
    if (part <= 0) return done;
    done += part;
    m_begin += part;
  }
  return done + write(data + done, n - done);
}

bool c_stream::seek(int64_t position) {
  if (!c_stream::flush()) return false;
  start_at(position);
  return true;
}

void c_stream::start_at(int64_t position) {
  m_writing = m_failed = false;
  m_begin = position;
  m_at = m_end = 0;
  m_fill = first_fill;
}

// ---- texts ----

const std::string& c_text_stream::text() {
  flush();
  return m_text;
}

bool c_text_stream::read_line(std::string& line) {
  const size_t size = m_text.size(), from = size_t(position()), end = std::min(m_text.find('\n', from), size);
  line.assign(m_text, from, end - from);
  seek(int64_t(std::min(end + 1, size)));
  return from < size;
}

int64_t c_text_stream::get(char* data, size_t n, int64_t place) {
  if (place >= int64_t(m_text.size())) return 0;
  return m_text.copy(data, n, place);
}

int64_t c_text_stream::put(const char* data, size_t n, int64_t place) {
  m_text.replace(place, n, data, n);
  return n;
}

}  // namespace tq
