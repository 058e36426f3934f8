// SCOPE_VARNAME([values...]): the names of a level's or a common block's variables, or those that values have there.
#include "builtins/runtime/tq_scope.h"
#include "session/tq_session.h"

namespace tq {

// Gathers names from a common block or from a level's scope. With no values it lists all the names
// there; with values it gives one name for each, in their order. For a block the values are
// indices from 0, for a level they are data whose names the machine looks up.
TQ_KEYWORDS(sf_scope_varname, common, count, level);

namespace {

// In the order in which the variables were made; those of common blocks come last.
std::vector<std::string> variables_of(const s_arg& a, c_exec* scope) {
  std::vector<std::string> names;
  for (const c_exec* exec : visible_scopes(a.machine, scope)) {
    std::vector<std::pair<uint64_t, std::string>> own;
    for (const auto& [name, address] : exec->variable_table.names) own.push_back({address, name});
    // Pairs sort by address first, so {8, "B"} comes before {16, "A"}. A name met in an earlier
    // scope keeps its place and is not repeated.
    std::sort(own.begin(), own.end());
    for (const auto& entry : own)
      if (std::find(names.begin(), names.end(), entry.second) == names.end()) names.push_back(entry.second);
  }
  return names;
}

std::vector<std::string> names_in_common(const s_arg& a, const c_common* block) {
  if (!a.count) return block->names;
  std::vector<std::string> names;
  for (int i = 0; i < a.count; ++i) {
    const int32_t index = int_arg(a, i);
    if (index < 0 || size_t(index) >= block->names.size()) throw c_error(err_range, s_arg::pos(i));
    names.push_back(block->names[index]);
  }
  return names;
}

}  // namespace

void sf_scope_varname(const s_arg& a) {
  const std::string block = common_key(a, k_common);
  const int level = level_key(a, k_level, -1);
  std::vector<std::string> names;
  if (!block.empty()) {
    names = names_in_common(a, a.session->get_common(block));
  } else {
    c_exec* const scope = a.machine->get_scope(level, nullptr);
    if (!a.count) names = variables_of(a, scope);
    for (int i = 0; i < a.count; ++i) names.push_back(a.machine->get_data_name(a.args[i], scope));
  }
  c_data count;
  count.set_i4(int32_t(names.size()));
  // COUNT is stored before the error below, so a caller who asks about an empty block still gets
  // 0.
  s_arg::put(a.key(k_count), std::move(count));
  if (names.empty() && !block.empty()) throw c_error(err_array_size, 0, 0);
  set_texts(a.result, names);
}

}  // namespace tq
