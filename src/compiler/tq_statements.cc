// Statements, routines and whole units.
#include <utility>
#include "compiler/tq_parser.h"
#include "session/tq_find_routine.h"
#include "session/tq_session.h"

namespace tq {

// ---- units ----

void c_parser::start_unit(c_exec* target, int options) {
  // The generator must exist before begin_line, which marks the first line in it. What the last
  // unit left in unfound and m_misfit is dropped, so that it can't turn up in messages about this
  // one.
  m_gen = std::make_unique<c_generator>(m_session, target, options);
  target->unfound.clear();
  m_misfit.clear();
  begin_line();
}

void c_parser::begin_line() {
  // Lines also begin between units, where routine and main_program have reset the generator. Then
  // there is no code to mark.
  if (m_gen) m_gen->mark_line(m_inputs.top()->line_number);
}

// options goes in and out: the generator starts with the caller's value, and what COMPILE_OPT may
// have changed is handed back at the end. If a syntax error is thrown on the way, the caller's
// value stays as it was. An empty line skips the statements but is still finished as a unit.
void c_parser::parse_line(c_exec* target, int* options) {
  start_unit(target, *options);
  if (peek().code == tok_pro || peek().code == tok_function)
    throw s_syntax_error{"routines are compiled from files, with .compile or .run"};
  if (peek().code != tok_eof) {
    statements();
    expect(tok_unit_end);
  }
  m_gen->finish(m_inputs.top());
  *options = m_gen->options;
}

// Routines, included files and declarations come first, main programs behind them.
bool c_parser::parse_file(int kind, const std::string& name) {
  // With kind 0 the whole file is compiled. Otherwise reading stops behind the routine of that
  // kind and name, and a main program met before it gives false. The end of the input gives true
  // in both cases, so true alone does not tell that the routine was met.
  for (;;) {
    switch (peek().code) {
      case tok_eof: return true;
      case tok_pro: case tok_function: {
        const int found = take().code == tok_pro ? arch::call_pro : arch::call_fun;
        const std::string routine_name = routine(found);
        // The kind is compared too, because a function and a procedure may share a name.
        if (found == kind && routine_name == name) return true;
        break;
      }
      case tok_include: include(take().text); expect('\n'); break;
      case tok_forward_function: forward_functions(); expect('\n'); break;
      default:
        if (kind) return false;
        // Several main programs may follow one another, but behind the first one a routine is
        // refused.
        while (peek().code != tok_eof) {
          if (peek().code == tok_pro || peek().code == tok_function)
            unexpected("routines stand before the main program");
          main_program();
        }
        return true;
    }
  }
}

void c_parser::main_program() {
  start_unit(m_session->main_module, c_exec::alu);
  // Just a plain END closes the program. Another END word begins no statement, so
  // statement_or_none leaves it and expect('\n') reports it.
  while (peek().code != tok_end) {
    statement_or_none();
    expect('\n');
  }
  take();
  expect('\n');
  m_gen->finish(m_inputs.top());
  // Without a generator begin_line does nothing until the next unit starts, so lines between units
  // leave no marks in finished code.
  m_gen.reset();
}

std::string c_parser::routine(int kind) {
  // Attributes of the routine mean nothing to this system.
  if (take_if('(')) {
    do expect_name();
    while (take_if(','));
    expect(')');
  }
  const std::string name = method_name();
  c_module* target = kind == arch::call_fun ? m_session->get_usr_fun(m_session->add_usr_fun(name))
                                            : m_session->get_usr_pro(m_session->add_usr_pro(name));
  start_unit(target, c_exec::alu);
  // SELF is added before the written parameters and so takes the first place. A method call puts
  // the object in front of its argument list to match.
  if (target->is_method) {
    ++m_session->n_methods;
    m_gen->add_parameter("SELF", "");
  }
  if (peek().code == '(') {
    const std::string head = (kind == arch::call_fun ? "FUNCTION " : "PRO ") + name;
    unexpected("parameters stand without parentheses: " + head + (peek(1).code == ')' ? "" : ", x"));
  }
  while (take_if(',')) parameter();
  expect('\n');
  // Must stand between the last parameter and the first statement.
  m_gen->end_header();
  while (peek().code != tok_end) {
    statement_or_none();
    expect('\n');
  }
  take();
  expect('\n');
  m_gen->finish(m_inputs.top());
  m_gen.reset();
  return name;
}

void c_parser::parameter() {
  // Read before expect_name takes the token, since the flag belongs to the token and not to the
  // name.
  const bool is_reserved = peek().reserved;  // only keywords may be called so
  const std::string name = expect_name();
  if (!take_if('=')) {
    if (is_reserved) throw c_error(err_syntax, "reserved word");
    return m_gen->add_parameter(name, "");
  }
  if (const char* word = c_scanner::reserved_word(peek().code)) unexpected(std::string("reserved word: ") + word);
  if (peek().code != tok_name) unexpected("a keyword has no default value: " + name + "=" + lower(name));
  // For "COLOR=c" the variable C comes first and the keyword COLOR second. A positional parameter
  // has an empty keyword instead.
  m_gen->add_parameter(expect_name(), name);
}

// The file's lines take the place of this one.
void c_parser::include(const std::string& text) {
  constexpr size_t most_files = 100;
  const std::string blanks = " \t\r\v";
  // The name ends at the first blank or semicolon, so "defs.inc ; constants" gives "defs.inc".
  // When neither is found both searches give npos, and the whole text is taken.
  const std::string name = text.substr(0, std::min(text.find_first_of(blanks), text.find(';')));
  if (name.empty()) throw c_error(err_empty_string);
  // Also stops a file that includes itself, directly or through others.
  if (m_inputs.depth() > most_files) throw c_error(err_operation_failed, "too many included files");
  std::string path = m_session->file_find(name, c_session::not_fatal, "");
  // The name is tried as written first, without an error, and then in lower case. A failure is
  // fatal just in the second search.
  if (path.empty()) path = m_session->file_find(lower(name), c_session::fatal, "");
  m_inputs.push(path, c_input::file, c_compiler::routine_file);
}

std::vector<std::string> c_parser::names() {
  std::vector<std::string> names{expect_name()};
  while (take_if(',')) {
    if (peek().reserved) throw c_error(err_syntax, "reserved word");
    names.push_back(expect_name());
  }
  return names;
}

void c_parser::forward_functions() {
  // The word is taken here, so callers may look at it but must not take it themselves.
  expect(tok_forward_function);
  for (const std::string& name : names()) m_session->forward_fun(name);
}

// ---- sequences ----

void c_parser::statements() {
  do statement_or_none();
  while (take_if('\n'));
}

void c_parser::statement_or_none() {
  // A whole statement follows, not the single one behind THEN or DO, so no END word belongs to it.
  m_single = 0;
  // One statement may have several labels, as in "a: b: x = 1". The colon is looked up before the
  // name is taken, as the name may also begin an assignment or a call.
  while (peek().code == tok_name && peek(1).code == ':') {
    m_gen->place(m_gen->named_label(take().text));
    take();
  }
  // The result is dropped on purpose: an empty statement is allowed, and a token that begins none
  // is left for the caller's expect to report.
  statement();
}

void c_parser::needs_lines() {
  // At the main level a line ends with tok_unit_end, behind which nothing more of the unit comes.
  // "begin & x = 1 & end" on one line passes, as "&" is an ordinary separator.
  if (peek().code == tok_unit_end) throw s_syntax_error{"a block of several lines belongs into a file for .run"};
}

// Any of the words that end a block will do. One that names another block is worth a word when an END is missing.
void c_parser::block(int end) {
  const int line = m_inputs.top()->line_number;
  take();
  needs_lines();
  // While the block is open, its entry tells the hints about slips which word would close it and
  // where it began.
  m_blocks.push_back({end, line});
  do {
    statement_or_none();
    expect('\n');
  } while (!is_end(peek().code));
  const int found = take().code;
  m_blocks.pop_back();
  // Kept after the block is gone, so that an ELSE on the next line can be recognized as that of an
  // IF even when a plain END closed the block.
  m_closed = end;
  // A wrong word such as ENDFOR for an IF is accepted but noted. The first one is kept, since
  // later ones tend to follow from it.
  if (found != tok_end && found != end && m_misfit.empty())
    m_misfit = std::string("; ") + c_scanner::reserved_word(found) + " in line " +
               std::to_string(m_inputs.top()->line_number) + " ends the BEGIN of line " + std::to_string(line);
}

// end: the word besides END that may close it when it is a block.
void c_parser::must_be_statement(int end) {
  // m_end hands the closing word to the statement call below, which takes it at once. It must be
  // set right before that call.
  m_end = end;
  // A body that starts with BEGIN has a block of its own to end, so no END word counts as a stray
  // one of a single statement.
  const int single = peek().code == tok_begin ? 0 : end;
  m_single = single;
  if (!statement()) unexpected();
  // Nested statements have changed m_single meanwhile. In "if a then for i = 0, 9 do x = 1 endif"
  // the inner loop leaves ENDFOR there, but what follows must be judged by ENDIF.
  m_single = single;
}

// False when no statement begins here.
bool c_parser::statement() {
  const c_depth depth(this);
  // Read and reset in one step, so that statements nested in this one don't inherit its closing
  // word.
  const int end = std::exchange(m_end, tok_end);
  m_gen->begin_statement();
  switch (peek().code) {
    case tok_begin: block(end); break;
    case tok_if: if_statement(); break;
    case tok_for: for_statement(); break;
    case tok_while: while_statement(); break;
    case tok_repeat: repeat_statement(); break;
    case tok_case: branches(false); break;
    case tok_switch: branches(true); break;
    case tok_goto:
      take();
      expect(',');
      m_gen->go_to(expect_name());
      break;
    case tok_on_ioerror:
      take();
      expect(',');
      m_gen->on_ioerror(expect_name());
      break;
    case tok_break: take(); m_gen->leave_block(); break;
    case tok_continue: take(); m_gen->next_turn(); break;
    case tok_common: {
      take();
      const std::vector<std::string> list = names();
      if (!ends_statement(peek().code)) unexpected('\n');  // before the block exists, whose size then stays
      m_gen->common(list);
      break;
    }
    case tok_compile_opt: take(); m_gen->compile_options(names()); break;
    case tok_forward_function: forward_functions(); break;
    case tok_include:
      // At the main level a file can't be included in the midst of a line's statements, so the
      // token is refused.
      if (m_inputs.mode() == c_compiler::main_level) unexpected();
      include(take().text);
      break;
    case tok_inc: case tok_dec: {
      const int op = take().code == tok_inc ? op_inc : op_dec;
      s_operand target = target_operand();
      m_gen->step(target, op);
      break;
    }
    case tok_name: case tok_sysname: case '(': case '*': case '`': assignment_or_call(); break;
    default: return false;
  }
  m_gen->end_statement();
  return true;
}

// Decides whether a name begins a target or a procedure call: behind "x" one of these makes it
// "x[0] = 1", "x.a = 1", "x++" or "o->p", and anything else makes it a call.
static bool continues_target(int code) {
  switch (code) {
    case '(': case '[': case '.': case '=': case tok_arrow: case tok_assign_op: case tok_inc: case tok_dec: return true;
    default: return false;
  }
}

static bool begins_argument(int code) {
  return code == tok_name || code == tok_sysname || code == tok_number || code == tok_string || code == '-';
}

// ELSE and UNTIL are included, since a single statement may stand right before them, as in "if a
// then x = 1 else x = 2". Code 0, for tokens not known, is not an end.
bool ends_statement(int code) {
  switch (code) {
    case '\n': case tok_unit_end: case tok_eof: case tok_else: case tok_until: return true;
    default: return false;
  }
}

// A variable of the same name hides the procedure.
bool c_parser::is_procedure(const std::string& name) { return m_session->has_pro_code(name) && !is_variable(name); }

// Whether a procedure has code, stands further down in the file, or has a file of its own.
bool c_parser::exists_procedure(const std::string& name) {
  // The tests run from cheap to expensive, and files are searched just when the session has no
  // code for the name. The current file is searched while a routine is compiled, as the procedure
  // may stand further down.
  const auto is_in = [&](const std::string& path) { return routines_in(path, "PRO").count(name) > 0; };
  return m_session->has_pro_code(name) || (m_gen->exec()->cls == c_prog::routine && is_in(m_inputs.top()->path)) ||
         is_in(m_session->file_find(lower(name) + ".pro", c_session::not_fatal, ""));
}

// Whether the statement is a procedure's name with its arguments in parentheses.
bool c_parser::is_called_like_function() {
  // The name and "(" must touch: "print(x)" is a call as of a function, while "print (x)" is left
  // to lacks_first_comma.
  if (peek().code != tok_name || peek(1).code != '(' || peek().end != peek(1).start) return false;
  // If a function of that name has code, the text may be meant as a value, and nothing is certain.
  if (!is_procedure(peek().text) || m_session->has_fun_code(peek().text)) return false;
  int depth = 0;
  for (int i = 1;; ++i) {
    const int code = peek(i).code;
    // The parenthesis that brings depth back to 0 closes the list. "foo(1)" then ends the
    // statement, while "foo(1) = 2" goes on and is a target.
    if (code == '(') ++depth;
    else if (code == ')' && !--depth) return ends_statement(peek(i + 1).code);
    else if (ends_statement(code)) return false;
  }
}

// Whether the statement is a procedure's name with its first argument in brackets, as in print [1, 2].
bool c_parser::lacks_first_comma() {
  // In "print [1, 2], x" the bracket closes at token 5 and the comma behind it is token 6. Without
  // a closed bracket end is -1 and behind stays 0, which gives false.
  const int end = (peek(1).code == '(' || peek(1).code == '[') && is_procedure(peek().text) ? closing(1) : -1;
  const int behind = end < 0 ? 0 : ahead(end + 1);
  return behind == ',' || ends_statement(behind);
}

// The value of an expression becomes that of a variable. Each branch of a choice stores its own, so that
// a = c ? x : [a, y] adds to a as a = [a, y] does.
void c_parser::store(const s_operand& variable) {
  // store calls itself for both branches, so "a ? x : b ? y : z" nests to the right, and the depth
  // is counted for each level.
  const c_depth depth(this);
  s_operand target = variable, value = peek().code == '{' ? structure() : logical();
  // Without a "?" this is a plain assignment, for which -1 stands in place of an opcode.
  if (!take_if('?')) return m_gen->assign(target, -1, value);
  const unsigned otherwise = m_gen->new_label(), end = m_gen->new_label();
  // A false condition leads to the second store. The first one is followed by a jump to the end,
  // without which both values would be stored in turn.
  m_gen->jump_if_false(value, otherwise);
  store(variable);
  expect(':');
  m_gen->jump(end);
  m_gen->place(otherwise);
  store(variable);
  m_gen->place(end);
}

static std::string without_parentheses(const std::string& procedure, bool has_arguments) {
  return "procedures are called without parentheses: " + procedure + (has_arguments ? ", x" : "");
}

// Checks for common slips come first, while the tokens are still ahead and can be looked at
// freely. Then a name that no target sign follows is a procedure call; everything else is read as
// a target, and the token behind it decides between an assignment, a step and a method call.
void c_parser::assignment_or_call() {
  std::vector<s_argument> list;
  if (is_called_like_function()) unexpected(without_parentheses(peek().text, peek(2).code != ')'));
  if (peek().code == tok_name && !continues_target(peek(1).code)) {
    const std::string name = take().text;
    if (take_if(',')) {
      arguments(list, false);
      if (!ends_statement(peek().code)) unexpected(',');
    } else if (begins_argument(peek().code) && !is_variable(name)) {
      // "print x" lands here. If a procedure of that name can be found the comma is missing,
      // otherwise the name itself is wrong.
      unexpected((exists_procedure(name) ? "a comma is missing behind " : "there is no procedure ") + name);
    } else if (!ends_statement(peek().code)) {
      if (name == "TQ" && peek().code == '>' && !is_variable(name))
        unexpected("TQ> is the prompt, copy only what follows it");
      unexpected(slip_behind_target(is_variable(name)));
    }
    return m_gen->call_procedure(name, list);
  }
  const std::string first = peek().text;
  const bool is_name = peek().code == tok_name;
  if (is_name && lacks_first_comma()) unexpected("a comma is missing behind " + first);
  // Has to be asked before target_operand reads the name. It serves the messages at the end, where
  // a known name makes the text a value and an unknown one a mistaken call.
  const bool is_known = !is_name || is_variable(first) || m_session->has_fun_code(first);
  const int behind_first = is_name ? peek(1).code : 0;
  m_apart = false;
  m_gen->begin_target();
  s_operand target = target_operand();
  m_gen->end_target();
  switch (peek().code) {
    case '=': case tok_assign_op: {
      m_gen->exec()->unfound.erase(first);  // x(1) = 2 means no function
      const s_token assign = take();
      // Just a plain "=" to a whole variable goes through store. Compound assignments and targets
      // such as elements evaluate one expression and assign once.
      if (assign.code == '=' && target.form == s_operand::value) return store(target);
      s_operand value = expression();
      return m_gen->assign(target, assign.code == '=' ? -1 : assign.opcode, value);
    }
    case tok_inc: case tok_dec: return m_gen->step(target, take().code == tok_inc ? op_inc : op_dec);
    case tok_arrow: {
      take();
      // The object becomes the first argument, without a keyword, and so arrives as SELF in the
      // method.
      list.push_back({"", m_gen->value(target)});
      const std::string name = method_name();
      if (take_if(',')) {
        arguments(list, false);
        if (!ends_statement(peek().code)) unexpected(',');
      } else if (peek().code == '(' && ends_statement(ahead(closing(0) + 1))) {
        unexpected(without_parentheses("o->" + name, peek(1).code != ')'));
      }
      m_gen->call_method(op_call_meth_pro, name, list);
      return;
    }
    default: {
      // What was read ends with ")" and nothing follows, so it looks like a call that was meant as
      // a statement.
      const bool is_call = m_taken[0].code == ')' && ends_statement(peek().code);
      if (is_call && behind_first == '.') unexpected("a value alone is no statement: print, x; a method is o->p, x");
      if (is_call && behind_first == '(' && !is_known) {
        // Behind "foo()" the token before the last is "(", and the hint then shows the call
        // without an argument.
        if (exists_procedure(first)) unexpected(without_parentheses(first, m_taken[1].code != '('));
        if (target.is_target) unexpected("there is no procedure " + first);
      }
      unexpected(slip_behind_target((is_known || !target.is_target) && !m_apart));
    }
  }
}

// ---- control statements ----

s_operand c_parser::tested() {
  // Used by IF, WHILE and UNTIL, where an "=" behind the expression was meant as a comparison, as
  // in "if a = b then".
  s_operand value = expression();
  if (peek().code == '=') unexpected("EQ compares, = assigns");
  return value;
}

void c_parser::if_statement() {
  take();
  // Kept to find out at ELSE whether the first branch has moved to another line.
  const int first_line = m_gen->line();
  s_operand condition = tested();
  expect(tok_then);
  const unsigned otherwise = m_gen->new_label();
  m_gen->jump_if_false(condition, otherwise);
  // Remembers the jump just written, for join_if when no ELSE follows. Nothing may be generated
  // between the two lines.
  const size_t jump = m_gen->last();
  // The test is closed as a statement of its own, since the body begins and ends its own
  // statements.
  m_gen->end_statement();
  must_be_statement(tok_endif);
  if (!take_if(tok_else)) {
    m_gen->join_if(jump);
    m_gen->place(otherwise);
    return;
  }
  const unsigned end = m_gen->new_label();
  m_gen->jump(end);
  m_gen->place(otherwise);
  // In "endif else x = 1" only the first branch has passed the line's marker.
  if (m_gen->line() != first_line) m_gen->mark_line(m_gen->line());
  must_be_statement(tok_endelse);
  m_gen->place(end);
}

void c_parser::for_statement() {
  take();
  const std::string name = expect_name();
  expect('=');
  s_operand start = expression();
  // The start is settled before the limit is parsed, and the limit before the step. Keep this
  // order, in which the three are also written.
  m_gen->settle(start);
  if (!take_if(',')) unexpected(tok_for);
  s_operand limit = expression();
  m_gen->settle(limit);
  const bool has_step = take_if(',');
  s_operand step;
  if (has_step) step = expression();
  expect(tok_do);
  mention(name);
  // A null pointer tells begin_for that no step was written, which differs from a step that is an
  // expression.
  const c_generator::s_loop loop = m_gen->begin_for(name, start, limit, has_step ? &step : nullptr);
  m_gen->end_statement();
  must_be_statement(tok_endfor);
  m_gen->end_for(loop);
}

void c_parser::while_statement() {
  take();
  const unsigned top = m_gen->new_label(), end = m_gen->new_label();
  m_gen->place(top);
  s_operand condition = tested();
  expect(tok_do);
  m_gen->jump_if_false(condition, end);
  m_gen->end_statement();
  // The first label is where BREAK leads, the second where CONTINUE does. Here that is the top, so
  // the condition is tested again before the next turn.
  m_gen->begin_block(end, top);
  must_be_statement(tok_endwhile);
  m_gen->end_block();
  m_gen->jump(top);
  m_gen->place(end);
}

void c_parser::repeat_statement() {
  take();
  // next stands between the body and the test, so that CONTINUE still evaluates the UNTIL
  // condition. Leading it to top would skip the test.
  const unsigned top = m_gen->new_label(), next = m_gen->new_label(), end = m_gen->new_label();
  m_gen->place(top);
  m_gen->begin_block(end, next);
  must_be_statement(tok_endrep);
  m_gen->end_block();
  expect(tok_until);
  m_gen->place(next);
  s_operand condition = tested();
  // The loop goes back as long as the condition is false, and falls through to the end once it is
  // true.
  m_gen->jump_if_false(condition, top);
  m_gen->place(end);
}

// CASE, which leaves at the end of a branch, and SWITCH, whose branches run on into the next one, past its test.
void c_parser::branches(bool run_on) {
  take();
  s_operand selector = expression();
  expect(tok_of);
  // The selector is evaluated once and kept in cell, which each test below uses. It is given back
  // by end_case behind the last branch.
  const arch::t_pcode cell = m_gen->begin_case(selector);
  m_gen->end_statement();
  // Comes before expect('\n'), so that a CASE at the end of a typed line gets the hint about files
  // and not a plain syntax error.
  needs_lines();
  expect('\n');
  const unsigned end = m_gen->new_label();
  // A CASE or SWITCH can be left by BREAK but has no next turn, hence no_label.
  m_gen->begin_block(end, c_generator::no_label);
  m_blocks.push_back({run_on ? tok_endswitch : tok_endcase, 0});
  // Stricter than block: besides END just the word of this very statement closes it.
  const auto at_end = [&] { return peek().code == tok_end || peek().code == (run_on ? tok_endswitch : tok_endcase); };
  unsigned behind = run_on ? m_gen->new_label() : end;  // where a branch of SWITCH leads
  bool has_else = false;
  do {
    const unsigned next = m_gen->new_label();
    s_operand value = expression();
    if (!take_if(':')) unexpected(tok_case);
    m_gen->case_test(cell, value, next);
    // The label that the branch before jumps to is placed here, behind the test, and a new one is
    // made for the branch to come. With branches 1 and 2, a match of 1 runs its statement, jumps
    // over the test for 2 and goes on in the statement of 2.
    if (run_on) m_gen->place(std::exchange(behind, m_gen->new_label()));
    statement_or_none();
    if (!run_on) m_gen->jump(end);
    expect('\n');
    has_else = take_if(tok_else);
    // Before ELSE or the end no test has to be jumped over, so the branch simply runs on.
    if (run_on && !has_else && !at_end()) {
      m_gen->jump(behind);  // with the marker of the next branch, whose test needs one, too
      m_gen->mark_line(m_gen->line());
    }
    // A test that failed arrives here, at the next test, the ELSE branch or the end.
    m_gen->place(next);
  } while (!has_else && !at_end());
  // The last branch has made a label that no later branch places, so it is placed here, ahead of
  // an ELSE that SWITCH runs on into.
  if (run_on) m_gen->place(behind);
  if (has_else) {
    if (!take_if(':')) unexpected(tok_case);
    statement_or_none();
    expect('\n');
    // ELSE must be the last branch, so another value behind it is refused.
    if (!at_end()) unexpected();
  } else if (!run_on) {
    // Reached when the last test of a CASE failed, since each matching branch has jumped to the
    // end. A SWITCH without a match just goes on.
    m_gen->no_match();
  }
  m_blocks.pop_back();
  take();
  // Both BREAK and the finished branches lead here, so end_case must follow this label to be
  // passed on each of these ways.
  m_gen->place(end);
  m_gen->end_block();
  m_gen->end_case(cell);
}

}  // namespace tq
