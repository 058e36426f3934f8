// File units: the numbered channels through which the system reads and writes text and data, and the line sources of
// the compiler. Interpreter thread only.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>
#include "core/tq_data.h"

namespace tq {

class c_format;
class c_stream;
struct s_fmt_code;

class c_file_unit {
public:
  enum e_mode {
    closed = 0, std_in = 1, std_out = 2, file_read = 5, file_write = 6, file_update = 7,
    gzip_read = 8, gzip_write = 9, string_read = 10, string_write = 11,
    // added to a mode of open(name, mode)
    truncate = 64, append = 128
  };
  enum e_space { any_char = 0, non_blank = 1 };

  c_file_unit();
  ~c_file_unit();  // never throws
  c_file_unit(const c_file_unit&) = delete;

  void open(const std::string& name, int mode);
  void open(e_mode kind);                          // a standard unit
  void open(const std::string* text, e_mode kind); // a string unit
  void close();
  void reset();
  void keep_width(unsigned width);  // breaks the lines of formats too
  bool is_open() const;
  e_mode kind() const;

  void set_pos(int64_t pos);
  int64_t get_pos();
  int64_t get_size();
  int eof();
  bool goes_on() const;  // EOF finds another value in the line that is being read
  void flush();
  void refresh();

  // text output; wrap: the line may be broken before the text
  void write(const std::string& text, int wrap = 0);
  void write();  // ends the line
  void write_nl(const std::string& text);
  std::string get_buffer();        // collected text of a string unit
  void get_buffer(c_data* v);      // the same, a string for each line
  void clear_buffer();

  // text input
  // A line as it is, from its beginning; for a number, the console passes over blank lines and comments. 0 at the end,
  // error 9 when *must*.
  int read_line(std::string& line, int must, e_space mode = any_char);
  int64_t get_read_pos(char** out, e_space mode);
  void adv_read_pos(int64_t n);

  // raw bytes and values
  void writeu(const void* data, int64_t n);
  int64_t read(void* data, int64_t n);       // all of them, else error 9
  int64_t read_some(void* data, int64_t n);  // fewer at the end of the data
  void write(int n, c_data** values);  // WRITEU
  void read(int n, c_data** values);   // READU
  // formatted and free transfer of values; the line is ended by the caller, but for formatted output
  void write(int n, c_data** values, c_format* format);
  void read(int n, c_data** values, c_format* format);
  void print(int n, c_data** values, c_format* format);  // as PRINT does: the line is ended
  void drop_line();  // the next read begins with a new line
  void set_transfer_count(c_data* v);  // for TRANSFER_COUNT; null is skipped
  void truncate_file();  // at the current position
  [[noreturn]] void fail_at_end() const;

  int number = 129;
  int swap = 0;  // bytes of elements are reversed on unformatted transfers
  unsigned width = 80;
  unsigned column = 0;
  int64_t transfer_count = 0;
  int64_t byte_count = 0;
  std::string name;    // absolute path, or <STDOUT> and its kin
  std::string prompt;

  static c_file_unit* ms_journal;  // gets a copy of what the console shows, as comments
  static void set_journal(c_file_unit* unit);
  static void journal_line(const std::string& line);  // a typed line, if there is a journal

private:
  struct s_stream;
  struct s_hold;
  void check_write() const;
  void check_read() const;
  void check_transfer() const;
  c_error failure(e_errno code, const std::string& reason = {}) const;
  void start(e_mode kind, std::unique_ptr<c_stream> stream);
  void put(const char* text, size_t n, int wrap);
  void put_raw(const char* text, size_t n);
  void put_comment(const char* text, size_t n);
  void echo(const char* text, size_t n);
  void settle();
  void put_value(const std::string& text, int wrap);
  void write_run(const c_data_s11n::s_elem& run, bool is_first_value);
  void write_free(int n, c_data** values);
  void write_formatted(int n, c_data** values, c_format* format);
  s_fmt_code* next_write_item(c_format* format, int mode, bool more);
  s_fmt_code* next_read_item(c_format* format, e_space mode);
  template <class T> void read_free(T& v);
  template <class T> void read_field(T& v, c_format* format);
  template <class F> void move_run(int size, int count, F&& f);

  s_stream* m;
};

// All lines of a text file of this machine, in a slave too.
std::vector<std::string> read_lines(const std::string& file);

// Where the compiler gets its lines from.
class c_input {
public:
  enum e_input { command = 0, file = 1, string = 2 };

  int kind = command;
  int continued = 0;    // set by the scanner while a statement goes on: no line marker, other prompt
  int verbatim = 0;     // set by the scanner inside a multi-line string: no line is skipped or changed
  int token_start = 0;  // columns of the last token, for the caret of error reports
  int token_end = 0;
  int line_number = 0;  // of a line that is typed: 0
  std::string line;       // being handed over
  std::string last_line;  // the one most recently started
  std::string name;
  std::string path;       // absolute

  virtual ~c_input() = default;
  // Up to capacity bytes of the current line, which ends with "\n" and a blank; 0 at the end of the input.
  virtual int read(char* buffer, int capacity);
  // Reads the next line into `line`; 0 at the end. Mode 1: one that holds code, 2: one that holds data, 3: any line;
  // the latter two with this prompt.
  virtual int read_line(int mode, const std::string& prompt) = 0;
  std::string place() const;  // for error reports: " at file:line"
  int empty();  // whether the line holds nothing to compile; takes the mark off directive lines

  static int ms_echo;

private:
  int m_partial = 0;
};

class c_input_file : public c_input {
public:
  explicit c_input_file(const std::string& name);  // error 95 when it cannot be opened
  ~c_input_file() override;
  int read_line(int mode, const std::string& prompt) override;

private:
  struct s_file;
  std::unique_ptr<s_file> m;
};

class c_input_string : public c_input {
public:
  explicit c_input_string(const std::string& text);
  int read_line(int mode, const std::string& prompt) override;

private:
  std::vector<std::string> m_lines;
};

// The command line, with editing and history where there is a terminal.
class c_input_command : public c_input {
public:
  c_input_command();
  ~c_input_command() override;  // saves the history
  int read_line(int mode, const std::string& prompt) override;
  int get_kbrd(int wait);  // one key; negative when there is none
  bool has_editor() const { return bool(m); }  // somebody types

  static int ms_hist;
  struct s_editor;  // the terminal or the console window

private:
  int skips_line();
  std::unique_ptr<s_editor> m;
};

}  // namespace tq
