// The file under an open CDF: creation, opening, closing, room in it, and compression as a whole.
#include "formats/cdf/tq_cdf_file.h"
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>

namespace tq {

static bool s_version2 = false;

int c_cdf_file::set_version2(bool on) { return std::exchange(s_version2, on); }

bool c_cdf_file::exists(const std::string& name) { return !access((name + ".cdf").c_str(), F_OK); }

// The first number of the file: 0xcdf3.... or 0xcdf2.....
static bool is_cdf(int fd) {
  unsigned char magic[2];
  return pread(fd, magic, 2, 0) == 2 && magic[0] == 0xcd && (magic[1] & 0xf0) == 0xf0;
}

std::unique_ptr<c_cdf_file> c_cdf_file::create(const std::string& name, const s_form& form, bool replace) {
  std::unique_ptr<c_cdf_file> f(new c_cdf_file);
  f->name = name;
  f->m_path = name + ".cdf";
  f->encoding = form.encoding == cdf_host_encoding ? int(cdf_ibmpc_encoding) : form.encoding;
  f->row_major = form.row_major;
  f->r_dims = form.dims;
  if (s_version2) std::tie(f->m_widths, f->version, f->release) = std::tuple(cdf_version2, 2, 7);
  f->is_big_endian();  // refuses unknown encodings
  cdf_require(form.dims.size() <= cdf_max_dims, cdf_bad_num_dims);
  for (int32_t size : form.dims) cdf_require(size >= 1, cdf_bad_dim_size);

  if (exists(name)) {
    cdf_require(replace, cdf_exists);
    f->open_path(f->m_path);
    cdf_require(is_cdf(f->m_fd), cdf_not_a_cdf);
    cdf_require(f->m_may_write, cdf_no_write_access);
    cdf_require(!unlink(f->m_path.c_str()), cdf_delete_error);
    ::close(std::exchange(f->m_fd, -1));
  }
  f->m_fd = ::open(f->m_path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
  cdf_require(f->m_fd >= 0, cdf_create_error);
  f->identify(f->m_fd);
  f->m_start = f->m_end = f->start_size();
  f->m_changed = true;
  f->save();
  return f;
}

void c_cdf_file::open_path(const std::string& path) {
  m_fd = ::open(path.c_str(), O_RDWR | O_CLOEXEC | O_NONBLOCK);
  m_may_write = m_fd >= 0;
  if (!m_may_write) m_fd = ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  struct stat status;
  cdf_require(m_fd >= 0 && !fstat(m_fd, &status) && S_ISREG(status.st_mode), cdf_open_error);
  m_path = path;
  identify(m_fd);
}

// The working directory may change, and another file may come under this name.
void c_cdf_file::identify(int fd) {
  struct stat status;
  std::error_code error;
  m_path = std::filesystem::canonical(m_path, error);
  cdf_require(!error && !fstat(fd, &status), cdf_open_error);
  std::tie(m_device, m_inode) = std::tuple(status.st_dev, status.st_ino);
}

// False once the file has been deleted or replaced.
bool c_cdf_file::has_name() const {
  struct stat status;
  return !stat(m_path.c_str(), &status) && status.st_dev == m_device && status.st_ino == m_inode;
}

std::unique_ptr<c_cdf_file> c_cdf_file::open(const std::string& name) {
  std::unique_ptr<c_cdf_file> f(new c_cdf_file);
  f->name = name;
  const char* extension = nullptr;
  for (const char* e : {".cdf", ".CDF", ""})
    if (!extension && !access((name + e).c_str(), F_OK)) extension = e;
  cdf_require(extension, cdf_no_such_cdf);
  f->open_path(name + extension);
  cdf_require(is_cdf(f->m_fd), cdf_not_a_cdf);
  f->load();
  return f;
}

c_cdf_file::~c_cdf_file() {
  for (const int fd : {m_fd, m_packed_fd})
    if (fd >= 0) ::close(fd);
}

void c_cdf_file::flush() {
  if (!m_changed) return;
  save();
  if (m_compression.type) pack_file();
  m_changed = false;
}

void c_cdf_file::close() {
  const bool was_changed = m_changed;
  flush();
  const int result = ::close(std::exchange(m_fd, -1));
  cdf_require(!result || !was_changed, cdf_write_error);
}

void c_cdf_file::remove() {
  cdf_require(!has_name() || !unlink(m_path.c_str()), cdf_delete_error);
  ::close(std::exchange(m_fd, -1));
}

void c_cdf_file::begin_change() {
  cdf_require(!m_read_only, cdf_read_only_mode);
  cdf_require(m_may_write, cdf_no_write_access);
  m_changed = true;
}

void c_cdf_file::set_read_only(int mode) {
  cdf_require(mode == 0 || mode == -1, cdf_bad_read_only_mode);
  m_read_only = mode;
}

void c_cdf_file::set_zero_mode(int mode) {
  cdf_require(mode == 0 || mode == -1, cdf_bad_zero_mode);
  m_zero_mode = mode;
}

void c_cdf_file::set_compression(const s_cdf_compression& how) {
  cdf_require(how.type == s_cdf_compression::rle || how.type == s_cdf_compression::gzip, cdf_unknown_compression);
  begin_change();
  m_compression = how;
}

// ---- transfer and room ----

// Moves all n bytes, however many the system takes at once. False at the end of the file or after a failure.
template <class F>
static bool move_all(F&& step, int64_t place, int64_t n) {
  for (int64_t done = 0; done < n;) {
    const ssize_t moved = step(done, size_t(n - done), place + done);
    if (moved <= 0 && (moved == 0 || errno != EINTR)) return false;
    done += std::max<ssize_t>(moved, 0);
  }
  return true;
}

void c_cdf_file::read_at(int64_t place, void* data, int64_t n) const {
  const auto step = [&](int64_t done, size_t left, int64_t at) {
    return pread(m_fd, static_cast<char*>(data) + done, left, at);
  };
  cdf_require(move_all(step, place, n), cdf_read_error);
}

static void write_all(int fd, int64_t place, const void* data, int64_t n) {
  const auto step = [&](int64_t done, size_t left, int64_t at) {
    return pwrite(fd, static_cast<const char*>(data) + done, left, at);
  };
  cdf_require(move_all(step, place, n), cdf_write_error);
}

void c_cdf_file::write_at(int64_t place, const void* data, int64_t n) { write_all(m_fd, place, data, n); }

// Room in the first gap that is large enough, also to leave a record behind it, else at the end.
int64_t c_cdf_file::allocate(int64_t size) {
  const auto gap = std::find_if(m_gaps.begin(), m_gaps.end(), [&](const auto& g) {
    return g.second == size || g.second >= size + m_widths.header();
  });
  if (gap == m_gaps.end()) {
    cdf_require(m_widths.offset == 8 || m_end + size <= INT32_MAX, cdf_too_large);
    return std::exchange(m_end, m_end + size);
  }
  const auto [place, free] = *gap;
  m_gaps.erase(gap);
  if (free > size) m_gaps[place + size] = free - size;
  return place;
}

void c_cdf_file::free_extent(const s_cdf_extent& extent) {
  if (!extent.is_new) m_outdated.push_back({extent.place, extent.size});
  else if (extent.size) m_gaps[extent.place] = extent.size;
}

// Marks each gap as a record that isn't used, so that the file can be read from end to end.
void c_cdf_file::mark_gaps() {
  for (const auto& [place, size] : m_gaps) {
    c_cdf_writer w(place, m_widths);
    w.offset(size);
    w.number(cdf_unused);
    if (size >= w.place() - place) write_at(place, w.bytes().data(), int64_t(w.bytes().size()));
  }
}

// ---- files compressed as a whole: two numbers, then one record with all the rest, and one with the method ----

static constexpr int magic_size = 8;
static constexpr int64_t copy_chunk = 1 << 20;

// Continues with the contents in a temporary file that has no name.
void c_cdf_file::unpack_file() {
  int32_t type;
  const int64_t size = load_header(magic_size, type);
  cdf_require(type == cdf_compressed_file, cdf_damaged);
  const int header = m_widths.header() + 2 * m_widths.offset + 4;
  cdf_require(size > header, cdf_damaged);
  std::string fields(size_t(header - m_widths.header()), 0);
  read_at(magic_size + m_widths.header(), fields.data(), int64_t(fields.size()));
  c_cdf_reader r(fields, m_widths);
  const int64_t method = r.offset(), unpacked = r.offset();
  m_compression = load_compression(method);
  cdf_require(unpacked > 0 && unpacked / m_compression.max_ratio() <= size, cdf_damaged);

  const char* folder = getenv("TMPDIR");
  const int out = ::open(folder && *folder ? folder : "/tmp", O_TMPFILE | O_RDWR | O_CLOEXEC, 0600);
  cdf_require(out >= 0, cdf_write_error);
  m_packed_fd = std::exchange(m_fd, out);
  int64_t from = magic_size + header, to = magic_size;
  const int64_t end = magic_size + size;
  cdf_unpack(
      m_compression,
      [&](char* data, size_t n) {
        const ssize_t got = pread(m_packed_fd, data, size_t(std::min<int64_t>(int64_t(n), end - from)), from);
        cdf_require(got >= 0, cdf_read_error);
        from += got;
        return size_t(got);
      },
      [&](const char* data, size_t n) {
        cdf_require(int64_t(n) <= magic_size + unpacked - to, cdf_damaged);
        write_all(out, to, data, int64_t(n));
        to += int64_t(n);
      });
  cdf_require(to == magic_size + unpacked, cdf_damaged);
}

// Compresses the contents into a new file, which then takes the old one's place. If that has been deleted or replaced
// meanwhile, what was written is gone with it, as with any open file.
void c_cdf_file::pack_file() {
  if (!has_name()) return;
  std::string path = m_path + ".XXXXXX";
  const int out = mkostemp(path.data(), O_CLOEXEC);
  cdf_require(out >= 0, cdf_create_error);
  bool complete = false;
  std::error_code error;
  const auto finish = [&](const int* fd) {
    ::close(complete ? std::exchange(m_packed_fd, *fd) : *fd);  // the new file keeps its identity while it is open
    if (!complete) unlink(path.c_str());
  };
  const std::unique_ptr<const int, decltype(finish)> close_out(&out, finish);

  const int header = m_widths.header() + 2 * m_widths.offset + 4;
  int64_t from = magic_size, to = magic_size + header;
  cdf_pack(
      m_compression,
      [&](char* data, size_t n) {
        n = size_t(std::min<int64_t>(int64_t(n), m_end - from));
        read_at(from, data, int64_t(n));
        from += int64_t(n);
        return n;
      },
      [&](const char* data, size_t n) {
        write_all(out, to, data, int64_t(n));
        to += int64_t(n);
      });

  c_cdf_writer start(0, m_widths), method(to, m_widths);
  start.numbers({m_widths.offset == 8 ? int32_t(0xcdf30001) : int32_t(0xcdf26002), int32_t(0xcccc0001)});
  start.offset(to - magic_size);
  start.number(cdf_compressed_file);
  start.offset(to);
  start.offset(m_end - magic_size);
  start.number(0);
  write_all(out, 0, start.bytes().data(), int64_t(start.bytes().size()));
  describe_compression(method, m_compression);
  write_all(out, to, method.bytes().data(), int64_t(method.bytes().size()));

  std::filesystem::permissions(path, std::filesystem::status(m_path, error).permissions(), error);
  cdf_require(!error, cdf_write_error);
  complete = !rename(path.c_str(), m_path.c_str());
  cdf_require(complete, cdf_write_error);
  identify(out);
}

}  // namespace tq
