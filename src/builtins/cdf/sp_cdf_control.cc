// CDF_CONTROL: settings and numbers of an open CDF file. Each keyword is a request; what is set comes before what is
// asked, both in the order of the keywords.
#include "builtins/cdf/tq_cdf.h"
#include "builtins/tq_holds.h"

namespace tq {

// Each call builds one short-lived object, which finds the file and resolves the selected
// attribute and variable, then runs through the SET keywords and after them the GET keywords. A
// GET therefore sees what a SET of the same call has changed. Attribute and variable are kept as
// numbers, with -1 for none, and a missing selection is an error only when a request needs it. An
// error ends the call at once, and settings made before it are not taken back.
TQ_KEYWORDS(sp_cdf_control, attribute, get_attr_info, get_cachesize, get_copyright, get_filename, get_format,
            get_negtoposfp0_mode, get_numattrs, get_readonly_mode, get_rvar_cachesize, get_var_info, get_zmode,
            get_zvar_cachesize, set_cachesize, set_extendrecs, set_initialrecs, set_negtoposfp0_mode, set_padvalue,
            set_readonly_mode, set_rvar_cachesize, set_rvars_cachesize, set_zmode, set_zvar_cachesize,
            set_zvars_cachesize, variable, zvariable);

namespace {

// Holds references to the arguments and the open file, so it must not outlive the call that made
// it.
class c_control {
public:
  // The id is checked while the members are set up, so an invalid one fails before any keyword is
  // looked at.
  explicit c_control(const s_arg& a) : m_a(a), m_file(c_cdf::check_id(a)) {
    if (c_data* v = scalar(k_attribute)) m_attribute = c_cdf::attnum(m_file, v);
    if (c_data* v = scalar(k_variable)) m_variable = c_cdf::varnum(m_file, v, a.key(k_zvariable));
  }
  void set_all();
  void get_all();

private:
  // Null when the keyword is not given, which leaves the selection at -1.
  c_data* scalar(int key) const {
    if (m_a.key(key)) m_a.key(key)->check_scalar(s_arg::key_pos(key));
    return m_a.key(key);
  }
  // Calls f with the number of a SET keyword that is given, which must be at least `least`.
  template <class F>
  void set(int key, int32_t least, F&& f, int32_t most = INT32_MAX) {
    if (!m_a.key(key)) return;
    // The keyword is known to be there, so the 0 passed as its default is not used.
    f(int_key(m_a, key, 0, least, most));
  }
  // Calls f with the variable of a GET keyword that is given.
  template <class F>
  void get(int key, F&& f) {
    if (!m_a.key(key)) return;
    m_a.key(key)->check_var(s_arg::key_pos(key));
    f(m_a.key(key));
  }
  s_cdf_variable& variable() {
    if (m_variable.number < 0) throw c_error(err_message, "no variable selected");
    return m_file.variable(m_variable.kind, m_variable.number);
  }
  // For requests that concern one kind only. VARIABLE=3 without ZVARIABLE selects rVariable 3, so
  // SET_ZVAR_CACHESIZE then fails instead of changing zVariable 3.
  s_cdf_variable& variable(e_cdf_kind kind) {
    if (m_variable.number < 0 || m_variable.kind != kind)
      throw c_error(err_message, kind == cdf_z ? "no zvariable selected" : "no rvariable selected");
    return variable();
  }
  // Reaches just the variables that exist at this moment.
  void set_cache_sizes(e_cdf_kind kind, int32_t size) {
    for (int i = 0; i < m_file.n_variables(kind); ++i) m_file.variable(kind, i).cache_size = size;
  }
  void set_pad();
  void get_attribute(c_data* result);
  void get_variable(c_data* result);

  const s_arg& m_a;
  c_cdf_file& m_file;
  int m_attribute = -1;
  c_cdf::s_variable m_variable;
};

}  // namespace

// The order decides when keywords overlap: with SET_RVAR_CACHESIZE=5 and SET_RVARS_CACHESIZE=20 in
// one call, the selected variable gets 5 first and ends with 20 like the others.
void c_control::set_all() {
  set(k_set_cachesize, 0, [&](int32_t n) { m_file.cache_size = n; });
  set(k_set_extendrecs, 0, [&](int32_t n) { m_file.set_blocking(variable(), n); });
  set(k_set_initialrecs, 0, [&](int32_t n) { m_file.write_initial_records(variable(), n); });
  set(k_set_negtoposfp0_mode, INT32_MIN, [&](int32_t mode) { m_file.set_zero_mode(mode); });
  set_pad();
  set(k_set_readonly_mode, INT32_MIN, [&](int32_t mode) { m_file.set_read_only(mode); });
  set(k_set_rvar_cachesize, 0, [&](int32_t n) { variable(cdf_r).cache_size = n; });
  set(k_set_rvars_cachesize, 0, [&](int32_t n) { set_cache_sizes(cdf_r, n); });
  set(k_set_zmode, 1, [&](int32_t mode) { m_file.set_z_mode(mode); }, 2);
  set(k_set_zvar_cachesize, 0, [&](int32_t n) { variable(cdf_z).cache_size = n; });
  set(k_set_zvars_cachesize, 0, [&](int32_t n) { set_cache_sizes(cdf_z, n); });
}

// The first element of the keyword, in the type of the variable. Texts are cut or filled with blanks.
void c_control::set_pad() {
  // Tested before variable() is called, since that fails when no variable is selected.
  const c_data* value = m_a.key(k_set_padvalue);
  if (!value) return;
  value->check_def(s_arg::key_pos(k_set_padvalue));
  s_cdf_variable& v = variable();
  c_data one;
  // A temporary of a single element gives the conversion its target type; character variables get
  // a STRING here, so the whole text is converted and not one byte of it.
  c_cdf::alloc(&one, v.type, 1, c_cdf::as_text);
  c_data::cvt(value->type, int(value->kind), value->data(), one.type, 0, one.data());
  std::string pad;
  if (one.type == c_data::STRING) pad = *one.value.sg;
  else pad.assign(one.elems<char>(), size_t(cdf_type_size(v.type)));
  // For a value of 4 bytes, 'AB' gets two blanks and 'ABCDEF' becomes 'ABCD'. Numbers are filled
  // with zero bytes if the value is longer than one element.
  pad.resize(size_t(v.value_bytes()), one.type == c_data::STRING ? ' ' : '\0');
  warn_of_lost_numbers(m_a, value, one.type);
  m_file.set_pad(v, pad);
}

void c_control::get_all() {
  get(k_get_attr_info, [&](c_data* v) { get_attribute(v); });
  get(k_get_cachesize, [&](c_data* v) { v->set_i4(m_file.cache_size); });
  get(k_get_copyright, [&](c_data* v) { v->set_sg(c_cdf_file::own_copyright); });
  get(k_get_filename, [&](c_data* v) { v->set_sg(m_file.name); });
  get(k_get_format, [&](c_data* v) { v->set_sg("SINGLE_FILE"); });
  get(k_get_negtoposfp0_mode, [&](c_data* v) { v->set_i4(m_file.zero_mode() ? -1 : 0); });
  get(k_get_numattrs, [&](c_data* v) {
    // Global attributes are counted in the first item, all others in the second: three global ones
    // and two others give [3, 2].
    int32_t n[2] = {0, 0};
    for (int i = 0; i < m_file.n_attributes(); ++i) ++n[m_file.attribute(i).is_global ? 0 : 1];
    v->create_vector(c_data::LONG, 2, c_data::no_zero);
    std::copy_n(n, 2, v->elems<int32_t>());
  });
  get(k_get_readonly_mode, [&](c_data* v) { v->set_i4(m_file.read_only() ? -1 : 0); });
  get(k_get_rvar_cachesize, [&](c_data* v) { v->set_i4(variable(cdf_r).cache_size); });
  get(k_get_var_info, [&](c_data* v) { get_variable(v); });
  get(k_get_zmode, [&](c_data* v) { v->set_i4(m_file.z_mode()); });
  get(k_get_zvar_cachesize, [&](c_data* v) { v->set_i4(variable(cdf_z).cache_size); });
}

void c_control::get_attribute(c_data* result) {
  if (m_attribute < 0) throw c_error(err_message, "no attribute selected");
  const s_cdf_attribute& attribute = m_file.attribute(m_attribute);
  // A global attribute keeps its entries in the list that others use for rVariables, so n[cdf_r]
  // means gEntries or rEntries depending on is_global.
  const int32_t n[2] = {int32_t(attribute.entries[cdf_r].size()), int32_t(attribute.entries[cdf_z].size())};
  const int32_t last[2] = {attribute.max_entry(cdf_r), attribute.max_entry(cdf_z)};
  const bool global = attribute.is_global;
  c_fields f;
  // Fields that don't apply to the scope get a count of 0 and a highest number of -1. A global
  // attribute with two entries, the last numbered 4, gives NUMGENTRIES 2, MAXGENTRY 4, NUMRENTRIES
  // 0 and MAXRENTRY -1.
  f.add("NUMGENTRIES", global ? n[cdf_r] : 0).add("NUMRENTRIES", global ? 0 : n[cdf_r]);
  f.add("NUMZENTRIES", global ? 0 : n[cdf_z]).add("MAXGENTRY", global ? last[cdf_r] : -1);
  f.add("MAXRENTRY", global ? -1 : last[cdf_r]).add("MAXZENTRY", global ? -1 : last[cdf_z]);
  c_data info;
  m_a.session->make_struct("", f, &info);
  s_arg::put(result, std::move(info));
}

void c_control::get_variable(c_data* result) {
  const s_cdf_variable& v = variable();
  c_fields f;
  f.add("EXTENDRECS", v.blocking).add("MAXALLOCREC", v.max_allocated()).add("MAXREC", v.max_rec);
  f.add("MAXRECS", m_file.max_rec(m_variable.kind)).add("NINDEXENTRIES", int(v.extents.size()));
  // Once there are extents, at least one index record is reported, even if n_index_records is 0.
  // PADVALUE is added as a mere placeholder, to be replaced below.
  f.add("NINDEXRECORDS", v.extents.empty() ? 0 : std::max(v.n_index_records, 1)).add("PADVALUE", 0);
  // This refers to an item inside f, so add no field between here and the fill.
  c_data& pad = f.values.back();
  c_cdf::alloc(&pad, v.type, v.n_elems, c_cdf::as_text);
  // The pad value is written straight into the new storage, which for a text is the characters of
  // the string that alloc has made long enough.
  v.fill(static_cast<char*>(c_cdf::storage(&pad)), v.value_bytes());
  c_data info;
  m_a.session->make_struct("", f, &info);
  s_arg::put(result, std::move(info));
}

void sp_cdf_control(const s_arg& a) {
  c_control control(a);
  control.set_all();
  control.get_all();
}

}  // namespace tq
