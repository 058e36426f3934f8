// CDF_VARCREATE: defines a variable of a CDF file.
#include "builtins/cdf/tq_cdf.h"
#include "builtins/tq_excluded.h"

namespace tq {

TQ_KEYWORDS(sf_cdf_varcreate, allocaterecs, cdf_byte, cdf_char, cdf_double, cdf_epoch, cdf_float, cdf_int1, cdf_int2,
            cdf_int4, cdf_long_epoch, cdf_real4, cdf_real8, cdf_uchar, cdf_uint1, cdf_uint2, cdf_uint4, dimensions,
            numelem, rec_novary, rec_vary, zvariable);

// The type of the only type keyword that is given, with whatever value.
static int type_key(const s_arg& a) {
  static constexpr std::pair<int, int> types[] = {
      {k_cdf_byte, 41},        {k_cdf_char, cdf_char},           {k_cdf_double, cdf_double}, {k_cdf_epoch, cdf_epoch},
      {k_cdf_float, cdf_float}, {k_cdf_int1, 1},                 {k_cdf_int2, 2},            {k_cdf_int4, 4},
      {k_cdf_long_epoch, cdf_epoch16}, {k_cdf_real4, cdf_real4}, {k_cdf_real8, cdf_real8},   {k_cdf_uchar, cdf_uchar},
      {k_cdf_uint1, 11},       {k_cdf_uint2, 12},                {k_cdf_uint4, 14}};
  int type = 0, first = 0;
  for (const auto& [key, code] : types) {
    if (!a.key(key)) continue;
    if (type) throw excluded_keys(a, {}, {first, key});
    type = code;
    first = key;
  }
  return type ? type : int(cdf_float);
}

// Which dimensions vary, in the language's order: VARY and NOVARY, or numbers.
static std::vector<bool> variances(const s_arg& a, size_t n_dims) {
  if (a.count < 3) throw c_error(err_too_few_args);
  const c_data* v = a.args[2];
  v->check_def(s_arg::pos(2));
  if (size_t(v->nelem()) != n_dims) throw c_error(err_message, "size mismatch");
  std::vector<bool> varies;
  if (v->type == c_data::STRING) {
    for (const std::string& text : texts_of(v)) {
      const std::string word = upper(text);
      if (word != "VARY" && word != "NOVARY") throw c_error(err_message, "invalid DimVary value");
      varies.push_back(word == "VARY");
    }
  } else {
    const std::vector<int64_t> numbers = numbers_of<int64_t>(v);
    varies.assign(numbers.begin(), numbers.end());
  }
  return varies;
}

void sf_cdf_varcreate(const s_arg& a) {
  c_cdf::check_id_type(a);
  s_cdf_variable v;
  v.name = name_arg(a, 1);
  c_cdf_file& file = c_cdf::check_id(a);

  v.rec_varies = chosen_key(a, {k_rec_vary, k_rec_novary}) != k_rec_novary;
  const c_data* dims = a.key(k_dimensions);
  const e_cdf_kind kind = dims || a.key_set(k_zvariable) ? cdf_z : cdf_r;
  if (dims) {
    dims->check_def(s_arg::key_pos(k_dimensions));
    if (dims->nelem() > cdf_max_dims) throw c_error(err_too_many_dims, s_arg::key_pos(k_dimensions));
    v.dims = c_cdf::reordered(file, numbers_of<int32_t>(dims));
  }
  v.type = type_key(a);
  if (cdf_is_text(v.type)) v.n_elems = int_key(a, k_numelem, 1);
  const int32_t n_records = int_key(a, k_allocaterecs, 0);
  if (kind == cdf_r) v.dims = file.r_dims;
  if (!v.dims.empty()) v.dim_varies = c_cdf::reordered(file, variances(a, v.dims.size()));

  const int number = file.add_variable(kind, std::move(v));
  if (n_records > 0) c_cdf::error(a, file.allocate_records(file.variable(kind, number), n_records));
  a.result->set_i4(number);
}

}  // namespace tq
