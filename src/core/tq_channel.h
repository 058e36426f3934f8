// Files and other channels that are open under a descriptor.
#pragma once
#include <cstdint>
#include <functional>
#include <string>

namespace tq {

// A descriptor that is closed at the end of its scope.
class c_channel {
public:
  explicit c_channel(int fd) : fd(fd) {}
  ~c_channel();
  c_channel(const c_channel&) = delete;
  const int fd;
};

// A channel that can be read once this time is over.
int open_timer(double seconds);

// An open file without a name, which its descriptor still leads to: in this folder, or else in /tmp.
int nameless_file(const std::string& folder);

// False when not all could be written.
bool write_all(int fd, const char* data, size_t n);

constexpr size_t file_part = 1 << 20;  // large files are moved in parts of this size

// Hands over a range of a file in parts, until one is not taken. Behind the end of the file are zeros.
bool for_parts(int fd, int64_t place, int64_t n, const std::function<bool(const char*, size_t)>& take);
// Such a range goes to where another file stands.
bool copy_contents(int from, int64_t place, int64_t n, int to);
// So it does here, and its room is given back meanwhile: a large file must not need it twice.
bool move_contents(int from, int64_t place, int64_t n, int to);

}  // namespace tq
