// Structure constructors: {NAME}, {NAME, values or tags} and {tags}, with the classes that they inherit.
#include <algorithm>
#include "session/tq_session.h"
#include "subscript/tq_access.h"

namespace tq {

// The fields of a definition that is being gathered.
struct s_fields {
  std::vector<std::string> names;
  std::vector<const c_data*> protos;
  std::vector<unsigned> supers;  // the class whose first field this is, else 0

  // Appends to all three lists, so that one index means the same field in each. Only the pointer
  // to a prototype is kept, so the value behind it must live until the definition is made.
  void add(const std::string& name, const c_data* proto, unsigned super = 0) {
    names.push_back(name);
    protos.push_back(proto);
    supers.push_back(super);
  }
};

static unsigned find_class(c_machine* machine, const std::string& name) {
  const unsigned id = machine->find_struct(name, false);
  if (!id) throw c_error(err_struct_not_defined, name);
  return id;
}

// An item of a constructor, three units: how it is written, its name, its value.
struct s_item {
  enum e_kind : uint32_t { value, tag, inherits };
  const arch::t_rcode* units;

  uint32_t kind() const { return units[0].word0; }
  const std::string& name() const { return *units[1].name; }
};

class c_constructor {
public:
  c_constructor(c_machine* machine, const arch::t_rcode* pc, c_data** values, int n)
      : m_machine(machine), m_pc(pc), m_values(values), m_n(n) {}

  unsigned define(const std::string& name);
  unsigned anonymous();
  void fill(c_data* result);

private:
  // Four units come before the items and each item takes three, so item 2 starts at unit 10.
  // construct() works out the same position by itself, and both must change together.
  s_item item(int i) const { return {m_pc + 4 + 3 * i}; }
  bool fits(const c_struct_desc& desc) const;

  c_machine* m_machine;
  const arch::t_rcode* m_pc;
  c_data** m_values;
  int m_n;
};

unsigned c_constructor::define(const std::string& name) {
  s_fields fields;
  for (int i = 0; i < m_n; ++i) {
    if (item(i).kind() == s_item::value) throw c_error(err_struct_not_defined, name);
    if (item(i).kind() == s_item::tag) {
      fields.add(item(i).name(), m_values[i]);
      continue;
    }
    const unsigned super = find_class(m_machine, item(i).name());
    const c_struct_desc& desc = *m_machine->session->structures.values[super];
    // Inherited fields are laid out flat among the others, and only the first one carries the id
    // of the class: a class 7 with three fields adds the supers 7, 0, 0.
    for (size_t k = 0; k < desc.fields.size(); ++k)
      fields.add(desc.field_names[k], &desc.fields[k].proto, k ? 0 : super);
  }
  return m_machine->session->define_struct(name, fields.names, fields.protos, fields.supers);
}

// Whether the values have the types and shapes of the fields.
bool c_constructor::fits(const c_struct_desc& desc) const {
  // The counts must agree first, as the loop uses one index for items and fields. Names are not
  // compared, and an item that inherits never fits.
  if (desc.fields.size() != size_t(m_n)) return false;
  for (int i = 0; i < m_n; ++i) {
    const c_data &v = *m_values[i], &proto = desc.fields[i].proto;
    if (item(i).kind() != s_item::tag || v.type != proto.type || v.is_array() != proto.is_array()) return false;
    if (v.type == c_data::STRUCT && v.kind != proto.kind) return false;
    if (v.is_array() && !v.desc->same_extents(*proto.desc)) return false;
  }
  return true;
}

// A constructor in a loop makes the same structure each time. The instruction remembers it, so that it need not be
// looked up by its long name.
unsigned c_constructor::anonymous() {
  uint64_t& id = const_cast<arch::t_rcode*>(m_pc)[2].cache;
  // The id holds only while the values fit: if a value is an integer in one pass and a double in
  // the next, the structure is defined anew. 0 means that nothing is remembered yet.
  if (id && fits(*m_machine->session->structures.values[id])) return unsigned(id);
  m_machine->session->forget_structs();
  id = define(std::string());
  return unsigned(id);
}

void c_constructor::fill(c_data* result) {
  const c_struct_desc& desc = *m_machine->session->structures.values[result->kind];
  // Items and fields are counted apart, as an inherited class is one item but many fields: after a
  // leading class with three fields, the next item goes to field 3.
  unsigned field = 0;
  for (int i = 0; i < m_n; ++i) {
    if (item(i).kind() == s_item::inherits) {
      field += unsigned(m_machine->session->structures.values[find_class(m_machine, item(i).name())]->fields.size());
      continue;
    }
    const auto& tags = desc.field_names;
    // A tag must name the very field whose turn it is, while a bare value goes by position alone.
    // The range test comes first, as tags[field] would otherwise read past the end.
    if (item(i).kind() == s_item::tag && (field >= desc.fields.size() || tags[field] != item(i).name())) {
      const bool is_known = std::find(tags.begin(), tags.end(), item(i).name()) != tags.end();
      throw c_error(err_invalid_tag, item(i).name() + ". " + desc.name +
                                         (is_known ? " has it in another place" : " is defined without it") +
                                         ", .reset_session forgets " + desc.name);
    }
    result->set_field(field++, m_values[i]);
  }
}

void construct(c_machine* machine, const arch::t_rcode* pc, c_data** ops, int n_ops) {
  const int n = n_ops - 1;
  const bool named = pc->word0 != op_struct_anon;
  for (int i = 0; i < n; ++i) {
    if (pc[4 + 3 * i].word0 == s_item::inherits) continue;
    if (ops[i]->is_meta()) ops[i] = machine->un_meta(ops[i], i + 1);
    ops[i]->check_def(i + 1);
  }

  c_constructor constructor(machine, pc, ops, n);
  unsigned id = named ? machine->find_struct(*pc[2].name, false) : constructor.anonymous();
  if (!id) {
    if (n == 0) throw c_error(err_struct_not_defined, *pc[2].name);
    id = constructor.define(*pc[2].name);
  }

  // Built apart and assigned when complete, so that an error in filling leaves the result as it
  // was, and a value may come from the variable that is assigned to.
  c_data value(c_data::seg_temp);
  value.create_struct(id);
  constructor.fill(&value);
  c_data* result = ops[n];
  if (result->is_meta()) result = machine->un_ref_ptr(result, n_ops);
  result->assign(&value);
  for (int i = 0; i < n; ++i) ops[i]->reset_if_tmp(result);
}

}  // namespace tq
