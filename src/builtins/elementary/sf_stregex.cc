// STREGEX: where and how texts match a regular expression (POSIX, extended).
#include <regex.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <vector>

#include "builtins/elementary/tq_strings.h"
#include "builtins/tq_excluded.h"
#include "core/tq_signal.h"

namespace tq {

TQ_KEYWORDS(sf_stregex, boolean, extract, fold_case, length, subexpr);

namespace {

// Whether groups lie in one another so deep that the compiler of expressions, which calls itself for each, would run
// out of stack.
bool is_too_deep(const std::string& expression) {
  int depth = 0;
  for (const char c : expression) {
    if (c == '(' && ++depth > 1000) return true;
    if (c == ')') --depth;
  }
  return false;
}

// Whether repeats within repeats, which the compiler writes out, make more of an expression than memory holds.
bool is_too_long(const std::string& expression) {
  int64_t part = 1;                // copies of the last part, or of what is in it most often
  std::vector<int64_t> groups{1};  // the most in each open group
  for (size_t i = 0; i < expression.size(); ++i) {
    switch (expression[i]) {
      case '(': groups.push_back(part = 1); break;
      case ')':
        part = groups.back();
        if (groups.size() > 1) groups.pop_back();
        break;
      case '{': {
        int low = 1, high = 0;
        if (std::sscanf(&expression[i], "{%d,%d", &low, &high) == 0) std::sscanf(&expression[i], "{,%d", &high);
        part *= std::max({low, high, 1});
        i = expression.find('}', i);
        break;
      }
      case '+': part *= 2; break;  // one, and any number more
      case '*': case '?': break;
      case '[': i = expression.find(']', i + (expression.compare(i + 1, 1, "^") == 0 ? 3 : 2)); part = 1; break;
      case '\\': ++i; [[fallthrough]];
      default: part = 1;
    }
    if (part > RE_DUP_MAX) return true;
    groups.back() = std::max(groups.back(), part);
    if (i == std::string::npos) break;
  }
  return false;
}

// Where the whole match and its groups begin and end. What took no part is at -1.
struct s_places {
  std::vector<regoff_t> starts, ends;
  explicit s_places(size_t n) : starts(n), ends(n) {}
  size_t size() const { return starts.size(); }
};

class c_regex {
public:
  c_regex(const std::string& expression, int flags) {
    if (is_too_deep(expression)) refuse("too many groups within groups");
    if (is_too_long(expression)) refuse("too many repeats within repeats");
    if (const int status = regcomp(&m_regex, expression.c_str(), REG_EXTENDED | flags)) {
      char reason[80];
      regerror(status, &m_regex, reason, sizeof reason);
      refuse(reason);
    }
    m_regex.regs_allocated = REGS_FIXED;
  }
  ~c_regex() { regfree(&m_regex); }
  c_regex(const c_regex&) = delete;
  int n_groups() const { return int(m_regex.re_nsub); }
  // Each place where a match may begin can take as long as the rest of the text: long texts are searched in blocks of
  // such places, so that Ctrl-C is heard.
  bool match(const std::string& text, s_places& found) {
    re_registers places{unsigned(found.size()), found.starts.data(), found.ends.data()};
    const int64_t size = int64_t(strlen(text.c_str())), block = std::max<int64_t>((1 << 26) / (size + 1), 32);
    for (int64_t at = 0; at <= size; at += block) {
      check_interrupt();
      const regoff_t match = re_search(&m_regex, text.c_str(), regoff_t(size), regoff_t(at),
                                       regoff_t(std::min(block - 1, size - at)), &places);
      if (match < -1) throw c_error(err_internal, "");
      if (match >= 0) return true;
    }
    std::fill(found.starts.begin(), found.starts.end(), -1);
    return false;
  }

private:
  [[noreturn]] static void refuse(const std::string& reason) {
    throw c_error(err_internal, "in the expression: " + reason);
  }
  regex_t m_regex;
};

// Compiling takes longer than most matches: the last few expressions are kept, the latest at the end.
c_regex& compiled(const std::string& expression, int flags) {
  struct s_kept {
    std::string expression;
    int flags;
    std::unique_ptr<c_regex> regex;
  };
  static std::vector<s_kept> kept;
  const auto at = std::find_if(kept.begin(), kept.end(), [&](const s_kept& k) {
    return k.flags == flags && k.expression == expression;
  });
  if (at != kept.end()) {
    std::rotate(at, at + 1, kept.end());
  } else {
    kept.push_back({expression, flags, std::make_unique<c_regex>(expression, flags)});
    if (kept.size() > 8) kept.erase(kept.begin());
  }
  return *kept.back().regex;
}

}  // namespace

static void test(const c_texts& texts, c_regex& regex, c_data* result) {
  s_places none(0);
  uint8_t* matches = create_like<uint8_t>(result, texts.shape());
  for (const std::string& text : texts) *matches++ = regex.match(text, none);
}

// With groups there is an element for the whole match and one for each group.
template <class T>
static T* create_matches(c_data* cell, const c_texts& texts, bool has_groups, size_t n) {
  return has_groups ? create_rows<T>(cell, int(n), texts.shape()) : create_like<T>(cell, texts.shape());
}

void sf_stregex(const s_arg& a) {
  a.args[0]->check_def(s_arg::pos(0));
  a.args[0]->check_sg(s_arg::pos(0));
  const std::string& expression = text_arg(a, 1);
  const bool is_test = a.key_set(k_boolean), extract = a.key_set(k_extract), has_groups = a.key_set(k_subexpr);
  c_data* const length_key = a.key(k_length);
  if (is_test ? extract || length_key || has_groups : extract && length_key)
    throw excluded_keys(a, {k_boolean, k_extract, k_subexpr}, {k_length});

  c_regex& regex = compiled(expression, (a.key_set(k_fold_case) ? REG_ICASE : 0) | (is_test ? REG_NOSUB : 0));
  const c_texts texts(a, 0);
  if (is_test) return test(texts, regex, a.result);

  s_places found(has_groups ? 1 + size_t(regex.n_groups()) : 1);
  c_data lengths;
  std::string* part = extract ? create_matches<std::string>(a.result, texts, has_groups, found.size()) : nullptr;
  int32_t* position = extract ? nullptr : create_matches<int32_t>(a.result, texts, has_groups, found.size());
  int32_t* length = length_key ? create_matches<int32_t>(&lengths, texts, has_groups, found.size()) : nullptr;
  for (const std::string& text : texts) {
    regex.match(text, found);
    for (size_t i = 0; i < found.size(); ++i) {
      const regoff_t start = found.starts[i], size = start < 0 ? -1 : found.ends[i] - start;
      if (position) *position++ = start;
      else if (start >= 0) part++->assign(text, size_t(start), size_t(size));
      else ++part;
      if (length) *length++ = size;
    }
  }
  if (length_key) s_arg::put(length_key, std::move(lengths));
}

}  // namespace tq
