// STRMID: parts of texts by position and length.
#include <string_view>
#include "builtins/elementary/tq_strings.h"

namespace tq {

TQ_KEYWORDS(sf_strmid, reverse_offset);

namespace {

// The positions or lengths of an argument, used over and over in turn. Below 0 they count as 0.
class c_numbers {
public:
  c_numbers(c_data* v, int position) {
    if (v->is_array()) {
      m_count = v->nelem();
      m_first = static_cast<const int32_t*>(arg_same(v->type, v, c_data::LONG, sizeof(int32_t), m_scratch));
    } else {
      v->check_numstr(position);
      m_single = v->cvt_i4();
    }
  }
  int32_t next() {
    const int32_t number = m_first[m_next++];
    if (m_next == m_count) m_next = 0;
    return std::max(number, 0);
  }

private:
  c_auto_mem<1> m_scratch;
  int32_t m_single = 0;
  const int32_t* m_first = &m_single;
  int m_count = 1;
  int m_next = 0;
};

}  // namespace

static std::string_view part(std::string_view text, int64_t first, int64_t length, bool from_end) {
  if (from_end) first = int64_t(text.size()) - 1 - first;
  if (first < 0 || first >= int64_t(text.size())) return {};
  return text.substr(size_t(first), size_t(length));
}

void sf_strmid(const s_arg& a) {
  check_args(a);
  check_texts(a, 0);
  check_texts(a, 1);
  const bool from_end = a.key_set(k_reverse_offset);
  const c_texts texts(a, 0);
  c_data* const positions = a.args[1];
  c_data* const lengths = a.arg(2);
  if (lengths && !texts.shape() && positions->is_scalar()) lengths->check_scalar(s_arg::pos(2));
  c_numbers first(positions, s_arg::pos(1));
  c_data whole;
  whole.set_i4(INT32_MAX);
  c_numbers length(lengths ? lengths : &whole, s_arg::pos(2));

  // An array of positions gives each text as many parts as its first dimension has elements.
  const int n = positions->is_array() ? positions->desc->extent(0) : 1;
  std::string* result = n == 1 ? create_like<std::string>(a.result, texts.shape())
                               : create_rows<std::string>(a.result, n, texts.shape());
  for (const std::string& text : texts)
    for (int i = 0; i < n; ++i) *result++ = part(text, first.next(), length.next(), from_end);
}

}  // namespace tq
