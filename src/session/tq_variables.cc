// Common blocks, and all values from which heap variables are reached.
#include "session/tq_modules.h"
#include "session/tq_session.h"
#include "widgets/tq_widget.h"

namespace tq {

// Creates common blocks on demand by name, finds them again by number, and shows a visitor the
// session's values that can lead to the heap. A block's number is its index in the table plus the
// first number, so blocks must keep their places.
static constexpr unsigned first_common_id = c_data::seg_common;

c_common* c_session::get_common(const std::string& name) {
  unsigned index;
  if (!commons.has(name, &index))
    index = commons.add(name, new c_common(unsigned(commons.values.size()) + first_common_id, name));
  return commons.values[index];
}

c_common* c_session::get_common(unsigned id) {
  // A number below the first one wraps round to a huge index and fails the same test as one past
  // the end.
  const unsigned index = id - first_common_id;
  return index < commons.values.size() ? commons.values[index] : nullptr;
}

// The machine adds what it holds itself: frames, arguments and temporaries.
void c_session::heap_roots(const std::function<void(const c_data&)>& visit) {
  const auto visit_all = [&](const c_fixed_vector<c_data>& values) {
    for (const c_data& value : values) visit(value);
  };
  for (const c_common* block : commons.values) visit_all(block->values);
  visit_all(sysvars);
  for (const auto* table : {&functions, &procedures})
    for (const c_prog* entry : table->values)
      if (entry->cls == c_prog::routine) visit_all(static_cast<const c_module*>(entry)->variables);
  visit_all(main_exec->variables);
  for (const c_data* value : module_variables()) visit(*value);
  for (const auto& widget : widgets().list) {
    visit(widget->uvalue);
    visit(widget->value);
  }
}

}  // namespace tq
