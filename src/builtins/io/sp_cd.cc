// CD, and PUSHD, POPD and PRINTD with their stack of directories.
#include "builtins/io/tq_files.h"
#include "distributed/tq_distributed.h"
#include "io/tq_io.h"
#include "session/tq_session.h"

namespace tq {

TQ_KEYWORDS(sp_cd, current);

// A directory that has been removed can be left: it is only asked for where the caller wants to know.
// A slave works in a directory of its master.
void sp_cd(const s_arg& a) {
  c_slave* const slave = a.session->distributed->slave.get();
  c_data before;
  if (a.key(k_current)) before.set_sg(slave ? slave->directory() : c_osdep::getcwd());
  if (a.count && slave) slave->chdir(text_arg(a, 0));
  else if (a.count) change_directory(text_arg(a, 0));
  s_arg::put(a.key(k_current), std::move(before));
}

void sp_pushd(const s_arg& a) {
  const std::string& target = text_arg(a, 0);
  a.session->directories.push_back(c_osdep::getcwd());
  change_directory(target);
}

void sp_popd(const s_arg& a) {
  std::vector<std::string>& stack = a.session->directories;
  if (stack.empty()) throw c_error(err_empty_string);
  c_osdep::chdir(stack.back());
  stack.pop_back();
}

void sp_printd(const s_arg& a) {
  const std::vector<std::string>& stack = a.session->directories;
  c_file_unit* out = a.session->out;
  out->write_nl("Current dir: " + c_osdep::getcwd());
  out->write_nl(stack.empty() ? "Dir stack is empty." : "Dir stack: ");
  for (auto entry = stack.rbegin(); entry != stack.rend(); ++entry) out->write_nl(*entry);
}

}  // namespace tq
