// A file under a name that can be opened here. In a slave all files are the master's, but those named "local:/...": a
// copy without a name of its own stands for one while it is open, so that nothing is left behind however the slave ends.
// Only what has been written goes back, so that others can write the same file meanwhile.
#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace tq {

// What has been done to a file.
class c_file_changes {
public:
  void write(int64_t place, int64_t n, bool at_end);
  void cut(int64_t size, int64_t size_before);
  bool empty() const { return m_pieces.empty() && m_tail < 0 && m_cut < 0; }
  bool has_only_grown() const { return m_pieces.empty() && m_tail >= 0 && m_cut < 0; }

  const std::map<int64_t, int64_t>& pieces() const { return m_pieces; }  // their ends by their places
  int64_t tail() const { return m_tail; }  // what lies from here on has been added to the end; -1: nothing
  int64_t cut() const { return m_cut; }    // the least size that the file has been cut to; -1: it hasn't

private:
  std::map<int64_t, int64_t> m_pieces;
  int64_t m_tail = -1, m_cut = -1;
};

// The files of the master, as its slave reaches them.
class c_master_files {
public:
  struct s_piece { int64_t place, from, size; };  // its place in the master's file, and in ours
  static constexpr int64_t at_end = -1;

  static c_master_files* get() { return ms_used; }  // null but in a slave

  virtual std::string full_name(const std::string& name) const = 0;  // against the master's directory
  virtual bool get_file(const std::string& master_name, int fd) = 0;  // false when there is none
  virtual bool sends_changes() const = 0;  // else the master takes whole files only
  virtual void put_file(const std::string& path, const std::string& master_name) = 0;
  // Cuts the file to this size unless that is negative, and writes the pieces. Returns when the master has done it.
  virtual void change_file(const std::string& master_name, int fd, int64_t cut, const std::vector<s_piece>& pieces) = 0;

protected:
  ~c_master_files() {
    if (ms_used == this) ms_used = nullptr;  // the next slave may be there already
  }
  void use() { ms_used = this; }

private:
  static c_master_files* ms_used;
};

class c_file_copy {
public:
  enum e_use { to_read = 1, to_write = 2 };

  // Fetches what is to be read. A file that is only to be written is a new one.
  c_file_copy(const std::string& name, int use);
  c_file_copy(c_file_copy&& other) noexcept;
  ~c_file_copy();

  const std::string& path() const { return m_path; }  // empty when the master has no such file
  // Told by those who change parts of a file.
  void note_write(int64_t place, int64_t n, bool at_end) {
    if (m_fd >= 0) m_changes.write(place, n, at_end);
  }
  void note_cut(int64_t size, int64_t size_before) {
    if (m_fd >= 0) m_changes.cut(size, size_before);
  }
  // What has been written since the last time. True when the master has stored it.
  bool send_back();

  // Under this name, a file of this machine is opened in a slave too.
  static std::string own_name(const std::string& path);
  // The whole name, in a slave against the master's directory.
  static std::string full_name(const std::string& name);

private:
  c_file_copy() = default;
  void send_changes();
  void send_whole();

  std::string m_path;
  std::string m_master_name;
  int m_fd = -1;  // of the copy, if it is one
  c_file_changes m_changes;
  bool m_is_written = false;
  bool m_is_new = false;  // the master's, if there is one, is replaced
  bool m_is_missing = false;
};

}  // namespace tq
