// The operating system's services for files, directories, the environment and shared libraries.
#include "core/tq_osdep.h"
#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <vector>
#include "core/tq_channel.h"
#include "core/tq_error.h"

namespace tq {

std::string c_osdep::getenv(const std::string& name) {
  const char* value = ::getenv(name.c_str());
  return value ? value : "";
}

// The environment keeps the text itself, so it is never released.
int c_osdep::putenv(const std::string& setting) { return ::putenv(strdup(setting.c_str())); }

std::string c_osdep::get_home() { return getenv("HOME"); }

std::string c_osdep::shell() {
  const std::string own = getenv("SHELL");
  return own.empty() ? "/bin/sh" : own;
}

std::string c_osdep::getcwd() {
  std::vector<char> buffer(1024);
  while (!::getcwd(buffer.data(), buffer.size())) {
    if (errno != ERANGE) throw c_error(err_directory_operation);
    buffer.resize(buffer.size() * 2);
  }
  return buffer.data();
}

void c_osdep::chdir(const std::string& dir) {
  if (!::chdir(dir.c_str())) return;
  // Where a folder above is closed to this user, a way from here may be open.
  std::error_code failed;
  const auto way = std::filesystem::path(dir).lexically_relative(std::filesystem::current_path(failed));
  if (::chdir(way.c_str())) throw c_error(err_directory_operation, dir);
}

std::string c_osdep::get_abs_dir(const std::string& dir) {
  if (!dir.empty() && dir[0] == '/') return dir;
  if (dir.empty()) return getcwd();
  // The way back is no name: folders above may be closed to this user, or the name too long.
  const c_channel here(::open(".", O_PATH | O_DIRECTORY | O_CLOEXEC));
  if (here.fd < 0) throw c_error(err_directory_operation, dir);
  chdir(dir);
  struct s_return {
    int fd;
    ~s_return() { [[maybe_unused]] const int done = fchdir(fd); }
  } const way_back{here.fd};
  return getcwd();
}

std::string c_osdep::get_abs_path(const std::string& path) {
  std::string p = path;
  while (p.size() > 1 && p.back() == '/') p.pop_back();
  size_t slash = p.rfind('/');
  std::string dir = slash == std::string::npos ? get_abs_dir(".") : slash ? get_abs_dir(p.substr(0, slash)) : "/";
  if (dir.empty() || dir.back() != '/') dir += '/';
  return dir + (slash == std::string::npos ? p : p.substr(slash + 1));
}

std::string c_osdep::basename(const std::string& path, std::string* ext) {
  if (ext) ext->clear();
  size_t last = path.find_last_not_of('/');
  if (last == std::string::npos) return path.empty() ? "" : "/";
  size_t slash = path.rfind('/', last);
  size_t begin = slash == std::string::npos ? 0 : slash + 1;
  std::string name = path.substr(begin, last + 1 - begin);
  if (size_t dot = name.rfind('.'); ext && dot != std::string::npos) {
    *ext = name.substr(dot);
    name.resize(dot);
  }
  return name;
}

void c_osdep::unlink(const std::string& file) {
  if (::unlink(file.c_str())) throw c_error(err_can_not_delete, file);
}

void c_osdep::chmod(const std::string& file, unsigned mode) {
  if (::chmod(file.c_str(), mode)) throw c_error(err_file_operation, file);
}

namespace {

// A control group that limits the memory of this process. Containers and batch systems set such limits.
struct s_memory_group {
  std::string limit, usage, statistics;
  const char* unused_files;  // what of the usage is given up when memory is short
};

// The value of a "name value" line; of the first line when there is no name. Whatever is no number is no limit.
size_t read_value(const std::string& path, const std::string& name) {
  std::ifstream file(path);
  size_t value;
  for (std::string word; name.empty() || file >> word; std::getline(file, word))
    if (name.empty() || word == name) return file >> value ? value : SIZE_MAX;
  return SIZE_MAX;
}

// How the files of a controller begin in the groups that this process is in, from its own to the root, and whether they
// have the names of the unified hierarchy.
std::vector<std::pair<std::string, bool>> control_groups(const std::string& controller) {
  std::vector<std::pair<std::string, bool>> groups;
  std::ifstream list("/proc/self/cgroup");  // lines such as "4:cpu,cpuacct:/path" and "0::/path"
  for (std::string line; std::getline(list, line);) {
    const size_t names = line.find(':') + 1, end = line.find(':', names);
    const bool unified = end == names;
    if (!unified && (',' + line.substr(names, end - names) + ',').find(',' + controller + ',') == std::string::npos)
      continue;  // "cpu" is not "cpuset"
    for (std::string path = line.substr(end + 1);; path.resize(path.rfind('/'))) {
      groups.emplace_back((unified ? "/sys/fs/cgroup" : "/sys/fs/cgroup/" + controller) + path + "/" + controller + ".",
                          unified);
      if (path.find('/') == std::string::npos) break;
    }
  }
  return groups;
}

// Those that have a limit.
std::vector<s_memory_group> memory_groups() {
  std::vector<s_memory_group> groups;
  for (const auto& [at, unified] : control_groups("memory")) {
    s_memory_group group{at + "max", at + "current", at + "stat", "inactive_file"};
    if (!unified) group = {at + "limit_in_bytes", at + "usage_in_bytes", at + "stat", "total_inactive_file"};
    if (read_value(group.limit, "") < SIZE_MAX / 4) groups.push_back(group);
  }
  return groups;
}

}  // namespace

size_t c_osdep::available_memory() {
  // What is needed to find out may itself lead here, as every allocation can.
  static thread_local bool is_asking = false;
  if (is_asking) return SIZE_MAX;
  struct s_mark {
    s_mark() { is_asking = true; }
    ~s_mark() { is_asking = false; }
  } mark;
  static const std::vector<s_memory_group> groups = memory_groups();
  const size_t machine = read_value("/proc/meminfo", "MemAvailable:"), swap = read_value("/proc/meminfo", "SwapFree:");
  size_t available = machine == SIZE_MAX ? machine : (machine + (swap == SIZE_MAX ? 0 : swap)) * 1024;
  for (const s_memory_group& group : groups) {
    const size_t limit = read_value(group.limit, ""), usage = read_value(group.usage, "");
    const size_t files = read_value(group.statistics, group.unused_files);
    const size_t needed = usage - (files < usage ? files : 0);
    available = std::min(available, limit > needed ? limit - needed : 0);
  }
  return available;
}

int c_osdep::granted_processors(int most) {
  for (const auto& [at, unified] : control_groups("cpu")) {
    double quota = 0, period = 0;
    std::ifstream(at + (unified ? "max" : "cfs_quota_us")) >> quota >> period;
    if (!unified) std::ifstream(at + "cfs_period_us") >> period;
    if (quota > 0 && period > 0) most = int(std::min<double>(most, std::ceil(quota / period)));
  }
  return most;
}

s_file_info::s_file_info(const std::string& path) {
  if (path.empty()) throw c_error(err_empty_string);
  struct stat64 s;
  if (lstat64(path.c_str(), &s)) return;
  exists = 1;
  // The three bits for the first of owner, group and others that the user is.
  unsigned access = getuid() == s.st_uid ? s.st_mode >> 6 : getgid() == s.st_gid ? s.st_mode >> 3 : s.st_mode;
  read = (access & 4) != 0;
  write = (access & 2) != 0;
  execute = (access & 1) != 0;
  regular = S_ISREG(s.st_mode);
  directory = S_ISDIR(s.st_mode);
  block_special = S_ISBLK(s.st_mode);
  character_special = S_ISCHR(s.st_mode);
  named_pipe = S_ISFIFO(s.st_mode);
  socket = S_ISSOCK(s.st_mode);
  symlink = S_ISLNK(s.st_mode);
  setgid = (s.st_mode & S_ISGID) != 0;
  setuid = (s.st_mode & S_ISUID) != 0;
  sticky_bit = (s.st_mode & S_ISVTX) != 0;
  mode = s.st_mode & 0777;
  atime = s.st_atime;
  ctime = s.st_ctime;
  mtime = s.st_mtime;
  size = s.st_size;
  if (!symlink) return;
  dangling_symlink = stat64(path.c_str(), &s) != 0;
  directory = !dangling_symlink && S_ISDIR(s.st_mode);
}

c_dir::c_dir(const std::string& name, e_check check) {
  if (name.empty()) throw c_error(err_empty_string);
  if (check == checked && !s_file_info(name).directory) throw c_error(err_not_a_directory, name);
  m_handle = opendir(name.c_str());
  if (check == checked && !m_handle) throw c_error(err_directory_operation, name);
}

c_dir::~c_dir() {
  if (m_handle) closedir(static_cast<DIR*>(m_handle));
}

std::string c_dir::next() {
  const dirent64* entry = m_handle ? readdir64(static_cast<DIR*>(m_handle)) : nullptr;
  m_may_be_directory = entry && (entry->d_type == DT_DIR || entry->d_type == DT_UNKNOWN);
  return entry ? entry->d_name : "";
}

c_shared_lib::c_shared_lib(const std::string& name, const std::string& path) : name(name), path(path) {
  m_handle = dlopen(path.c_str(), RTLD_NOW);
  if (!m_handle) throw c_error(err_shared_library, dlerror());
}

c_shared_lib::~c_shared_lib() {
  if (m_handle) dlclose(m_handle);
}

void* c_shared_lib::get_symbol(const std::string& symbol) {
  if (!m_handle) throw c_error(err_shared_library, "shared library not opened");
  void* address = dlsym(m_handle, symbol.c_str());
  if (!address) throw c_error(err_shared_library, dlerror());
  return address;
}

}  // namespace tq
