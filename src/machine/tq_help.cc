/*
 * Turns values, structure definitions and the variables in scope into lines of text on a file
 * unit. help_values is the widest entry: given arguments, it finds a name for each and passes both
 * to print_data; without them it writes the traceback and then the variables of the running code
 * or the defined structures. print_data follows references and pointers to the value proper before
 * it looks at the type, and hands structures on to print_struct when a mode asks for that. The
 * small functions at the top only build the text of one value and write nothing.
 */
#include "machine/tq_help.h"
#include "convert/tq_convert.h"
#include "io/tq_io.h"
#include "machine/tq_state.h"
#include "session/tq_session.h"

namespace tq {

namespace {

std::string shown_name(const c_struct_desc* d) { return d->name[0] == '#' ? "<Anonymous>" : d->name; }

// Text of up to `longest` characters is shown whole. With 78 and 75, one of 79 characters becomes
// its first 75 and three dots, which again makes 78 between the quotes.
std::string quoted(const std::string& text, size_t longest, size_t kept) {
  return text.size() > longest ? "'" + text.substr(0, kept) + "...'" : "'" + text + "'";
}

std::string pointer_text(uint32_t id) { return id ? "<PtrHeapVar" + std::to_string(id) + ">" : "<NullPointer>"; }

std::string object_text(c_machine* machine, uint32_t id) {
  if (!id) return "<NullObject>";
  std::string text = "<ObjHeapVar" + std::to_string(id);
  // Validity is tested before the lookup, so a reference whose object is gone still gets a text:
  // its number without a structure name, as in <ObjHeapVar5>.
  if (machine->heap_valid(id, c_data::seg_obj)) {
    const c_data* object = machine->obj_addr(id, 0);
    if (object->type == c_data::STRUCT) text += "(" + object->get_struct_name() + ")";
  }
  return text + ">";
}

// Reads the data as the C++ type that with_type picks for the type code. Callers must have dealt
// with strings, heap references and structures before.
std::string number_text(const c_data* v) {
  std::string text;
  with_type(v->type, [&](auto e) { num_to_str(static_cast<const decltype(e)*>(v->data()), text, nullptr); });
  return text;
}

std::string field_text(const c_data& v) {
  // Comes before the switch because an array is described as a whole, whatever the type of its
  // elements.
  if (v.is_array()) return v.desc->get_desc();
  switch (v.type) {
    case c_data::STRING: return quoted(*v.value.sg, 78, 75);
    case c_data::POINTER: return pointer_text(uint32_t(v.value.pt.id));
    case c_data::OBJREF: return v.value.ob.id ? "<ObjHeapVar" + std::to_string(v.value.ob.id) + ">" : "<NullObject>";
    case c_data::STRUCT: return shown_name((*c_data::ms_strucs).values[v.kind]);
    case c_data::UNDEFINED: throw c_error(err_undefined);
    default: return number_text(&v);
  }
}

std::string padded(std::string text, size_t width) {
  if (text.size() < width) text.resize(width, ' ');
  return text;
}

}  // namespace

void print_data(c_machine* machine, c_file_unit* unit, const std::string& name, const c_data* value, int mode) {
  // The reference is copied into an s_data_ref because the un_ref that takes a cell would reset a
  // temporary, and here the value is only looked at.
  if (value->flags & c_data::REF) {
    s_data_ref r;
    r.kind = value->kind;
    if (r.kind == c_data::ref_heap) r.heap_id = value->heap_id;
    else r.cell = value->target;
    value = machine->un_ref(r);
  }
  if (value->flags & c_data::PTR) value = machine->ptr_addr(value->heap_id, 0);
  const char* const type = c_data::ms_types[value->type].name;
  if (value->flags & c_data::SEL) {
    unit->write(name + "\t");
    return;
  }
  if (value->flags & c_data::ASSOC) {
    unit->write_nl(name + "\tAssoc\t = " + std::to_string(value->value.file.unit) + "  " + type + " " + value->desc->get_desc());
    return;
  }
  if (mode && value->type == c_data::STRUCT) {
    print_struct(machine, unit, (*c_data::ms_strucs).values[value->kind], value, mode);
    return;
  }
  unit->write(name + "\t" + type + "\t = ");
  std::string text;
  if (value->type == c_data::STRUCT) text = "-> " + shown_name((*c_data::ms_strucs).values[value->kind]) + " ";
  if (value->is_array()) text += value->desc->get_desc();
  else if (!value->is_scalar()) text = "<undefined>";
  else if (value->type == c_data::STRING) text = quoted(*value->value.sg, 85, 82);
  else if (value->type == c_data::POINTER) text = pointer_text(uint32_t(value->value.pt.id));
  else if (value->type == c_data::OBJREF) text = object_text(machine, value->value.ob.id);
  else if (value->type != c_data::STRUCT) text = number_text(value);
  unit->write(text, 1);
  unit->write();
}

void print_struct(c_machine* machine, c_file_unit* unit, const c_struct_desc* desc, const c_data* value, int mode) {
  if (mode == 1) {
    if (desc->name[0] != '#' && !desc->hidden) unit->write(desc->name + "   ", 1);
    return;
  }
  unit->write_nl("** Structure " + shown_name(desc) + ", " + std::to_string(desc->fields.size()) +
                 " tags, length=" + std::to_string(desc->size));
  // The longest tag sets the column for all; padded never cuts a text, so long names stay
  // complete.
  size_t width = 0;
  for (const std::string& tag : desc->field_names) width = std::max(width, tag.size());
  for (unsigned i = 0; i < desc->fields.size(); ++i) {
    std::string text;
    if (value) {
      c_data field;
      value->get_field(i, &field);
      text = field_text(field);
    }
    unit->write_nl("   " + padded(desc->field_names[i], width) + "      " +
                   padded(c_data::ms_types[desc->fields[i].proto.type].name, 9) + "  " + text);
  }
}

namespace {

// The variables of a code object in the order of their names, from the running activation.
void print_variables(c_machine* machine, c_file_unit* unit, c_exec* exec, uint32_t kind_in_scope) {
  const int frame = machine->n_frames() - 1;
  for (const auto& [name, address] : exec->variable_table.names) {
    // An address holds the kind in its upper 32 bits and the place within that kind in the lower
    // 32.
    const uint32_t kind = uint32_t(address >> 32);
    if (kind == arch::kind_parent) continue;
    // The table is written from the view of `exec` itself. Its own variables must be readdressed
    // by the way in which the running code reaches them, while other kinds, such as common blocks,
    // mean the same from everywhere.
    const uint64_t here = c_exec::address(uint32_t(address), kind == arch::kind_variable ? kind_in_scope : kind);
    const c_data* v = machine->variable(frame, here);
    const std::string block = kind >= arch::kind_common ? " (" + machine->session->get_common(kind)->name + ")" : "";
    if (v) print_data(machine, unit, name + block, v, 0);
  }
}

void print_scope(c_machine* machine, c_file_unit* unit) {
  c_module* routine = nullptr;
  c_exec *command = nullptr, *execute = nullptr;
  c_exec* const current = machine->current();
  if (!current) return;
  machine->get_execs(current, &routine, &command, &execute);
  // How the running code reaches the two: as its own variables, its parent's or its links'.
  const bool in_execute = current == execute, in_routine = current == routine;
  // While EXECUTE code runs, the routine's variables are reached through link1 and the command's
  // through link2. While the routine itself runs, its own are kind_variable and the command's
  // kind_parent; for a running command it is the other way round.
  if (routine) print_variables(machine, unit, routine, in_execute ? arch::kind_link1 : in_routine ? arch::kind_variable : arch::kind_parent);
  if (command) print_variables(machine, unit, command, in_execute ? arch::kind_link2 : in_routine ? arch::kind_parent : arch::kind_variable);
}

}  // namespace

void help_values(c_machine* machine, c_file_unit* unit, int n, c_data** values, const arch::t_rcode* call, int mode) {
  if (n > 0) {
    for (int i = 0; i < n; ++i) {
      const bool by_place = !call || values[i]->segment == c_data::seg_sysvar;  // code sees those through references
      const std::string name = by_place ? machine->get_data_name(values[i]) : machine->get_arg_name(i + 1);
      print_data(machine, unit, name, values[i], mode);
    }
    return;
  }
  machine->print_traceback(unit, "At ");
  if (!mode) {
    print_scope(machine, unit);
    return;
  }
  const auto& structures = machine->session->structures.values;
  for (size_t i = 1; i < structures.size(); ++i)
    if (structures[i]->defined) print_struct(machine, unit, structures[i], nullptr, mode);
  if (mode == 1) unit->write();
}

}  // namespace tq
