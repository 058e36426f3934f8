// CDF_COMPRESSION: how a CDF file or one of its variables is compressed.
#include "builtins/cdf/tq_cdf.h"

namespace tq {

// Applies the SET keywords first, to the file and then to the selected variable, and only then
// answers the GET keywords, so a call that does both reads back what it has just set. Each pair of
// SET keywords is boiled down to one type and level, and a pair that asks for nothing leaves the
// compression as it is.
TQ_KEYWORDS(sp_cdf_compression, get_compression, get_gzip_level, get_var_compression, get_var_gzip_level,
            set_compression, set_gzip_level, set_var_compression, set_var_gzip_level, variable, zvariable);

// What a pair of SET keywords asks for; type none when neither is given.
static s_cdf_compression compression_keys(const s_arg& a, int type_key, int level_key) {
  s_cdf_compression how;
  // A level alone implies gzip: level 7 without a type gives gzip at 7.
  if (a.key(level_key)) how = {s_cdf_compression::gzip, int_key(a, level_key, 0, 1, 9)};
  if (!a.key(type_key)) return how;
  how.type = int_key(a, type_key, 0);
  if (how.type == s_cdf_compression::gzip) {
    // Given levels start at 1, so 0 here means that none was given, and gzip gets 5.
    if (!how.level) how.level = 5;
    return how;
  }
  if (how.type < s_cdf_compression::rle || how.type > s_cdf_compression::adaptive_huffman)
    throw c_error(err_range, s_arg::key_pos(type_key));
  // Only gzip has a level; one given along with another type is dropped.
  how.level = 0;
  return how;
}

// The value comes as a function, so it is worked out only if its keyword is given; otherwise a
// call that selects no variable would fail in of_variable.
template <class F>
static void answer(const s_arg& a, int key, F&& value) {
  if (!a.key(key)) return;
  a.key(key)->check_var(s_arg::key_pos(key));
  a.key(key)->set_i4(value());
}

void sp_cdf_compression(const s_arg& a) {
  c_cdf_file& file = c_cdf::check_id(a);
  c_cdf::s_variable selected;
  if (a.key(k_variable)) {
    a.key(k_variable)->check_scalar(s_arg::key_pos(k_variable));
    selected = c_cdf::varnum(file, a.key(k_variable), a.key(k_zvariable));
  }
  if (const auto how = compression_keys(a, k_set_compression, k_set_gzip_level); how.type) file.set_compression(how);
  if (const auto how = compression_keys(a, k_set_var_compression, k_set_var_gzip_level); how.type)
    file.set_compression(file.variable(selected.kind, selected.number), how);

  const auto of_variable = [&] {
    if (selected.number < 0) throw c_error(err_message, "no variable selected");
    return file.variable(selected.kind, selected.number).compression;
  };
  answer(a, k_get_compression, [&] { return file.compression().type; });
  answer(a, k_get_gzip_level, [&] { return file.compression().level; });
  answer(a, k_get_var_compression, [&] { return of_variable().type; });
  answer(a, k_get_var_gzip_level, [&] { return of_variable().level; });
}

}  // namespace tq
