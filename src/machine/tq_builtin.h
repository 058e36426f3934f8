// What a built-in routine gets when it is called, its keyword list, and its row in the registry.
#pragma once
#include <algorithm>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>
#include "core/tq_data.h"
#include "machine/tq_machine.h"

namespace tq {

// Arguments of a built-in routine. The cells are followed to the values that they stand for. Nothing of it may be
// kept beyond the call. `result` is a fresh temporary, never an argument's cell; the machine stores it afterwards.
// Outputs in arguments are stored last, with put(), once nothing can fail any more.
struct s_arg {
  int count = 0;  // positional arguments
  c_data** args = nullptr;
  c_data** keys = nullptr;  // by place in the routine's keyword list; null where not given; null without keywords
  c_data* result = nullptr;
  c_session* session = nullptr;
  c_machine* machine = nullptr;
  const std::vector<std::string>* key_names =
      nullptr;  // the routine's own list, or the names given to any-keyword ones
  const arch::t_rcode* call = nullptr;
  int n_keys = 0;

  // Null where nothing was given.
  c_data* arg(int i) const { return unsigned(i) < unsigned(count) ? args[i] : nullptr; }
  c_data* key(int i) const { return keys && unsigned(i) < unsigned(n_keys) ? keys[i] : nullptr; }
  bool key_set(int i) const { return c_data::key_set(key(i)); }
  // The cell that the caller has written as argument i, before references are followed; null when C++ code calls.
  const c_data* operand(int i) const { return call ? machine->operand(call[5 + i]) : nullptr; }
  // Given with a defined value.
  bool has_key(int i) const { return key(i) && key(i)->is_defined(); }
  // Moves a value into an output argument, whose marks are respected. Absent outputs (null) are skipped, and so are
  // constants, which belong to the code.
  static void put(c_data* out, c_data&& value) {
    if (!out || out->segment == c_data::seg_const) return;
    c_machine::check_output(out);
    value.segment = c_data::seg_temp;
    out->assign(&value);
  }
  // The same for several: the marks of all are tested before the first is stored.
  struct s_output {
    c_data* out;
    c_data* value;
  };
  static void put(std::initializer_list<s_output> outputs) {
    for (const s_output& o : outputs) {
      if (!o.out) continue;
      c_machine::check_output(o.out);
      o.out->check_misc(o.value->type, o.value->shape());
    }
    for (const s_output& o : outputs) put(o.out, std::move(*o.value));
  }
  // How errors name argument i and keyword i.
  static int pos(int i) { return i + 1; }
  static int key_pos(int i) { return -(i + 1); }
};

// Some routines look for keywords by halving the list.
constexpr bool is_keyword_list(std::initializer_list<std::string_view> names) {
  const auto is_lower = [](std::string_view name) {
    return std::none_of(name.begin(), name.end(), [](char c) { return c >= 'A' && c <= 'Z'; });
  };
  return std::ranges::is_sorted(names) && std::ranges::all_of(names, is_lower);
}

// TQ_KEYWORDS(sf_round, l64) defines the keyword list of a built-in, in lower case and alphabetical order, and for each
// keyword the name of its place in the list: a.key_set(k_l64). Where lists in one file share a name, the routine's own
// is sf_round_key::k_l64.
#define TQ_KEYWORDS(routine, ...)                               \
  static_assert(is_keyword_list({TQ_FOR_EACH(TQ_KEYWORD_TEXT, __VA_ARGS__)}), "not in lower case and in order"); \
  namespace routine##_key {                                     \
    enum : int { TQ_FOR_EACH(TQ_KEYWORD_NUMBER, __VA_ARGS__) }; \
  }                                                             \
  using namespace routine##_key;                                \
  extern const char* const routine##_keys[] = {TQ_FOR_EACH(TQ_KEYWORD_TEXT, __VA_ARGS__) nullptr}
#define TQ_KEYWORD_NUMBER(name) k_##name,
#define TQ_KEYWORD_TEXT(name) #name,

// Up to 256 items: each level of TQ_SCAN lets the preprocessor look again at what the last step has left.
#define TQ_FOR_EACH(macro, ...) __VA_OPT__(TQ_SCAN(TQ_FOR_FIRST(macro, __VA_ARGS__)))
#define TQ_FOR_FIRST(macro, first, ...) macro(first) __VA_OPT__(TQ_FOR_REST TQ_PARENS(macro, __VA_ARGS__))
#define TQ_FOR_REST() TQ_FOR_FIRST
#define TQ_PARENS ()
#define TQ_SCAN(...) TQ_SCAN4(TQ_SCAN4(TQ_SCAN4(TQ_SCAN4(__VA_ARGS__))))
#define TQ_SCAN4(...) TQ_SCAN3(TQ_SCAN3(TQ_SCAN3(TQ_SCAN3(__VA_ARGS__))))
#define TQ_SCAN3(...) TQ_SCAN2(TQ_SCAN2(TQ_SCAN2(TQ_SCAN2(__VA_ARGS__))))
#define TQ_SCAN2(...) TQ_SCAN1(TQ_SCAN1(TQ_SCAN1(TQ_SCAN1(__VA_ARGS__))))
#define TQ_SCAN1(...) __VA_ARGS__

// What is special about a built-in routine.
enum e_builtin_flag {
  any_keyword = 1,  // keywords of any name are taken
  file_views = 2,   // views of files (ASSOC) arrive as they are, where others refuse them
  pure = 4,         // it neither changes variables nor runs code that does
  form_only = 8,    // only types and shapes of arguments matter: parts of variables may come without elements
  // Texts among its first two or three arguments tell what its errors are about: a file, variable or attribute.
  names_2 = 16,
  names_3 = 32,
  value_last = 64   // the last argument is none of them
};

// A row of the registry.
struct s_builtin {
  const char* name;
  int kind;
  int min_args, max_args;
  const char* const* keys;  // null-terminated, or null
  t_builtin entry;          // null: not there yet
  int inline_op;
  int flags;
};

}  // namespace tq
