// Line sources: how lines of files and texts reach the scanner.
#include <cstring>

#include "core/tq_util.h"
#include "io/tq_file_copy.h"
#include "io/tq_io.h"
#include "io/tq_stream.h"
#include "session/tq_session.h"

namespace tq {

int c_input::ms_echo = 0;

// Every line ends with a line end and a blank, so that the scanner can act on the end before it asks for the next
// line. Inside a string that spans lines nothing is added.
int c_input::read(char* buffer, int capacity) {
  if (!m_partial) {
    if (line.empty() && (!read_line(1, std::string()) || (line.empty() && !verbatim))) return 0;
    if (ms_echo) g_session->out->write_nl(line);
    if (!continued) g_session->emit_lineno();
    last_line = line;
  }
  const char* end = verbatim ? "\n" : "\n ";
  const size_t n = line.size(), n_end = strlen(end);
  if (n + n_end > size_t(capacity)) {
    const size_t part = line.copy(buffer, capacity);
    line.erase(0, part);
    m_partial = 1;
    return int(part);
  }
  memcpy(buffer, line.data(), n);
  memcpy(buffer + n, end, n_end);
  line.clear();
  m_partial = 0;
  return int(n + n_end);
}

std::string c_input::place() const {
  if (!line_number) return "";
  return (name.empty() ? " at line " : " at " + name + ":") + std::to_string(line_number);
}

// Lines that begin with ";#tq " are code for this system and comments for others.
int c_input::empty() {
  for (;;) {
    const size_t at = line.find_first_not_of(" \t\r\f\v");
    if (at == std::string::npos) return 1;
    if (line[at] != ';') return 0;
    if (line.size() < at + 5 || lower(line.substr(at + 1, 3)) != "#tq") return 1;
    if (line[at + 4] != ' ' && line[at + 4] != '\t') return 1;
    line.erase(0, at + 5);
  }
}

// ---- files ----

struct c_input_file::s_file {
  std::unique_ptr<c_stream> io;
};

c_input_file::c_input_file(const std::string& file) : m(new s_file) {
  kind = c_input::file;
  name = file;
  path = c_file_copy::full_name(file);
  m->io = c_stream::open_file(file, c_stream::for_reading, false);
  if (!m->io) throw c_error(err_file_not_found2, file);
  g_session->add_source_file(name, path, 1);
}

c_input_file::~c_input_file() = default;

int c_input_file::read_line(int, const std::string&) {
  do {
    if (!m->io->read_line(line)) {
      if (m->io->failed()) throw c_error(err_read_error);
      return 0;
    }
    if (!line_number++) drop_mark(line);
    token_start = token_end = 0;
  } while (!verbatim && empty());
  return 1;
}

// ---- texts ----

c_input_string::c_input_string(const std::string& text) {
  kind = c_input::string;
  c_text_stream lines(text);
  while (lines.read_line(line)) m_lines.push_back(line);
  line.clear();
}

int c_input_string::read_line(int, const std::string&) {
  do {
    line.clear();
    if (size_t(line_number) >= m_lines.size()) return 0;
    line = m_lines[line_number++];
    token_start = token_end = 0;
  } while (!verbatim && empty());
  return 1;
}

}  // namespace tq
