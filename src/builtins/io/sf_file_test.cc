// FILE_TEST: whether files exist and are what the keywords say.
#include <algorithm>

#include "builtins/io/tq_files.h"

namespace tq {

// Expands each name with find_files and asks passes about the resulting paths until one is
// accepted, so a name that leads to no path answers 0. The properties in the table are joined by
// "and": a path must exist, and whatever is asked of it there must hold. Without keywords this is
// a plain test of existence.
TQ_KEYWORDS(sf_file_test, block_special, character_special, dangling_symlink, directory, executable,
            get_mode, group, named_pipe, noexpand_path, read, regular, setgid, setuid, socket,
            sticky_bit, symlink, user, write, zero_length);

namespace {

struct s_property {
  int key;
  int32_t s_file_info::*field;
};
// Pairs a keyword with the member of s_file_info that answers it, so that passes can check them in
// one loop.
constexpr s_property properties[] = {
    {k_block_special, &s_file_info::block_special}, {k_character_special, &s_file_info::character_special},
    {k_dangling_symlink, &s_file_info::dangling_symlink}, {k_directory, &s_file_info::directory},
    {k_executable, &s_file_info::execute}, {k_named_pipe, &s_file_info::named_pipe}, {k_read, &s_file_info::read},
    {k_regular, &s_file_info::regular}, {k_setgid, &s_file_info::setgid}, {k_setuid, &s_file_info::setuid},
    {k_socket, &s_file_info::socket}, {k_sticky_bit, &s_file_info::sticky_bit}, {k_symlink, &s_file_info::symlink},
    {k_write, &s_file_info::write}};

}  // namespace

static bool passes(const s_arg& a, const std::string& path) {
  const s_file_info info(path);
  // ZERO_LENGTH is tested apart from the table because it wants a value of 0: a size of 1 already
  // fails.
  if (!info.exists || (a.key_set(k_zero_length) && info.size)) return false;
  for (const s_property& p : properties)
    if (a.key_set(p.key) && !(info.*p.field)) return false;
  return true;
}

// One answer for each name; for a pattern, whether any of its files passes.
void sf_file_test(const s_arg& a) {
  const std::vector<std::string> names = texts_arg(a, 0);
  // The loop below assigns each element, so the vector needs no zeros first. A single name gives a
  // scalar.
  if (names.size() > 1) a.result->create_vector(c_data::LONG, int32_t(names.size()), c_data::no_zero);
  else a.result->set_i4(0);
  int32_t* answer = a.result->elems<int32_t>();
  for (const std::string& name : names)
    *answer++ = std::ranges::any_of(find_files({name}, a.key_set(k_noexpand_path)),
                                    [&](const std::string& path) { return passes(a, path); });
}

}  // namespace tq
