// Arguments of the built-in routines that work on file units.
#include "builtins/io/tq_unit_args.h"
#include "session/tq_session.h"

namespace tq {

// Turns call arguments into what a file unit needs: the unit itself, a compiled format, a prompt
// and cells to read into, and starts the transfer. Printing checks its values before the unit sees
// them. Reading goes through a c_read_targets, which must outlive the read because it may own the
// cells.
c_file_unit* unit_arg(const s_arg& a, int i) { return a.session->get_file_unit(int_arg(a, i)); }

c_format format_key(const s_arg& a, int key, bool has_values) {
  static const std::string none;
  const c_data* const text = a.key(key);
  if (text) {
    text->check_scalar(s_arg::key_pos(key));
    text->check_sg(s_arg::key_pos(key));
  }
  c_format format(text ? *text->elems<std::string>() : none);
  // A format without data items would never use up a value, so it is accepted only when there is
  // nothing to transfer.
  if (has_values && !format.has_data) throw c_error(err_infinite_format);
  return format;
}

void close_unit(c_file_unit* unit) {
  // Relies on the order of the kinds: those before file_read stay open, as do units numbered 0 or
  // below.
  if (unit->number > 0 && unit->kind() >= c_file_unit::file_read) unit->close();
}

void print_values(const s_arg& a, c_file_unit* unit, int first, int format) {
  const int n = a.count - first;
  unit->transfer_count = 0;
  for (int i = first; i < a.count; ++i) a.args[i]->check_def(s_arg::pos(i));
  if (!a.key(format)) return unit->print(n, a.args + first, nullptr);
  c_format compiled = format_key(a, format, n > 0);
  unit->print(n, a.args + first, &compiled);
}

c_read_targets::c_read_targets(const s_arg& a, int first) : m_size(a.count - first), m_cells(a.args + first) {
  for (int i = first; i < a.count; ++i) {
    check_target(a, i);
    c_data* v = a.args[i];
    if (v->type == c_data::UNDEFINED) v->set_f4(0);
    v->check_def(s_arg::pos(i));
    v->check_misc(v->type, v->shape());
    if (v->is_variable()) continue;
    // The first expression moves the cells to our own list, so the caller's argument array stays
    // as it is. The list gets its full size at once, and std::list keeps its elements in place
    // while it grows, so the pointers remain valid.
    if (m_list.empty()) m_list.assign(m_cells, m_cells + m_size);
    m_cells = m_list.data();
    m_cells[i - first] = &m_copies.emplace_back(*v);
  }
}

std::string prompt_arg(const s_arg& a, int key, int& first) {
  std::string prompt = ": ";
  const c_data* v = a.arg(0);
  if (v && v->type == c_data::STRING && v->is_scalar() && !v->is_variable()) {
    prompt = *v->elems<std::string>();
    first = 1;
  }
  // The keyword wins over a leading text, but `first` stays at 1, so that text is still not read
  // into.
  if (a.key_set(key)) prompt = text_key(a, key);
  return prompt;
}

void read_values(const s_arg& a, c_file_unit* unit, c_read_targets& targets, int format) {
  // The flag is shared by all conversions, so it is cleared here to make the warning below speak
  // of this read alone.
  c_cvt_util::ms_is_cut = false;
  if (a.key_set(format)) {
    c_format compiled = format_key(a, format, true);
    unit->read(targets.size(), targets.cells(), &compiled);
  } else {
    unit->read(targets.size(), targets.cells(), nullptr);
  }
  if (c_cvt_util::ms_is_cut)
    a.machine->warning("not all values are those of the text: an INT ends at 32767, words such as N/A become 0, a "
                       "column holds one number, and a date becomes several");
}

}  // namespace tq
