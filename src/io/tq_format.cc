// The compiler of format strings with its cache, and the walk over a compiled format.
#include "io/tq_format.h"

#include <algorithm>
#include <boost/smart_ptr/make_local_shared.hpp>

namespace tq {

namespace {

using f = s_fmt_code;

[[noreturn]] void refuse(const char* reason) { throw c_error(err_invalid_format, reason); }

class c_format_compiler {
public:
  explicit c_format_compiler(const std::string& text) : m_text(text) {}
  std::vector<s_fmt_code> compile();
  std::string read_so_far() const { return m_text.substr(0, m_at); }

private:
  enum e_token { tok_comma = f::fmt_none, tok_end };  // beside the codes of items

  void skip_blanks() { m_at = std::min(m_text.find_first_not_of(" \t", m_at), m_text.size()); }
  char peek() const { return m_at < m_text.size() ? m_text[m_at] : 0; }
  bool at_digit() const { return peek() >= '0' && peek() <= '9'; }
  int number();
  int small_number();
  int next_token();
  int data_item(int code, int repeat);
  int literal(std::string text);
  s_fmt_code& add(int code, int repeat = 1);

  const std::string& m_text;
  size_t m_at = 1;
  std::vector<int> m_groups;  // opening items of the groups that are open
  std::vector<s_fmt_code> m_items;
};

int c_format_compiler::number() {
  unsigned n = 0;  // which holds ten times the largest number
  for (; at_digit(); ++m_at) {
    n = 10 * n + unsigned(peek() - '0');
    if (n > 268435455) refuse("number too big");
  }
  return int(n);
}

// A width or precision, which no second number may follow.
int c_format_compiler::small_number() {
  const int n = number();
  if (n > 255) throw c_error(err_range);
  skip_blanks();
  if (at_digit()) refuse("unexpected number");
  return n;
}

s_fmt_code& c_format_compiler::add(int code, int repeat) {
  s_fmt_code& item = m_items.emplace_back();
  item.code = code;
  item.repeat = repeat;
  return item;
}

int c_format_compiler::literal(std::string text) {
  add(f::fmt_text).text = std::move(text);
  return f::fmt_text;
}

int c_format_compiler::data_item(int code, int repeat) {
  const bool is_real = code >= f::fmt_f && code <= f::fmt_g, is_text = code == f::fmt_a;
  s_fmt_code& item = add(code, repeat);
  item.upper = m_text[m_at - 1] == 'Z';
  item.width = -1;
  item.precision = is_real ? -1 : 0;
  skip_blanks();
  // Texts have no sign: "+" is only passed over behind "-".
  if (is_text && peek() == '+') refuse("extra '+'");
  for (bool plus = false;; ++m_at, skip_blanks()) {
    if (peek() == '+') {
      if (plus) refuse("extra '+'");
      plus = true;
      item.plus = !is_text;
    } else if (peek() == '-') {
      if (item.minus) refuse("extra '-'");
      item.minus = 1;
    } else {
      break;
    }
  }
  if (!at_digit()) return code;
  const size_t start = m_at;
  item.pad = m_text[start] == '0' && m_text.find_first_not_of("0123456789", start) - start > 1 ? '0' : ' ';
  item.width = small_number();
  if (is_text || peek() != '.') return code;
  ++m_at;
  skip_blanks();
  if (!at_digit()) refuse("unexpected .");
  item.precision = small_number();
  if (!is_real) item.pad = ' ';
  return code;
}

int c_format_compiler::next_token() {
  int repeat = -1;
  for (skip_blanks(); at_digit(); skip_blanks()) {
    if (repeat >= 0) refuse("unexpected number");
    repeat = number();
  }
  if (m_at >= m_text.size()) refuse("unexpected end of format");
  const char c = m_text[m_at++];
  static const std::string letters = "IBOZFDEGA";
  const size_t data = letters.find(char(toupper(c)));
  if ((data != std::string::npos || c == '(') && repeat == 0) refuse("repeat count <1");
  if (data != std::string::npos) return data_item(int(data), std::max(repeat, 1));
  switch (c) {
    case ',': return tok_comma;
    case '$': return add(f::fmt_dollar).code;
    case ':': return add(f::fmt_colon).code;
    case '/': return add(f::fmt_slash).code;
    case 'X': case 'x': add(f::fmt_x).width = repeat < 0 ? 1 : repeat; return f::fmt_x;
    case 'H': case 'h': {
      if (repeat < 0) refuse("missing repetition count");
      if (m_text.size() - m_at < size_t(repeat)) refuse("not enough chasr for H string");
      m_at += repeat;
      return literal(m_text.substr(m_at - repeat, repeat));
    }
    case '\'': case '"': {
      const size_t start = m_at, end = m_text.find(c, start);
      if (end == std::string::npos) refuse(c == '"' ? "missing closing \"" : "missing closing '");
      m_at = end + 1;
      return literal(m_text.substr(start, end - start));
    }
    case '(':
      m_groups.push_back(int(m_items.size()));
      add(f::fmt_open, std::max(repeat, 1)).link = m_groups.back();
      return f::fmt_open;
    case ')':
      if (m_groups.empty()) {
        if (m_at < m_text.size()) refuse("extra characters in format");
        return tok_end;
      }
      add(f::fmt_close).link = m_groups.back();
      m_groups.pop_back();
      return f::fmt_close;
    case '+': refuse("extra '+'");
    case '-': refuse("extra '-'");
    case '.': refuse("unexpected .");
    default: refuse("invalid character");
  }
}

// Items stand between commas; only slashes may follow a comma, a slash or a group directly.
std::vector<s_fmt_code> c_format_compiler::compile() {
  if (m_text.empty()) refuse("empty format");
  if (m_text[0] != '(') {
    m_at = m_text.size();
    refuse("missing opening (");
  }
  enum { after_comma, after_item, after_slash, after_open, after_close } state = after_comma;
  for (;;) {
    const bool may_begin = state == after_comma || state == after_slash || state == after_open;
    switch (next_token()) {
      case tok_end: return std::move(m_items);
      case tok_comma:
        if (state == after_comma) refuse("multiple ,'s");
        if (state == after_open) refuse("unexpected ,");
        state = after_comma;
        break;
      case f::fmt_slash:
        if (state == after_item) refuse("unexpected /");
        state = after_slash;
        break;
      case f::fmt_open:
        if (!may_begin) refuse("unexpected group specifier");
        state = after_open;
        break;
      case f::fmt_close:
        if (state == after_comma || state == after_open) refuse("unexpected )");
        state = after_close;
        break;
      default:
        if (!may_begin) refuse("unexpected code");
        state = after_item;
    }
  }
}

// The report of an error shows the format up to the place that is wrong.
std::vector<s_fmt_code> compile(const std::string& text) {
  c_format_compiler compiler(text);
  try {
    return compiler.compile();
  } catch (c_error& e) {
    if (e.code == err_invalid_format && !text.empty()) e.text += ": " + compiler.read_so_far();
    throw;
  }
}

using t_items = boost::local_shared_ptr<std::vector<s_fmt_code>>;

struct s_cached {
  std::string text;
  t_items items;
};

// The last few formats. One that is used again moves away from the front, which is dropped first. Items count their
// uses, so those of a transfer that goes on are copied.
t_items compiled(const std::string& text) {
  static std::vector<s_cached> cache;
  const auto at = std::find_if(cache.begin(), cache.end(), [&](const s_cached& c) { return c.text == text; });
  if (at != cache.end()) {
    t_items items = at->items;
    if (items.local_use_count() > 2) items = boost::make_local_shared<std::vector<s_fmt_code>>(*items);
    if (at + 1 != cache.end()) std::swap(at[0], at[1]);
    return items;
  }
  auto items = boost::make_local_shared<std::vector<s_fmt_code>>(compile(text));
  if (cache.size() == 8) cache.erase(cache.begin());
  cache.push_back({text, items});
  return items;
}

}  // namespace

c_format::c_format(const std::string& text) : m_items(compiled(text)) {
  for (const s_fmt_code& item : *m_items) {
    has_data |= is_data(item);
    has_dollar |= item.code == f::fmt_dollar;
  }
  repeats_data = std::any_of(m_items->begin() + restart(), m_items->end(), is_data);
  start();
}

// Where a format goes on that starts over: at its last group, else at its first item.
int c_format::restart() const {
  for (int last = int(m_items->size()) - 1; last > 0; --last)
    if ((*m_items)[last].code == f::fmt_close) return (*m_items)[last].link;
  return 0;
}

void c_format::start() {
  if (m_items->empty()) refuse("empty format");
  for (s_fmt_code& item : *m_items) item.count = 0;
  m_at = -1;
  started_over = false;
}

s_fmt_code* c_format::next(e_revert mode) {
  reverted = false;
  std::vector<s_fmt_code>& items = *m_items;
  const int n = int(items.size());
  if (m_at >= 0 && m_at < n && items[m_at].count < items[m_at].repeat) {
    ++items[m_at].count;
    return &items[m_at];
  }
  const auto clear_from = [&](int i) {
    for (; i < n; ++i) items[i].count = 0;
  };
  for (++m_at;;) {
    if (m_at >= n) {
      if (mode == no_revert) return nullptr;
      m_at = restart();
      clear_from(m_at);
      reverted = started_over = true;
    }
    s_fmt_code& item = items[m_at];
    if (item.code == f::fmt_open) {
      ++item.count;
      clear_from(++m_at);
    } else if (item.code == f::fmt_close) {
      const s_fmt_code& open = items[item.link];
      m_at = open.count < open.repeat ? item.link : m_at + 1;
    } else {
      item.count = 1;
      return &item;
    }
  }
}

}  // namespace tq
