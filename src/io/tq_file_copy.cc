// Copies of the master's files.
#include "io/tq_file_copy.h"

#include <unistd.h>

#include <algorithm>
#include <iterator>
#include <utility>

#include "core/tq_channel.h"
#include "core/tq_error.h"
#include "core/tq_osdep.h"

namespace tq {

c_master_files* c_master_files::ms_used = nullptr;

// ---- what has been done to a file ----

// What is written behind the first byte that was added at the end belongs to the addition.
void c_file_changes::write(int64_t place, int64_t n, bool at_end) {
  if (at_end && m_tail < 0) m_tail = place;
  int64_t end = m_tail < 0 ? place + n : std::min(place + n, m_tail);
  if (place >= end) return;
  auto next = m_pieces.upper_bound(place);
  if (next != m_pieces.begin() && std::prev(next)->second >= place) place = (--next)->first;
  while (next != m_pieces.end() && next->first <= end) {
    end = std::max(end, next->second);
    next = m_pieces.erase(next);
  }
  m_pieces[place] = end;
}

// A file that becomes larger is filled with zeros.
void c_file_changes::cut(int64_t size, int64_t size_before) {
  if (size >= size_before) return write(size_before, size - size_before, false);
  if (m_tail >= 0 && size >= m_tail) return;
  m_tail = -1;
  m_cut = m_cut < 0 ? size : std::min(m_cut, size);
  m_pieces.erase(m_pieces.lower_bound(size), m_pieces.end());
  if (!m_pieces.empty()) m_pieces.rbegin()->second = std::min(m_pieces.rbegin()->second, size);
}

// ---- copies ----

static constexpr char local_prefix[] = "local:";
static bool is_local(const std::string& name) { return name.size() > 6 && name.compare(0, 6, local_prefix) == 0; }

c_file_copy::c_file_copy(const std::string& name, int use) : m_path(name) {
  c_master_files* const master = c_master_files::get();
  if (!master) return;
  if (is_local(name)) {
    m_path = name.substr(6);
    if (m_path[0] != '/') throw c_error(err_internal, name);
    return;
  }
  m_master_name = master->full_name(name);
  m_is_written = use & to_write;
  m_is_new = !(use & to_read);
  m_fd = nameless_file("/tmp");
  m_path = "/proc/self/fd/" + std::to_string(m_fd);
  try {
    m_is_missing = !m_is_new && !master->get_file(m_master_name, m_fd);
    if (m_is_missing && !m_is_written) m_path.clear();
  } catch (...) {
    close(m_fd);
    throw;
  }
}

c_file_copy::c_file_copy(c_file_copy&& other) noexcept
    : m_path(std::move(other.m_path)), m_master_name(std::move(other.m_master_name)),
      m_fd(std::exchange(other.m_fd, -1)), m_changes(std::move(other.m_changes)), m_is_written(other.m_is_written),
      m_is_new(other.m_is_new), m_is_missing(other.m_is_missing) {}

c_file_copy::~c_file_copy() {
  if (m_fd >= 0) close(m_fd);
}

void c_file_copy::send_changes() {
  const int64_t size = lseek(m_fd, 0, SEEK_END);
  std::vector<c_master_files::s_piece> pieces;
  if (m_is_new) {
    pieces.push_back({0, 0, size});
  } else {
    for (const auto& [place, end] : m_changes.pieces()) pieces.push_back({place, place, end - place});
    if (m_changes.tail() >= 0) pieces.push_back({c_master_files::at_end, m_changes.tail(), size - m_changes.tail()});
  }
  c_master_files::get()->change_file(m_master_name, m_fd, m_is_new ? 0 : m_changes.cut(), pieces);
}

// For masters that know nothing else. Where a file has only grown, what others have written since is kept.
void c_file_copy::send_whole() {
  c_file_copy latest;
  if (!m_is_new && m_changes.has_only_grown()) {
    latest.m_fd = nameless_file("/tmp");
    if (c_master_files::get()->get_file(m_master_name, latest.m_fd)) {
      latest.m_path = "/proc/self/fd/" + std::to_string(latest.m_fd);
      const int64_t added = lseek(m_fd, 0, SEEK_END) - m_changes.tail();
      if (!copy_contents(m_fd, m_changes.tail(), added, latest.m_fd)) throw c_error(err_write_error);
    }
  }
  c_master_files::get()->put_file(latest.m_path.empty() ? m_path : latest.m_path, m_master_name);
}

bool c_file_copy::send_back() {
  if (m_fd < 0 || !m_is_written || (m_changes.empty() && !m_is_new && !m_is_missing)) return true;
  try {
    if (c_master_files::get()->sends_changes()) send_changes();
    else send_whole();
  } catch (const c_error&) {
    return false;
  }
  m_changes = {};
  m_is_new = m_is_missing = false;
  return true;
}

std::string c_file_copy::own_name(const std::string& path) {
  return c_master_files::get() ? local_prefix + c_osdep::get_abs_path(path) : path;
}

std::string c_file_copy::full_name(const std::string& name) {
  const c_master_files* const master = c_master_files::get();
  if (!master) return c_osdep::get_abs_path(name);
  return is_local(name) ? name.substr(6) : master->full_name(name);
}

}  // namespace tq
