// The session's part in distributed work. A master has slaves on hosts and sends them statements and values; a slave
// runs them and uses the master's files. Owned by the session.
#pragma once
#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <vector>
#include "distributed/tq_dtq_link.h"
#include "io/tq_file_copy.h"

namespace tq {

class c_file_unit;
class c_session;

class c_master {
public:
  struct s_host_data {
    std::string name;
    std::vector<unsigned> slaves;  // ids, in the order in which they were added
  };
  enum e_status : uint32_t { ready = 1, failed = 2 };  // the last statement has ended; it has failed
  struct s_slave_data : s_dtq_peer {
    using s_dtq_peer::s_dtq_peer;
    std::string host;
    unsigned id = 0;
    uint32_t status = ready;  // when it was asked last, or 0 since it has got a statement
    int64_t memory = 0;  // of its host, in MB
    double progress = 0, load = 0;
  };
  enum e_join { all = 1, any = 2 };

  explicit c_master(c_session* session) : m_session(session) {}
  void reset();  // ends all slaves; the hosts stay

  void add_host(const std::string& name);
  void remove_host(const std::string& name);
  const std::string& find_host();  // with the least to do
  unsigned add_slave(const std::string& host, int port);  // returns its id
  // Ends the slave once it has sent back the files that it has open. Its record goes in any case, at the latest when
  // nothing has come for some seconds.
  void remove_slave(unsigned id, double patience = c_socket::patience);

  // Requests. Error 113 when the slave runs a statement, 130 when it has gone.
  void master_execute(unsigned id, const std::string& statement);
  void master_get_var(unsigned id, const std::string& name, c_data* result);
  void master_set_var(unsigned id, const std::string& name, const c_data* value);
  std::string master_output(unsigned id, bool clear);
  const s_slave_data& master_update_status(unsigned id);
  const s_slave_data& state(unsigned id);  // the same, but that a slave that has gone is not ready and has failed
  void master_join(const std::vector<unsigned>& ids, e_join mode);  // waits until they are ready

  void print_hosts(c_file_unit* unit);
  void print_slaves(c_file_unit* unit);                                       // all of them
  void print_slaves(c_file_unit* unit, const std::vector<unsigned>& ids, size_t width);

private:
  using t_send = std::function<uint32_t(c_dtq_socket&)>;  // writes the request and returns its serial number
  using t_receive = std::function<void(c_dtq_socket&, const c_dtq_socket::s_header&)>;

  s_slave_data& find_slave(unsigned id);
  void request(s_slave_data& slave, e_dtq_op answer, const t_send& send, const t_receive& receive);
  uint32_t number_of(const s_slave_data& slave) const;
  void clone(s_slave_data& slave);
  void end(s_slave_data& slave, double patience);
  void forget(unsigned id);
  void serve(s_dtq_peer& peer, const c_dtq_socket::s_header& header);
  void store_file(c_dtq_socket& from, const c_dtq_socket::s_header& header);
  void report(const std::string& text);
  void print_reports();

  c_session* m_session;
  std::vector<s_host_data> m_hosts;
  std::vector<std::unique_ptr<s_slave_data>> m_slaves;
  unsigned m_next_id = 1;
  std::mutex m_report_mutex;
  std::vector<std::string> m_reports;  // of the helper, for the interpreter to print
  std::mutex m_store_mutex;            // one slave's changes of a file are made at a time
  std::optional<c_dtq_helper> m_helper;
};

class c_slave final : public c_master_files {
public:
  c_slave(c_session* session, int fd);
  ~c_slave();
  void run();     // until the master ends it or has gone
  void finish();  // the helper's work is over: the session is being emptied
  uint32_t number() const { return m_number; }  // no other slave of the same masters has it

  // ---- the master's files ----
  std::string full_name(const std::string& name) const override;
  bool get_file(const std::string& master_name, int fd) override;
  bool sends_changes() const override { return m_sends_changes; }
  void put_file(const std::string& path, const std::string& master_name) override;
  void change_file(const std::string& master_name, int fd, int64_t cut, const std::vector<s_piece>& pieces) override;
  std::string file_find(const std::string& name);  // along the search path; empty when it isn't found
  void chdir(const std::string& directory);
  const std::string& directory() const { return m_directory; }

private:
  void serve(const c_dtq_socket::s_header& header);
  void handle(const c_dtq_socket::s_header& header);
  void execute(const std::string& statement, uint32_t serial);
  bool run_as_typed(const std::string& statement);
  void serve_busy(const c_dtq_socket::s_header& header);
  void send_status(uint32_t serial, uint32_t status);
  void receive_clone(const c_dtq_socket::s_header& header);
  void set_var(const c_dtq_socket::s_header& header);
  void enter(const std::string& directory);
  void find_progress();
  c_data* variable(const std::string& name);
  void end_statement();

  c_session* m_session;
  s_dtq_peer m_master;
  std::unique_ptr<c_file_unit> m_output;  // collects what statements print
  std::string m_directory = "/";          // of the master
  const double* m_progress = nullptr;     // !SLAVE.PROGRESS
  bool m_failed = false;                  // the last statement
  bool m_sends_changes = false;
  uint32_t m_number = 0;
  std::atomic<bool> m_is_busy = false, m_stop = false;
  c_dtq_helper m_helper;                  // serves the master while a statement runs
  std::optional<c_dtq_turn> m_turn;       // at all other times
};

class c_distributed {
public:
  explicit c_distributed(c_session* session) : master(session) {}
  void reset() {  // before anything that slaves or helpers may use is released
    master.reset();
    if (slave) slave->finish();
  }

  c_master master;
  std::unique_ptr<c_slave> slave;
};

}  // namespace tq
