// The interface library of loadable modules, which keeps them apart from the system's own data structures.
#include "tqx/tqx.h"

#include "session/tq_find_routine.h"
#include "session/tq_modules.h"
#include "session/tq_session.h"

using tq::c_data;

// Called once with the session when the library is loaded; everything here comes with the call of a routine.
extern "C" void tqx_init(tq::c_session*) {}

namespace tqx {

void error(const std::string& message) { throw tq::c_error(tq::err_message, message); }

bool value::defined() const { return m_cell && m_cell->is_defined(); }

// The reading functions fetch the cell here, so that a missing or undefined argument ends in an
// error with its position before its data is touched.
c_data* value::source() const {
  if (!m_cell) throw tq::c_error(tq::err_undefined, m_position);
  m_cell->check_def(m_position);
  return m_cell;
}

// The result has position 0; an argument must be a variable to be written.
c_data* value::target() const {
  if (!m_cell) throw tq::c_error(tq::err_named_variable, m_position);
  // A module's own variable has position 0 too and likewise skips this test.
  if (m_position) m_cell->check_var(m_position);
  return m_cell;
}

// Questions about a value, unlike the reading functions, give 0 or an empty shape for an argument
// that is missing or undefined, so a routine can ask before it reads.
int value::type() const { return defined() ? c_data::ms_types[m_cell->type].code : 0; }

int value::size() const { return defined() ? m_cell->nelem() : 0; }

std::vector<int> value::shape() const {
  // A scalar also gives no extents, and make() turns such an empty shape back into a scalar.
  if (!defined() || !m_cell->is_array()) return {};
  const tq::c_array_desc* d = m_cell->desc;
  return {d->dims.begin(), d->dims.begin() + d->ndim};
}

double value::number() const {
  // Tested first, so that an array is refused before all of its elements are converted.
  source()->check_scalar(m_position);
  return numbers()[0];
}

std::vector<double> value::numbers() const {
  const c_data* v = source();
  v->check_numstr(m_position);
  std::vector<double> out(v->nelem());

  // A structure id follows each type; numbers and text have none, so both are 0.
  c_data::cvt(int(out.size()), v->type, 0, v->data(), c_data::DOUBLE, 0, out.data());
  return out;
}

std::string value::text() const {
  const c_data* v = source();
  v->check_scalar(m_position);
  v->check_sg(m_position);
  // The text is copied, so it stays valid when the variable changes later.
  return *v->value.sg;
}

const void* value::elements(int type) const {
  const c_data* v = source();
  // The pointer leads to the cell's own storage, so nothing can be converted here and the type is
  // tested instead.
  v->check_type(c_data::get_type_public(type));
  return v->data();
}

void value::set(int32_t number) const { target()->set_i4(number); }
void value::set_long64(int64_t number) const { target()->set_i8(number); }
void value::set(double number) const { target()->set_f8(number); }
void value::set(const std::string& text) const { target()->set_sg(text); }

void* value::make(int type, const std::vector<int>& shape) const {
  c_data* v = target();
  const c_data::e_type t = c_data::get_type_public(type);
  if (!shape.empty()) {
    v->create_array(t, unsigned(shape.size()), shape.data(), c_data::zero);
    return v->data();
  }
  v->create_scalar(t, 0);
  // An array is cleared by create_array, a scalar here. Text is left out, as its value is a string
  // object reached through sg, which must not be overwritten.
  if (t != c_data::STRING) v->value.word[0] = v->value.word[1] = 0;
  return v->data();
}

int arguments::count() const { return m_call.count; }
value arguments::operator[](int i) const { return value(m_call.arg(i), tq::s_arg::pos(i)); }
value arguments::key(int i) const { return value(m_call.key(i), tq::s_arg::key_pos(i)); }
value arguments::result() const { return value(m_call.result, 0); }

// ---- calls of routines ----

variable::variable() : value(new c_data(c_data::seg_module), 0) { tq::module_variables().insert(cell()); }
variable::~variable() {
  // The cell leaves the set first, so that the set never holds a deleted one.
  tq::module_variables().erase(cell());
  delete cell();
}

static bool run(const std::string& name, int kind, std::initializer_list<value> arguments,
                std::initializer_list<keyword> keywords, c_data* result) {
  std::vector<c_data*> cells, key_cells;
  std::vector<std::string> key_names;
  for (const value& v : arguments) {
    // A missing positional argument cannot be left out, as those after it would move up a place.
    if (!v.cell()) throw tq::c_error(tq::err_undefined);
    cells.push_back(v.cell());
  }
  for (const keyword& k : keywords) {
    // Skipped before either list grows: cell k and name k must belong together.
    if (!k.given.cell()) continue;
    key_cells.push_back(k.given.cell());
    key_names.push_back(tq::upper(k.name));
  }
  return tq::g_session->machine->call_module(tq::find_routine(tq::upper(name), kind), int(cells.size()), cells.data(),
                                             int(key_cells.size()), key_cells.data(), result, key_names);
}

bool call_function(const std::string& name, std::initializer_list<value> arguments, const value& result,
                   std::initializer_list<keyword> keywords) {
  return run(name, tq::arch::call_fun, arguments, keywords, result.cell());
}

bool call_procedure(const std::string& name, std::initializer_list<value> arguments,
                    std::initializer_list<keyword> keywords) {
  return run(name, tq::arch::call_pro, arguments, keywords, nullptr);
}

}  // namespace tqx
