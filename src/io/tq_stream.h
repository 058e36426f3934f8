// Buffered bytes of files, compressed files, the standard channels and texts. File units and line sources build on it.
// One position serves reading and writing, and the end of the data is no lasting state: what is appended later can be
// read. Nothing here throws for a failed transfer; the caller knows what the failure means.
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>
#include <string>

namespace tq {

class c_stream {
public:
  enum e_access { for_reading, for_writing, for_both };

  // Null when the file cannot be opened. Writing creates the file; truncate empties it.
  static std::unique_ptr<c_stream> open_file(const std::string& path, e_access access, bool truncate);
  static std::unique_ptr<c_stream> open_gzip(const std::string& path, e_access access);  // no for_both
  // A channel of the process, which stays open and whose position is shared with other programs.
  static std::unique_ptr<c_stream> open_channel(int fd);
  static c_stream& standard_input();  // shared by all who read it, since it is read ahead

  virtual ~c_stream() = default;  // buffered output is lost unless close() was called
  c_stream(const c_stream&) = delete;

  // Bytes moved: fewer than n at the end of the data or after a failure, which failed() tells.
  size_t read(void* data, size_t n);
  size_t write(const void* data, size_t n) {
    if (!m_writing || n > m_capacity - m_at) return write_slow(static_cast<const char*>(data), n);
    memcpy(m_buffer.get() + m_at, data, n);
    m_at += n;
    return n;
  }
  bool write(const std::string& text) { return write(text.data(), text.size()) == text.size(); }
  // A line without its end; false when nothing was left.
  virtual bool read_line(std::string& line);

  // Output that could not be written stays in the buffer, so that a later flush can succeed.
  virtual bool flush();
  virtual bool share() { return flush(); }  // so that whoever opens the file finds it, also where it is the master's
  virtual bool close() { return flush(); }

  int64_t position() const { return m_begin + int64_t(m_at); }
  virtual bool seek(int64_t position);
  // Goes to the end. What is written next goes there too, whoever else has appended meanwhile.
  virtual bool append() { return seek(size()); }
  virtual int64_t size() = 0;
  virtual bool truncate() { return false; }  // cuts a file at the position
  virtual bool at_end();                    // looks for more
  bool is_ahead() const { return !m_writing && m_at < m_end; }  // has bytes that nobody has asked for yet
  bool failed() const { return m_failed; }  // the last read failed for another reason than the end

protected:
  explicit c_stream(size_t capacity) : m_capacity(capacity) {}
  void start_at(int64_t position);  // forgets what is in the buffer
  // Moves bytes from or to this place of the data. -1 for a failure.
  virtual int64_t get(char* data, size_t n, int64_t place) = 0;
  virtual int64_t put(const char* data, size_t n, int64_t place) = 0;
  bool is_writing() const { return m_writing; }
  void found_at(int64_t place) { m_begin = place; }  // what is being put there

private:
  static constexpr size_t first_fill = 4096;
  bool fill();
  int64_t take(char* data, size_t n, int64_t place);
  size_t write_slow(const char* data, size_t n);
  void start_writing();

  std::unique_ptr<char[]> m_buffer;
  size_t m_capacity;
  size_t m_fill = first_fill;  // read ahead: grows while the data is read in sequence
  int64_t m_begin = 0;         // place of the buffer's first byte
  size_t m_at = 0;             // in the buffer
  size_t m_end = 0;            // bytes in the buffer while reading
  bool m_writing = false;      // the buffer holds m_at bytes that are still to be written
  bool m_failed = false;
};

// The bytes of a text.
class c_text_stream : public c_stream {
public:
  explicit c_text_stream(std::string text = {}) : c_stream(small_buffer), m_text(std::move(text)) {}
  void restart(std::string text) {
    start_at(0);
    m_text = std::move(text);
  }
  const std::string& text();  // with what has been written
  bool read_line(std::string& line) override;
  bool seek(int64_t position) override { return position <= size() && c_stream::seek(position); }
  int64_t size() override { return is_writing() ? std::max<int64_t>(m_text.size(), position()) : m_text.size(); }

protected:
  int64_t get(char* data, size_t n, int64_t place) override;
  int64_t put(const char* data, size_t n, int64_t place) override;

private:
  static constexpr size_t small_buffer = 1000;  // which costs next to nothing, for statements that format one value
  std::string m_text;
};

}  // namespace tq
