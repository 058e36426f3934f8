// SKIP_LUN and COPY_LUN: pass over or copy bytes, or lines with /LINES; to the end of the input with /EOF.
#include <climits>

#include "builtins/io/tq_unit_args.h"
#include "core/tq_signal.h"

namespace tq {

TQ_KEYWORDS(sp_skip_lun, eof, lines, transfer_count);
TQ_KEYWORDS(sp_copy_lun, eof, lines, transfer_count);
namespace key = sp_skip_lun_key;  // for both

namespace {

// How much to move, from the count argument and the keywords, which both routines share.
struct s_amount {
  int64_t n = 0;
  bool to_end, by_lines;

  s_amount(const s_arg& a, int i) : to_end(a.key_set(key::k_eof)), by_lines(a.key_set(key::k_lines)) {
    if (i < a.count) n = std::max<int64_t>(long64_arg(a, i), 0);
    if (to_end) n = INT64_MAX;
  }
};

// Moves n lines or bytes of `from` to `to`, if there is one. Only the end of the input ends /EOF without an error.
void move(c_file_unit& from, c_file_unit* to, const s_amount& amount) {
  int64_t& done = from.transfer_count;
  // What EOF still counts of the last line may be dropped as if it were a line.
  const bool has_rest = amount.by_lines && amount.n == 1 && from.goes_on();
  bool at_end = false;
  if (amount.by_lines) {
    std::string line;
    for (; done < amount.n && !at_end; done += !at_end) {
      check_interrupt();
      at_end = !from.read_line(line, 0);
      if (to && !at_end) to->write_nl(line);
    }
  } else {
    std::vector<char> bytes(std::min<int64_t>(amount.n, 65536));
    while (done < amount.n && !at_end) {
      check_interrupt();
      const int64_t want = std::min<int64_t>(amount.n - done, bytes.size());
      const int64_t got = from.read_some(bytes.data(), want);
      if (to) to->writeu(bytes.data(), got);
      done += got;
      at_end = got < want;
    }
  }
  if (at_end && !amount.to_end && !has_rest) from.fail_at_end();
}

}  // namespace

void sp_skip_lun(const s_arg& a) {
  count_transfer(a.key(key::k_transfer_count), [&](c_file_unit*& unit) {
    unit = unit_arg(a, 0);
    unit->transfer_count = 0;
    move(*unit, nullptr, s_amount(a, 1));
  });
}

void sp_copy_lun(const s_arg& a) {
  count_transfer(a.key(key::k_transfer_count), [&](c_file_unit*& unit) {
    c_file_unit* from = unit_arg(a, 0);
    c_file_unit* to = unit_arg(a, 1);
    unit = from;
    from->transfer_count = to->transfer_count = 0;
    move(*from, to, s_amount(a, 2));
  });
}

}  // namespace tq
