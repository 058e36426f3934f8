// For everybody who writes a built-in routine: its arguments, its keywords, and the checks and choices that many share.
//
//   TQ_KEYWORDS(sf_half, double);
//   void sf_half(const s_arg& a) {
//     a.args[0]->check_num(s_arg::pos(0));
//     a.result->set_f8(...);
//   }
//
// makes HALF(x, /DOUBLE), once src/session/tq_registry.def has a row for it.
#pragma once
#include "machine/tq_builtin.h"
