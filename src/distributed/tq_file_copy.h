// A file under a name that can be opened here. In a slave all files are the master's, but those named "local:/...": a
// copy without a name of its own stands for one while it is open, so that nothing is left behind however the slave ends.
#pragma once
#include <cstdint>
#include <string>

namespace tq {

class c_file_copy {
public:
  enum e_use { to_read = 1, to_write = 2 };

  c_file_copy(const std::string& name, int use);  // fetches what is to be read
  c_file_copy(c_file_copy&& other) noexcept;
  ~c_file_copy();

  const std::string& path() const { return m_path; }  // empty when the master has no such file
  // Once it has been written and closed. What others have written since is kept where the file has only grown, from
  // this size on; else it is replaced.
  bool send_back(int64_t size_before = -1);

  // The whole name, in a slave against the master's directory.
  static std::string full_name(const std::string& name);

private:
  c_file_copy() = default;
  void take_latest(const c_file_copy& grown, int64_t size_before);

  std::string m_path;
  std::string m_master_name;
  int m_fd = -1;
  bool m_is_written = false;
};

}  // namespace tq
