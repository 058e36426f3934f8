// What the tables of files that outside libraries hold open have in common.
#pragma once
#include <sys/stat.h>

#include <string>
#include <vector>

namespace tq {

// Tells whether a name still leads to the same file.
struct s_file_identity {
  dev_t device = 0;
  ino_t inode = 0;

  s_file_identity() = default;
  explicit s_file_identity(const std::string& path) {
    struct stat status;
    if (stat(path.c_str(), &status) != 0) return;
    device = status.st_dev;
    inode = status.st_ino;
  }
  bool exists() const { return inode; }
  bool operator==(const s_file_identity&) const = default;
};

// Opens a file again under the id that it had before; without one, or when it is taken, under any. Libraries give out the
// lowest free id, or -1 for a failure.
template <class F, class G>
int open_as(int id, F&& open, G&& close) {
  std::vector<int> lower;
  int given = open();
  for (; given >= 0 && given < id; given = open()) lower.push_back(given);
  for (const int other : lower) close(other);
  return given;
}

}  // namespace tq
