// OPENR, OPENU and OPENW: connect a unit with a file for reading, for both directions, or with a new one.
#include "builtins/io/tq_unit_args.h"

namespace tq {

namespace {

// Keyword values of a call; null where the routine has no such keyword or it was not given.
struct s_open {
  const c_data* compress;
  c_data* error;
  const c_data* get_lun;
  const c_data* swap;
  const c_data* swap_if_little;
  const c_data* append = nullptr;
  const c_data* width = nullptr;
  int width_position = 0;
};

void open_file(const s_arg& a, int mode, const s_open& k) {
  unsigned width = 80;
  if (k.width) {
    k.width->check_scalar(k.width_position);
    width = std::max(k.width->cvt_i4(), 0);
  }
  const int free_unit = c_data::key_set(k.get_lun) ? a.session->get_lun() : 0;
  c_file_unit* unit;
  try {
    if (free_unit) a.args[0]->set_i4(free_unit);
    unit = unit_arg(a, 0);
    unit->open(text_arg(a, 1), mode);
  } catch (const c_error& e) {
    if (!k.error) throw;
    a.session->keep_error(e.code, "% Error: ", e.print());
    k.error->set_i4(-1);
    return;
  }
  unit->swap = c_data::key_set(k.swap_if_little) || c_data::key_set(k.swap);
  unit->width = width;
  if (k.error) k.error->set_i4(0);
}

// The keywords of OPENU and OPENW, by their places in the list below.
void open_for_writing(const s_arg& a, int plain, int compressed) {
  s_open k{a.key(3), a.key(6), a.key(10), a.key(26), a.key(28), a.key(0), a.key(32), s_arg::key_pos(32)};
  int mode = c_data::key_set(k.compress) ? compressed : plain;
  if (c_data::key_set(k.append)) mode = (mode & 63) | c_file_unit::append;
  open_file(a, mode, k);
}

}  // namespace

TQ_KEYWORDS(sp_openr, block, compress, delete, error, get_lun, more, swap_endian, swap_if_big_endian,
            swap_if_little_endian);

#define WRITING_KEYWORDS                                                                                             \
  append, binary, block, compress, default, delete, error, extendsize, fixed, fortran, get_lun, \
      initialsize, keyed, list, maccreator, mactype, more, noautomode, none, nostdio, print,      \
      segmented, shared, stream, submit, supersede, swap_endian, swap_if_big_endian,                    \
      swap_if_little_endian, truncate_on_close, udf_block, variable, width
TQ_KEYWORDS(sp_openu, WRITING_KEYWORDS);
TQ_KEYWORDS(sp_openw, WRITING_KEYWORDS);

void sp_openr(const s_arg& a) {
  const bool compress = a.key_set(1);
  open_file(a, compress ? c_file_unit::gzip_read : c_file_unit::file_read,
            {a.key(1), a.key(3), a.key(4), a.key(6), a.key(8)});
}

void sp_openu(const s_arg& a) { open_for_writing(a, c_file_unit::file_update, c_file_unit::gzip_write); }

void sp_openw(const s_arg& a) {
  open_for_writing(a, c_file_unit::file_update | c_file_unit::truncate, c_file_unit::gzip_write);
}

}  // namespace tq
