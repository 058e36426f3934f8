// Arguments and keywords of built-in routines as values of C++.
#include "builtins/tq_args.h"
#include "builtins/tq_excluded.h"
#include <algorithm>

namespace tq {

// `position` names the argument or keyword in errors.
static int32_t int_of(const c_data* v, int position) {
  v->check_scalar(position);
  return v->cvt_i4();
}

template <class T>
static T number_of(const c_data* v, int position) {
  v->check_scalar(position);
  v->check_numstr(position);
  T number;
  c_data::cvt(v->type, 0, v->data(), type_of<T>(), 0, &number);
  return number;
}

// The reference points into the cell's own elements, so it is good only while that cell lives and
// keeps its value.
static const std::string& text_of(const c_data* v, int position) {
  v->check_scalar(position);
  v->check_sg(position);
  return *v->elems<std::string>();
}

void check_args(const s_arg& a) {
  for (int i = 0; i < a.count; ++i) a.args[i]->check_def(s_arg::pos(i));
}

// The compiler marks them in the call, those from number 31 on together.
void check_target(const s_arg& a, int i) {
  // The shift stops at bit 31, since the mark for argument 31 also stands for all later ones: i =
  // 2 tests bit 2, while i = 31 and i = 40 both test bit 31. Without a call there are no marks,
  // and nothing is refused.
  if (a.call && a.call[4].word1 >> std::min(i, 31) & 1) c_machine::refuse_part();
}

int32_t int_arg(const s_arg& a, int i) { return int_of(a.args[i], s_arg::pos(i)); }
int32_t int_arg(const s_arg& a, int i, int32_t otherwise) { return i < a.count ? int_arg(a, i) : otherwise; }
int64_t long64_arg(const s_arg& a, int i) { return number_of<int64_t>(a.args[i], s_arg::pos(i)); }
double double_arg(const s_arg& a, int i) { return number_of<double>(a.args[i], s_arg::pos(i)); }
const std::string& text_arg(const s_arg& a, int i) { return text_of(a.args[i], s_arg::pos(i)); }
const std::string& name_arg(const s_arg& a, int i) {
  const std::string& name = text_arg(a, i);
  if (name.empty()) throw c_error(err_empty_string, s_arg::pos(i));
  return name;
}

int32_t int_key(const s_arg& a, int key, int32_t otherwise) {
  return a.key(key) ? int_of(a.key(key), s_arg::key_pos(key)) : otherwise;
}
double double_key(const s_arg& a, int key, double otherwise) {
  return a.key(key) ? number_of<double>(a.key(key), s_arg::key_pos(key)) : otherwise;
}
// Returns a copy, unlike text_arg: the default for `otherwise` is a temporary that is gone after
// the call, so a reference to it would dangle.
std::string text_key(const s_arg& a, int key, const std::string& otherwise) {
  return a.key(key) ? text_of(a.key(key), s_arg::key_pos(key)) : otherwise;
}
int32_t int_key(const s_arg& a, int key, int32_t otherwise, int32_t low, int32_t high) {
  const int32_t n = int_key(a, key, otherwise);
  // Both bounds are allowed values. Only a number from the caller is tested, so a routine may pass
  // a default outside the range, such as -1 with 0 to 5, to recognize a missing keyword.
  if (a.key(key) && (n < low || n > high)) throw c_error(err_range, s_arg::key_pos(key));
  return n;
}

const c_data* list_key(const s_arg& a, int key, int n) {
  const c_data* const v = a.key(key);
  if (!v) return nullptr;
  v->check_array(s_arg::key_pos(key));
  v->check_numstr(s_arg::key_pos(key));
  v->check_size(n, s_arg::key_pos(key));
  return v;
}
const c_data* numbers_key(const s_arg& a, int key, int n) {
  if (const c_data* const v = a.key(key)) {
    // The array check is made here as well as in list_key, so that a scalar text is refused for
    // its shape before its type.
    v->check_array(s_arg::key_pos(key));
    v->check_num(s_arg::key_pos(key));
  }
  return list_key(a, key, n);
}

// Returns the error for the caller to throw. A key in `set` is named if it is set, one in `given`
// as soon as it has a cell, whatever its value; a key in both lists could be named twice.
c_error excluded_keys(const s_arg& a, std::initializer_list<int> set, std::initializer_list<int> given) {
  std::string names;
  const auto add = [&](int key) { names += (names.empty() ? "" : ", ") + upper((*a.key_names)[key]); };
  for (const int key : set)
    if (a.key_set(key)) add(key);
  for (const int key : given)
    if (a.key(key)) add(key);
  return c_error(err_keyword_combination, names.empty() ? "none is given" : names);
}

int chosen_key(const s_arg& a, std::initializer_list<int> group) {
  int chosen = -1;
  for (const int key : group) {
    if (!a.key_set(key)) continue;
    // Passes the whole group instead of the two keys found so far, so with three set the error
    // names all three.
    if (chosen >= 0) throw excluded_keys(a, group);
    chosen = key;
  }
  return chosen;
}

std::vector<std::string> texts_of(const c_data* v) {
  const std::string* first = v->elems<std::string>();
  return std::vector<std::string>(first, first + v->nelem());
}

std::vector<std::string> texts_arg(const s_arg& a, int i) {
  a.args[i]->check_def(s_arg::pos(i));
  a.args[i]->check_sg(s_arg::pos(i));
  return texts_of(a.args[i]);
}

void scalar_as(const c_data* v, int position, c_data::e_type t, c_data& to) {
  v->check_scalar(position);
  // `to` is made anew before v is read, so the two must be different cells.
  to.create_scalar(t);
  c_data::cvt(v->type, int(v->kind), v->data(), t, 0, to.data());
}

void number_as(const c_data* v, int position, c_data::e_type t, c_data& to) {
  v->check_scalar(position);
  v->check_num(position);
  scalar_as(v, position, t, to);
}

// Asks for the numbers as double, for which numbers_of makes no check, so the two don't call each
// other endlessly. The lower limit is that of signed integers for unsigned targets too: 3e9 is
// refused where `most` is 2147483647 but passes where it is 4294967295, and so does -1.
void check_32_bits(const c_data* v, double most) {
  if (!c_data::ms_types[v->type].is_numeric) return;
  for (const double number : numbers_of<double>(v))
    if (number < INT32_MIN || number > most) throw c_error(err_range, v);
}

c_array_desc shape_arg(const s_arg& a, int first) {
  c_array_desc shape;
  shape.init(a.count - first, a.args + first, c_array_desc::drop_trailing);
  return shape;
}

void set_texts(c_data* result, const std::vector<std::string>& texts) {
  if (texts.empty()) return result->set_sg("");
  result->create_vector(c_data::STRING, int32_t(texts.size()), c_data::zero);
  // Copying assigns to the elements, so they must already be valid strings at this point.
  std::copy(texts.begin(), texts.end(), result->elems<std::string>());
}

}  // namespace tq
