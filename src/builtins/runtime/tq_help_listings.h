// The listings of HELP: one function for each kind of session state that it shows.
#pragma once
#include "builtins/tq_args.h"

namespace tq {

// What a listing gets of the call.
struct s_help {
  enum e_filter { all = 0, functions = 1, procedures = 2 };

  const s_arg& call;
  c_file_unit* out;
  bool full;
  int structure_mode;  // 0, or with STRUCTURES 1 for names and 2 for definitions
  e_filter filter;
  bool with_files;
};

void help_breakpoints(const s_help& h);
void help_calls(const s_help& h);
void help_modules(const s_help& h);
void help_heap(const s_help& h);
void help_builtins(const s_help& h);
void help_memory(const s_help& h);
void help_routines(const s_help& h);

}  // namespace tq
