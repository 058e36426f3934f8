// Loadable modules: their description files are registered at start-up and by DLM_REGISTER, their shared objects are
// opened when one of their routines is first called.
#include "session/tq_modules.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <memory>

#include "convert/tq_convert.h"
#include "core/tq_osdep.h"
#include "core/tq_util.h"
#include "io/tq_glob.h"
#include "io/tq_io.h"
#include "session/tq_session.h"

namespace tq {

static const std::string extension = ".tqm";

// The name under which a shared object holds a routine.
static std::string symbol_name(std::string name) {
  for (size_t at; (at = name.find("::")) != std::string::npos;) name.replace(at, 2, "__");
  return name;
}

std::unordered_set<c_data*>& module_variables() {
  static auto* const variables = new std::unordered_set<c_data*>;  // never destroyed
  return *variables;
}

// ---- description files ----

namespace {
struct s_declaration {
  int kind;
  std::string name;  // as written
  int min_args, max_args;
  std::vector<std::string> keywords;
};

// Reads a whole description, so that nothing of a faulty one is registered.
class c_description {
public:
  explicit c_description(const std::string& path) : m_path(path) {
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
      std::vector<std::string> words;
      split_line(line, words, " \t\f\r");
      if (words.size() == 2 && upper(words[0]) == "MODULE") add_module(words[1]);
      else if (words.size() >= 4 && upper(words[0]) == "FUNCTION") add_routine(arch::call_fun, words);
      else if (words.size() >= 4 && upper(words[0]) == "PROCEDURE") add_routine(arch::call_pro, words);
    }
  }
  [[noreturn]] void fail(const std::string& text) const { throw c_error(err_dlm, m_path + ": " + text); }

  std::string module;
  std::vector<s_declaration> routines;

private:
  void add_module(const std::string& name) {
    if (!module.empty()) fail("multiple MODULE names");
    module = upper(name);
  }
  void add_routine(int kind, const std::vector<std::string>& words) {
    s_declaration r = {kind, words[1], 0, 0, {words.begin() + 4, words.end()}};
    if (!c_util::is_validname(symbol_name(r.name))) fail("invalid name: " + r.name);
    r.min_args = number(words[2]);
    r.max_args = number(words[3]);
    for (const std::string& keyword : r.keywords)
      if (!c_util::is_validname(keyword)) fail("invalid keyword: " + keyword);
    if (module.empty()) fail("MODULE name missing");
    routines.push_back(r);
  }
  int number(const std::string& word) const {
    int n = 0;
    if (c_cvt_util::read(word.c_str(), n) == word.c_str()) fail("invalid number: " + word);
    return n;
  }
  std::string m_path;
};
}  // namespace

// ---- registration ----

// Enters a module's routine. What the system, the user or a module below `first_free` has defined keeps the name. An
// entry is never deleted, for compiled code holds its address.
bool c_session::add_module_routine(const s_builtin& row, int module, int first_free) {
  auto& table = row.kind == arch::call_fun ? functions : procedures;
  unsigned id;
  if (!table.has(row.name, &id)) {
    auto* call = new c_sys_call;
    fill_sys_call(call, &row, module);
    table.add(row.name, call);
    return true;
  }
  if (c_sys_call* old = row.kind == arch::call_fun ? get_sys_fun(id) : get_sys_pro(id)) {
    if (old->module >= 0 && old->module < first_free) return false;  // -1: a loaded one
    for (c_dlm* other : modules)
      std::erase_if(row.kind == arch::call_fun ? other->functions : other->procedures,
                    [&](const std::string& name) { return upper(name) == row.name; });
    fill_sys_call(old, &row, module);
    return true;
  }
  const c_module* user = row.kind == arch::call_fun ? get_usr_fun(id) : get_usr_pro(id);
  if (!user->pcode.empty()) return false;
  auto* call = new c_sys_call;
  fill_sys_call(call, &row, module);
  m_replaced.push_back(table.values[id]);
  table.values[id] = call;
  return true;
}

void c_session::dlm_register(const std::string& file, int first_free) {
  std::error_code error;  // a link may lead to itself
  const auto status = std::filesystem::status(file, error);
  if (!exists(status)) throw c_error(err_file_not_found2, file);
  if (file.size() <= extension.size() || !file.ends_with(extension)) return;
  if (!is_regular_file(status)) return;  // a pipe would keep us waiting
  const std::string path = c_osdep::get_abs_path(file);
  const c_description description(path);
  if (description.module.empty()) return;

  auto module = std::make_unique<c_dlm>();
  module->name = description.module;
  module->library = path.substr(0, path.size() - extension.size()) + ".so";
  for (const c_dlm* other : modules) {
    if (other->name == module->name) description.fail("module already defined");
    if (other->library == module->library) description.fail("library already defined");
  }
  const size_t replaced_before = m_replaced.size();
  for (const s_declaration& r : description.routines) {
    const std::string name = upper(r.name);
    const int self = name.find("::") != std::string::npos;  // a method's object counts as an argument
    std::vector<const char*> keys;
    for (const std::string& keyword : r.keywords) keys.push_back(keyword.c_str());
    keys.push_back(nullptr);
    const s_builtin row = {name.c_str(), r.kind, r.min_args + (self && r.min_args >= 0),
                           r.max_args + (self && r.max_args >= 0), keys.data(), nullptr, op_none, 0};
    if (add_module_routine(row, int(modules.size()), first_free))
      (r.kind == arch::call_fun ? module->functions : module->procedures).push_back(r.name);
  }
  modules.push_back(module.release());
  recode_callers(replaced_before);
}

// Compiled calls of routines that had no code now lead to the module.
void c_session::recode_callers(size_t replaced_before) {
  if (m_replaced.size() == replaced_before) return;
  for (const auto* table : {&functions, &procedures})
    for (c_prog* entry : table->values)
      if (entry->cls == c_prog::routine && static_cast<c_module*>(entry)->run)
        machine->recode(static_cast<c_module*>(entry));
  if (main_module->run) machine->recode(main_module);
}

// Registers what lies on !DLM_PATH and then in the current directory, so that a stranger's directory takes no names
// from the user's own modules.
void c_session::dlm_init() {
  auto* none = new c_dlm;
  none->name = "_NULL_";
  none->library = "/";
  modules.push_back(none);

  std::vector<std::string> directories;
  split_line(get_sysvar_string("DLM_PATH"), directories, ":");
  for (const std::string& directory : directories) register_directory(directory, 1);
  try {
    register_directory(c_osdep::getcwd(), int(modules.size()));
  } catch (const c_error& error) {  // the directory has been deleted
    print_error(error.print());
  }

  // Modules are linked with the interface library, which the loader finds only when it is there already.
  try {
    c_shared_lib* const interface = get_library("tqx", ms_tqdir + "/lib32/libtqx.so");
    reinterpret_cast<void (*)(c_session*)>(interface->get_symbol("tqx_init"))(this);
  } catch (const c_error& error) {
    print_error(error.print());
  }
}

void c_session::register_directory(const std::string& directory, int first_free) {
  std::vector<std::string> files = c_glob("*" + extension, 0, directory + "/").results;
  std::sort(files.begin(), files.end());
  for (const std::string& file : files) {
    try {
      dlm_register(file, first_free);
    } catch (const c_error& error) {
      print_error(error.print());
    }
  }
}

// ---- loading ----

c_shared_lib* c_session::get_library(const std::string& name, const std::string& path) {
  for (c_shared_lib* library : libraries)
    if (library->name == name) return library;
  libraries.push_back(new c_shared_lib(name, path));
  return libraries.back();
}

void c_session::dlm_load(int index) {
  if (index <= 0 || index >= int(modules.size())) throw c_error(err_range);
  c_dlm* module = modules[index];
  if (module->state == c_dlm::failed) throw c_error(err_dlm, "load failed");
  c_shared_lib* library = get_library(module->library, module->library);  // which may be built later
  // Without one of its routines none of them can be called.
  module->state = c_dlm::failed;
  std::vector<std::pair<c_prog*, void*>> entries;
  for (const std::string& name : module->functions)
    entries.emplace_back(functions[upper(name)], library->get_symbol(symbol_name(name)));
  for (const std::string& name : module->procedures)
    entries.emplace_back(procedures[upper(name)], library->get_symbol(symbol_name(name)));
  for (const auto& [routine, entry] : entries)
    static_cast<c_sys_call*>(routine)->entry = reinterpret_cast<t_builtin>(entry);
  module->state = c_dlm::loaded;
}

void c_session::dlm_load(const std::string& name) {
  for (size_t i = 1; i < modules.size(); ++i)
    if (modules[i]->name == upper(name)) dlm_load(int(i));
}

}  // namespace tq
