// STRTOK, also known as STRSPLIT: the parts of a text between delimiters, or where they begin.
#include <array>
#include "builtins/elementary/tq_strings.h"

namespace tq {

TQ_KEYWORDS(sf_strtok, count, extract, length, preserve_null, regexp);

namespace {

class c_splitter {
public:
  c_splitter(const std::string& text, const std::string& delimiters, bool keep_empty)
      : m_text(text), m_keep_empty(keep_empty) {
    for (const unsigned char c : delimiters) m_is_delimiter[c] = true;
  }
  // Calls f with the start and length of each part. A run of delimiters separates once unless empty parts are kept;
  // even then one at the very start leaves an empty part before it.
  template <class F>
  void for_each(F&& f) const {
    size_t start = 0;
    for (;;) {
      const size_t end = find(start, true);
      f(start, end - start);
      if (end == m_text.size()) return;
      start = m_keep_empty ? end + 1 : find(end, false);
      if (start == m_text.size() && !m_keep_empty) return;
    }
  }

private:
  size_t find(size_t i, bool delimiter) const {
    while (i < m_text.size() && m_is_delimiter[static_cast<unsigned char>(m_text[i])] != delimiter) ++i;
    return i;
  }
  const std::string& m_text;
  bool m_keep_empty;
  std::array<bool, 256> m_is_delimiter{};
};

}  // namespace

void sf_strtok(const s_arg& a) {
  const std::string& text = text_arg(a, 0);
  const std::string delimiters = a.count > 1 ? text_arg(a, 1) : blanks;
  if (a.key_set(k_regexp)) throw c_error(err_not_implemented, "STRTOK /REGEXP");

  const c_splitter splitter(text, delimiters, a.key_set(k_preserve_null));
  int64_t n = 0;
  splitter.for_each([&](size_t, size_t) { ++n; });
  if (n > INT32_MAX) throw c_error(err_too_many_elements);

  const bool extract = a.key_set(k_extract);
  c_data lengths, count;
  a.result->create_vector(extract ? c_data::STRING : c_data::LONG, int32_t(n), c_data::no_zero);
  lengths.create_vector(c_data::LONG, int32_t(n), c_data::no_zero);
  count.set_i4(int32_t(n));
  int i = 0;
  splitter.for_each([&](size_t start, size_t length) {
    if (extract) a.result->elems<std::string>()[i].assign(text, start, length);
    else a.result->elems<int32_t>()[i] = int32_t(start);
    lengths.elems<int32_t>()[i++] = int32_t(length);
  });
  s_arg::put({{a.key(k_length), &lengths}, {a.key(k_count), &count}});
}

}  // namespace tq
