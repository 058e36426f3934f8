// OPENR, OPENU and OPENW: connect a unit with a file for reading, for both directions, or with a new one.
#include "builtins/io/tq_unit_args.h"
#include "session/tq_session.h"

namespace tq {

// The three procedures turn their keywords into a mode and an s_how and leave the rest to
// open_file. There the unit is found or newly assigned, then opened, and only after that given its
// byte order and width. With ERROR given, a failure to open ends as -1 in that variable and
// success as 0; without it the error goes on to the caller.
TQ_KEYWORDS(sp_openr, block, compress, delete, error, get_lun, more, swap_endian, swap_if_big_endian,
            swap_if_little_endian);

#define WRITING_KEYWORDS                                                                                               \
  append, binary, block, compress, default, delete, error, extendsize, fixed, fortran, get_lun, initialsize, keyed,    \
      list, maccreator, mactype, more, noautomode, none, nostdio, print, segmented, shared, stream, submit, supersede, \
      swap_endian, swap_if_big_endian, swap_if_little_endian, truncate_on_close, udf_block, variable, width
TQ_KEYWORDS(sp_openu, WRITING_KEYWORDS);
TQ_KEYWORDS(sp_openw, WRITING_KEYWORDS);

namespace {

struct s_how {
  c_data* error;  // where the caller wants failures reported, else null
  bool get_lun;
  bool swap;
  int width = -1;  // none asked for
};

void open_file(const s_arg& a, int mode, const s_how& how) {
  // Both outputs are checked before a unit is taken or a file opened, so an unusable variable
  // stops the call while nothing has changed.
  if (how.get_lun) check_target(a, 0);
  if (how.error) c_machine::check_output(how.error);
  const auto report = [&](int32_t status) {
    c_data value;
    value.set_i4(status);
    s_arg::put(how.error, std::move(value));
  };
  // This stands outside the try, so an error raised here is thrown even when ERROR is given.
  const int free_unit = how.get_lun ? a.session->get_lun() : 0;
  c_file_unit* unit;
  try {
    // The number must be stored first because unit_arg reads the unit from this same argument. It
    // stays in the variable even if the open fails.
    if (free_unit) a.args[0]->set_i4(free_unit);
    unit = unit_arg(a, 0);
    unit->open(text_arg(a, 1), mode);
  } catch (const c_error& e) {
    if (!how.error) throw;
    a.session->keep_error(e.code, "% Error: ", e.print());
    return report(-1);
  }
  unit->swap = how.swap;
  if (how.width >= 0) unit->keep_width(unsigned(how.width));
  report(0);
}

// OPENU and OPENW, whose keywords are the same.
void open_for_writing(const s_arg& a, int mode) {
  namespace key = sp_openw_key;
  // The kind is replaced but truncate is kept, so it still tells OPENW from OPENU.
  if (a.key_set(key::k_compress)) mode = (mode & c_file_unit::truncate) | c_file_unit::gzip_write;
  // This follows COMPRESS because it works on the mode chosen there, of which it keeps the low six
  // bits.
  if (a.key_set(key::k_append)) mode = (mode & 63) | c_file_unit::append;
  open_file(a, mode,
            {a.key(key::k_error), a.key_set(key::k_get_lun),
             a.key_set(key::k_swap_endian) || a.key_set(key::k_swap_if_little_endian),
             int_key(a, key::k_width, -1)});
}

}  // namespace

// SWAP_IF_LITTLE_ENDIAN acts like SWAP_ENDIAN and SWAP_IF_BIG_ENDIAN changes nothing, as fits a
// little-endian host. The width is left at -1.
void sp_openr(const s_arg& a) {
  namespace key = sp_openr_key;
  open_file(a, a.key_set(key::k_compress) ? c_file_unit::gzip_read : c_file_unit::file_read,
            {a.key(key::k_error), a.key_set(key::k_get_lun),
             a.key_set(key::k_swap_endian) || a.key_set(key::k_swap_if_little_endian)});
}

void sp_openu(const s_arg& a) { open_for_writing(a, c_file_unit::file_update); }
void sp_openw(const s_arg& a) { open_for_writing(a, c_file_unit::file_update | c_file_unit::truncate); }

}  // namespace tq
