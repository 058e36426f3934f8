// HELP: describes values and the variables in scope, or lists one kind of session state.
#include "builtins/runtime/tq_help_listings.h"
#include "builtins/tq_excluded.h"
#include "graphics/tq_graphics.h"
#include "io/tq_io.h"
#include "machine/tq_help.h"
#include "session/tq_session.h"

namespace tq {

// Picks one writer and runs it with an s_help that holds the call, the output unit and the
// options. The table of listings ties keywords to writers, and without a match the arguments or
// variables are described. For OUTPUT, h.out is a string unit whose text is moved to the caller's
// variable at the end.
TQ_KEYWORDS(sp_help, breakpoint, brief, calls, device, dlm, files, full, functions, heap_variables,
            last_message, level, lib, memory, names, objects, output, procedures, routines,
            source_files, structures, system_variables, traceback);

namespace {

void describe_values(const s_help& h) {
  help_values(h.call.machine, h.out, h.call.count, h.call.args, h.call.call, h.structure_mode);
}

void list_sysvars(const s_help& h) {
  c_session* session = h.call.session;
  const unsigned n = unsigned(session->sysvars.size());
  // Full output describes each variable with its value, through pointers to the session's own
  // data; brief output is one line of names.
  if (h.full) {
    std::vector<c_data*> values;
    for (c_data& value : session->sysvars) values.push_back(&value);
    help_values(h.call.machine, h.out, int(n), values.data(), nullptr, h.structure_mode);
    return;
  }
  std::string names;
  for (unsigned i = 0; i < n; ++i) names += session->sysvar_names.name(i) + (i + 1 < n ? "   " : "");
  h.out->write_nl(names);
}

void last_message(const s_help& h) { h.out->write(c_error::ms_last, 1); }
void traceback(const s_help& h) { h.call.machine->print_traceback(h.out, ""); }
// Makes FILES a choice of its own. Without an entry in the table it would fall back to describing
// values.
void nothing(const s_help&) {}
void devices(const s_help& h) {
  h.call.machine->print_nl("Available devices: NULL, PDF, PS, SVG, X, Z");  // also where the current one can't be opened
  h.call.machine->print(h.call.session->graphics->device->help());
}

// The last listing in this order whose keyword is given is shown.
struct s_listing {
  int key;
  // For when_present the keyword only has to be given, so CALLS=0 still lists the calls, while
  // MEMORY=0 counts as absent.
  enum { when_set, when_present } test;
  bool is_exclusive;  // excludes the others that are
  void (*write)(const s_help&);
};
// The order decides between listings that may be combined: STRUCTURES comes after ROUTINES, so the
// two together describe values.
const s_listing listings[] = {
    {k_breakpoint, s_listing::when_set, true, help_breakpoints},
    {k_calls, s_listing::when_present, true, help_calls},
    {k_device, s_listing::when_present, true, devices},
    {k_dlm, s_listing::when_present, true, help_modules},
    {k_files, s_listing::when_set, true, nothing},
    {k_functions, s_listing::when_set, false, help_routines},
    {k_heap_variables, s_listing::when_set, true, help_heap},
    {k_lib, s_listing::when_set, true, help_builtins},
    {k_last_message, s_listing::when_set, true, last_message},
    {k_memory, s_listing::when_set, true, help_memory},
    {k_procedures, s_listing::when_set, false, help_routines},
    {k_routines, s_listing::when_set, true, help_routines},
    {k_source_files, s_listing::when_set, true, help_routines},
    {k_structures, s_listing::when_set, false, describe_values},
    {k_system_variables, s_listing::when_set, true, list_sysvars},
    {k_traceback, s_listing::when_set, true, traceback},
};

const s_listing* chosen_listing(const s_arg& a) {
  const s_listing* chosen = nullptr;
  const s_listing* exclusive = nullptr;
  for (const s_listing& listing : listings) {
    if (listing.test == s_listing::when_set ? !a.key_set(listing.key) : !a.key(listing.key)) continue;
    chosen = &listing;
    if (!listing.is_exclusive) continue;
    // The second exclusive match ends the search, and the error names it along with the first.
    if (exclusive) throw excluded_keys(a, {}, {exclusive->key, listing.key});
    exclusive = &listing;
  }
  return chosen;
}

}  // namespace

void sp_help(const s_arg& a) {
  const bool is_brief = chosen_key(a, {k_brief, k_full}) == k_brief;
  c_data* const output = a.key(k_output);
  // Checked before anything is written, so a wrong OUTPUT fails without printing.
  if (output) output->check_var(s_arg::key_pos(k_output));
  const s_listing* const listing = chosen_listing(a);

  s_help h{a, a.session->get_file_unit(-1)};
  h.with_files = listing && listing->key == k_source_files;
  // Full is the default, and SOURCE_FILES keeps it even with BRIEF.
  h.full = !is_brief || a.key_set(k_source_files);
  // 0 without STRUCTURES, 1 with BRIEF, else 2.
  h.structure_mode = a.key_set(k_structures) ? 1 + h.full : 0;
  // PROCEDURES wins if FUNCTIONS is set too.
  h.filter = a.key_set(k_procedures) ? s_help::procedures : a.key_set(k_functions) ? s_help::functions : s_help::all;
  c_file_unit text;
  if (output) {
    text.open(nullptr, c_file_unit::string_write);
    h.out = &text;
  }
  (listing ? listing->write : describe_values)(h);
  // Comes after the writer has returned, as only then is the text complete.
  if (output) text.get_buffer(output);
}

}  // namespace tq
