// Finds the files of routines on the search path and compiles them when a routine is first needed.
#include <sys/stat.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <set>
#include <sstream>

#include "core/tq_util.h"
#include "distributed/tq_distributed.h"
#include "io/tq_file_copy.h"
#include "io/tq_io.h"
#include "io/tq_stream.h"
#include "session/tq_input_scope.h"
#include "session/tq_find_routine.h"
#include "session/tq_session.h"

namespace tq {

namespace fs = std::filesystem;

// ---- expansion of search paths ----

enum e_expand { all_directories = 1, for_modules = 2, as_array = 4 };

// Hidden files do not count, and the extension must match exactly, so a directory with nothing but
// X.PRO holds no ".pro" files. A directory that cannot be opened gives an empty iteration and so
// false.
static bool holds_files(const std::string& directory, const char* extension) {
  std::error_code failed;
  for (const fs::directory_entry& entry : fs::directory_iterator(directory, failed)) {
    const std::string name = entry.path().filename();
    if (name[0] != '.' && entry.path().extension() == extension) return true;
  }
  return false;
}

namespace {
// The parent is an index into the vector of nodes, which stays valid when the vector grows. The
// top is node 0. Inode and device together tell whether two paths lead to the same directory.
struct s_tree_node {
  std::string name;
  size_t parent;
  ino_t inode;
  dev_t device;
};
}  // namespace

// Climbs from node `from`, which is itself compared too, through the parents up to node 0. The
// status must come from stat, not lstat, so that a link is compared by the directory it leads to.
static bool is_ancestor(const std::vector<s_tree_node>& tree, size_t from, const struct stat& status) {
  for (size_t i = from;; i = tree[i].parent) {
    if (tree[i].inode == status.st_ino && tree[i].device == status.st_dev) return true;
    if (i == 0) return false;
  }
}

// A directory and all below it, level by level. Links that lead back up are not followed, and each other link only
// once: directories that link to each other would else be reached in countless ways.
static std::vector<std::string> walk_tree(const std::string& top) {
  struct stat status, link;
  stat(top.c_str(), &status);
  std::set<std::pair<dev_t, ino_t>> followed;
  // The vector is both the result and the queue: the loop below goes on over the nodes it appends,
  // which gives the order level by level. Nodes are reached by index there, as push_back may move
  // them.
  std::vector<s_tree_node> tree = {{top, 0, status.st_ino, status.st_dev}};
  for (size_t i = 0; i < tree.size(); ++i) {
    std::error_code failed;
    std::set<std::string> folders;  // in the same order on every disk
    for (const fs::directory_entry& entry : fs::directory_iterator(tree[i].name, failed)) {
      std::error_code unknown;
      if (entry.is_directory(unknown)) folders.insert(entry.path().filename());  // which most often costs nothing
    }
    for (const std::string& folder : folders) {
      const std::string name = tree[i].name + "/" + folder;
      // For a link, stat describes its target. A link in /a/b that leads to /a has the inode of an
      // ancestor and is passed over, which keeps the walk from going round for ever.
      if (stat(name.c_str(), &status) != 0 || !S_ISDIR(status.st_mode) || is_ancestor(tree, i, status)) continue;
      if (lstat(name.c_str(), &link) != 0) continue;
      // What is remembered is the link's own inode, not that of its target. One link reached by
      // two ways is followed once, but two separate links to one directory are both followed.
      if (S_ISLNK(link.st_mode) && !followed.emplace(link.st_dev, link.st_ino).second) continue;
      tree.push_back({name, i, status.st_ino, status.st_dev});
    }
  }
  std::vector<std::string> names;
  for (s_tree_node& node : tree) names.push_back(std::move(node.name));
  return names;
}

// Appends the directories that one element of a path stands for.
static void expand_element(std::string element, int flags, std::vector<std::string>& directories) {
  // Only an element with "+" is searched as a tree and filtered by the files its directories hold.
  // A plain directory is taken even when it is empty.
  const bool is_tree = element[0] == '+';
  if (is_tree) element.erase(0, 1);
  if (element.empty()) return;
  if (element[0] == '~') {
    const char* home = std::getenv("HOME");
    // "~/lib" with HOME "/home/u" becomes "/home/u//lib"; the doubled slash does no harm.
    element.replace(0, 1, std::string(home ? home : "") + "/");
  }
  struct stat status;
  // A path that does not exist adds nothing and raises no error, whereas an existing one that is
  // no directory throws.
  if (stat(element.c_str(), &status) != 0) return;
  if (!S_ISDIR(status.st_mode)) throw c_error(err_internal, "dir. required");
  if (!is_tree) return directories.push_back(element);
  const char* extension = flags & for_modules ? ".tqm" : ".pro";
  for (const std::string& directory : walk_tree(element))
    if (flags & all_directories || holds_files(directory, extension)) directories.push_back(directory);
}

void c_session::expand_path(const std::string& path, int flags, c_data* result, c_data* count) {
  std::vector<std::string> elements, directories;
  split_line(path, elements, ":");
  for (const std::string& element : elements) expand_element(element, flags, directories);

  // When nothing is found the result is an empty string even if an array was asked for, and count
  // is 0. Otherwise two directories give "/a:/b", or an array of two strings with as_array.
  if (directories.empty() || !(flags & as_array)) {
    std::string joined;
    for (const std::string& directory : directories) joined += (joined.empty() ? "" : ":") + directory;
    result->set_sg(joined);
  } else {
    result->create_vector(c_data::STRING, int32_t(directories.size()), c_data::zero);
    std::copy(directories.begin(), directories.end(), result->elems<std::string>());
  }
  if (count) count->set_i4(int32_t(directories.size()));
}

// ---- files ----

void c_session::refuse_source(const std::string& file) const {
  // The files themselves are compared, so a link to a source is refused as well. The error code
  // keeps entries that are no files, such as <NULL>, from throwing; they count as different.
  std::error_code none;
  for (const auto& [path, id] : sources.names)
    if (std::filesystem::equivalent(path, file, none)) throw c_error(err_can_not_open, file + ", which is a source");
}

// Returns the path found. When there is none, it throws if the mode is fatal and otherwise returns
// an empty string. An empty name throws in either mode.
std::string c_session::file_find(const std::string& name, e_fatal mode, const std::string& path) {
  std::string file = name;
  if (!file.empty() && file.back() == '\r') file.pop_back();  // the line came from a DOS file
  if (file.empty()) throw c_error(err_empty_string);
  // A slave hands the search on unless the caller gave a path of its own, which is searched here.
  if (distributed->slave && path.empty()) {
    const std::string found = distributed->slave->file_find(file);
    if (found.empty() && mode == fatal) throw c_error(err_file_not_found2, file);
    return found;
  }
  const size_t dot = file.rfind('.'), slash = file.rfind('/');
  // Only a dot after the last slash makes an extension: "v1.2/foo" is bare and "foo.pro" is not.
  const bool bare = dot == std::string::npos || (slash != std::string::npos && dot < slash);
  const bool verbose = path.empty() && !is_quiet();
  if (verbose) out->write("% Searching for file " + file + " ... ");

  const std::string directories = path.empty() ? get_sysvar_string("PATH") : path;
  const auto search = [&](const std::string& candidate) {
    return file_which(directories, candidate, path.empty());
  };
  // "Foo" is tried as Foo, Foo.pro and foo.pro, in this order. The appended extension stays in
  // `file`, so the last attempt has it too. With an extension given, "Foo.PRO" is tried as it is
  // and then as foo.pro.
  std::string found = search(file);
  if (found.empty() && bare) found = search(file += ".pro");
  if (found.empty() && lower(file) != file) found = search(lower(file));

  if (verbose) out->write_nl(found);
  if (found.empty() && mode == fatal) throw c_error(err_file_not_found2, file);
  return found;
}

// A path that is known keeps its number when it is compiled again, and its entry is updated in
// place. The lines get one element more than count, so that count itself is a valid index.
void c_session::add_source_file(const std::string& name, const std::string& path, int count) {
  unsigned id;
  if (!sources.has(path, &id)) id = sources.add(path, c_source());
  c_source& source = sources.values[id];
  source.name = name;
  source.count = count;
  source.lines.resize(count + 1);
}

// The name must be in small letters. An exact match in a later directory wins over one that
// differs in case in an earlier directory; among the latter the first one met is returned.
std::string file_like(const std::string& name) {
  std::vector<std::string> directories;
  split_line(".:" + g_session->get_sysvar_string("PATH"), directories, ":");
  std::string found;
  for (const std::string& directory : directories) {
    std::error_code failed;
    for (const fs::directory_entry& entry : fs::directory_iterator(directory, failed)) {
      const std::string file = entry.path().filename();
      if (file == name) return entry.path();
      if (found.empty() && lower(file) == name) found = entry.path();
    }
  }
  return found;
}

// The word must be in capitals. Only the first two words of a line are looked at, and the name
// ends at a comma or semicolon: "pro foo,a" gives FOO. A file that cannot be opened gives an empty
// set.
std::set<std::string> routines_in(const std::string& path, const std::string& word) {
  std::set<std::string> names;
  const auto file = c_stream::open_file(path, c_stream::for_reading, false);
  for (std::string line; file && file->read_line(line);) {
    std::istringstream words(line);
    std::string first, name;
    if (words >> first >> name && upper(first) == word) names.insert(upper(name.substr(0, name.find_first_of(",;"))));
  }
  return names;
}

// ---- routines ----

// Whether the code that runs has a variable of this name with a value.
static bool is_variable(c_machine* machine, const std::string& name) {
  int frame;
  uint64_t address;
  // The order counts: a frame must exist before its scope is asked for, and has_var must succeed
  // before the address is used.
  return machine->n_frames() && machine->get_scope(0, &frame)->has_var(name, address) &&
         machine->variable(frame, address)->flags != c_data::UNDEF;
}

// Whether a routine that is running comes from this file, be it through a link. A slave can only compare the names.
static bool runs_from(const c_machine* machine, const std::string& file) {
  const std::string path = c_file_copy::full_name(file);
  for (int i = 0; i < machine->n_frames(); ++i) {
    const c_exec* const exec = machine->frame(i).exec;
    std::error_code none;
    // The error code makes equivalent return false where a file is not there, which leaves the
    // comparison of names to decide.
    const bool is_same = exec->file_path == path || fs::equivalent(exec->file_path, path, none);
    if (exec->kind == c_exec::kind_routine && is_same) return true;
  }
  return false;
}

bool c_session::is_quiet() {
  const c_data* quiet = get_sysvar("QUIET_RESOLVE");
  return quiet->is_defined() && c_data::key_set(quiet);
}

// Returns without an error when the code is there already, unless force is set. If the routine
// stays without code, only the mode fatal throws.
void c_session::resolve_name(const std::string& name, int kind, int whole_file, int force, e_fatal mode) {
  const std::string routine = upper(name);
  // This is asked afresh at each use, since compiling changes the answer.
  const auto has_code = [&] { return kind == arch::call_fun ? has_fun_code(routine) : has_pro_code(routine); };
  if (!force && has_code()) return;
  const bool is_function = kind == arch::call_fun;
  const std::string word = is_function ? "function " : "procedure ";
  if (!is_quiet()) out->write_nl("% Resolving " + word + routine);

  // A method's file has underscores for the colons: "Shape::Draw" is looked for as shape__draw.
  std::string file = lower(name);
  if (const size_t colons = file.find("::"); colons != std::string::npos) file.replace(colons, 2, "__");
  // This must be noted before compiling, because add_usr calls retall when it replaces a routine
  // that is running, and then no frames are left to tell.
  const bool is_running = machine->n_frames() > 0;
  // The search is not fatal here, so that a failure reaches the error below with its hint.
  const std::string found = file_find(file, not_fatal, "");
  // Compiled for nothing, the file would end its routines that are running.
  const bool is_missing = !found.empty() && !has_code() && runs_from(machine, found) &&
                          !routines_in(found, is_function ? "FUNCTION" : "PRO").count(routine);
  if (!found.empty() && !is_missing) {
    // The destructor takes the input off the compiler's stack even when compiling throws.
    const c_input_scope scope(compiler, found, c_compiler::routine_file);
    if (whole_file) compiler->compile();
    else compiler->compile_routine(kind, routine);
    // New code for a routine that runs ends all that does. Its instructions must not go on either.
    if (is_running && !machine->n_frames()) {
      ms_has_failed = true;
      err->write_nl("% Error: everything ended, as a running routine has new code from " + found);
      throw s_stop{s_stop::all_returned};
    }
    if (has_code()) return;
  }
  if (mode != fatal) return;
  // At most one hint is added: the name exists as the other kind of routine, is a variable, or has
  // a file whose name differs only in case.
  std::string hint;
  if (is_function ? has_pro_code(routine) : has_fun_code(routine))
    hint = is_function ? ", which is a procedure" : ", which is a function";
  else if (!is_function && is_variable(machine, routine))
    hint = ", which is a variable: print, " + lower(name);
  else if (const std::string other = file_like(file + ".pro"); !other.empty() && !other.ends_with("/" + file + ".pro"))
    hint = ": " + other + " must be called " + file + ".pro";
  throw c_error(err_can_not_resolve, word + name + hint);
}

// Routines that are known by name only, from number `next` on. Compiling them may add more, so the caller asks again.
static std::vector<std::string> unresolved(const c_assoc_array<unsigned, c_prog*>& table, unsigned& next) {
  // The caller's `next` moves past each entry looked at, so a routine that could not be resolved
  // is not tried again. Without that, resolve_all would never end in a mode that does not throw.
  std::vector<std::string> names;
  for (; next < table.values.size(); ++next) {
    const c_prog* entry = table.values[next];
    if (entry->cls == c_prog::routine && static_cast<const c_module*>(entry)->pcode.empty())
      names.push_back(entry->name);
  }
  return names;
}

void c_session::resolve_all(e_fatal mode) {
  // Number 0 is the null entry, which has no code and would otherwise be searched for.
  unsigned next_fun = 1, next_pro = 1;
  for (;;) {
    // The names are copied out before anything is compiled, as compiling may add to both tables.
    // The next round then picks up what was added, until a round finds nothing.
    const auto funs = unresolved(functions, next_fun), pros = unresolved(procedures, next_pro);
    if (funs.empty() && pros.empty()) return;
    for (const std::string& name : funs) resolve_name(name, arch::call_fun, 0, 0, mode);
    for (const std::string& name : pros) resolve_name(name, arch::call_pro, 0, 0, mode);
  }
}

// The name must be in capitals, as the tables are keyed that way and it is looked up unchanged. A
// routine without an entry is resolved first, which throws on failure; a built-in one is refused.
c_module* find_routine(const std::string& name, int kind) {
  const auto& table = kind == arch::call_fun ? g_session->functions : g_session->procedures;
  unsigned id = 0;
  if (!table.has(name, &id)) {
    g_session->resolve_name(name, kind, 0, 0, c_session::fatal);
    table.has(name, &id);
  }
  c_prog* const routine = table.values[id];
  if (routine->cls != c_prog::routine) throw c_error(err_can_not_be_called, name);
  return static_cast<c_module*>(routine);
}

}  // namespace tq
