// Arguments of the built-in routines that work on file units.
#include "builtins/io/tq_unit_args.h"

namespace tq {

c_file_unit* unit_arg(const s_arg& a, int i) {
  a.args[i]->check_scalar(s_arg::pos(i));
  return a.session->get_file_unit(a.args[i]->cvt_i4());
}

c_format format_arg(const c_data* v, bool has_values) {
  c_format format(text_arg(v, s_arg::key_pos(0)));
  if (has_values && !format.has_data) throw c_error(err_infinite_format);
  return format;
}

void close_unit(c_file_unit* unit) {
  if (unit->number > 0 && unit->kind() >= c_file_unit::file_read) unit->close();
}

void print_values(const s_arg& a, c_file_unit* unit, int first) {
  const int n = a.count - first;
  unit->transfer_count = 0;
  for (int i = first; i < a.count; ++i) a.args[i]->check_def(s_arg::pos(i));
  if (!a.key(0)) return unit->print(n, a.args + first, nullptr);
  c_format format = format_arg(a.key(0), n > 0);
  unit->print(n, a.args + first, &format);
}

c_read_targets::c_read_targets(const s_arg& a, int first) {
  for (int i = first; i < a.count; ++i) {
    c_data* v = a.args[i];
    if (v->type == c_data::UNDEFINED) v->set_f4(0);
    v->check_def(s_arg::pos(i));
    v->check_misc(v->type, v->shape());
    if (!v->is_variable()) v = &m_copies.emplace_back(*v);
    m_cells.push_back(v);
  }
}

std::string prompt_arg(const s_arg& a, const c_data* keyword, int& first) {
  std::string prompt = ": ";
  const c_data* v = a.arg(0);
  if (v && v->type == c_data::STRING && v->is_scalar() && !v->is_variable()) {
    prompt = *v->elems<std::string>();
    first = 1;
  }
  if (c_data::key_set(keyword)) prompt = text_arg(keyword, s_arg::key_pos(1));
  return prompt;
}

void read_values(c_file_unit* unit, c_read_targets& targets, const c_data* format) {
  if (!c_data::key_set(format)) return unit->read(targets.size(), targets.cells(), nullptr);
  c_format compiled = format_arg(format, true);
  unit->read(targets.size(), targets.cells(), &compiled);
}

}  // namespace tq
