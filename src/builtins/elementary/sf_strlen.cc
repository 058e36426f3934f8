// STRLEN: the number of bytes of each text.
#include "builtins/elementary/tq_strings.h"

namespace tq {

void sf_strlen(const s_arg& a) {
  const c_texts texts(a, 0);
  int32_t* length = create_like<int32_t>(a.result, texts.shape());
  for (const std::string& text : texts) *length++ = int32_t(text.size());
}

}  // namespace tq
