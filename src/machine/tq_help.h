// Descriptions of values for people: the lines of HELP, of HEAP_GC's listing and of structure definitions.
#pragma once
#include <string>
#include "machine/tq_machine.h"

namespace tq {

// A line "NAME <tab> TYPE <tab> = value". With a mode a structure is listed field by field instead.
void print_data(c_machine* machine, c_file_unit* unit, const std::string& name, const c_data* value, int mode);

// Mode 1: the name alone, for named structures that are not hidden. Mode 2: every field, with those of `value` unless
// that is null.
void print_struct(c_machine* machine, c_file_unit* unit, const c_struct_desc* desc, const c_data* value, int mode);

// HELP's description of its arguments, named after the operands of the call where there is one, else by where the
// values live. Without arguments: the traceback, then the variables in scope (mode 0) or every structure.
void help_values(c_machine* machine, c_file_unit* unit, int n, c_data** values, const arch::t_rcode* call, int mode);

}  // namespace tq
