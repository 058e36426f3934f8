// PRO_VALIDNAME(names): the names that variables can have; others become empty or are repaired.
#include <cctype>
#include "builtins/tq_args.h"

namespace tq {

TQ_KEYWORDS(sf_pro_validname, convert_all, convert_spaces);

namespace {

bool is_name_char(char c) { return (c & 0x80) == 0 && (std::isalnum(c) || c == '_' || c == '$'); }

void repair(std::string& name) {
  if (name.empty()) name = "_";
  std::replace_if(name.begin(), name.end(), [](char c) { return !is_name_char(c); }, '_');
  // What is still wrong is a "$" or a digit in front, or a reserved word.
  if (!c_util::is_validname(name)) name.insert(0, 1, '_');
}

}  // namespace

void sf_pro_validname(const s_arg& a) {
  a.args[0]->check_def(s_arg::pos(0));
  a.args[0]->check_sg(s_arg::pos(0));
  a.result->clone(a.args[0]);
  std::string* names = a.result->is_array() ? a.result->elems<std::string>() : a.result->value.sg;
  for (std::string* name = names; name != names + a.result->nelem(); ++name) {
    if (a.key_set(k_convert_all)) {
      repair(*name);
      continue;
    }
    if (a.key_set(k_convert_spaces))
      std::replace_if(name->begin(), name->end(), [](unsigned char c) { return std::isspace(c); }, '_');
    if (!c_util::is_validname(*name)) name->clear();
  }
}

}  // namespace tq
