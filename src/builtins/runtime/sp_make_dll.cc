// MAKE_DLL: builds a loadable module from source files with the compiler that !MAKE_DLL names.
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "builtins/tq_args.h"
#include "core/tq_child.h"
#include "core/tq_osdep.h"
#include "io/tq_io.h"
#include "session/tq_session.h"

namespace tq {

TQ_KEYWORDS(sp_make_dll, cc, compile_directory, compiler_name, dll_path, extra_cflags, extra_lflags,
            input_directory, ld, nocleanup, output_directory, reuse_existing, show_all_output, verbose);

namespace {

// A folder that nobody else can write to or foresee, for the script, its log and the object files.
class c_work_folder {
public:
  explicit c_work_folder(const std::string& parent) : path(parent + "/ccXXXXXX") {
    if (!mkdtemp(path.data())) throw c_error(err_file_operation);
  }
  ~c_work_folder() {
    std::error_code ignored;
    if (!keep) std::filesystem::remove_all(path, ignored);
  }
  c_work_folder(const c_work_folder&) = delete;

  std::string path;
  bool keep = false;
};

// The text as one word of the shell.
std::string quoted(const std::string& text) {
  std::string out = "'";
  for (const char c : text) out += c == '\'' ? std::string("'\\''") : std::string(1, c);
  return out + "'";
}

// What is put in is not searched again.
std::string filled(const std::string& text, std::initializer_list<std::pair<std::string, std::string>> places) {
  std::string out;
  for (size_t at = 0; at < text.size();) {
    const auto place = std::find_if(places.begin(), places.end(),
                                    [&](const auto& p) { return text.compare(at, p.first.size(), p.first) == 0; });
    if (place == places.end()) {
      out += text[at++];
    } else {
      out += place->second;
      at += place->first.size();
    }
  }
  return out;
}

std::string default_setting(const s_arg& a, const char* field) {
  return *static_cast<std::string*>(a.session->get_sysvar_field("MAKE_DLL", field));
}

void check_file_name(const std::string& name) {
  if (name.empty()) throw c_error(err_empty_string);
  if (name.find('/') != std::string::npos) throw c_error(err_base_file_name, name);
}

struct s_build {
  std::string compiler, cc, ld, cflags, ldflags;
  std::string input_dir, output_dir, compile_dir;
  std::vector<std::string> sources;
  std::string library;
  bool keeps_files;
};

void read_settings(const s_arg& a, s_build& b) {
  b.compiler = text_key(a, k_compiler_name, default_setting(a, "COMPILER_NAME"));
  b.compile_dir = text_key(a, k_compile_directory, default_setting(a, "COMPILE_DIRECTORY"));
  b.input_dir = c_osdep::get_abs_dir(text_key(a, k_input_directory));
  b.output_dir = c_osdep::get_abs_dir(text_key(a, k_output_directory, b.compile_dir));
  b.compile_dir = c_osdep::get_abs_dir(b.compile_dir);
  b.cc = text_key(a, k_cc, default_setting(a, "CC"));
  b.ld = text_key(a, k_ld, default_setting(a, "LD"));
  b.cflags = text_key(a, k_extra_cflags);
  b.ldflags = text_key(a, k_extra_lflags);
  b.keeps_files = int_key(a, k_nocleanup, 0);
}

// Of several arguments the last one is the library's name, which else comes from the first source.
void read_names(const s_arg& a, s_build& b) {
  const int n = std::max(a.count - 1, 1);
  for (int i = 0; i < n; ++i) {
    a.args[i]->check_sg(s_arg::pos(i));
    for (std::string name : texts_of(a.args[i])) {
      check_file_name(name);
      std::string extension;
      const std::string base = c_osdep::basename(name, &extension);
      if (b.sources.empty()) b.library = base;
      b.sources.push_back(extension.empty() ? name + ".cc" : name);
    }
  }
  if (a.count > 1) b.library = text_arg(a, n);
  check_file_name(b.library);
  if (b.cc.empty() || b.ld.empty()) throw c_error(err_empty_string);
}

// Templates and flags are text for the shell, names and folders are not.
std::string script(const s_build& b, const std::string& folder) {
  std::string names;
  for (const std::string& source : b.sources) names += " " + quoted(source);
  return "#!/bin/sh\n"
         "exec >" + quoted(folder + "/cc.log") + " 2>&1\n"
         "SRC_DIR=" + quoted(b.input_dir) + "\n"
         "DST_DIR=" + quoted(b.output_dir) + "\n"
         "TMP_DIR=" + quoted(folder) + "\n"
         "for NAME in" + names + "\n"
         "do\n"
         "    SOURCE=\"$SRC_DIR/$NAME\"\n"
         "    OBJECT=\"$TMP_DIR/$NAME.o\"\n"
         "    " + filled(b.cc, {{"<GXX>", b.compiler}, {"<SOURCE>", "\"$SOURCE\""}, {"<OBJECT>", "\"$OBJECT\""},
                                {"<EXTRA>", b.cflags}}) + "\n"
         "    [ $? -eq 0 ] || exit 1\n"
         "    set -- \"$@\" \"$OBJECT\"\n"
         "done\n"
         "rm -f \"$DST_DIR\"/" + quoted(b.library + ".so") + " || exit 1\n" +
         filled(b.ld, {{"<GXX>", b.compiler}, {"<SONAME>", "\"$DST_DIR\"/" + quoted(b.library + ".so")},
                       {"<OBJECTS>", "\"$@\""}, {"<EXTRA>", b.ldflags}}) + "\n";
}

}  // namespace

void sp_make_dll(const s_arg& a) {
  s_build b;
  read_settings(a, b);
  read_names(a, b);

  c_work_folder folder(b.compile_dir);
  folder.keep = b.keeps_files;
  const std::string file = folder.path + "/cc.sh", log = folder.path + "/cc.log";
  std::ofstream(file) << script(b, folder.path);
  c_osdep::chmod(file, 0700);
  a.machine->out->refresh();
  // Through the shell, since the folder may not allow programs to be run. What the compiler says stands for an error.
  if (run_in_shell("/bin/sh " + quoted(file)) != 0) c_session::ms_has_failed = true;

  for (const std::string& line : read_lines(log)) a.machine->print_nl(line);
  c_osdep::unlink(log);
}

}  // namespace tq
