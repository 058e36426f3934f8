// EXPAND_PATH: the directories that a search path such as !PATH stands for.
#include "builtins/io/tq_files.h"
#include "session/tq_session.h"

namespace tq {

TQ_KEYWORDS(sf_expand_path, all_dirs, array, count, dlm);

void sf_expand_path(const s_arg& a) {
  const int flags = a.key_set(k_all_dirs) | a.key_set(k_dlm) << 1 | a.key_set(k_array) << 2;
  c_data count;
  a.session->expand_path(text_arg(a, 0), flags, a.result, &count);
  s_arg::put(a.key(k_count), std::move(count));
}

}  // namespace tq
