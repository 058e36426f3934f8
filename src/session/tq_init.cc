// Fills a new or emptied session with everything that must exist before the first line is compiled.
#include <sys/stat.h>

#include <cstdio>
#include <cstdlib>

#include "compiler/tq_compile.h"
#include "core/tq_util.h"
#include "graphics/tq_graphics.h"
#include "io/tq_io.h"
#include "session/tq_getopt.h"
#include "session/tq_session.h"
#include "widgets/tq_widget.h"

namespace tq {

// Units, input and compiler are kept if they are there already, while the main module, the machine
// and the graphics are made anew each time.
void c_session::init() {
  if (!m_units) open_units();
  if (!input) input = new c_input_command;

  main_module = new c_module("$MAIN$", arch::call_pro);
  main_module->c_exec::kind = c_exec::kind_main_program;
  main_module->mode = c_exec::parent_only;
  main_exec = command = new c_exec;
  main_exec->cls = c_prog::command;
  main_exec->kind = c_exec::kind_main_level;
  main_exec->twin = main_module;
  main_module->twin = main_exec;

  // The null entries go first, so that they get number 0 and real entries start at 1.
  add_null_entries();
  define_size_structs();
  add_sysvars();
  define_result_structs();
  n_builtin_structures = int(structures.values.size());

  // The machine must exist before add_builtins, because fill_sys_call raises its max_args and
  // max_keys for each routine entered.
  machine = new c_machine(this);
  machine->thread_pool_reconfig();
  if (!compiler) compiler = new c_compiler(this);
  add_builtins();
  graphics = std::make_unique<c_graphics>();
  graphics->widgets = std::make_shared<c_widgets>();
  graphics->set_plot("X");
}

// Number 0 of each table names nothing.
void c_session::add_null_entries() {
  heap_cells.emplace_back(c_data::seg_freed);
  c_source none;
  none.name = "<NULL>";
  sources.add(none.name, none);
  layouts.id("_NULL_");
  c_data::ms_strucs = &structures;
  c_struct_desc::ms_layouts = &layouts;
  strucs_add("_NULL_STRUCT_");
  add_usr_fun("_NULL_FUN_");
  add_usr_pro("_NULL_PRO_");
}

void c_session::add_builtins() {
  // The rows go in before the aliases, since add_alias throws when the name it refers to is not
  // yet in the table.
  for (int i = 0; i < sc_data_count; ++i)
    if (sc_data[i].kind == arch::call_fun) add_sys_fun(&sc_data[i]);
    else add_sys_pro(&sc_data[i]);

  const struct { const char *alias, *name; } functions[] = {
      {"byte", "ubyte"}, {"bytarr", "ubytarr"}, {"bindgen", "ubindgen"}, {"determ", "la_determ"},
      {"hqr", "la_hqr"}, {"lumprove", "la_lumprove"}, {"lusol", "la_lusol"}, {"strsplit", "strtok"}};
  for (const auto& f : functions) alias_sys_fun(f.alias, f.name);
  alias_sys_pro("ludc", "la_ludc");
  alias_sys_pro("svdc", "la_svd");
}

// Joins what is set and not empty with ":".
static std::string join_path(std::string path, std::initializer_list<const char*> variables) {
  // An unset or empty variable adds no separator: "+/t/lib" with TQ_PATH unset and PRO_PATH
  // "/a:/b" gives "+/t/lib:/a:/b".
  for (const char* variable : variables)
    if (const char* value = std::getenv(variable); value && *value) path += std::string(":") + value;
  return path;
}

void c_session::add_search_paths() {
  std::vector<std::string> elements;
  split_line(join_path("+" + ms_tqdir + "/lib", {"TQ_PATH", "PRO_PATH"}), elements, ":");
  std::string path;
  for (const std::string& element : elements) {
    // One bad element must not keep the session from starting.
    struct stat status;
    // The bool serves as the start of the substring: "+/a" is tested as "/a", and "/a" stays
    // whole.
    const std::string name = element.substr(element[0] == '+');
    // Only what exists and is no directory is left out, as expand_element would throw for it. A
    // missing path stays in, and expand_element then passes over it.
    if (stat(name.c_str(), &status) == 0 && !S_ISDIR(status.st_mode))
      err->write_nl("% Warning: not a directory: " + name);
    else
      path += (path.empty() ? "" : ":") + element;
  }
  c_data* value = &sysvars[add_sysvar("PATH")];
  value->access = 0;
  expand_path(path, 0, value, nullptr);

  value = &sysvars[add_sysvar("DLM_PATH")];
  value->access = 0;
  // This path is stored as it is, without expansion. dlm_init splits it at ":" and registers the
  // modules in each directory.
  value->set_sg(join_path(ms_tqdir + "/lib32", {"TQ_DLM_PATH", "PRO_DLM_PATH"}));
}

}  // namespace tq
