// The registry of the built-in routines: the rows of tq_registry.def with the symbols that their files define.
// The session enters them into its tables when it is initialised.
#include "session/tq_session.h"

namespace tq {

// Whether a row has one name in both spellings, dtq_slave__init and DTQ_SLAVE::INIT, and possible numbers of arguments.
constexpr bool is_row(std::string_view id, std::string_view name, int min, int max) {
  const auto is_same = [](char a, char b) {
    return b == (a >= 'a' && a <= 'z' ? a - 'a' + 'A' : a) || (a == '_' && b == ':');
  };
  return std::equal(id.begin(), id.end(), name.begin(), name.end(), is_same) && (max == -1 || min <= max);
}

// A row without its function does not link. Routines without keywords have no list.
#define TQ_FUN(id, name, min, max, ...) \
  static_assert(is_row(#id, name, min, max)); \
  void sf_##id(const s_arg& a); \
  [[gnu::weak]] extern const char* const sf_##id##_keys[];
#define TQ_PRO(id, name, min, max, ...) \
  static_assert(is_row(#id, name, min, max)); \
  void sp_##id(const s_arg& a); \
  [[gnu::weak]] extern const char* const sp_##id##_keys[];
#include "session/tq_registry.def"
#undef TQ_FUN
#undef TQ_PRO

const s_builtin sc_data[] = {
#define TQ_FUN(id, name, min, max, inline_op, flags) \
  {name, arch::call_fun, min, max, sf_##id##_keys, sf_##id, inline_op, flags},
#define TQ_PRO(id, name, min, max, inline_op, flags) \
  {name, arch::call_pro, min, max, sp_##id##_keys, sp_##id, inline_op, flags},
#include "session/tq_registry.def"
#undef TQ_FUN
#undef TQ_PRO
};
const int sc_data_count = sizeof sc_data / sizeof *sc_data;

}  // namespace tq
