// What a file unit holds beside its public fields; for the files that implement c_file_unit.
#pragma once
#include <algorithm>
#include <memory>
#include <string>
#include "core/tq_pool.h"
#include "io/tq_io.h"
#include "io/tq_stream.h"

namespace tq {

inline bool is_blank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

// Statements that format or read a single value have a unit for their text, and are frequent: what such a unit needs
// serves again.
struct c_file_unit::s_stream {
  static c_pool<s_stream> pool;

  e_mode kind = closed;
  std::unique_ptr<c_stream> owned;
  c_text_stream text;  // of a string unit
  c_stream* io = nullptr;  // one of these, or standard input
  std::string line;    // being consumed by reads, from `at` on
  size_t at = 0;
  // The last value's type, where the last read found all its values. Under a format the first one's, if it is a number.
  c_data::e_type last_read = c_data::UNDEFINED;
  c_data::e_type widest = c_data::BYTE;  // type of number read so far: integers, then real ones, then complex ones
  size_t record = 0;   // characters that another record needs in the line: the fixed widths that the last read took
  bool is_done = false;  // a format that starts over, so that each line holds one record, has come to its end
  int held = 0;        // s_hold
  bool keeps_width = false;
  bool lost = false;   // output failed where nobody could be told

  static constexpr size_t whole_line = size_t(1) << 62;  // a record that begins a new line

  void reset();
  size_t remaining() const { return line.size() - at; }
  bool goes_on() const;
  // Whether a write leaves nothing to read on of the line. What a device has answered stays.
  bool is_outdated() const { return !line.empty() && io->size() > 0; }
  bool is_blank_rest() const { return std::all_of(line.begin() + at, line.end(), is_blank); }
};

// While one lives, text of a console unit is collected; else every operation puts its text out at once.
struct c_file_unit::s_hold {
  s_stream& m;
  explicit s_hold(s_stream& m) : m(m) { ++m.held; }
  ~s_hold() {
    if (--m.held == 0 && m.kind == std_out) m.io->flush();
  }
};

}  // namespace tq
