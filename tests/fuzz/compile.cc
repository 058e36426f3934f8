// Feeds the compiler with any text, as a routine file, as a line and as the lines of EXECUTE. Nothing of it is run.
// tests/fuzz/run builds and starts this program, which is no part of the normal build.
#include <cstdlib>
#include "compiler/tq_compile.h"
#include "session/tq_getopt.h"
#include "session/tq_session.h"

using namespace tq;

// Compiles each input in four ways within one session that lives as long as the process, then
// walks the finished code to see that it holds together. A broken rule ends in abort(), which the
// fuzzer reports as a crash. The session is renewed now and then, so routines of earlier inputs
// stay in its tables for a while and are checked again.
static c_session* start() {
  c_session::ms_options = new c_getopt("", "output=,print", {});
  c_session::ms_tqdir = "/nowhere";
  c_session* session = new c_session;
  c_data* path = session->get_sysvar("PATH");
  path->access = 0;
  path->set_sg("");
  return session;
}

// Finished code names cells that exist, and its jumps lead to instructions.
class c_checker : public c_code_dump {
public:
  // Construction does the whole check. The first pass marks where instructions start, so that the
  // second can judge jumps forward as well as back: lengths 3 and 2 mark cells 0 and 3, and a jump
  // to 4 aborts. The second also requires that the operands walked add up to the length in the
  // code.
  explicit c_checker(c_exec* exec) : m_exec(exec), m_starts(exec->pcode.size()) {
    const arch::t_pcode* code = exec->pcode.data();
    for (size_t at = 0; at < m_starts.size(); at += code[at].word1) m_starts[at] = true;
    for (size_t at = 0, n; at < m_starts.size(); at += n) {
      n = walk(code, at);
      require(n == code[at].word1);
    }
  }
  void do_label(size_t at, size_t) override {
    const size_t label = m_exec->pcode[at].word0;
    // A jump to just behind the last cell is refused too.
    require(label < m_starts.size() && m_starts[label]);
  }
  void do_var(size_t at) override {
    const auto [slot, kind] = m_exec->pcode[at];
    if (kind == arch::kind_constant) require(slot < m_exec->constants.size());
    else if (kind == arch::kind_temporary) require(slot < m_exec->temporaries.size());
    else if (kind == arch::kind_variable) require(slot < m_exec->variables.size());
    else if (kind == arch::kind_link2) require(slot < m_exec->link2->variables.size());
    else require(kind);
  }

private:
  static void require(bool holds) {
    if (!holds) abort();
  }
  c_exec* m_exec;
  std::vector<bool> m_starts;
};

// Calls compile with the text as the only input.
template <class F>
static void with_input(c_session* session, const std::string& text, c_compiler::e_mode mode, F&& compile) {
  session->compiler->push_input(text, c_input::string, mode);
  const c_input* input = session->compiler->input();
  compile();
  // The compiler has to take off every input it pushed itself and leave this one on top, or the
  // pop below would remove the wrong one.
  if (session->compiler->input() != input) abort();
  session->compiler->pop_input();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static c_session* session = start();
  static int runs = 0;
  if (++runs % 2000 == 0) {
    session->reset();
    session->init();
  }
  const std::string text(reinterpret_cast<const char*>(data), size);
  c_compiler* compiler = session->compiler;
  with_input(session, text, c_compiler::routine_file, [&] { compiler->compile(); });
  with_input(session, text, c_compiler::routine_file, [&] { compiler->compile_routine(arch::call_pro, "P"); });
  with_input(session, text, c_compiler::main_level, [&] { compiler->compile(); });
  for (c_exec* exec : {static_cast<c_exec*>(session->main_module), session->main_exec}) c_checker check(exec);
  for (auto* table : {&session->functions, &session->procedures})
    for (c_prog* routine : table->values)
      if (routine->cls == c_prog::routine) c_checker check(static_cast<c_module*>(routine));
  with_input(session, text, c_compiler::main_level, [&] {
    for (bool more = true; more;) {
      more = false;
      // Each round gets a fresh unit, checked before it goes; a nonzero result or no further text
      // ends the loop.
      c_command unit(nullptr);
      unit.kind = c_exec::kind_execute;
      unit.mode = c_exec::linked;
      unit.link1 = session->main_module;
      unit.link2 = session->main_exec;
      if (compiler->compile_into(&unit, &more)) break;
      c_checker check(&unit);
    }
  });
  return 0;
}
