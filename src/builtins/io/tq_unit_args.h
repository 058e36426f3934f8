// What the built-in routines that work on file units share: their unit, format and variable arguments.
#pragma once
#include <list>
#include <memory>
#include <vector>
#include "builtins/tq_args.h"
#include "io/tq_format.h"
#include "io/tq_io.h"

namespace tq {

c_file_unit* unit_arg(const s_arg& a, int i);
// The format in a keyword, compiled. When there are values to transfer it must have items for them.
c_format format_key(const s_arg& a, int key, bool has_values);

// Closes files, compressed files and texts; other units are passed over.
void close_unit(c_file_unit* unit);

// PRINT and PRINTF: the arguments from `first` on.
void print_values(const s_arg& a, c_file_unit* unit, int first, int format);

// The arguments from `first` on as variables to read into. Undefined ones become FLOAT. Elements and fields are refused,
// as nobody would get their data. Other expressions are read all the same, but into a copy.
class c_read_targets {
public:
  c_read_targets(const s_arg& a, int first);
  int size() const { return m_size; }
  c_data** cells() { return m_cells; }

private:
  int m_size;
  c_data** m_cells;  // the arguments, or a list of our own where some are copies
  std::vector<c_data*> m_list;
  std::list<c_data> m_copies;
};

// The prompt of READ and READF: a leading text that is no variable, or the keyword. Moves `first` behind the former.
std::string prompt_arg(const s_arg& a, int key, int& first);
void read_values(const s_arg& a, c_file_unit* unit, c_read_targets& targets, int format);

// Runs a transfer, which stores its unit as soon as it knows it, and puts the count into the variable of
// TRANSFER_COUNT, also when the transfer fails.
template <class F>
void count_transfer(c_data* variable, F&& transfer) {
  if (variable && variable->segment == c_data::seg_const) variable = nullptr;
  if (variable) c_machine::check_output(variable);
  c_file_unit* unit = nullptr;
  const auto report = [&] {
    if (unit) unit->set_transfer_count(variable);
    else if (variable) variable->set_i4(0);
  };
  try {
    transfer(unit);
  } catch (const c_error&) {
    report();
    throw;
  }
  report();
}

}  // namespace tq
