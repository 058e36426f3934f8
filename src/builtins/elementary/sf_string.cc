// STRING: values as text. Several values, and any under a format, are written as PRINT does and give their lines.
#include <algorithm>
#include "builtins/elementary/tq_elementary.h"
#include "builtins/io/tq_unit_args.h"

namespace tq {

TQ_KEYWORDS(sf_string, format, print);

// A last argument such as '(I5)' serves as the format.
static const std::string* trailing_format(const s_arg& a) {
  const c_data* last = a.args[a.count - 1];
  if (a.count < 2 || last->type != c_data::STRING || last->nelem() != 1) return nullptr;
  const std::string& text = *last->elems<std::string>();
  return text.size() >= 3 && text.front() == '(' && text.back() == ')' ? &text : nullptr;
}

static std::string written_text(int n, c_data** values, const std::string* format) {
  c_file_unit unit;
  unit.open(nullptr, c_file_unit::string_write);
  if (format) {
    c_format compiled(*format);
    if (!compiled.has_data) throw c_error(err_infinite_format);
    unit.print(n, values, &compiled);
  } else {
    unit.print(n, values, nullptr);
  }
  return unit.get_buffer();
}

// An element for each line, empty ones too; a single line becomes a scalar.
static void store_lines(std::string text, c_data* result) {
  if (!text.empty() && text.back() == '\n') text.pop_back();
  const int64_t n = std::count(text.begin(), text.end(), '\n') + 1;
  if (n == 1) return result->set_sg(std::move(text));
  if (n > INT32_MAX) throw c_error(err_too_many_elements);
  result->create_vector(c_data::STRING, n, c_data::zero);
  std::string* line = result->elems<std::string>();
  for (size_t from = 0, end; from <= text.size(); from = end + 1) {
    end = std::min(text.find('\n', from), text.size());
    (line++)->assign(text, from, end - from);
  }
}

void sf_string(const s_arg& a) {
  check_args(a);
  int n = a.count;
  const std::string key = a.key_set(k_format) ? text_key(a, k_format) : "";
  const std::string* format = a.key_set(k_format) ? &key : nullptr;
  if (!format && (format = trailing_format(a))) --n;
  if (format || a.key_set(k_print) || n > 1) return store_lines(written_text(n, a.args, format), a.result);
  if (a.args[0]->type == c_data::STRING) return a.result->assign(a.args[0]);
  c_data::cvt_to_string(a.args[0], a.result);
}

}  // namespace tq
