// File units: opening, closing, positions, and text by lines, with the journal's copy of what the console shows.
#include "io/tq_unit.h"

#include <unistd.h>

#include <climits>
#include <filesystem>

#include "core/tq_signal.h"
#include "core/tq_util.h"
#include "io/tq_console.h"
#include "io/tq_file_copy.h"
#include "session/tq_session.h"

namespace tq {

c_file_unit* c_file_unit::ms_journal = nullptr;

namespace {

constexpr unsigned default_width = 80;

}  // namespace

namespace {

// Output that the console window shows.
class c_console_stream : public c_stream {
public:
  c_console_stream() : c_stream(4096) {}
  bool flush() override {
    const bool done = c_stream::flush();
    c_console::get()->refresh();
    return done;
  }
  int64_t size() override { return 0; }

protected:
  int64_t get(char*, size_t, int64_t) override { return -1; }
  int64_t put(const char* data, size_t n, int64_t) override {
    c_console::get()->write(data, n);
    return int64_t(n);
  }
};

}  // namespace

// ---- opening and closing ----

// !JOURNAL tells the unit's number, whatever a program has made of the variable.
void c_file_unit::set_journal(c_file_unit* unit) {
  ms_journal = unit;
  if (!g_session) return;
  c_data* const variable = g_session->get_sysvar("JOURNAL");
  const uint8_t access = variable->access;
  variable->access = 0;
  variable->set_i4(unit ? unit->number : 0);
  variable->access = access;
}

// Units in static objects of other files may die late.
c_pool<c_file_unit::s_stream> c_file_unit::s_stream::pool __attribute__((init_priority(101)));

void c_file_unit::s_stream::reset() {
  kind = closed;
  owned.reset();
  if (io == &text) text.restart({});
  io = nullptr;
  if (line.capacity() > 1000) line = std::string();
  line.clear();
  at = 0;
  last_read = c_data::UNDEFINED;
  widest = c_data::BYTE;
  record = 0;
  is_done = false;
  held = 0;
  keeps_width = false;
  lost = false;
}

c_file_unit::c_file_unit() : m(s_stream::pool.alloc()) {}

c_file_unit::~c_file_unit() {
  if (this == ms_journal) ms_journal = nullptr;
  if (m->owned) m->owned->close();
  m->reset();
  s_stream::pool.free(m);
}

void c_file_unit::reset() {
  m->reset();
  width = default_width;
  column = 0;
  transfer_count = byte_count = 0;
  name.clear();
}

void c_file_unit::keep_width(unsigned columns) {
  width = columns;
  m->keeps_width = true;
}

bool c_file_unit::is_open() const { return m->kind != closed; }
c_file_unit::e_mode c_file_unit::kind() const { return m->kind; }

void c_file_unit::start(e_mode kind, std::unique_ptr<c_stream> stream) {
  m->kind = kind;
  m->owned = std::move(stream);
  m->io = m->owned.get();
}

// A file that is opened again, perhaps since a program that was writing it has stopped: what other units still hold of
// it reaches it now, not over what comes next. They end with that where they have more to write at their end: the rest
// of a compressed file that is replaced, or a slave's copy of a file that the next one writes too.
static void settle_file(const std::string& file, bool is_written, bool is_replaced) {
  const bool is_slave = c_session::ms_slave;
  const std::string name = is_slave ? c_file_copy::full_name(file) : file;
  for (int lun = 1; g_session && lun <= c_session::max_lun; ++lun) {
    c_file_unit* unit = g_session->get_file_unit(lun);
    const auto kind = unit->kind();
    const bool is_packed = kind == c_file_unit::gzip_write;
    if (!is_packed && kind != c_file_unit::file_write && kind != c_file_unit::file_update) continue;
    std::error_code missing;
    if (is_slave ? unit->name != name : !std::filesystem::equivalent(unit->name, name, missing)) continue;
    unit->refresh();
    try {
      if (is_slave ? is_written : is_packed && is_replaced) unit->close();
    } catch (const c_error&) {  // what could not be written is given up anyway
    }
  }
}

void c_file_unit::open(const std::string& file, int mode) {
  if (is_open()) throw c_error(err_unit_used, 0, number);
  if (file.empty()) throw c_error(err_empty_filename);
  reset();
  e_mode kind = e_mode(mode & 63);
  // A file is read as compressed only if it is.
  if (kind == gzip_read) {
    unsigned char magic[2];
    auto probe = c_stream::open_file(file, c_stream::for_reading, false);
    if (!probe) throw c_error(err_can_not_open, file);
    if (probe->read(magic, 2) < 2) throw c_error(err_bad_file, 0, number);
    if (magic[0] != 0x1f || magic[1] != 0x8b) kind = file_read;
  }
  const bool is_new = kind == file_write || kind == gzip_write || mode & truncate;
  settle_file(file, is_new || kind == file_update, is_new);
  // A compressed file can only be written anew: one that is to keep what it holds is refused.
  if (kind == gzip_write && !(mode & truncate)) {
    const auto old = c_stream::open_file(file, c_stream::for_reading, false);
    if (mode & append || (old && old->size() > 0)) throw c_error(err_invalid_operation, 0, number);
  }
  std::unique_ptr<c_stream> stream;
  switch (kind) {
    case file_read: stream = c_stream::open_file(file, c_stream::for_reading, false); break;
    case file_write: stream = c_stream::open_file(file, c_stream::for_writing, true); break;
    case file_update: stream = c_stream::open_file(file, c_stream::for_both, mode & truncate); break;
    case gzip_read: stream = c_stream::open_gzip(file, c_stream::for_reading); break;
    case gzip_write: stream = c_stream::open_gzip(file, c_stream::for_writing); break;
    default: throw c_error(err_internal);
  }
  if (!stream) throw c_error(err_can_not_open, file);
  if (mode & append) stream->append();
  name = c_file_copy::full_name(file);
  start(kind, std::move(stream));
}

void c_file_unit::open(e_mode kind) {
  if (is_open()) throw c_error(err_unit_used, 0, number);
  reset();
  if (kind == std_in) {
    m->kind = kind;
    m->io = &c_stream::standard_input();
    name = "<STDIN>";
    return;
  }
  start(kind, c_console::get() ? std::make_unique<c_console_stream>()
                               : c_stream::open_channel(number == -2 ? STDERR_FILENO : STDOUT_FILENO));
  name = number == -2 ? "<STDERR>" : "<STDOUT>";
}

void c_file_unit::open(const std::string* text, e_mode kind) {
  if (is_open()) throw c_error(err_unit_used, 0, number);
  if (kind != string_read && kind != string_write) throw c_error(err_internal);
  m->kind = kind;
  m->io = &m->text;
  if (kind != string_read) return;
  // A single line is being read at once.
  if (std::none_of(text->begin(), text->end(), [](char c) { return c == '\n' || c == '\r'; })) m->line = *text;
  else m->text.restart(*text);
}

// The console's units stay, also where its output goes to a file.
void c_file_unit::close() {
  if (!is_open()) throw c_error(err_not_opened, 0, number);
  if (number < 1 || m->kind <= std_out) throw c_error(err_invalid_operation, 0, number);
  if (this == ms_journal) set_journal(nullptr);
  const bool done = m->io->close() && !m->lost;
  m->io = nullptr;
  const c_error failed = failure(err_write_error);  // before the name is forgotten
  reset();
  if (!done) throw failed;
}

// ---- positions ----

void c_file_unit::set_pos(int64_t pos) {
  if (!is_open()) throw c_error(err_not_opened, 0, number);
  if (pos < 0) throw c_error(err_range);
  if (m->kind <= std_out || m->kind == gzip_write) throw c_error(err_invalid_operation, 0, number);
  if (!m->io->flush()) throw failure(err_write_error);
  drop_line();
  column = 0;
  if (!m->io->seek(pos)) throw c_error(err_bad_file, 0, number);
}

int64_t c_file_unit::get_pos() {
  if (!is_open()) throw c_error(err_not_opened, 0, number);
  return m->kind <= std_out ? 0 : m->io->position();
}

int64_t c_file_unit::get_size() {
  if (!is_open()) throw c_error(err_not_opened, 0, number);
  return m->kind <= std_out ? 0 : m->io->size();
}

int c_file_unit::eof() {
  if (!is_open()) throw c_error(err_not_opened, 0, number);
  switch (m->kind) {
    case std_in:
      if (g_session->input->has_editor()) return 0;  // whoever types may go on
      [[fallthrough]];
    case file_read: case file_update: case gzip_read: case string_read: {
      if (goes_on()) return 0;
      const bool end = m->io->at_end();
      check_transfer();
      return end;
    }
    default: return 0;
  }
}

bool c_file_unit::goes_on() const { return m->goes_on(); }

void c_file_unit::truncate_file() {
  if (!is_open()) throw c_error(err_not_opened, 0, number);
  if (m->kind != file_update) throw c_error(err_invalid_operation, 0, number);
  if (!m->io->truncate()) throw failure(err_write_error);
  drop_line();
}

void c_file_unit::flush() {
  if (!is_open()) throw c_error(err_not_opened, 0, number);
  if (m->kind <= std_out) throw c_error(err_invalid_operation, 0, number);
  if (!m->io->flush()) throw failure(err_write_error);
}

void c_file_unit::refresh() {
  if (m->kind == std_out || m->kind == file_write || m->kind == file_update) m->io->share();
}

// ---- texts as units ----

std::string c_file_unit::get_buffer() {
  if (m->kind != string_write) throw c_error(err_invalid_operation, 0, number);
  return m->text.text();
}

void c_file_unit::get_buffer(c_data* v) {
  std::vector<std::string> lines;
  split_line(get_buffer(), lines, "\n");
  if (lines.empty()) {
    v->set_sg("");
    return;
  }
  c_data list;
  list.create_vector(c_data::STRING, int32_t(lines.size()), c_data::zero);
  std::move(lines.begin(), lines.end(), list.elems<std::string>());
  list.segment = c_data::seg_temp;
  v->assign(&list);
}

void c_file_unit::clear_buffer() {
  if (m->kind != string_write) throw c_error(err_invalid_operation, 0, number);
  reset();
  open(nullptr, string_write);
}

void c_file_unit::set_transfer_count(c_data* v) {
  if (!v) return;
  if (transfer_count > INT32_MAX) v->set_i8(transfer_count);
  else v->set_i4(int32_t(transfer_count));
}

// ---- text output ----

void c_file_unit::check_write() const {
  switch (m->kind) {
    case closed: throw c_error(err_not_opened, 0, number);
    case std_in: case file_read: case gzip_read: case string_read:
      throw c_error(err_can_not_write, 0, number);
    default: return;
  }
}

// The console has no one to tell of a failure but itself.
void c_file_unit::put_raw(const char* text, size_t n) {
  if (n && m->is_outdated()) drop_line();
  if (m->io->write(text, n) < n && number > 0) throw failure(err_write_error);
}

// Begins a new line first when the text does not fit the current one. With `wrap`, line ends inside the text count.
void c_file_unit::put(const char* text, size_t n, int wrap) {
  size_t fit = n;
  const char* last = nullptr;
  if (wrap) {
    const char* first = static_cast<const char*>(memchr(text, '\n', n));
    if (first && m->kind != gzip_write) fit = first - text;
    last = std::max(static_cast<const char*>(memrchr(text, '\n', n)), static_cast<const char*>(memchr(text, '\r', n)));
  }
  if (column && column + fit > width) {
    put_raw("\n", 1);
    column = 0;
    if (this == ms_journal) put_raw("; ", *text == '#' ? 2 : 1);
  }
  put_raw(text, n);
  column = last ? text + n - last - 1 : column + n;
}

// One line of the journal that only shows what was printed. The journal may be run as a batch file, where ";#" could
// begin a directive with code behind it.
void c_file_unit::put_comment(const char* text, size_t n) {
  if (!column) put(";", 1, 0);
  if (!n) return;
  if (column == 1 && *text == '#') put(" ", 1, 0);
  put(text, n, 0);
}

// Copies console output to the journal. The console must work on when the journal fails; closing it tells.
void c_file_unit::echo(const char* text, size_t n) {
  if (number >= 0 || !ms_journal) return;
  c_file_unit& journal = *ms_journal;
  try {
    for (;;) {
      const char* end = static_cast<const char*>(memchr(text, '\n', n));
      const size_t part = end ? end - text : n;
      if (end || part) journal.put_comment(text, part);
      if (!end) return;
      journal.put_raw("\n", 1);
      journal.column = 0;
      text += part + 1;
      n -= part + 1;
    }
  } catch (const c_error&) {
    journal.m->lost = true;
  }
}

void c_file_unit::journal_line(const std::string& line) {
  if (!ms_journal) return;
  try {
    if (ms_journal->column) ms_journal->write();  // output without a line end would make a comment of it
    ms_journal->write_nl(line);
    ms_journal->m->io->flush();
  } catch (const c_error&) {
    ms_journal->m->lost = true;
  }
}

// Ends an operation. The error unit reports no failure of its own: the report would fail too.
void c_file_unit::settle() {
  if (m->held) return;
  if (number < 0 && ms_journal) ms_journal->m->io->flush();  // it holds what was shown, however the process ends
  if (m->kind != std_out) return;
  if (!m->io->flush() && number != -2) throw failure(err_write_error);
}

void c_file_unit::write(const std::string& text, int wrap) {
  check_write();
  if (text.empty()) return;
  put(text.data(), text.size(), wrap);
  echo(text.data(), text.size());
  settle();
}

void c_file_unit::write() {
  check_write();
  put_raw("\n", 1);
  column = 0;
  echo("\n", 1);
  settle();
}

void c_file_unit::write_nl(const std::string& text) {
  {
    s_hold hold(*m);
    write(text);
    write();
  }
  settle();
}

// ---- text input ----

void c_file_unit::check_read() const {
  switch (m->kind) {
    case closed: throw c_error(err_not_opened, 0, number);
    case std_out: case file_write: case gzip_write: case string_write:
      throw c_error(err_can_not_read, 0, number);
    default: return;
  }
}

// After a read: an end that is none is an error.
void c_file_unit::check_transfer() const {
  if (!m->io->failed()) return;
  check_interrupt();
  throw failure(err_read_error);
}

// Files that the system itself has opened have no number.
c_error c_file_unit::failure(e_errno code, const std::string& reason) const {
  std::string unit = number <= 128 ? std::to_string(number) : name;
  if (!reason.empty()) unit += (unit.empty() ? "(" : " (") + reason + ")";
  return c_error(code, unit);
}

void c_file_unit::fail_at_end() const {
  const char* const input = m->kind == std_in ? "input" : m->kind == string_read ? "text" : "file";
  throw failure(err_read_error, std::string("end of the ") + input);
}

int c_file_unit::read_line(std::string& line, int must, e_space mode) {
  check_read();
  drop_line();
  bool found;
  if (m->kind == std_in) {
    // Data typed at the console must not be taken for a statement later.
    c_input& console = *g_session->input;
    found = console.read_line(mode == non_blank ? 2 : 3, prompt);
    line = std::move(console.line);
    console.line.clear();
  } else {
    const bool is_first = m->kind != string_read && m->io->position() == 0;
    found = m->io->read_line(line);
    check_transfer();
    if (is_first) drop_mark(line);
  }
  if (!found) {
    if (must) fail_at_end();
    return 0;
  }
  if (!line.empty() && line.back() == '\r') line.pop_back();
  if (!line.empty() && line.front() == '\r') line.erase(0, 1);
  return 1;
}

int64_t c_file_unit::get_read_pos(char** out, e_space mode) {
  check_read();
  if (mode == non_blank ? m->is_blank_rest() : !m->remaining()) {
    do {
      read_line(m->line, 1, mode);
      // An empty line ends the input of numbers, but in compressed files.
      if (mode == non_blank && m->line.empty() && m->kind != gzip_read)
        throw failure(err_read_error, "an empty line ends the input");
    } while (mode == non_blank && m->is_blank_rest());
  }
  *out = m->line.data() + m->at;
  return int64_t(m->remaining());
}

void c_file_unit::adv_read_pos(int64_t n) {
  if (size_t(n) > m->remaining()) {
    m->at = m->line.size();
    throw failure(err_read_error, "end of the line");
  }
  m->at += n;
}

void c_file_unit::drop_line() {
  m->line.clear();
  m->at = 0;
}

std::vector<std::string> read_lines(const std::string& file) {
  c_file_unit unit;
  unit.open(c_file_copy::own_name(file), c_file_unit::file_read);
  std::vector<std::string> lines;
  for (std::string line; unit.read_line(line, 0);) lines.push_back(std::move(line));
  unit.close();
  return lines;
}

}  // namespace tq
