// FSTAT(unit): what is known of a unit and its file, as a structure FSTAT64.
#include "core/tq_osdep.h"
#include "builtins/io/tq_unit_args.h"
#include "session/tq_session.h"

namespace tq {

// Fills the structure in stages and stops where the unit has no more to tell. A unit that is not
// open leaves it as created, an open one adds its number, name, directions and transfer count, and
// one above 0 also the times, position and size. Fields are addressed by index, so the numbers
// here must agree with the order of the fields in FSTAT64.
void sf_fstat(const s_arg& a) {
  c_file_unit* unit = unit_arg(a, 0);
  unsigned id;
  if (!a.session->structures.has("FSTAT64", &id)) throw c_error(err_internal);
  a.result->create_struct(id);
  if (!unit->is_open()) return;

  const auto set = [&](unsigned field, int64_t v) {
    c_data cell;
    cell.set_i8(v);
    a.result->set_field(field, &cell);
  };
  using u = c_file_unit;
  const int kind = unit->kind();
  c_data name;
  name.set_sg(unit->name);
  set(0, unit->number);
  a.result->set_field(1, &name);
  set(2, 1);
  set(7, kind == u::gzip_read || kind == u::gzip_write);
  set(8, kind == u::std_in || kind == u::file_read || kind == u::file_update || kind == u::gzip_read ||
             kind == u::string_read);
  set(9, kind == u::std_out || kind == u::file_write || kind == u::file_update || kind == u::gzip_write ||
             kind == u::string_write);
  set(13, unit->transfer_count);
  // Unit 0, the standard input, and the negative ones such as -1, the standard output, are not
  // looked up as files.
  if (unit->number <= 0) return;
  const s_file_info info(unit->name);
  set(10, info.atime);
  set(11, info.ctime);
  set(12, info.mtime);
  set(14, unit->get_pos());
  set(15, unit->get_size());
}

}  // namespace tq
