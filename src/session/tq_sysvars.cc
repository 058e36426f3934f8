// System variables: the table, and the ones that every session starts with.
#include <bit>
#include <cmath>

#include "core/tq_version.h"
#include "session/tq_fields.h"
#include "session/tq_session.h"

namespace tq {

unsigned c_session::add_sysvar(const std::string& name) {
  unsigned id;
  if (sysvar_names.has(name, &id)) return id;
  c_data& value = sysvars.emplace_back(c_data::seg_sysvar);
  value.access = c_data::SYSVAR;
  return sysvar_names.id(name);
}

c_data* c_session::get_sysvar(const std::string& name) {
  unsigned id;
  if (!sysvar_names.has(name, &id)) throw c_error(err_no_sysvar, "!" + name);
  return &sysvars[id];
}

// Programs may give a variable another structure, or none; what the field's readers rely on is tested here: that it
// still has the type and size that it had at start-up.
void* c_session::get_sysvar_field(const std::string& name, const std::string& field) {
  c_data* value = get_sysvar(name);
  const unsigned original = m_sysvar_structures[name];
  value->check_scalar();
  value->check_st();
  const c_struct_desc* now = structures.values[value->kind];
  unsigned index;
  if (!now->field_index.has(field, &index)) throw c_error(err_assoc_lookup, field);
  if (value->kind != original) {
    const c_struct_desc* old = structures.values[original];
    unsigned was;
    if (!old->field_index.has(field, &was)) throw c_error(err_assoc_lookup, field);
    const c_data &a = old->fields[was].proto, &b = now->fields[index].proto;
    if (a.type != b.type || a.kind != b.kind || a.is_array() != b.is_array() || a.nelem() != b.nelem())
      throw c_error(err_invalid_type, "!" + name + "." + field);
  }
  return static_cast<char*>(value->data()) + now->fields[index].offset;
}

std::string c_session::get_sysvar_string(const std::string& name, const char* otherwise) {
  const c_data* value = get_sysvar(name);
  if (!value->is_scalar() || !c_data::ms_types[value->type].is_numstr) return otherwise;
  c_data text;
  c_data::cvt_to_string(value, &text);
  return *text.value.sg;
}

void c_session::keep_error(e_errno code, const std::string& prefix, const std::string& message) {
  const auto field = [&](const char* name) { return get_sysvar_field("ERROR_STATE", name); };
  try {
    get_sysvar("ERR_STRING")->set_sg(message);
    *static_cast<int32_t*>(field("CODE")) = code;
    *static_cast<std::string*>(field("MSG")) = message;
    *static_cast<std::string*>(field("MSG_PREFIX")) = prefix;
  } catch (const c_error&) {
    // The program has made the variable something of its own.
  }
}

// A structure variable takes the name of its structure from its own unless that is given.
void c_session::add_sysvar(const std::string& name, const c_fields& fields, const std::string& structure) {
  const unsigned id = define_struct(structure.empty() ? "!" + name : structure, fields.names, fields.protos());
  c_data& value = sysvars[add_sysvar(name)];
  value.create_struct(id);
  for (unsigned i = 0; i < fields.values.size(); ++i) value.set_field(i, &fields.values[i]);
  m_sysvar_structures[name] = id;
}

static c_fields plot_fields() {
  c_fields p;
  p.add("BACKGROUND", 0).add("CHARSIZE", 0.f).add("CHARTHICK", 0.f).empty("CLIP", c_data::LONG, {6});
  p.add("COLOR", 0xffffff).add("FONT", -1).add("LINESTYLE", 0).empty("MULTI", c_data::LONG, {5});
  p.add("NOCLIP", 0).add("NOERASE", 0).add("NSUM", 0).empty("POSITION", c_data::FLOAT, {4}).add("PSYM", 0);
  p.empty("REGION", c_data::FLOAT, {4}).add("SUBTITLE", "").add("SYMSIZE", 0.f).empty("T", c_data::DOUBLE, {4, 4});
  for (int i = 0; i < 4; ++i) p.values.back().elems<double>()[5 * i] = 1;
  p.add("T3D", 0).add("THICK", 0.f).add("TITLE", "").add("TICKLEN", 0.02f).add("CHANNEL", 0);
  return p;
}

static c_fields axis_fields(float margin_low, float margin_high) {
  c_fields a;
  a.add("TITLE", "").add("TYPE", 0).add("STYLE", 0).add("TICKS", 0).add("TICKLEN", 0.f).add("THICK", 0.f);
  a.empty("RANGE", c_data::DOUBLE, {2}).empty("CRANGE", c_data::DOUBLE, {2}).empty("S", c_data::DOUBLE, {2});
  a.values.back().elems<double>()[1] = 1;
  a.empty("MARGIN", c_data::FLOAT, {2});
  a.values.back().elems<float>()[0] = margin_low;
  a.values.back().elems<float>()[1] = margin_high;
  a.empty("OMARGIN", c_data::FLOAT, {2}).empty("WINDOW", c_data::FLOAT, {2}).empty("REGION", c_data::FLOAT, {2});
  a.add("CHARSIZE", 0.f).add("MINOR", 0).empty("TICKV", c_data::DOUBLE, {60}).empty("TICKNAME", c_data::STRING, {60});
  a.add("GRIDSTYLE", 0).empty("TICKFORMAT", c_data::STRING, {10}).add("TICKINTERVAL", 0.).add("TICKLAYOUT", 0);
  a.empty("TICKUNITS", c_data::STRING, {10});
  return a;
}

// Filled by the device that is selected.
static c_fields device_fields() {
  c_fields d;
  d.add("NAME", "").add("X_SIZE", 0).add("Y_SIZE", 0).add("X_VSIZE", 0).add("Y_VSIZE", 0);
  d.add("X_CH_SIZE", 0).add("Y_CH_SIZE", 0).add("X_PX_CM", 0.f).add("Y_PX_CM", 0.f);
  d.add("N_COLORS", 0).add("TABLE_SIZE", 0).add("FILL_DIST", 0).add("WINDOW", 0).add("UNIT", 0);
  d.add("FLAGS", 0).empty("ORIGIN", c_data::LONG, {2}).empty("ZOOM", c_data::LONG, {2});
  return d;
}

void c_session::add_scalar_sysvars() {
  const auto add = [&](const char* name, auto value, int access) {
    c_data& v = sysvars[add_sysvar(name)];
    v.access = 0;
    c_fields::store(v, value);
    v.access = access;
  };
  constexpr int constant = c_data::READ_ONLY | c_data::FIXED_TYPE | c_data::FIXED_SIZE;
  constexpr int fixed = c_data::FIXED_TYPE | c_data::FIXED_SIZE;
  add("PI", 3.1415927f, constant);
  add("DPI", M_PI, constant);
  add("DTOR", M_PI / 180, constant);
  add("RADEG", 180 / M_PI, constant);
  for (const char* name : {"ORDER", "C", "MAP"}) add(name, 0, 0);
  add("PROMPT", "TQ> ", 0);
  add("STIME", "", 0);
  add("QUIET", 0, 0);
  add("QUIET_RESOLVE", 1, 0);
  add("EXCEPT", int16_t(1), fixed);
  add("ERR_STRING", "", fixed);
  add("SYSERR_STRING", "", fixed);
  add("JOURNAL", 0, fixed);
}

// The order gives the numbers of the variables and of their structures.
void c_session::add_sysvars() {
  add_search_paths();
  add_scalar_sysvars();

  c_fields version;
  version.add("NAME", "TQ").add("ARCH", "x86_64").add("OS", "linux").add("OS_FAMILY", "unix").add("OS_NAME", "linux");
  version.add("RELEASE", "7.0").add("BUILD_DATE", "Sep 3 2009").add("MEMORY_BITS", 64).add("FILE_OFFSET_BITS", 64);
  version.add("TQ_RELEASE", TQ_VERSION);
  add_sysvar("VERSION", version);

  c_fields values;
  values.add("F_INFINITY", INFINITY).add("F_NAN", std::bit_cast<float>(0x7fffffff));
  values.add("D_INFINITY", double(INFINITY)).add("D_NAN", std::bit_cast<double>(0x7fffffffffffffff));
  add_sysvar("VALUES", values);

  const int vector = ms_host_info.mmx || ms_host_info.sse || ms_host_info.sse2;
  c_fields cpu;
  cpu.add("HW_VECTOR", vector).add("VECTOR_ENABLE", vector).add("HW_NCPU", ms_host_info.ncpu);
  cpu.add("TPOOL_NTHREADS", ms_host_info.ncpu).add("TPOOL_MIN_ELTS", 0).add("TPOOL_MAX_ELTS", 0);
  cpu.add("CACHE_SIZE", ms_host_info.cache_kb);
  add_sysvar("CPU", cpu);

  add_sysvar("D", device_fields());
  add_sysvar("MOUSE", c_fields().add("X", 0).add("Y", 0).add("BUTTON", 0).add("TIME", 0));
  add_sysvar("P", plot_fields());
  add_sysvar("X", axis_fields(10, 3), "!AXIS");
  add_sysvar("Y", axis_fields(4, 2), "!AXIS");
  add_sysvar("Z", axis_fields(4, 2), "!AXIS");

  c_fields error_state;
  error_state.add("NAME", "").add("BLOCK", "").add("CODE", 0).empty("SYS_CODE", c_data::LONG, {2});
  error_state.add("SYS_CODE_TYPE", "").add("MSG", "").add("SYS_MSG", "").add("MSG_PREFIX", "");
  add_sysvar("ERROR_STATE", error_state);

  c_fields make_dll;
  make_dll.add("COMPILE_DIRECTORY", "/tmp").add("COMPILER_NAME", "g++");
  make_dll.add("CC", "<GXX> -c -O3 -fPIC <EXTRA> -I\"$TQ_DIR/include\" <SOURCE> -o <OBJECT>");
  make_dll.add("LD", "<GXX> -shared -L\"$TQ_DIR/lib32\" -o <SONAME> <OBJECTS> -ltqx <EXTRA>");
  add_sysvar("MAKE_DLL", make_dll);

  for (const char* name : {"ERR", "ERROR", "MSG_PREFIX", "SYSERROR", "WARN", "DIR", "EDIT_INPUT", "HELP_PATH", "MORE"})
    add_sysvar(name);
}

}  // namespace tq
