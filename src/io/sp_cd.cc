// CD, and PUSHD, POPD and PRINTD with their stack of directories.
#include "io/tq_files.h"

namespace tq {

TQ_KEYWORDS(sp_cd, "current");

void sp_cd(const s_arg& a) {
  const std::string* target = a.count ? &text_arg(a.args[0], s_arg::pos(0)) : nullptr;
  const std::string before = c_osdep::getcwd();
  if (target) change_directory(*target);
  c_data current;
  current.set_sg(before);
  s_arg::put(a.key(0), std::move(current));
}

void sp_pushd(const s_arg& a) {
  const std::string& target = text_arg(a.args[0], s_arg::pos(0));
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
