// DTQ_SLAVE::INIT: starts a slave through the daemon of a host, without HOST on the one that has the least to do. PORT
// is the daemon's.
#include "builtins/distributed/tq_slaves.h"
#include "distributed/tq_daemon.h"

namespace tq {

TQ_KEYWORDS(sf_dtq_slave__init, host, port);

void sf_dtq_slave__init(const s_arg& a) {
  uint32_t& slave = slave_arg(a);
  std::string host = text_key(a, k_host);
  const int port = int_key(a, k_port, std::stoi(dtq_default_port), 1, 65535);
  if (host.empty()) host = master_of(a).find_host();
  slave = master_of(a).add_slave(host, port);
  a.result->set_i4(1);
}

}  // namespace tq
