// What the system asks of the operating system: environment, paths, status of files, directory listings and shared
// libraries. Failures are thrown. Interpreter thread only where the working directory takes part.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string>

namespace tq {

class c_osdep {
public:
  static std::string getenv(const std::string& name);  // empty when not set
  static int putenv(const std::string& setting);       // NAME=value
  static std::string get_home();
  static std::string shell();  // the user's, else the system's
  static std::string getcwd();
  static void chdir(const std::string& dir);
  static std::string get_abs_dir(const std::string& dir);  // the directory must exist unless it begins with "/"
  static std::string get_abs_path(const std::string& path);
  // The last component; with ext, what follows its last "." is cut off, dot included, and stored there.
  static std::string basename(const std::string& path, std::string* ext = nullptr);
  static void unlink(const std::string& file);
  static void chmod(const std::string& file, unsigned mode);
  // Bytes that the process can still take before the system ends it.
  static size_t available_memory();
  // Of so many processors, those whose time control groups grant, as `docker run --cpus=2` says.
  static int granted_processors(int most);
};

// The status of a path; all zero when it does not exist. In the order of the fields of FILE_INFO.
struct s_file_info {
  int32_t exists = 0;
  int32_t read = 0, write = 0, execute = 0;  // for the current user
  int32_t regular = 0;
  int32_t directory = 0;  // of a symbolic link: the target is one; all else describes the link itself
  int32_t block_special = 0, character_special = 0, named_pipe = 0;
  int32_t setgid = 0, setuid = 0;
  int32_t socket = 0;
  int32_t sticky_bit = 0;
  int32_t symlink = 0, dangling_symlink = 0;
  int32_t mode = 0;  // the nine permission bits
  int64_t atime = 0, ctime = 0, mtime = 0;
  int64_t size = 0;

  explicit s_file_info(const std::string& path);
};

// A directory listing.
class c_dir {
public:
  enum e_check { checked = 0, unchecked = 1 };  // unchecked: a directory that cannot be read has no entries

  c_dir(const std::string& name, e_check check);
  ~c_dir();
  c_dir(const c_dir&) = delete;
  c_dir& operator=(const c_dir&) = delete;
  std::string next();  // "." and ".." too; empty at the end
  bool may_be_directory() const { return m_may_be_directory; }  // the last entry, which is no link then

private:
  void* m_handle = nullptr;
  bool m_may_be_directory = false;
};

class c_shared_lib {
public:
  c_shared_lib(const std::string& name, const std::string& path);
  ~c_shared_lib();
  c_shared_lib(const c_shared_lib&) = delete;
  c_shared_lib& operator=(const c_shared_lib&) = delete;
  void* get_symbol(const std::string& symbol);

  std::string name;  // under which it was asked for
  std::string path;  // the file

private:
  void* m_handle = nullptr;
};

}  // namespace tq
