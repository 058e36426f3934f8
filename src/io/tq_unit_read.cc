// Text from a unit into the elements of variables: free format and under a compiled format.
#include <algorithm>

#include "io/tq_format.h"
#include "io/tq_unit.h"

namespace tq {

namespace {

// The end of the word that begins behind the blanks at `text`.
const char* word_end(const char* text) {
  while (is_blank(*text)) ++text;
  while (*text && !is_blank(*text)) ++text;
  return text;
}

// Whether a column that is 0 holds something else: N/A, or the asterisks of a number that was too wide.
bool is_word(const std::string& field) {
  const size_t at = field.find_first_not_of(" \t+-.");
  if (at == std::string::npos) return field.find_first_of("+-.") != std::string::npos;
  return field[at] < '0' || field[at] > '9';
}

// Whether the word is a date such as 2024-02-29 or 29.02.2024, whose numbers are read one by one. Numbers may stand as
// close together in columns: 12-999-999.
bool is_date(const char* at) {
  const auto pass_digits = [&] {
    const char* const first = at;
    while (*at >= '0' && *at <= '9') ++at;
    return at - first;
  };
  while (is_blank(*at)) ++at;
  const auto first = pass_digits();
  const char between = *at++;
  const auto month = pass_digits();
  return first && (month == 1 || month == 2) && *at++ == between && std::max(first, pass_digits()) == 4;
}

[[noreturn]] void refuse(const char* text) {
  const char* end = word_end(text);
  while (is_blank(*text)) ++text;
  throw c_error(err_invalid_conversion, *text ? std::string(text, std::min<size_t>(end - text, 60)) : "a zero byte");
}

}  // namespace

// ---- free format ----

template <class T>
void c_file_unit::read_free(T& v) {
  char* text;
  if constexpr (std::is_same_v<T, std::string>) {
    const int64_t n = get_read_pos(&text, any_char);
    v.assign(text, n);
    drop_line();
  } else {
    get_read_pos(&text, non_blank);
    const char* const end = c_cvt_util::read(text, v);
    if (end == text) refuse(text);
    if ((*end == '-' || *end == '.') && is_date(text)) c_cvt_util::ms_is_cut = true;
    adv_read_pos(end - text);
  }
}

// ---- under a format ----

// Performs the items up to the next one for data, which is returned. When the format starts over, so does the line.
s_fmt_code* c_file_unit::next_read_item(c_format* format, e_space mode) {
  s_fmt_code* item = format->next(c_format::revert);
  if (format->reverted) drop_line();
  // "/" ends the line that was begun. Where none was, as at the start of a statement, it passes over a whole one.
  bool is_begun = !m->line.empty() || (transfer_count && !format->reverted);
  const auto pass_over = [&](size_t n) {
    if (m->line.empty()) read_line(m->line, 1, mode);
    adv_read_pos(int64_t(n));
    m->record += n;
    is_begun = true;
  };
  const auto end_line = [&] {
    if (!is_begun) read_line(m->line, 1, mode);
    drop_line();
    m->record = s_stream::whole_line;
    is_begun = false;
  };
  for (; item && !c_format::is_data(*item); item = format->next(c_format::no_revert)) switch (item->code) {
      case s_fmt_code::fmt_text: pass_over(item->text.size()); break;
      case s_fmt_code::fmt_slash: end_line(); break;
      case s_fmt_code::fmt_x: pass_over(size_t(item->width)); break;
      default: break;
    }
  if (item) return item;
  if (!format->repeats_data) throw c_error(err_infinite_format);
  return next_read_item(format, mode);
}

template <class T>
void c_file_unit::read_field(T& v, c_format* format) {
  // At the console an answer is a text as it is.
  const bool is_answer = std::is_same_v<T, std::string> && m->kind == std_in;
  s_fmt_code* item = next_read_item(format, is_answer ? any_char : non_blank);
  // Blank texts are texts, and blank columns of a line that has begun are columns: the next line holds other values.
  const bool is_text = std::is_same_v<T, std::string> && item->code == s_fmt_code::fmt_a;
  const bool is_rest = is_text && item->width <= 0;
  const bool is_column = item->width > 0 && size_t(item->width) <= m->remaining();
  char* text = m->line.data() + m->at;
  const int64_t left = m->at && (is_text || is_column)
                           ? int64_t(m->remaining())
                           : get_read_pos(&text, is_rest || is_answer ? any_char : non_blank);
  const bool is_enter = is_answer && !m->at && m->is_blank_rest();  // a text, too, however short
  if (item->width > left && !is_enter) throw failure(err_read_error, "end of the line");
  m->record += std::max(item->width, 0);
  // Without a width a text takes the rest of the line, a number its word.
  int64_t n = item->width > 0 ? std::min<int64_t>(item->width, left) : left;
  if (item->width <= 0 && item->code != s_fmt_code::fmt_a) {
    n = word_end(text) - text;
    if (n < left && (!n || is_blank(text[n - 1]))) refuse(text);  // a zero byte
  }
  int used = 0;
  const std::string field(text, n);
  str_to_num(field, &v, *item, &used);
  if constexpr (std::is_arithmetic_v<T>)
    if (v == T() && is_word(field)) c_cvt_util::ms_is_cut = true;
  if (is_rest) drop_line();
  else adv_read_pos(used ? std::min<int64_t>(used, left) : n);
}

// ---- all values ----

// Whether the next read finds a value in the line where the last one has stopped. A remark behind numbers is none, nor
// is what has been refused, nor what is too short for another record of a format.
bool c_file_unit::s_stream::goes_on() const {
  if (last_read == c_data::UNDEFINED || remaining() < record) return false;
  if (last_read == c_data::STRING) return !is_blank_rest();
  const char* const text = line.data() + at;
  const auto begins_with = [&](auto number) { return c_cvt_util::read(text, number) != text; };
  if (widest >= c_data::COMPLEX) return begins_with(std::complex<double>());
  return widest >= c_data::FLOAT ? begins_with(double()) : begins_with(int64_t());
}

void c_file_unit::read(int n, c_data** values, c_format* format) {
  check_read();
  // What an earlier statement has left of a line counts if there is more than blanks.
  if (m->at && (m->is_blank_rest() || (format && m->is_done))) drop_line();
  m->last_read = c_data::UNDEFINED;
  m->record = 0;
  m->is_done = false;
  c_data::e_type first = c_data::UNDEFINED, last = c_data::UNDEFINED;
  if (format) format->start();
  const auto read_run = [&](c_data::e_type type, void* elements, int count) {
    if (first == c_data::UNDEFINED) first = type;
    last = type;
    if (type < c_data::STRING && !c_data::ms_types[type].is_integer) m->widest = std::max(m->widest, type);
    with_type(type, [&](auto element) {
      auto* v = static_cast<decltype(element)*>(elements);
      for (int k = 0; k < count; ++k, ++transfer_count) {
        if (format) read_field(v[k], format);
        else read_free(v[k]);
      }
    });
  };
  for (int i = 0; i < n; ++i) {
    c_data* const value = values[i];
    if (value->is_scalar() && c_data::ms_types[value->type].is_numstr) {
      read_run(value->type, value->data(), 1);
      continue;
    }
    c_data_s11n walk(value);
    c_data_s11n::s_elem e;
    e.mode = c_data_s11n::keep_complex;
    while (walk.next(e)) {
      if (!c_data::ms_types[e.type].is_numstr)
        throw c_error(e.type == c_data::POINTER ? err_pointer_not_allowed : err_object_not_allowed, value);
      read_run(e.type, e.data, e.count);
      if (e.flags & c_data_s11n::last) break;
    }
  }
  m->last_read = format ? std::min(first, last) : last;
  if (!format) return;
  if (format->started_over) m->record = s_stream::whole_line;
  // Behind the last value only "/" counts: the next statement then begins with a new line.
  s_fmt_code* item;
  while ((item = format->next(c_format::no_revert)) && !c_format::is_data(*item) && item->code != s_fmt_code::fmt_colon)
    if (item->code == s_fmt_code::fmt_slash) drop_line();
  while (item && !c_format::is_data(*item)) item = format->next(c_format::no_revert);
  m->is_done = format->started_over && !item;
}

}  // namespace tq
