// DTQ_HELP: tables of hosts and slaves, or the state of some slaves, in variables or as a table. One that has gone is
// shown as not ready, with an error.
#include "builtins/distributed/tq_slaves.h"
#include "io/tq_io.h"

namespace tq {

TQ_KEYWORDS(sp_dtq_help, error, hosts, loadavg, output, progress, ready, slaves);

namespace {

// One element for each slave; a scalar for a single one.
class c_column {
public:
  c_column(c_data* out, c_data::e_type type, size_t n) : m_out(out) {
    if (n == 1) m_value.create_scalar(type);
    else if (n) m_value.create_vector(type, int32_t(n), c_data::zero);
  }
  template <class T> void set(size_t i, T v) { m_value.elems<T>()[i] = v; }
  s_arg::s_output output() { return {m_value.is_defined() ? m_out : nullptr, &m_value}; }

private:
  c_data* m_out;
  c_data m_value;
};

void state_of(const s_arg& a, c_file_unit* unit) {
  const std::vector<unsigned> slaves = slaves_arg(a, 0);
  const size_t n = slaves.size();
  if (!a.key(k_error) && !a.key(k_ready) && !a.key(k_progress) && !a.key(k_loadavg))
    return master_of(a).print_slaves(unit, slaves, 0);
  c_column error(a.key(k_error), c_data::BYTE, n), ready(a.key(k_ready), c_data::BYTE, n);
  c_column progress(a.key(k_progress), c_data::DOUBLE, n), load(a.key(k_loadavg), c_data::DOUBLE, n);
  for (size_t i = 0; i < n; ++i) {
    const auto& slave = master_of(a).state(slaves[i]);
    error.set<uint8_t>(i, slave.status & c_master::failed ? 1 : 0);
    ready.set<uint8_t>(i, slave.status & c_master::ready ? 1 : 0);
    progress.set(i, slave.progress);
    load.set(i, slave.load);
  }
  s_arg::put({error.output(), ready.output(), progress.output(), load.output()});
}

}  // namespace

void sp_dtq_help(const s_arg& a) {
  const int choice = chosen_key(a, {k_hosts, k_slaves});
  if (a.key(k_output)) c_machine::check_output(a.key(k_output));
  c_file_unit text;
  c_file_unit* unit = a.session->out;
  if (a.key(k_output)) {
    text.open(nullptr, c_file_unit::string_write);
    unit = &text;
  }
  const bool all = choice < 0 && !a.count;
  if (choice == k_hosts || all) master_of(a).print_hosts(unit);
  if (all) unit->write();
  if (choice == k_slaves || all) master_of(a).print_slaves(unit);
  if (choice < 0 && a.count) state_of(a, unit);
  if (!a.key(k_output)) return;
  c_data lines;
  text.get_buffer(&lines);
  s_arg::put(a.key(k_output), std::move(lines));
}

}  // namespace tq
