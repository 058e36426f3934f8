// Compiled format strings such as (I5, 2(F8.3, 1X), A), and the walk over their items that steers formatted input and
// output. Interpreter thread only.
#pragma once
#include <boost/smart_ptr/local_shared_ptr.hpp>
#include <string>
#include <vector>
#include "convert/tq_convert.h"

namespace tq {

class c_format {
public:
  enum e_revert { revert = 0, no_revert = 1 };  // at the end: start over, or stop

  explicit c_format(const std::string& text);  // error 62 with the reason
  c_format(c_format&&) = default;
  void start();  // before each transfer
  // The next item that is no parenthesis, or null.
  s_fmt_code* next(e_revert mode);
  static bool is_data(const s_fmt_code& item) { return item.code <= s_fmt_code::fmt_a; }

  bool reverted = false;  // the last call of next() started over
  bool started_over = false;  // one of the calls since start() did
  bool has_data = false;
  bool repeats_data = false;  // starting over leads to an item for data
  bool has_dollar = false;

private:
  int restart() const;

  boost::local_shared_ptr<std::vector<s_fmt_code>> m_items;
  int m_at = -1;
};

}  // namespace tq
