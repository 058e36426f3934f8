// What the string functions share: their main arguments as texts, scalar arguments, and results with a value for each
// text. Strings are bytes; case and character classes are those of the C locale.
#pragma once
#include <string>
#include "builtins/tq_args.h"

namespace tq {

inline void check_texts(const s_arg& a, int i) {
  a.args[i]->check_def(s_arg::pos(i));
  a.args[i]->check_numstr(s_arg::pos(i));
}

// A main argument as texts: BYTE values are characters and a row of them is one text, other numbers are written out.
class c_texts {
public:
  c_texts(const s_arg& a, int i) : m_value(a.args[i]) {
    check_texts(a, i);
    if (m_value->type == c_data::STRING) return;
    c_data::cvt_to_string(m_value, &m_converted);
    m_value = &m_converted;
  }
  c_texts(const c_texts&) = delete;
  const c_array_desc* shape() const { return m_value->shape(); }  // null for a scalar
  int size() const { return m_value->nelem(); }
  const std::string* begin() const { return m_value->elems<std::string>(); }
  const std::string* end() const { return begin() + size(); }
  const std::string& operator[](int i) const { return begin()[i]; }

private:
  const c_data* m_value;
  c_data m_converted;
};

// The same texts in the result cell, where they can be changed. Those of a temporary are taken over.
inline void take_texts(const s_arg& a, int i) {
  check_texts(a, i);
  if (a.args[i]->type == c_data::STRING) a.result->assign(a.args[i]);
  else c_data::cvt_to_string(a.args[i], a.result);
}

// As create_like, with a further first dimension for n elements in place of each.
template <class T>
T* create_rows(c_data* cell, int n, const c_array_desc* shape) {
  std::vector<int32_t> extents{n};
  if (shape) extents.insert(extents.end(), shape->dims.begin(), shape->dims.begin() + shape->ndim);
  cell->create_array(type_of<T>(), unsigned(extents.size()), extents.data(), c_data::no_zero);
  return cell->elems<T>();
}

// The text of a further argument, which must be a scalar; a BYTE is a number here.
inline std::string word_arg(const s_arg& a, int i) {
  const c_data* v = a.args[i];
  v->check_scalar(s_arg::pos(i));
  v->check_numstr(s_arg::pos(i));
  std::string word;
  c_data::cvt(v->type, 0, v->data(), c_data::STRING, 0, &word);
  return word;
}

// A position or count; below 0 it counts as 0.
inline int64_t count_arg(const s_arg& a, int i) { return std::max<int64_t>(long64_arg(a, i), 0); }

// What separates words where the program names no delimiters. Line ends do not.
inline constexpr char blanks[] = " \t\r\f\v";

}  // namespace tq
