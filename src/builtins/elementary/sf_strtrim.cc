// STRTRIM: texts without blanks at their end, start or both.
#include "builtins/elementary/tq_strings.h"

namespace tq {

namespace {
enum e_trim { at_end, at_start, at_both };
}

// Line ends stay.
static bool is_blank(char c) { return c == ' ' || c == '\t' || (c >= '\v' && c <= '\r'); }

static void trim(std::string& text, int64_t where) {
  size_t begin = 0, end = text.size();
  while (where != at_start && end > 0 && is_blank(text[end - 1])) --end;
  while (where != at_end && begin < end && is_blank(text[begin])) ++begin;
  text.resize(end);
  text.erase(0, begin);
}

static std::string digits_of(const c_data* number) {
  return with_type(number->type, [&](auto element) {
    using T = decltype(element);
    if constexpr (std::is_integral_v<T>) return std::to_string(*number->elems<T>());
    else return std::string();
  });
}

void sf_strtrim(const s_arg& a) {
  check_texts(a, 0);
  const int64_t where = a.count > 1 ? long64_arg(a, 1) : int64_t(at_end);
  if (where < at_end || where > at_both) throw c_error(err_invalid_value, s_arg::pos(1));
  // Programs put most of their numbers into texts like this.
  if (where == at_both && a.args[0]->is_scalar() && c_data::ms_types[a.args[0]->type].is_integer)
    return a.result->set_sg(digits_of(a.args[0]));
  // A single BYTE is a number here, an array of them is text.
  if (a.args[0]->is_scalar()) a.result->set_sg(word_arg(a, 0));
  else take_texts(a, 0);
  std::string* text = a.result->elems<std::string>();
  for (int i = 0, n = a.result->nelem(); i < n; ++i) trim(text[i], where);
}

}  // namespace tq
