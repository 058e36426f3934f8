// The session's table of structures, and the structures that exist from the start.
#include <memory>
#include <set>
#include <tuple>

#include "session/tq_fields.h"
#include "session/tq_session.h"

namespace tq {

unsigned c_session::strucs_add(const std::string& name) {
  unsigned id;
  auto* empty = new c_struct_desc(name);
  if (structures.has(name, &id)) delete structures.values[id];
  return structures.add(name, empty);
}

unsigned c_session::get_struct(const std::string& name) {
  unsigned id;
  return structures.has(name, &id) ? id : strucs_add(name);
}

unsigned c_session::define_struct(const std::string& name, const std::vector<std::string>& tags,
                                  const std::vector<const c_data*>& protos, const std::vector<unsigned>& supers) {
  c_mangle mangle;
  mangle.init("#");
  for (size_t i = 0; i < tags.size(); ++i) mangle.add(tags[i], protos[i]);
  const std::string key = name.empty() ? mangle.get_name() : name;
  unsigned id;
  if (structures.has(key, &id) && structures.values[id]->defined) return id;
  if (name.empty()) m_new_fields += tags.size();

  auto desc = std::make_unique<c_struct_desc>(key);
  desc->def_begin(&mangle, unsigned(tags.size()));
  for (size_t i = 0; i < tags.size(); ++i) desc->def_field(tags[i], protos[i], supers.empty() ? 0 : supers[i]);
  desc->def_end();
  // Values may exist of a name that had no definition yet. They keep what they are; the name gets another number.
  if (structures.has(key, &id)) {
    structures.values[id]->hidden = 1;
    structures.names.erase(key);
  }
  return structures.add(key, desc.release());
}

void c_session::forget_structs() {
  constexpr size_t many = 100000;
  if (m_new_fields < many) return;
  m_new_fields = 0;
  for (auto at = structures.names.begin(); at != structures.names.end();) {
    c_struct_desc* const desc = structures.values[at->second];
    const bool is_dead = desc->name[0] == '#' && !desc->uses;
    if (is_dead) desc->forget();
    at = is_dead ? structures.names.erase(at) : std::next(at);
  }
  std::set<unsigned> used;
  for (const c_struct_desc* desc : structures.values) used.insert(desc->layout_id);
  std::erase_if(layouts.names, [&](const auto& layout) { return !used.count(layout.second); });
}

void c_session::make_struct(const std::string& name, const c_fields& fields, c_data* result) {
  result->create_struct(define_struct(name, fields.names, fields.protos()));
  for (unsigned i = 0; i < fields.values.size(); ++i) result->set_field(i, &fields.values[i]);
}

static void define(c_session* session, const char* name, const c_fields& fields, int hidden) {
  const unsigned id = session->define_struct(name, fields.names, fields.protos());
  session->structures.values[id]->hidden = hidden;
}

// Results of SIZE and MEMORY, with numbers of 32 or 64 bits.
void c_session::define_size_structs() {
  for (const auto& [size, type] : {std::pair{"TQ_SIZE", c_data::LONG}, {"TQ_SIZE64", c_data::LONG64}}) {
    c_fields f;
    f.add("TYPE_NAME", "").add("STRUCTURE_NAME", "").add("TYPE", int16_t(0)).add("FILE_LUN", int16_t(0));
    f.empty("FILE_OFFSET", type).empty("N_ELEMENTS", type).add("N_DIMENSIONS", 0).empty("DIMENSIONS", type, {8});
    define(this, size, f, 1);
  }
  for (const auto& [memory, type] : {std::pair{"TQ_MEMORY", c_data::LONG}, {"TQ_MEMORY64", c_data::LONG64}}) {
    c_fields f;
    for (const char* field : {"CURRENT", "NUM_ALLOC", "NUM_FREE", "HIGHWATER"}) f.empty(field, type);
    define(this, memory, f, 1);
  }
}

void c_session::define_result_structs() {
  for (const auto& [name, time, size] : {std::tuple{"FSTAT", c_data::LONG64, c_data::LONG},
                                         std::tuple{"FSTAT64", c_data::LONG, c_data::LONG64}}) {
    c_fields f;
    f.add("UNIT", 0).add("NAME", "");
    for (const char* flag : {"OPEN", "ISATTY", "ISAGUI", "INTERACTIVE", "XDR", "COMPRESS", "READ", "WRITE"})
      f.empty(flag, c_data::BYTE);
    for (const char* field : {"ATIME", "CTIME", "MTIME"}) f.empty(field, time);
    for (const char* field : {"TRANSFER_COUNT", "CUR_PTR", "SIZE", "REC_LEN"}) f.empty(field, size);
    define(this, name, f, 1);
  }
  c_fields geometry;
  for (const char* field : {"XOFFSET", "YOFFSET", "XSIZE", "YSIZE", "SCR_XSIZE", "SCR_YSIZE", "DRAW_XSIZE",
                            "DRAW_YSIZE", "MARGIN", "XPAD", "YPAD", "SPACE"})
    geometry.add(field, 0.f);
  define(this, "WIDGET_GEOMETRY", geometry, 0);
  define(this, "PRO_CONTAINER", c_fields().empty("REP", c_data::ULONG64), 1);
  add_sysvar("SLAVE", c_fields().add("DISPLAY", "").add("PROGRESS", 0.));
  define(this, "DTQ_SLAVE", c_fields().empty("REP", c_data::ULONG), 0);
}

}  // namespace tq
