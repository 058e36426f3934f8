// GETENV and SETENV: environment variables.
#include <unistd.h>
#include "builtins/io/tq_files.h"

namespace tq {

// GETENV either lists the whole environment or looks up its argument, and refuses a call that asks
// for both; SETENV hands its strings to putenv one by one.
TQ_KEYWORDS(sf_getenv, environment);

static void list_environment(c_data* result) {
  std::vector<std::string> settings;
  // The array ends with a null pointer, and environ itself can be null once the environment has
  // been cleared.
  for (char** setting = environ; setting && *setting; ++setting) settings.push_back(*setting);
  set_texts(result, settings);
}

void sf_getenv(const s_arg& a) {
  if (a.key_set(k_environment)) {
    if (a.count) throw c_error(err_no_positional);
    return list_environment(a.result);
  }
  if (!a.count) throw c_error(err_too_few_args);
  a.result->set_sg(c_osdep::getenv(text_arg(a, 0)));
}

void sp_setenv(const s_arg& a) {
  for (const std::string& setting : texts_arg(a, 0)) c_osdep::putenv(setting);
}

}  // namespace tq
