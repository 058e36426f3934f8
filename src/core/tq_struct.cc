// Layouts of structures: where the fields of an element lie, and the keys by which equal layouts and equal anonymous
// structures are recognised.
#include <algorithm>
#include <limits>
#include "core/tq_data.h"

namespace tq {

// Builds a structure's layout field by field: def_begin opens the definition, def_field puts each
// field at the next offset that suits its alignment, def_end pads the whole and closes it.
// Meanwhile c_mangle gathers a binary key of types and extents, for which ms_layouts gives the
// layout_id. Field names stay out of that key, so structures that differ only in names share a
// layout.
c_symbol_table<unsigned>* c_struct_desc::ms_layouts = nullptr;

// ---- keys ----

static void put_word(std::string& key, uint32_t word) { key.append(reinterpret_cast<const char*>(&word), sizeof word); }

void c_mangle::init(const char* prefix) {
  layout.clear();
  names = prefix;
}

// A field's record: type and form, structure, extents of an array, end mark.
void c_mangle::add(const std::string& name, const c_data* proto) {
  names += name;
  names += ',';
  put_word(layout, proto->type | (proto->flags & (c_data::SCALAR | c_data::ARRAY)) << 8);
  put_word(layout, proto->type == c_data::STRUCT ? proto->kind : 0);
  if (proto->is_array()) {
    put_word(layout, proto->desc->ndim);
    for (unsigned k = 0; k < proto->desc->ndim; ++k) put_word(layout, proto->desc->extent(k));
  }
  put_word(layout, 0xffffffff);
}

// The reference is to a member, which the next call overwrites.
const std::string& c_mangle::get_name() { return key = names + layout; }

// ---- fields ----

c_struct_field::c_struct_field(const c_struct_field& src) : offset(src.offset), size(src.size) { copy_data(src.proto); }

void c_struct_field::copy_data(const c_data& src) {
  proto.reset();
  if (src.is_array()) proto.create_array_desc(src.desc);
  // Ownership is read from proto once its descriptor exists, never taken from src.
  const uint8_t owned = proto.flags & c_data::ALLOC;
  proto.type = src.type;
  proto.flags = (src.flags & (c_data::SCALAR | c_data::ARRAY)) | owned;
  proto.kind = src.kind;
}

// ---- layouts ----

void c_struct_desc::def_begin(c_mangle* m, unsigned n) {
  plain_copy = plain_init = 1;
  field_names.reserve(n);
  fields.reserve(n);
  m_mangle.init("");
  // The key of an anonymous structure is complete already and stands in its name.
  if (name[0] == '#') layout_id = ms_layouts->id(m->layout);
}

// The sum is made in 64 bits, so that what exceeds 2^31-1 is noticed before it is narrowed.
static int round_up(int64_t n, int align) {
  n = (n + align - 1) / align * align;
  if (n > std::numeric_limits<int32_t>::max()) throw c_error(err_too_many_elements);
  return int(n);
}

void c_struct_desc::def_field(const std::string& name, const c_data* proto, unsigned super) {
  if (proto->type == c_data::UNDEFINED || !proto->is_defined()) throw c_error(err_undefined);

  // A new name must get the next number; any other means that the name is there already.
  const unsigned number = field_index.next_id;
  if (field_index.id(name) != number) throw c_error(err_name_defined, name);

  const c_data::s_type& type = c_data::ms_types[proto->type];
  const c_struct_desc* nested = proto->type == c_data::STRUCT ? c_data::ms_strucs->values[proto->kind] : nullptr;
  const int field_align = nested ? nested->align : type.align;
  const int offset = round_up(size, field_align);
  // Alignment 1 changes nothing: the call is only for the limit test.
  const int end = round_up(offset + int64_t(nested ? nested->size : type.size) * proto->nelem(), 1);

  align = std::max(align, field_align);
  size = end;
  if (super) {
    supers.push_back({super, offset});
    has_super = 1;
  }
  field_names.push_back(name);
  fields.emplace_back();
  fields.back().copy_data(*proto);
  fields.back().offset = offset;

  // Both flags start at 1 and can only be lost, here or through a nested structure.
  if (proto->type == c_data::STRING || (type.is_heap_ref && proto->is_scalar())) plain_copy = plain_init = 0;
  if (nested) {
    ++nested->uses;
    plain_copy &= nested->plain_copy;
    plain_init &= nested->plain_init;
  }
  if (type.is_heap_ref || (super && c_data::ms_strucs->values[super]->has_heap_refs)) has_heap_refs = 1;
  m_mangle.add(name, proto);
}

void c_struct_desc::def_end() {
  size = round_up(size, align);
  int end = size;
  // Backwards, each field reaches to the start of its successor, gaps included: offsets 0 and 8 in
  // 16 bytes give sizes 8 and 8, even if the first holds a single byte.
  for (size_t i = fields.size(); i-- > 0;) {
    fields[i].size = end - fields[i].offset;
    end = fields[i].offset;
  }
  if (name[0] != '#') layout_id = ms_layouts->id(m_mangle.layout);
  m_mangle = c_mangle();
  defined = true;
}

const c_struct_field& c_struct_desc::field(unsigned i) const {
  // A negative number arrives as a huge unsigned one and fails here too; the cast shows it as -1
  // again.
  if (i < fields.size()) return fields[i];
  throw c_error(err_range, "field " + std::to_string(int(i)) + ", last is " + std::to_string(int(fields.size()) - 1));
}

// Counts the fields alone, without alignment gaps, and descends into nested structures, so it can
// be less than size.
int64_t c_struct_desc::data_size() const {
  int64_t bytes = 0;
  for (const c_struct_field& field : fields) {
    const c_data& form = field.proto;
    bytes += form.nelem() * (form.type == c_data::STRUCT ? c_data::ms_strucs->values[form.kind]->data_size()
                                                          : int64_t(c_data::ms_types[form.type].size));
  }
  return bytes;
}

// The number stays taken: code may remember it.
void c_struct_desc::forget() {
  // Takes back what def_field counted, while the fields are still there to tell.
  for (const c_struct_field& field : fields)
    if (field.proto.type == c_data::STRUCT) --c_data::ms_strucs->values[field.proto.kind]->uses;
  *this = c_struct_desc("#");
}

}  // namespace tq
