// Tokens and expressions.
#include "compiler/tq_parser.h"
#include <algorithm>
#include "session/tq_find_routine.h"
#include "session/tq_session.h"

namespace tq {

// ---- tokens ----

const s_token& c_parser::peek(int ahead) {
  while (m_ahead.size() <= size_t(ahead)) m_ahead.push_back(m_scanner.next());
  // The reference points into m_ahead, so a deeper peek or a take can invalidate it; copy what is
  // needed before either.
  return m_ahead[ahead];
}

// Moves the oldest token out of the look-ahead, once peek() has made sure that there is one.
// m_taken keeps its code, end column and openness, since the text goes to the caller.
s_token c_parser::take() {
  peek();
  s_token t = std::move(m_ahead.front());
  m_ahead.erase(m_ahead.begin());
  m_taken[1] = m_taken[0];
  m_taken[0] = {t.code, t.end, t.is_open};
  count_brackets(t.code);
  return t;
}

bool c_parser::take_if(int code) {
  if (peek().code != code) return false;
  take();
  return true;
}

// A block that runs into the end of the file or the next PRO or FUNCTION shows up here as a
// missing line end, so that is reported as a missing END. Directly after an END word, PRO or
// FUNCTION gets the usual message instead.
void c_parser::expect(int code) {
  if (take_if(code)) return;
  const int next = peek().code;
  const bool is_routine = (next == tok_pro || next == tok_function) && !is_end(m_taken[0].code);
  if (code == '\n' && (next == tok_eof || is_routine)) unexpected("END is missing" + m_misfit);
  unexpected(code);
}

std::string c_parser::expect_name() {
  if (peek().code != tok_name) unexpected();
  return take().text;
}

// The scanner may have gone on, but the error is here.
void c_parser::unexpected(const std::string& message) {
  const s_token& t = peek();
  m_inputs.top()->token_start = t.start;
  m_inputs.top()->token_end = t.end;
  // The token may stem from a text like "5 m", whose quote began an octal number; that message
  // then replaces the caller's.
  const std::string octal = m_scanner.octal_slip(t.start);
  throw s_syntax_error{octal.empty() ? message : octal};
}

// Both checks precede the increment: a constructor that throws gets no destructor, so counting
// first would leave the parser's m_depth one too high. Up to 400 levels can be open; the next one
// throws.
c_parser::c_depth::c_depth(c_parser* parser) : m_depth(parser->m_depth) {
  if (m_depth == deepest) throw s_syntax_error{"nested too deeply"};
  parser->m_session->machine->test_stack();
  ++m_depth;
}

// ---- operators, loosest first ----

s_operand c_parser::expression() {
  const c_depth depth(this);
  // A structure is recognised only at this level, so as an operand of a binary operator it needs
  // parentheses.
  s_operand e = peek().code == '{' ? structure() : logical();
  if (!take_if('?')) return e;
  // Both branches are whole expressions, so a ? b : c ? d : e is a ? b : (c ? d : e). Code is
  // written while parsing, which is why the jump and begin_choice must be issued between the
  // parts. The one result operand stands for either branch.
  const unsigned otherwise = m_gen->new_label();
  unsigned end;
  m_gen->jump_if_false(e, otherwise);
  s_operand first = expression();
  expect(':');
  const s_operand result = m_gen->begin_choice(first, otherwise, &end);
  s_operand second = expression();
  m_gen->end_choice(second, result, end);
  return result;
}

// && and || share one level, so a || b && c is (a || b) && c. begin_logical has to come before the
// right side is parsed, because parsing writes that side's code at once.
s_operand c_parser::logical() {
  s_operand left = bitwise();
  while (peek().code == tok_log_and || peek().code == tok_log_or) {
    const bool is_and = take().code == tok_log_and;
    const unsigned label = m_gen->begin_logical(left, is_and);
    s_operand right = bitwise();
    left = m_gen->end_logical(right, is_and, label);
  }
  return left;
}

// One level of binary operators, which apply from left to right. `tighter` reads what stands between them.
s_operand c_parser::operators(s_operand left, std::initializer_list<s_operator> level,
                              s_operand (c_parser::*tighter)()) {
  for (;;) {
    const int code = peek().code;
    const auto op = std::find_if(level.begin(), level.end(), [=](const s_operator& o) { return o.token == code; });
    // A token of another level ends the loop untaken, and the looser level that called gets to see
    // it. Within the level the result becomes the next left side: 10-4-3 is (10-4)-3 = 3.
    if (op == level.end()) return left;
    take();
    // Has to happen before the right side is read, since reading it already writes its code.
    m_gen->settle(left);
    s_operand right = (this->*tighter)();
    left = m_gen->binary(op->opcode, left, right);
  }
}

s_operand c_parser::bitwise() {
  // The three words rank equally: a or b and c is (a or b) and c.
  return operators(relation(), {{tok_and, op_and}, {tok_or, op_or}, {tok_xor, op_xor}}, &c_parser::relation);
}

s_operand c_parser::relation() {
  return operators(sum(), {{tok_eq, op_eq}, {tok_ne, op_ne}, {tok_ge, op_ge}, {tok_gt, op_gt}, {tok_le, op_le},
                           {tok_lt, op_lt}}, &c_parser::sum);
}

// A sign or NOT stands only before the first term, and applies to all of it.
s_operand c_parser::sum() {
  s_operand left;
  // The sign is applied after product() has read the whole term: -a*b+c is (-(a*b))+c. Comparisons
  // are looser, so not a eq b is (not a) eq b. A plus writes no operation, but it still stops the
  // operand from being a target.
  const int sign = peek().code;
  if (sign == '-' || sign == '+' || sign == '~' || sign == tok_not) {
    take();
    left = product();
    left.is_target = false;
    if (sign != '+') left = m_gen->unary(sign == '-' ? op_neg : sign == '~' ? op_lnot : op_not, left);
  } else {
    left = product();
  }
  // Here < and > give the minimum and maximum, on a level with + and -: 2+3<4 is (2+3)<4 = 4.
  // Comparisons are words, read in relation().
  return operators(left, {{'+', op_add}, {'-', op_sub}, {'<', op_min}, {'>', op_max}}, &c_parser::product);
}

s_operand c_parser::product() {
  return operators(power(), {{'*', op_mul}, {'/', op_div}, {tok_mod, op_mod}, {tok_matmul, op_matmul},
                             {tok_matmul2, op_matmul2}}, &c_parser::power);
}

s_operand c_parser::power() {
  const int sign = peek().code;
  s_operand left;
  if (sign == tok_inc || sign == tok_dec) {
    take();
    left = operand();
    left = m_gen->stepped(left, sign == tok_inc ? op_inc_pre : op_dec_pre);
  } else {
    left = operand();
    if (peek().code == tok_inc || peek().code == tok_dec)
      left = m_gen->stepped(left, take().code == tok_inc ? op_inc_post : op_dec_post);
  }
  // Powers group from the left, 2^3^2 being (2^3)^2 = 64. They bind tighter than a sign, so -2^2
  // is -4, but looser than ++ and --: ++a^2 squares the stepped value.
  while (take_if('^')) {
    m_gen->settle(left);
    s_operand right = operand();
    left = m_gen->binary(op_pow, left, right);
  }
  return left;
}

// ---- operands ----

s_operand c_parser::operand() {
  switch (peek().code) {
    case tok_number: case tok_string: return m_gen->constant(take());
    case '[': return brackets();
    case tok_last_index: {
      take();
      if (m_subscripted.empty()) throw c_error(err_range);
      s_operand o;
      // The innermost subscript list supplies the array, so in a[b[###]] the ### belongs to b. In
      // a[0, ###] one subscript is already counted, which gives dimension 2. The place where that
      // number was written is kept, because subscripted() sets it to 0 when the list turns out to
      // have a single member.
      s_subscripted& s = m_subscripted.back();
      s.dimensions.push_back(m_gen->last_index(s.base, m_lists.back() + 1, o));
      return o;
    }
  }
  s_operand o = target_operand();
  if (!take_if(tok_arrow)) return o;
  // The object goes in as the first, unnamed argument. Only one arrow is taken per operand, so a
  // call on the result needs parentheses: (o->a())->b().
  std::vector<s_argument> list{{"", m_gen->value(o)}};
  const std::string name = method_name();
  if (!take_if('(')) unexpected("a method is o->" + name + "(), a field s." + name + " or (*p)." + name);
  if (peek().code != ')') arguments(list, false);
  expect(')');
  return m_gen->call_method(op_call_meth_fun, name, list);
}

// Reads NAME or CLASS::NAME. Once a first colon is taken there is no way back, so a second one
// must follow.
std::string c_parser::method_name() {
  const std::string name = expect_name();
  if (!take_if(':')) return name;
  expect(':');
  return name + "::" + expect_name();
}

s_operand c_parser::brackets() {
  expect('[');
  m_lists.push_back(0);
  std::vector<s_operand> elements;
  // At least one element is read, so [] is an error. Each element is passed to value() before the
  // next is parsed.
  do {
    elements.push_back(expression());
    m_gen->value(elements.back());
    ++m_lists.back();
  } while (take_if(','));
  m_lists.pop_back();
  expect(']');
  return m_gen->concat(elements);
}

// "*" follows the pointer that the whole selection behind it gives.
s_operand c_parser::target_operand() {
  if (!take_if('*')) return part();
  // A row of stars recurses without passing through expression(), so it needs a depth guard of its
  // own.
  const c_depth depth(this);
  s_operand pointer = target_operand();
  return m_gen->deref(pointer);
}

// A variable with its tags and subscripts. Each name takes one list in parentheses or brackets.
s_operand c_parser::part() {
  s_operand o = variable();
  bool may_subscript = o.is_target;  // a call has had its list
  for (;;) {
    const int next = peek().code;
    if (next == '.') {
      take();
      // s.(i) selects a tag by a computed index, s.name by its name.
      if (take_if('(')) {
        m_gen->settle(o);
        s_operand index = expression();
        expect(')');
        o = m_gen->tag(o, index);
      } else {
        o = m_gen->tag(o, expect_name());
        if (peek().code == '(' && peek(1).code == ')') unexpected("a function is f(x), a method o->f()");
      }
      // The selected tag can have a list of its own, as in a[1].b[2]; a second list directly
      // behind the first, as in a[1][2], is refused below.
      may_subscript = true;
    } else if (may_subscript && (next == '(' || next == '[')) {
      // In "a (3)" the name ends at column 1 and the parenthesis starts at 2, so blanks stand
      // between them.
      m_apart |= m_taken[0].end < peek().start;
      take();
      m_gen->settle(o);
      o = subscripted(o, next == '(' ? ')' : ']');
      may_subscript = false;
    } else {
      // Only a bracket that touches the operand is refused here; one behind a blank is left to the
      // caller.
      if (next == '[' && m_taken[0].end == peek().start)
        unexpected("only names and (values) can have subscripts: (f(x))[0]");
      return o;
    }
  }
}

s_operand c_parser::variable() {
  switch (peek().code) {
    case tok_sysname: return m_gen->sysvar(take().text);
    case '(': return parenthesised();
    // The name is computed between backticks. A # behind the first one passes the expression on
    // with op_var_index instead of op_var_name.
    case '`': {
      take();
      const int op = take_if(tok_matmul2) ? op_var_index : op_var_name;
      s_operand name = expression();
      expect('`');
      return m_gen->named(name, op);
    }
    case tok_name: break;
    default:
      // Operator words from tok_and to tok_xor go on to the "reserved word" error below; other
      // tokens that can't begin an operand stop here.
      if (peek().code < tok_and || peek().code > tok_xor) unexpected();
  }
  const s_token t = take();
  if (t.reserved || t.code != tok_name) throw c_error(err_syntax, "reserved word: " + t.text);
  // is_function() must be asked before the name is mentioned: a mentioned name counts as a
  // variable, and its first use would then decide about itself.
  if (peek().code != '(' || !is_function(t.text)) {
    mention(t.text);
    return m_gen->variable(t.text);
  }
  take();
  std::vector<s_argument> list;
  if (peek().code != ')') arguments(list, true);
  expect(')');
  return m_gen->call_function(t.text, list);
}

// Whether the routine file defines a function of this name, be it further on.
bool c_parser::comes_later(const std::string& function) {
  const c_input* input = m_inputs.top();
  if (input->kind != c_input::file || m_gen->exec()->cls != c_prog::routine) return false;
  // The file is searched once and the result kept until another path is asked for.
  if (m_searched != input->path) {
    m_searched = input->path;
    m_functions = routines_in(input->path, "FUNCTION");
  }
  return m_functions.count(upper(function));
}

bool c_parser::is_main_program() const { return m_gen->exec() == m_session->main_module; }

// Kept just for the typed line and the main program. In other routines is_variable() accepts a
// known name without asking for a value.
void c_parser::mention(const std::string& variable) {
  if (m_gen->exec() == m_session->command || is_main_program()) m_mentioned.insert(variable);
}

// Whether the name stands for a variable already. In a line that is typed and in a main program, one that earlier code
// has left without a value does not count: it may have called a function that could not be found yet.
bool c_parser::is_variable(const std::string& name) {
  if (!m_gen) return false;  // above the first routine of a file
  const c_exec* exec = m_gen->exec();
  uint64_t address;
  if (!exec->has_var(name, address)) return false;
  // The address packs two numbers: the kind in the upper 32 bits, the slot in the lower 32.
  const unsigned kind = unsigned(address >> 32), slot = unsigned(address);
  if (is_main_program()) exec = m_session->main_exec;
  else if (exec != m_session->command) return true;
  // A name already used as a variable in this text, or one in a common block, counts even without
  // a value.
  if (m_mentioned.count(name) || kind >= arch::kind_common) return true;
  if (exec == m_session->main_exec) return exec->variables[slot].flags != c_data::UNDEF;
  // For the routine that is stopped, its own variables are none of a parent, but those of the line are.
  const unsigned seen_by_routine = kind == arch::kind_parent ? arch::kind_variable : arch::kind_parent;
  c_machine* machine = m_session->machine;
  return machine->variable(machine->n_frames() - 1, c_exec::address(slot, seen_by_routine))->flags != c_data::UNDEF;
}

// Whether the parentheses that come next are empty or hold a keyword, as those of a subscript never do.
bool c_parser::only_calls_have_this() {
  // The opening parenthesis is token 0 and nothing is taken, so the caller can still read the list
  // either way.
  if (peek(1).code == ')') return true;
  int depth = 0;
  for (int i = 0;; ++i) {
    switch (peek(i).code) {
      case '(': case '[': case '{': ++depth; break;
      case ')': case ']': case '}':
        if (!--depth) return false;
        continue;
      case ',': break;
      case '\n': case tok_unit_end: case tok_eof: return false;
      default: continue;
    }
    // Reached behind an opening bracket or a comma, where a member begins. In f(a, /x) the comma
    // at depth 1 is followed by a slash, so the answer is true; in f(b[1, 2]) the comma lies at
    // depth 2 and does not count.
    if (depth == 1 && (peek(i + 1).code == '/' || (peek(i + 1).code == tok_name && peek(i + 2).code == '='))) return true;
  }
}

// A name with parentheses: a function that has code, a variable that is known, or a function that has been mentioned,
// comes later in this file or has one of its own. Without arguments or with a keyword it can only be a function.
bool c_parser::is_function(const std::string& name) {
  // The order decides: existing code beats a variable of the same name, but a variable beats a
  // function that is merely mentioned, defined further on or found as a file.
  if (m_gen->options & c_exec::strictarr || m_session->has_fun_code(name)) return true;
  if (is_variable(name)) return false;
  if (m_session->functions.has(name) || comes_later(name)) return true;
  if (!m_session->file_find(lower(name), c_session::not_fatal, std::string()).empty()) return true;
  if (!only_calls_have_this()) {
    // With nothing known, foo(3) is taken for a subscripted variable, and the name is noted in
    // unfound.
    m_gen->exec()->unfound.insert(name);
    return false;
  }
  // foo(3, /x) can't be a subscript. In a routine it is written as a call though no code was
  // found; elsewhere it is an error at once.
  if (m_gen->exec()->cls != c_prog::routine) throw c_error(err_can_not_resolve, "function " + name);
  return true;
}

s_operand c_parser::parenthesised() {
  expect('(');
  s_operand o = expression();
  const int next = peek().code;
  // An assignment in parentheses has a value, as in (a = 5) or (a += 2); opcode -1 stands for the
  // plain one. The right side is an expression without assignment, so a chain needs inner
  // parentheses: (a = (b = 3)).
  if (o.is_target && (next == '=' || next == tok_assign_op)) {
    const s_token assign = take();
    m_gen->settle(o);
    s_operand value = expression();
    o = m_gen->assigned(o, assign.code == '=' ? -1 : assign.opcode, value);
  }
  expect(')');
  // Set for whatever stood inside, even a call, since this is what lets part() accept (f(x))[0].
  o.is_target = o.in_parens = true;
  return o;
}

// ---- subscripts and arguments ----

s_operand c_parser::subscripted(s_operand base, int end) {
  // Both stacks grow together, so that a ### finds its array and position even when lists are
  // nested. They are popped only after the dimensions have been corrected.
  m_lists.push_back(0);
  m_subscripted.push_back({base.cell, {}});
  std::vector<s_subscript> subscripts;
  if (end == ')' && peek().code == ')') throw c_error(err_syntax, "subscript expected");
  do {
    subscripts.push_back(subscript());
    ++m_lists.back();
  } while (take_if(','));
  expect(end);
  // A single subscript counts through the whole array.
  if (subscripts.size() == 1)
    for (size_t at : m_subscripted.back().dimensions) m_gen->set_unit(at, 0);
  m_subscripted.pop_back();
  m_lists.pop_back();
  return m_gen->subscript(base, subscripts);
}

// A star before one of these is the whole range, as in a[*]; before anything else it dereferences,
// as in a[*p].
static bool ends_subscript(int code) { return code == ',' || code == ']' || code == ')' || code == ':'; }

s_subscript c_parser::subscript() {
  const bool is_keyword = peek().code == '/' || (peek().code == tok_name && peek(1).code == '=');
  if (is_keyword) throw c_error(err_syntax, "subscript expected");
  s_subscript s{1, 0, {}};
  const auto add = [&] {
    s_operand o = expression();
    s.operands[s.n++] = m_gen->value(o);
  };
  if (peek().code == '*' && ends_subscript(peek(1).code)) {
    take();
    s.kind = 0;
    return s;
  }
  add();
  if (!take_if(':')) return s;
  const bool is_open = peek().code == '*' && ends_subscript(peek(1).code);
  if (is_open) take();
  else add();
  // The kinds are 0 for *, 1 for i, 2 for i:*, 3 for i:j, and with a stride 4 for i:*:s and 5 for
  // i:j:s. A star stores no operand, so n is 2 for i:*:s and 3 for i:j:s.
  s.kind = is_open ? 2 : 3;
  if (!take_if(':')) return s;
  add();
  s.kind += 2;
  return s;
}

// may_be_variable: what follows could have been subscripts, so that the error for them says what is missing.
void c_parser::arguments(std::vector<s_argument>& list, bool may_be_variable) {
  // Starts from the members already there, so that the object of a method call is counted.
  m_lists.push_back(int(list.size()));
  do {
    list.push_back(argument(may_be_variable));
    ++m_lists.back();
  } while (take_if(','));
  m_lists.pop_back();
}

s_argument c_parser::argument(bool may_be_variable) {
  if (take_if('/')) {
    const std::string name = expect_name();
    if (peek().code == '=') unexpected("a keyword with a value has no slash: " + name + "=x");
    return {name, m_gen->truth()};
  }
  std::string key;
  if (peek().code == tok_name && peek(1).code == '=') {
    key = take().text;
    take();
  }
  const bool is_range = may_be_variable && peek().code == '*' && ends_subscript(peek(1).code);
  if (is_range) throw c_error(err_syntax, "argument expected");
  s_operand o = expression();
  // The colon of c ? a : b is consumed inside expression(), so one that is left here belongs to a
  // range such as f(2:5).
  if (may_be_variable && key.empty() && peek().code == ':') throw c_error(err_syntax, "argument expected");
  const bool is_part = o.form == s_operand::access || o.form == s_operand::selection;
  return {key, m_gen->value(o), is_part};
}

// ---- structures ----

s_operand c_parser::structure() {
  expect('{');
  m_lists.push_back(0);
  std::vector<s_field> fields;
  std::string name;
  // {{7, 8}} gets the tags "0" and "1". Both braces have to be closed.
  if (take_if('{')) {
    // Values alone: the tags are their numbers.
    do {
      s_operand e = expression();
      fields.push_back({s_field::named, std::to_string(m_lists.back()++), m_gen->value(e)});
    } while (take_if(','));
    expect('}');
  } else {
    // A first name without a colon names the structure: {p, 1, 2} as against {x: 1}. The scanner
    // strips the ! of a system name, so it is put back. {p} alone is valid and has no fields,
    // whereas {} is an error.
    const bool has_name = (peek().code == tok_name || peek().code == tok_sysname) && peek(1).code != ':';
    if (has_name) name = peek().code == tok_sysname ? "!" + take().text : take().text;
    if (!has_name || take_if(',')) {
      do {
        fields.push_back(field(has_name));
        ++m_lists.back();
      } while (take_if(','));
    }
  }
  expect('}');
  m_lists.pop_back();
  return m_gen->structure(name, fields);
}

s_field c_parser::field(bool by_place) {
  if (take_if(tok_inherits)) return {s_field::inherited, expect_name(), {}};
  const int next = peek().code;
  if ((next == tok_name || next == tok_sysname) && peek(1).code == ':') {
    const std::string name = (next == tok_sysname ? "!" : "") + take().text;
    take();
    s_operand value = expression();
    return {s_field::named, name, m_gen->value(value)};
  }
  // Values without tags are allowed only behind a structure name.
  if (!by_place) unexpected('}');
  s_operand value = expression();
  return {s_field::by_place, "", m_gen->value(value)};
}

}  // namespace tq
