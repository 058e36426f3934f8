// The session, which owns all parts of the system.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>
#include "core/tq_data.h"
#include "machine/tq_builtin.h"
#include "machine/tq_heap.h"
#include "session/tq_object_list.h"

namespace tq {

class c_compiler;
class c_distributed;
class c_fields;
class c_file_unit;
class c_getopt;
class c_graphics;
class c_input_command;
class c_widget;

extern const s_builtin sc_data[];
extern const int sc_data_count;

// What start-up finds out of the machine.
struct s_host_info {
  int ncpu = 1;
  int cache_kb = 8;  // first level
  int cycle_counter = 1;
  int mmx = 1, sse = 1, sse2 = 1;
};

// A source file that has been read.
struct c_source {
  std::vector<c_prof_data> lines;
  std::string name;
  int count = 0;
};

struct c_breakpoint {
  std::string file;  // absolute
  int line = 0;
  int in_use = 0;
  int enabled = 1;
  int once = 0;
  int after = 0;  // fires at this hit
  int hits = 0;
};

class c_dlm;         // description of a loadable module
class c_shared_lib;  // a loaded library

class c_session {
public:
  enum e_fatal { fatal = 0, not_fatal = 1 };
  static constexpr int min_lun = -2, max_lun = 128;

  c_compiler* compiler = nullptr;
  c_machine* machine = nullptr;
  c_exec* main_exec = nullptr;     // the main level and its variables
  c_module* main_module = nullptr; // $MAIN$, the main program of files
  c_exec* command = nullptr;       // where the next line is compiled and run: the main level or a stopped routine's scope
  c_input_command* input = nullptr;
  c_file_unit* out = nullptr;
  c_file_unit* err = nullptr;

  c_symbol_table<unsigned> layouts;
  c_assoc_array<unsigned, c_prog*> functions;  // index 0 of each table is no real entry
  c_assoc_array<unsigned, c_prog*> procedures;
  c_assoc_array<unsigned, c_common*> commons;
  c_assoc_array<unsigned, c_struct_desc*> structures;
  c_assoc_array<unsigned, c_source> sources;   // by absolute path
  c_symbol_table<unsigned> sysvar_names;
  c_fixed_vector<c_data> sysvars;
  std::vector<c_dlm*> modules;
  std::vector<c_shared_lib*> libraries;
  std::vector<c_breakpoint> breakpoints;

  // Heap variables: cells, the ids that lead to them, and free cells.
  c_fixed_vector<c_data> heap_cells{size_t(1) << 28};
  c_heap_ids heap_ids;
  std::vector<uint32_t> heap_free;
  uint64_t first_own_heap_id = 0;  // in a slave: those below it came from the master
  std::map<uint32_t, c_object_list> containers;  // the objects in each object of class PRO_CONTAINER

  std::unique_ptr<c_distributed> distributed;  // masters and slaves
  std::unique_ptr<c_graphics> graphics;  // devices and windows
  std::vector<std::string> directories;  // PUSHD and POPD
  std::vector<void (*)()> at_end;        // close what stays open over a reset; each is called at the end of the process
  int n_builtin_structures = 0;
  uint32_t n_methods = 0;  // that have been compiled; what is remembered of inherited ones holds for this number

  static c_getopt* ms_options;
  static s_host_info ms_host_info;
  static int ms_slave;  // the process is the daemon, or one of the slaves that it has started
  static std::string ms_tqdir;
  static std::vector<std::string> ms_startup;  // batch files that run before everything else, also after a reset
  static bool ms_has_failed;  // an error has been reported that no program has dealt with, or output was lost

  c_session();
  ~c_session();
  void init();
  void reset();
  [[noreturn]] static void exit();
  void commander(const std::vector<std::string>& batch_files);  // the main loop; runs the files first
  void startup();  // runs the start-up files and registers the modules
  void emit_lineno();
  std::vector<std::string>& get_args();

  // system variables, named without the "!"
  unsigned add_sysvar(const std::string& name);
  c_data* get_sysvar(const std::string& name);
  void* get_sysvar_field(const std::string& name, const std::string& field);  // its storage; tests the structure
  std::string get_sysvar_string(const std::string& name, const char* otherwise = "");  // of a text or number
  // Leaves an error for the program to read. The prefix is what is printed before the message.
  void keep_error(e_errno code, const std::string& prefix, const std::string& message);

  // common blocks, and all values from which heap variables are reached
  c_common* get_common(const std::string& name);  // created when new
  c_common* get_common(unsigned id);              // null when there is none
  void heap_roots(const std::function<void(const c_data&)>& visit);

  // units
  c_file_unit* get_file_unit(int lun);
  void redirect(c_file_unit* unit);  // which takes all output of the console; null: the console's own again
  int get_lun();

  // structures
  unsigned strucs_add(const std::string& name);
  unsigned get_struct(const std::string& name);  // found or created without fields
  // The structure with these tags, defined unless the name has a definition. Without a name it is an anonymous one.
  // supers, when fields are inherited: for each field the id of the class whose first one it is, else 0.
  unsigned define_struct(const std::string& name, const std::vector<std::string>& tags,
                         const std::vector<const c_data*>& protos, const std::vector<unsigned>& supers = {});
  // Gives up anonymous ones that no value has any more, once many have been defined. Called before one is made.
  void forget_structs();
  // Makes the cell such a structure, with the fields' values.
  void make_struct(const std::string& name, const c_fields& fields, c_data* result);

  // routines
  unsigned add_sys_fun(const s_builtin* row);
  unsigned add_sys_pro(const s_builtin* row);
  unsigned alias_sys_fun(const std::string& alias, const std::string& name);
  unsigned alias_sys_pro(const std::string& alias, const std::string& name);
  void forward_fun(const std::string& name);
  unsigned add_usr_fun(const std::string& name);
  unsigned add_usr_pro(const std::string& name);
  c_sys_call* get_sys_fun(unsigned id);
  c_sys_call* get_sys_pro(unsigned id);
  c_module* get_usr_fun(unsigned id);
  c_module* get_usr_pro(unsigned id);
  c_prog* get_fun(unsigned id);
  c_prog* get_pro(unsigned id);
  int has_pro_code(const std::string& name);
  int has_fun_code(const std::string& name);
  void resolve_name(const std::string& name, int kind, int whole_file, int force, e_fatal mode);
  void resolve_all(e_fatal mode);

  // files and modules
  void expand_path(const std::string& path, int flags, c_data* result, c_data* count);
  std::string file_find(const std::string& name, e_fatal mode, const std::string& path);
  void add_source_file(const std::string& name, const std::string& path, int count);
  void refuse_source(const std::string& file) const;  // before a listing or journal replaces what has been compiled
  void dlm_init();
  // Modules from number `first_free` on may lose a routine to one of the same name.
  void dlm_register(const std::string& file, int first_free = 1);
  void dlm_load(int module);
  void dlm_load(const std::string& name);  // every module of that name

  // breakpoints
  // One place has one breakpoint; its number is returned. A deferred one waits until the file is compiled again.
  unsigned add_breakpoint(const c_breakpoint& b, int defer = 0);
  void del_breakpoint(unsigned i);
  void del_breakpoint(const std::string& file, int line);
  void enable_breakpoint(unsigned i, int enabled);
  void enable_breakpoint(const std::string& file, int line, int enabled);

private:
  void open_units();
  void add_null_entries();
  void define_size_structs();
  void define_result_structs();
  void add_search_paths();
  void add_scalar_sysvars();
  void add_sysvars();
  void add_sysvar(const std::string& name, const c_fields& fields, const std::string& structure = std::string());
  void add_builtins();
  void fill_sys_call(c_sys_call* call, const s_builtin* row, int module);
  unsigned add_sys(c_assoc_array<unsigned, c_prog*>& table, const s_builtin* row);
  unsigned add_usr(c_assoc_array<unsigned, c_prog*>& table, const std::string& name, int kind);
  void close_files();
  void close_graphics();
  bool add_module_routine(const s_builtin& row, int module, int first_free);
  void register_directory(const std::string& directory, int first_free);
  void recode_callers(size_t replaced_before);
  c_shared_lib* get_library(const std::string& name, const std::string& path);
  void apply_breakpoint(const c_breakpoint& b);
  void read_lines();
  void run_line(const std::string& line);
  void run_command(const std::string& line);
  void run_batch(const std::vector<std::string>& files);
  void run_shell(const std::string& text);
  void compile_files(const std::vector<std::string>& files);
  void forget_variables();
  void forget_main_program();
  bool is_quiet();  // whether the search for routines prints nothing
  void print_error(const std::string& message);
  void report_caught();

  bool m_is_starting = false;  // the start-up files run
  // Units -2 to 128. The table leads to them: with --output, unit -1 is unit -2.
  std::unique_ptr<c_file_unit[]> m_units;
  std::vector<c_file_unit*> m_unit_table;
  std::vector<c_prog*> m_replaced;      // user routines without code whose names modules have taken
  size_t m_new_fields = 0;  // of anonymous structures, since some were given up
  std::map<std::string, unsigned> m_sysvar_structures;  // the structures that system variables had at first
};

extern c_session* g_session;

}  // namespace tq
