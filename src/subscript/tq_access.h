// What the subscript instructions and pending selections have in common: elements, records of files and tags reached
// from a variable.
#pragma once
#include <memory>
#include "machine/tq_machine.h"
#include "subscript/tq_subscript.h"

namespace tq {

void set_place(c_data* sel, const s_data_ref& r, const s_place& place);

struct s_list_deleter {
  void operator()(c_select_list* l) const { c_select_list::free(l); }
};
using t_list = std::unique_ptr<c_select_list, s_list_deleter>;

// An element in the memory of a variable.
struct s_element {
  c_data::e_type type;
  unsigned sid;
  unsigned char* at;
};

// The instructions of structure constructors.
void construct(c_machine* machine, const arch::t_rcode* pc, c_data** ops, int n_ops);

class c_access {
public:
  explicit c_access(c_machine* machine) : m_machine(machine) {}

  // The number of the element at scalar subscripts in a value of this shape; -1: there is none.
  static int64_t number(const c_data* form, unsigned n, const int32_t* sub);
  static unsigned char* element(c_data* base, unsigned n, const int32_t* sub);
  static void read_element(const c_data* base, const unsigned char* element, c_data* result);
  static void store_element(const s_element& to, const c_data* value);

  // The result may be neither the base nor an index list.
  void read(c_data* base, const t_subscripts& subs, c_data* result);
  void store(c_data* base, t_subscripts& subs, c_data* value);

  // The structure behind a structure value or a reference to an object.
  c_data* structure(c_data* v);
  // The structures in which a place lies: what the base holds now must be what the place was found in.
  c_data* holder(const s_place& place, c_data* base);
  // The field that a tag instruction means in structures of this id; tests the access to objects.
  unsigned field(const arch::t_rcode* site, unsigned sid, bool is_object, int32_t index);
  static void read_field(c_data* structure, unsigned field, c_data* result);
  static void read_form(c_data* structure, unsigned field, c_data* result);  // the same without an array's elements
  // An array of one element is stored like a scalar, as subscripts do.
  static void store_field(c_data* structure, unsigned field, const c_data* value);

  c_data* base(const s_data_ref& r);
  c_view view(const c_select_list& list);
  // The list of a selection that goes on; the cell gives it up.
  t_list take_list(c_data* selection);
  t_list start_list(const s_data_ref& base);
  // The single structure that a selection means, from which a tag leads on; 0 where the access takes the long way.
  unsigned single_structure(const c_data* selection, s_place& place);
  void read_place(c_data* selection, c_data* base, c_data* result);
  void store_place(c_data* selection, c_data* base, const c_data* value);

  // Elements of temporaries and constants cannot be stored.
  static void check_target(const c_data* base);

private:
  void apply_tag(c_view& view, const c_select& level);

  c_machine* m_machine;
};

// The result of f in a cell that it also reads: built aside and moved in.
template <class F>
void build(c_data* result, bool aside, F&& f) {
  if (!aside) return f(result);
  c_data value(c_data::seg_temp);
  f(&value);
  result->assign(&value);
}

}  // namespace tq
