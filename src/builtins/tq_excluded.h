// For routines some of whose keywords exclude each other.
#pragma once
#include "builtins/tq_args.h"

namespace tq {

// The error that names them: those that are set, and those that are given with any value.
c_error excluded_keys(const s_arg& a, std::initializer_list<int> set, std::initializer_list<int> given = {});

}  // namespace tq
