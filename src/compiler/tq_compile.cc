// The compiler's doors: inputs come and go, units are compiled, and errors are reported with their place.
#include "compiler/tq_compile.h"
#include "compiler/tq_parser.h"
#include "core/tq_failure.h"
#include "session/tq_session.h"

namespace tq {

struct c_compiler::s_state {
  c_session* session;
  c_inputs inputs;
  int main_options = c_exec::alu;      // those of the main level stay in force
  c_parser* parser = nullptr;  // while something is being compiled

  explicit s_state(c_session* session) : session(session), inputs(session->input) {}

  template <class F> int run(F&& parse);
  void show_place(const c_parser& parser);
  void report(const c_error& error);
};

c_compiler::c_compiler(c_session* session) : m(new s_state(session)) {}
c_compiler::~c_compiler() = default;

void c_compiler::push_input(const std::string& text, c_input::e_input kind, e_mode mode) {
  m->inputs.push(text, kind, mode);
}
void c_compiler::pop_input() { m->inputs.pop(); }
c_input* c_compiler::input() const { return m->inputs.top(); }

void c_compiler::emit_lineno() {
  if (m->parser) m->parser->begin_line();
}

// ---- errors ----

// The line, unless it has just been typed, and marks under the last token.
void c_compiler::s_state::show_place(const c_parser& parser) {
  const c_input* input = inputs.top();
  if (input->kind != c_input::command || input->line_number) session->err->write_nl(input->last_line);
  session->err->write_nl(parser.marks());
}

void c_compiler::s_state::report(const c_error& error) {
  const c_spare_memory spare;
  const c_input* input = inputs.top();
  std::string text = "% Error: ";
  session->keep_error(error.code, text, error.print());
  text += c_error::ms_last;
  const c_exec* target = parser->target();
  if (target && target->kind == c_exec::kind_routine) text += " in " + target->name;
  if (input->kind != c_input::string) text += input->place();
  session->err->write_nl(text);
}

// Calls of the parser. Whatever happens, the inputs are afterwards as they were, and a routine with an error is left
// without code and variables.
template <class F>
int c_compiler::s_state::run(F&& parse) {
  struct s_scope {
    s_state& m;
    c_parser* outer;
    size_t depth;
    explicit s_scope(s_state& m, c_parser* p) : m(m), outer(std::exchange(m.parser, p)), depth(m.inputs.depth()) {}
    ~s_scope() {
      m.parser = outer;
      while (m.inputs.depth() > depth) m.inputs.pop();
      m.inputs.top()->continued = m.inputs.top()->verbatim = 0;  // an error may have left the middle of a statement
    }
  };
  c_parser parser(session, inputs);
  const s_scope scope(*this, &parser);
  try {
    return parse(parser) ? 0 : 1;
  } catch (const s_syntax_error& e) {
    show_place(parser);
    report(c_error(err_syntax, e.text));
  } catch (const c_error& e) {
    report(e);
  } catch (const std::bad_alloc&) {
    report(caught_error());
  }
  if (c_exec* target = parser.target(); target && target->kind == c_exec::kind_routine) target->reset();
  return 1;
}

// ---- units ----

int c_compiler::compile() {
  const bool is_line = m->inputs.mode() == main_level;
  return m->run([&](c_parser& parser) {
    if (is_line) parser.parse_line(m->session->command, &m->main_options);
    else parser.parse_file(0, "");
    return true;
  });
}

int c_compiler::compile_routine(int kind, const std::string& name) {
  return m->run([&](c_parser& parser) { return parser.parse_file(kind, name); });
}

int c_compiler::compile_into(c_exec* exec, bool* more) {
  const int failed = m->run([&](c_parser& parser) {
    int options = m->main_options;
    parser.parse_line(exec, &options);
    return true;
  });
  // The line stays with the input, which hands it over next.
  *more = !failed && m->inputs.top()->read_line(1, std::string());
  return failed;
}

}  // namespace tq
