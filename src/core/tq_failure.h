// What the handlers of errors need: every exception as an error of the system, and memory that is set aside for them.
#pragma once
#include "core/tq_error.h"

namespace tq {

// The exception that is being handled. Exhausted memory and what libraries throw are errors like any other.
c_error caught_error();

// While one lives, the memory that is set aside is free for use: to report an error, or to collect garbage, when there
// is no other left. Interpreter thread only.
class c_spare_memory {
public:
  c_spare_memory();
  ~c_spare_memory();
  c_spare_memory(const c_spare_memory&) = delete;
};

}  // namespace tq
