// FILE_INFO: the whole status of a file, as a structure FILE_INFO.
#include "builtins/io/tq_files.h"
#include "session/tq_fields.h"
#include "session/tq_session.h"

namespace tq {

// Reads the status of one path into an s_file_info and copies it field by field into a c_fields
// list, from which the session makes the result. The name is stored as the caller gave it.
TQ_KEYWORDS(sf_file_info, noexpand_path);

void sf_file_info(const s_arg& a) {
  const std::string& name = text_arg(a, 0);
  const s_file_info info(name);
  c_fields f;
  f.add("NAME", name.c_str());
  // Flags are narrowed to uint8_t so that they become byte fields; MODE, the times and SIZE are
  // passed with the types of their members.
  const auto add_flag = [&](const char* field, int32_t flag) { f.add(field, uint8_t(flag)); };
  add_flag("EXISTS", info.exists);
  add_flag("READ", info.read);
  add_flag("WRITE", info.write);
  add_flag("EXECUTE", info.execute);
  add_flag("REGULAR", info.regular);
  add_flag("DIRECTORY", info.directory);
  add_flag("BLOCK_SPECIAL", info.block_special);
  add_flag("CHARACTER_SPECIAL", info.character_special);
  add_flag("NAMED_PIPE", info.named_pipe);
  add_flag("SETGID", info.setgid);
  add_flag("SETUID", info.setuid);
  add_flag("SOCKET", info.socket);
  add_flag("STICKY_BIT", info.sticky_bit);
  add_flag("SYMLINK", info.symlink);
  add_flag("DANGLING_SYMLINK", info.dangling_symlink);
  f.add("MODE", info.mode).add("ATIME", info.atime).add("CTIME", info.ctime).add("MTIME", info.mtime);
  f.add("SIZE", info.size);
  a.session->make_struct("FILE_INFO", f, a.result);
}

}  // namespace tq
