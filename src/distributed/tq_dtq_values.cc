// Values, definitions of structures and common blocks on the wire. Nothing that arrives is believed: sizes come from
// what has been created here, and all that doesn't fit them is refused.
#include <algorithm>
#include <deque>

#include "distributed/tq_dtq_socket.h"
#include "session/tq_session.h"

namespace tq {

// What follows a value's form; odd numbers announce contents. An array without any, as fields have it in definitions,
// is one of zeros.
enum e_contents : int64_t {
  no_elements = 0, plain_elements = 1, no_texts = 2, texts = 3, no_structs = 4, plain_structs = 5, leaves = 7
};
enum e_parts : uint32_t { has_name = 1, has_value = 2 };

static const c_struct_desc* struct_of(unsigned id) { return c_data::ms_strucs->values[id]; }
static bool is_anonymous(const c_struct_desc* d) { return d->name[0] == '#'; }

// Sizes are those of the 32-bit format: what is no plain data counts as one word.
static int64_t wire_size(const c_data* v) {
  if (v->type == c_data::STRUCT) return struct_of(v->kind)->size;
  return v->type == c_data::STRING || v->type >= c_data::POINTER ? 4 : c_data::ms_types[v->type].size;
}

// ---- what can be sent ----

static bool has_references(const c_data& form) {
  if (form.type != c_data::STRUCT) return c_data::ms_types[form.type].is_heap_ref;
  const auto& fields = struct_of(form.kind)->fields;
  return std::any_of(fields.begin(), fields.end(), [](const auto& field) { return has_references(field.proto); });
}

// Ids of heap variables that were made since the sessions parted mean others there.
void c_dtq_socket::check_references(const c_data* value) const {
  if (!value->data() || !has_references(*value)) return;
  const bool is_named = value->type == c_data::STRUCT && !is_anonymous(struct_of(value->kind));
  c_data_s11n walk(const_cast<c_data*>(value));
  for (c_data_s11n::s_elem run; walk.next(run);) {
    if (!c_data::ms_types[run.type].is_heap_ref) continue;
    const uint32_t* ids = static_cast<const uint32_t*>(run.data);
    if (std::all_of(ids, ids + run.count, [&](uint32_t id) { return id < shared_heap_ids; })) continue;
    if (!is_named) throw c_error(err_heap_not_allowed);
    throw c_error(run.type == c_data::POINTER ? err_pointer_not_allowed : err_object_not_allowed, value);
  }
}

void c_dtq_socket::check_definition(unsigned id) const {
  const c_struct_desc* d = struct_of(id);
  if (!is_anonymous(d)) {
    if (id >= shared_structures) throw c_error(err_heap_not_allowed, d->name + " is newer than the slave");
    return;
  }
  for (const c_struct_field& field : d->fields)
    if (field.proto.type == c_data::STRUCT) check_definition(field.proto.kind);
}

void c_dtq_socket::check_value(const c_data* value) const {
  if (!value) return;
  if (value->flags & c_data::ASSOC) throw c_error(err_assoc_not_allowed, value);
  if (!value->is_defined()) return;
  if (value->type == c_data::STRUCT) check_definition(value->kind);
  check_references(value);
}

// ---- leaves of structures ----

void c_dtq_socket::move_leaves(c_data* value, bool send) {
  c_data_s11n walk(value);
  c_data_s11n::s_elem run;
  run.mode = c_data_s11n::keep_complex;
  while (walk.next(run)) {
    if (run.type == c_data::STRING) {
      std::string* text = static_cast<std::string*>(run.data);
      for (int i = 0; i < run.count; ++i)
        if (send) put_string(text[i]);
        else text[i] = get_string();
    } else {
      const int64_t n = int64_t(run.count) * c_data::ms_types[run.type].size;
      if (send) put_mem(run.data, n);
      else get_mem(run.data, n);
    }
    if (run.flags & c_data_s11n::last) break;
  }
}

// ---- sending ----

void c_dtq_socket::send_contents(const c_data* v) {
  const bool is_plain = c_data::ms_types[v->type].is_plain;
  const void* data = v->data();
  if (!data) return put_i64(is_plain ? no_elements : v->type == c_data::STRING ? no_texts : no_structs);
  if (v->type == c_data::STRING) {
    put_i64(texts);
    const std::string* text = v->elems<std::string>();
    for (int32_t i = 0; i < v->nelem(); ++i) put_string(text[i]);
  } else if (is_plain || struct_of(v->kind)->plain_copy) {
    put_i64(is_plain ? plain_elements : plain_structs);
    put_mem(data, int64_t(v->nelem()) * v->get_elem_gen());
  } else {
    put_i64(leaves);
    move_leaves(const_cast<c_data*>(v), true);
  }
}

uint32_t c_dtq_socket::send_data(const std::string* name, const c_data* v, bool sync, uint32_t answered, e_heap heap) {
  if (heap == no_heap) check_value(v);
  const uint32_t parts = (name != nullptr) * has_name | (v != nullptr) * has_value;
  const uint32_t serial = sync ? put_sync_header(OP_PUTVAR, parts, answered) : put_header(OP_PUTVAR, parts, answered);
  if (name) put_string(*name);
  if (!v) return serial;
  put_i64(v->is_defined());
  if (!v->is_defined()) return serial;

  const bool is_struct = v->type == c_data::STRUCT;
  const unsigned ndim = v->is_array() ? v->desc->ndim : 0;
  put_u32(v->type);
  put_u32(is_struct ? v->kind : 0);
  put_u32(v->segment);
  put_u32(ndim);
  put_i64(v->nelem());
  put_i64(wire_size(v));
  for (unsigned k = 0; k < ndim; ++k) put_i64(v->desc->extent(k));
  if (is_struct) {
    const bool defines = heap == no_heap && is_anonymous(struct_of(v->kind));
    put_i64(defines);
    if (defines) send_struct(struct_of(v->kind), heap);
  }
  send_contents(v);
  return serial;
}

// A field is described by a value of its type and shape.
void c_dtq_socket::send_struct(const c_struct_desc* d, e_heap heap) {
  put_header(OP_STRUCT, 0, 0);
  put_string(d->name);
  put_u64(d->fields.size());
  for (size_t i = 0; i < d->fields.size(); ++i) {
    const c_data& proto = d->fields[i].proto;
    c_data zero;
    if (proto.is_scalar()) {
      zero.create_scalar(proto.type, proto.kind);
      if (c_data::ms_types[proto.type].is_plain) zero.value.word[0] = zero.value.word[1] = 0;
    }
    send_data(&d->field_names[i], proto.is_scalar() ? &zero : &proto, false, 0, heap);
  }
}

void c_dtq_socket::send_common(const c_common* block, e_heap heap) {
  put_header(OP_COMMON, 0, 0);
  put_string(block->name);
  put_i64(block->values.size());
  for (size_t i = 0; i < block->values.size(); ++i) {
    const std::string name = i < block->names.size() ? block->names[i] : "";
    send_data(&name, &block->values[i], false, 0, heap);
  }
}

// ---- receiving ----

void c_dtq_socket::receive_data(const s_header& header, std::string* name, c_data* cell, e_heap heap) {
  if (header.op != OP_PUTVAR) throw c_error(err_socket);
  if (header.value & has_name) {
    std::string text = get_string();
    if (name) *name = std::move(text);
  }
  if (!(header.value & has_value)) return;
  c_data dropped;
  if (!cell) cell = &dropped;
  if (get_i64()) receive_value(cell, heap);
  else cell->reset();
}

void c_dtq_socket::receive_value(c_data* cell, e_heap heap) {
  constexpr unsigned most_dimensions = 64;
  const uint32_t type_code = get_u32();
  uint32_t id = get_u32();
  get_u32();  // the kind of cell that it came from
  const uint32_t ndim = get_u32();
  const int64_t nelem = get_i64(), elem_size = get_i64();
  if (type_code >= c_data::UNDEFINED) throw c_error(err_never_happens);
  const auto type = c_data::e_type(type_code);
  if (ndim > most_dimensions) throw c_error(err_socket);
  std::vector<int32_t> extents;
  int64_t count = 1;
  for (uint32_t k = 0; k < ndim; ++k) {
    const int64_t extent = get_i64();
    count = extent < 1 || extent > INT32_MAX ? 0 : count * extent;
    if (count < 1) throw c_error(err_array_size, 0, int(extent));
    if (count > INT32_MAX) throw c_error(err_too_many_elements);
    extents.push_back(int32_t(extent));
  }
  if (count != nelem) throw c_error(err_socket);

  const c_struct_desc* sd = nullptr;
  if (type == c_data::STRUCT) {
    if (get_i64()) id = receive_struct(get_header(), heap);
    else if (heap == no_heap && id >= shared_structures) throw c_error(err_heap_not_allowed);
    if (id == 0 || id >= c_data::ms_strucs->values.size() || !struct_of(id)->defined) throw c_error(err_socket);
    sd = struct_of(id);
  }
  const int64_t marker = get_i64();
  const bool is_empty = marker == no_elements || marker == no_texts || marker == no_structs;
  if (ndim) {
    cell->create_array(type, id, sd, ndim, extents.data(), is_empty ? c_data::zero : c_data::no_zero);
  } else {
    if (is_empty && !c_data::ms_types[type].is_plain) throw c_error(err_internal);
    cell->create_scalar(type, id);
    if (c_data::ms_types[type].is_plain) cell->value.word[0] = cell->value.word[1] = 0;
  }
  if (is_empty) return;
  receive_contents(cell, marker, elem_size);
  if (heap == with_heap) return;
  try {
    check_references(cell);
  } catch (c_error& error) {
    cell->reset();
    error.data = nullptr;
    throw;
  }
}

void c_dtq_socket::receive_contents(c_data* cell, int64_t marker, int64_t elem_size) {
  const bool is_struct = cell->type == c_data::STRUCT;
  const bool is_plain = is_struct ? struct_of(cell->kind)->plain_copy : c_data::ms_types[cell->type].is_plain;
  const int64_t expected = is_struct ? (is_plain ? plain_structs : leaves) : is_plain ? plain_elements : texts;
  if (marker != expected) throw c_error(err_never_happens);
  if (is_plain) {
    if (elem_size != cell->get_elem_gen()) throw c_error(err_socket);
    get_mem(cell->data(), cell->nelem() * elem_size);
  } else if (is_struct) {
    move_leaves(cell, false);
  } else {
    std::string* text = cell->elems<std::string>();
    for (int32_t i = 0; i < cell->nelem(); ++i) text[i] = get_string();
  }
}

// The name of an anonymous structure holds the numbers of those nested in it, which can differ here, so it gets the
// one that this session gives it.
unsigned c_dtq_socket::receive_struct(const s_header& header, e_heap heap) {
  constexpr int deepest = 100;
  constexpr uint64_t most_fields = 1 << 20;
  struct s_level {
    int& depth;
    explicit s_level(int& d) : depth(d) { ++depth; }
    ~s_level() { --depth; }
  } level(m_depth);
  if (header.op != OP_STRUCT || m_depth > deepest) throw c_error(err_socket);

  const std::string name = get_string();
  if (name.empty()) throw c_error(err_socket);
  std::vector<std::string> tags;
  std::deque<c_data> values;  // which stay where they are
  std::vector<const c_data*> protos;
  for (uint64_t n = get_count(most_fields); n > 0; --n) {
    tags.emplace_back();
    protos.push_back(&values.emplace_back());
    receive_data(get_header(), &tags.back(), &values.back(), heap);
  }
  return g_session->define_struct(name[0] == '#' ? "" : name, tags, protos);
}

c_common* c_dtq_socket::receive_common(const s_header& header, e_heap heap) {
  if (header.op != OP_COMMON) throw c_error(err_socket);
  c_common* block = g_session->get_common(get_string());
  for (uint64_t n = get_count(1 << 16); n > 0; --n) {
    c_data value;
    receive_data(get_header(), &block->names.emplace_back(), &value, heap);
    block->values.emplace_back(c_data::seg_common).move(&value);
  }
  return block;
}

}  // namespace tq
