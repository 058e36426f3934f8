// READ [, prompt], variables: from lines of the standard input.
#include "builtins/io/tq_unit_args.h"
#include "session/tq_session.h"

namespace tq {

TQ_KEYWORDS(sp_read, format, prompt, transfer_count);

void sp_read(const s_arg& a) {
  count_transfer(a.key(k_transfer_count), [&](c_file_unit*& unit) {
    unit = a.session->get_file_unit(0);
    unit->transfer_count = 0;
    int first = 0;
    std::string prompt = prompt_arg(a, k_prompt, first);
    if (first == a.count) throw c_error(err_too_few_args);
    unit->prompt = prompt;
    c_read_targets targets(a, first);
    // Every READ begins with a new line, also after one whose text was bad.
    const auto end = [&] {
      unit->drop_line();
      unit->prompt.clear();
    };
    try {
      read_values(a, unit, targets, k_format);
    } catch (const c_error&) {
      end();
      throw;
    }
    end();
  });
}

}  // namespace tq
