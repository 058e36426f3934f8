// The exception of the whole system and its messages. Every failure is thrown as a c_error by value and
// caught where a unit of work ends: the machine's run, the compiler's driver, the main loop.
#pragma once
#include <string>

namespace tq {

class c_data;

// The codes err_... in the order of tq_errors.def; their numbers are seen by users (!ERROR_STATE) and never change.
enum e_errno : int {
#define TQ_ERROR(number, name, text) err_##name,
#include "core/tq_errors.def"
#undef TQ_ERROR
  err_count
};
static_assert(err_count == 149);

class c_error {
public:
  e_errno code;
  // Which argument is to blame: n for the nth positional one, -(k+1) for keyword k, 0 for none.
  int position = 0;
  const c_data* data = nullptr;  // the value to blame, for the lookup of its name
  std::string text;
  std::string names;  // of the file, variable and attribute that it is about, behind a colon
  int number = 0;

  c_error(e_errno code) : code(code) {}
  c_error(e_errno code, int position) : code(code), position(position) {}
  c_error(e_errno code, const std::string& text) : code(code), text(text) {}
  c_error(e_errno code, const char* text) : code(code), text(text) {}
  c_error(e_errno code, int position, int number) : code(code), position(position), number(number) {}
  c_error(e_errno code, int position, const char* text) : code(code), position(position), text(text) {}
  c_error(e_errno code, const c_data* data);  // an invalid type is named as well

  // The message with `name` in place of %d. It is kept in ms_last, to which the result refers.
  const std::string& format(const std::string& name) const;
  const std::string& print() const { return format(std::string()); }

  static const std::string ms_msgs[err_count];
  static std::string ms_last;
};

}  // namespace tq
