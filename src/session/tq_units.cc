// The session's file units by number.
#include <cstdlib>

#include "io/tq_io.h"
#include "session/tq_getopt.h"
#include "session/tq_session.h"

namespace tq {

// Finds file units by number through a table of pointers, so that two numbers can lead to one
// unit. open_units fills the table and has to run before a lookup; redirect later changes the
// entries of -1 and -2 together with the err and out pointers.
static constexpr int n_units = c_session::max_lun - c_session::min_lun + 1;
static constexpr int first_free_lun = 100;  // the numbers before are the user's own

// With --output, units -1 and -2 are one unit, so that the file holds their lines in the order of writing.
void c_session::open_units() {
  m_units = std::make_unique<c_file_unit[]>(n_units);
  m_unit_table.resize(n_units);
  for (int i = 0; i < n_units; ++i) {
    m_units[i].number = i + min_lun;
    m_unit_table[i] = &m_units[i];
  }
  err = get_file_unit(-2);
  out = get_file_unit(-1);
  if (const std::string& file = ms_options->get_string_opt("output"); !file.empty()) {
    err->open(file, c_file_unit::file_write);
    m_unit_table[-1 - min_lun] = out = err;
  } else {
    err->open(c_file_unit::std_out);
    out->open(c_file_unit::std_out);
  }
  get_file_unit(0)->open(c_file_unit::std_in);
  if (const char* columns = std::getenv("COLUMNS"); columns && *columns)
    out->width = err->width = c_getopt::s2i(columns);
}

void c_session::redirect(c_file_unit* unit) {
  const bool to_file = !ms_options->get_string_opt("output").empty();
  // Without a unit each number goes back to its own, but with --output -1 goes back to unit -2,
  // which holds the open file.
  const auto lead = [&](int lun, int own) { return m_unit_table[lun - min_lun] = unit ? unit : &m_units[own - min_lun]; };
  err = lead(-2, -2);
  out = lead(-1, to_file ? -2 : -1);
  // The machine has its own copies of both pointers, which would otherwise stay on the former
  // units.
  if (!machine) return;
  machine->err = err;
  machine->out = out;
}

c_file_unit* c_session::get_file_unit(int lun) {
  if (lun > max_lun) throw c_error(err_range, "the last unit is " + std::to_string(max_lun));
  if (lun < min_lun) throw c_error(err_range, "the first unit is " + std::to_string(min_lun));
  return m_unit_table[lun - min_lun];
}

int c_session::get_lun() {
  // The number is not reserved: until the unit is opened, another call returns the same one.
  for (int lun = first_free_lun; lun <= max_lun; ++lun)
    if (!get_file_unit(lun)->is_open()) return lun;
  throw c_error(err_no_free_unit);
}

}  // namespace tq
