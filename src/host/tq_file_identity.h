// Tells whether a name still leads to the same file.
#pragma once
#include <sys/stat.h>

#include <string>

namespace tq {

struct s_file_identity {
  dev_t device = 0;
  ino_t inode = 0;

  explicit s_file_identity(const std::string& path) {
    struct stat status;
    if (stat(path.c_str(), &status) != 0) return;
    device = status.st_dev;
    inode = status.st_ino;
  }
  bool exists() const { return inode; }
  bool operator==(const s_file_identity&) const = default;
};

}  // namespace tq
