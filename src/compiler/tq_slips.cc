// What newcomers most often mean by what stands where a token does not fit. A slip is only named where it is certain;
// all else is a syntax error like others.
#include <utility>
#include "compiler/tq_parser.h"

namespace tq {

// no_slip doubles as the answer "nothing certain was found": usual_slip compares each helper's
// result with it by content and goes on to the next check when they are equal. A real message must
// therefore differ from this text.
static const char no_slip[] = "syntax error", value_alone[] = "a value alone is no statement: print, x",
                  a_comment[] = "a comment begins with ;", a_loop[] = "a loop is FOR i = 0, 9 DO";

static bool opens(int code) { return code == '(' || code == '[' || code == '{'; }
static bool closes(int code) { return code == ')' || code == ']' || code == '}'; }
static bool is_sign(int code) { return code == '-' || code == '+' || code == '~' || code == tok_not; }

// Code 0 is what m_taken holds before any token of the unit was taken, so it counts as the start
// of a statement like a separator does.
static bool precedes_statement(int code) {
  switch (code) {
    case 0: case '\n': case tok_then: case tok_else: case tok_do: case tok_begin: case tok_repeat: return true;
    default: return false;
  }
}

// Behind these a sign can't stand.
static bool binds_tighter_than_sign(int code) {
  switch (code) {
    case '+': case '-': case '*': case '/': case '^': case '<': case '>': case tok_mod: case tok_matmul:
    case tok_matmul2: return true;
    default: return false;
  }
}

// Comparisons and logical operators are listed here and not below binds_tighter_than_sign, since a
// sign may stand behind them: "a and -b" is fine, "a * -b" is not.
static bool is_operator(int code) {
  switch (code) {
    case tok_and: case tok_or: case tok_xor: case tok_eq: case tok_ne: case tok_ge: case tok_gt: case tok_le:
    case tok_lt: case tok_log_and: case tok_log_or: return true;
    default: return binds_tighter_than_sign(code);
  }
}

// What stands behind a value in a control statement.
static bool wants_word(int wanted) {
  return wanted == tok_then || wanted == tok_do || wanted == tok_of || wanted == tok_until;
}

static bool is_plain_value(int code) {
  return code == tok_name || code == tok_sysname || code == tok_number || code == tok_string;
}

// Behind these a line can't end.
static bool wants_more(int code) {
  return opens(code) || is_operator(code) || is_sign(code) || code == ',' || code == '=' || code == tok_assign_op ||
         code == '.' || code == tok_arrow || code == '?';
}

// The two tests count as 0 or 1, so an opening bracket adds 1, a closing one subtracts 1 and other
// tokens change nothing. The kinds of brackets are not told apart.
void c_parser::count_brackets(int code) { m_open += opens(code) - closes(code); }

// Looks ahead for the sake of a message without asking for more input: a token is fetched if it is
// already buffered or still stands on the line. Otherwise the answer is 0, which the callers must
// treat as unknown, not as the end of the statement.
int c_parser::ahead(int i) { return size_t(i) < m_ahead.size() || m_scanner.has_next() ? peek(i).code : 0; }

// Gives the index of the token that brings depth back to 0. With depth 0, token i must itself be
// the opening bracket: in "(a, [b])" counting from 0 gives 6. With depth 1 the bracket has been
// passed already. The answer is -1 when the statement or the known tokens end first.
int c_parser::closing(int i, int depth) {
  for (;; ++i) {
    const int code = ahead(i);
    depth += opens(code) - closes(code);
    if (!depth) return i;
    if (!code || ends_statement(code)) return -1;
  }
}

// Three answers: 1 when the token comes within this statement, -1 when the statement certainly
// ends without it, 0 when the known tokens run out. The wanted code is tested first because some,
// like UNTIL, also end a statement.
int c_parser::comes(int code) {
  for (int i = 0;; ++i) {
    const int next = ahead(i);
    if (next == code) return 1;
    if (!next) return 0;
    if (ends_statement(next)) return -1;
  }
}

// Walks to the end of the statement, switching between "a value must come" and "a value has just
// ended". For the list "a + b[1], /c" it passes a, the operator, b, jumps over the brackets, and
// at the comma wants an argument again. Unknown tokens give false, so true means that the whole
// rest was seen to fit.
bool c_parser::values_come(bool wants_value, bool as_list) {
  bool begins = as_list;  // an argument
  for (int i = 0;; ++i) {
    const int code = ahead(i);
    // Cleared with each token, so that "/KEY" and "KEY=" are accepted just at the start of an
    // argument. Elsewhere "/" is a division.
    const bool may_be_keyword = std::exchange(begins, false);
    if (!wants_value) {
      if (ends_statement(code)) return true;
      // A subscript or argument list is jumped over as a whole. If it isn't closed, i becomes -1
      // and the check below gives up before i is used again.
      if (code == '(' || code == '[') i = closing(i);
      else if (code == '.' || code == tok_arrow) i = ahead(i + 1) == tok_name ? i + 1 : -1;
      else if (code == ',') wants_value = begins = as_list;
      else wants_value = is_operator(code);
      // Without as_list a comma ends up here with wants_value false, and the text is refused as a
      // single value.
      if (i < 0 || !(wants_value || code == '(' || code == '[' || code == '.' || code == tok_arrow)) return false;
    } else if (may_be_keyword && code == '/' && ahead(i + 1) == tok_name) {
      // "/KEY" is a complete argument, so a comma or the end must follow. After "KEY=" below, a
      // value is still wanted.
      ++i;
      wants_value = false;
    } else if (may_be_keyword && code == tok_name && ahead(i + 1) == '=') {
      ++i;
    } else if (opens(code)) {
      if ((i = closing(i)) < 0) return false;
      wants_value = false;
    } else if (is_plain_value(code)) {
      wants_value = false;
    } else if (!is_sign(code) && code != '*') {
      // Signs and the "*" in front of a pointer fall through and leave wants_value set, as the
      // value itself is still to come.
      return false;
    }
  }
}

// The next token is a value, and so is what stands before it.
bool c_parser::lacks_comma(int wanted) {
  const s_token next = peek();
  const s_taken last = m_taken[0];
  if (!is_plain_value(next.code) || !(is_plain_value(last.code) || closes(last.code))) return false;
  // A quote within a text, numbers like 0x1F and 1.2.3, and a keyword without = look the same, and so does a tag without
  // a colon. Behind a whole statement another one may begin.
  if (last.end == next.start && !closes(last.code)) return false;
  // In "{a 1}" or "{x: 1, b 2}" a name directly behind "{" or "," is a tag, and what is missing
  // may be the colon. Then no comma is proposed.
  const bool is_tag = wanted == '}' && last.code == tok_name && (m_taken[1].code == '{' || m_taken[1].code == ',');
  // Within brackets no new statement can begin, so it is enough that the bracket around this place
  // closes later on.
  if (closes(wanted)) return !is_tag && closing(0, 1) >= 0;
  // Outside brackets the next name may be the start of another statement where a separator was
  // forgotten: "y = 2", "foo, x" or the name of a known procedure. Those cases are left to the
  // other checks.
  const bool may_call = next.code == tok_name && !is_variable(next.text);
  if (next.code == tok_name && ahead(1) == '=') return false;
  if (may_call && (ahead(1) == ',' || is_procedure(next.text))) return false;
  if (wants_word(wanted)) return comes(wanted) > 0;
  // At this point the rest must read as values up to the end of the statement. Commas are allowed
  // in it when arguments are being read, as in "print, x y, z".
  return (wanted == ',' || wanted == '\n' || wanted == tok_unit_end) && values_come(true, wanted == ',');
}

std::string c_parser::slip_in_brackets(int wanted) {
  const int next = peek().code, last = m_taken[0].code;
  // A value is missing where a comma or closing bracket follows straight on an opening bracket or
  // a comma, as in "[1, , 2]" or "f(1, )".
  const bool begins = opens(last) || last == ',', lacks_value = begins && (next == ',' || closes(next));
  if (!m_subscripted.empty() && (last == ':' || (begins && next == ':'))) return "a range is 0:2, 2:* or *";
  if (lacks_value) return m_subscripted.empty() ? "a value is missing" : "a value or * is missing";
  // In "x = (1, 2)" the comma comes where ")" is wanted. The hint is given if all m_open brackets
  // are closed later in the statement, so that a forgotten bracket is not taken for an array.
  if (next == ',' && wanted == ')' && closing(0, m_open) >= 0) return "an array is [1, 2]";
  return closes(next) && (!m_open || closes(wanted)) ? "brackets don't match" : no_slip;
}

std::string c_parser::slip_at_line_end(int wanted) {
  const int last = m_taken[0].code;
  // With wanted 0 a statement should stand here, so a line that stops behind THEN, ELSE, DO or
  // REPEAT was meant to go on with several lines.
  if (!wanted && (last == tok_then || last == tok_else || last == tok_do || last == tok_repeat))
    return "a block of several lines begins with BEGIN";
  if (m_open || wants_more(last)) return "the statement is not finished, $ continues it on the next line";
  return no_slip;
}

// "&" combines conditions in other languages, or continues a line.
std::string c_parser::slip_at_ampersand(int wanted) {
  // With nothing behind the "&" it was meant to continue the line, and the hint is that for an
  // unfinished line.
  if (ends_statement(ahead(1))) return slip_at_line_end(wanted);
  if (wants_more(m_taken[0].code)) return no_slip;
  // Token 0 is the "&" itself, so the count starts behind it, with one bracket already open.
  if (m_open && closing(1, 1) < 0) return "brackets don't match";
  // Covers "if (a & b) then" through m_open, and "if (a) & (b) then" through the wanted THEN with
  // a parenthesis behind the "&".
  return m_open || (wanted == tok_then && ahead(1) == '(') ? "& ends a statement, AND combines conditions" : no_slip;
}

// No statement begins with the next token.
std::string c_parser::slip_in_block() {
  const s_token next = peek();
  const int last = m_taken[0].code;
  // Null unless the token is a reserved word. The checks that use word as text must stay behind a
  // test of it.
  const char* const word = c_scanner::reserved_word(next.code);
  if (next.code == tok_matmul || next.code == tok_matmul2) return a_comment;
  if (next.code == '?') return "the manual describes the routines, and HELP, X tells what x is";
  if (next.code == tok_do && ahead(1) == tok_name && comes(',') > 0) return a_loop;
  // A word like an operator's name with "=" behind it arrives as one compound assignment that
  // carries the word in its text, so the test for a word followed by "=" does not see it.
  if (next.code == tok_assign_op && !next.text.empty()) return "reserved word: " + next.text;
  if (word && ahead(1) == '=') return std::string("reserved word: ") + word;
  if (!word) return values_come(true, false) ? value_alone : no_slip;
  // The hints below are about a word that begins a line or the unit. Behind another token the word
  // is out of place for other reasons.
  if (last && last != '\n') return no_slip;
  if (next.code == tok_else && ahead(1) != ':') {
    // m_taken[0] is the separator here, so the closing word is one further back. A plain END
    // doesn't tell what it closed, which is why m_closed is asked as well.
    const bool is_behind_end = m_taken[1].code == tok_endif || m_taken[1].code == tok_end;
    if (is_behind_end && m_closed == tok_endif) return "ELSE stands on the line of the END before it";
    if (!m_blocks.empty() && m_blocks.back().end == tok_endif) return "ENDIF is missing before ELSE";
    return "IF x THEN a ELSE b is one statement";
  }
  if (!is_end(next.code) || !m_blocks.empty()) return no_slip;
  if (next.code != tok_end) return std::string(word) + " has no BEGIN";
  // A lone END typed at the main level closes nothing. The hint about .run is left out for text
  // from a string, where no line was typed.
  const bool is_line = m_inputs.mode() == c_compiler::main_level && m_inputs.top()->kind != c_input::string;
  return is_line && !last && ends_statement(ahead(1)) ? "a program that ends with END is run with .run" : no_slip;
}

std::string c_parser::slip_beside_word(int wanted) {
  const s_token next = peek();
  const int last = m_taken[0].code;
  const char *const word = c_scanner::reserved_word(last), *const next_word = c_scanner::reserved_word(next.code);
  // In "end = 5" the word has been taken already and the "=" is what does not fit. It was meant as
  // a variable if it began a statement.
  if (word && next.code == '=' && precedes_statement(m_taken[1].code)) return std::string("reserved word: ") + word;
  if (last == tok_for && next_word) return std::string("reserved word: ") + next_word;
  if (last == tok_for && next.code == tok_assign_op && !next.text.empty()) return "reserved word: " + next.text;
  if (word && next.code == ',') return std::string("no comma stands behind ") + word;
  // For "a .and. b" the token behind the word is a dot. In "a .eq.5" the scanner can read ".5" as
  // a number, so a number counts too.
  if (next_word && last == '.' && (ahead(1) == '.' || ahead(1) == tok_number))
    return next_word + std::string(" has no dots");
  // Catches "end if" and "end for". ELSE and UNTIL are excepted, since they may rightly follow an
  // END on its line.
  if (last == tok_end && wanted == '\n' && next_word && !ends_statement(next.code))
    return "END stands alone, ENDIF is one word";
  if (is_end(last) && wanted == tok_until && next.ends_line) return "UNTIL stands on the line of the END before it";
  if (!is_end(next.code) || !(ends_statement(wanted) || wanted == ',') || precedes_statement(last)) return no_slip;
  // An END word behind the single statement of a THEN or DO, as in "if a then x = 1 endif",
  // belongs to that statement, which has no BEGIN.
  const bool is_own = m_single && (next.code == tok_end || next.code == m_single);
  bool ends_block = next.code == tok_end && m_inputs.mode() != c_compiler::main_level && !is_own;
  if (!m_blocks.empty()) {
    // With a block open, the word may instead be meant for that block with the separator
    // forgotten, as in "x = 1 end". If it could also belong to the single statement, the block is
    // preferred just when it began on this same line.
    const s_block& block = m_blocks.back();
    const bool fits = next.code == tok_end || next.code == block.end;
    ends_block = fits && (!is_own || block.line == m_inputs.top()->line_number);
  }
  return ends_block ? "& or a new line stands before END" : next_word + std::string(" has no BEGIN");
}

// wanted: what should stand here, 0 for a value or a statement, tok_for for the comma of a loop, tok_case for the colon
// of a branch.
std::string c_parser::usual_slip(int wanted) {
  // The order of the checks matters: the first certain slip wins, so narrow patterns stand before
  // the broad ones that would also match. A check that is moved up can hide a better hint below
  // it.
  const s_token next = peek();
  const int last = m_taken[0].code;
  // Comes first because an unclosed string has swallowed what follows it, and the tokens around it
  // say little.
  if (next.is_open || m_taken[0].is_open) return "a closing quote is missing";
  if (next.code == tok_equals) return "EQ compares, = assigns";
  if (next.code == tok_differs) return "NE compares";
  // "<" and ">" are the minimum and maximum operators, so "a <= b" is scanned as a compound
  // assignment with op_min, and "a >= b" as one with op_max.
  if (next.code == tok_assign_op && next.opcode == op_min) return "LE compares";
  if (next.code == tok_assign_op && next.opcode == op_max) return "GE compares";
  // In "2**3" the second star is taken as the start of a pointer value, so the error shows at the
  // 3, with both stars already taken.
  if (last == '*' && m_taken[1].code == '*') return "the power is 2^3";
  if (const std::string slip = slip_in_brackets(wanted); slip != no_slip) return slip;
  // Must stand before the general check for signs, which would match "10^-3" too and give the less
  // useful hint.
  if (last == '^' && next.code == '-') return "1e-3 is a power of ten, 2. ^ (-3) another one";
  if (binds_tighter_than_sign(last) && (next.code == '-' || next.code == '+'))
    return "a sign behind an operator needs parentheses: a * (-b)";
  // Behind a value, a closed bracket or at the start of a statement "!" was meant to begin a
  // comment; where a value is wanted it was meant to negate.
  if (next.code == '!') {
    const bool is_behind = is_plain_value(last) || closes(last) || is_end(last) || last == tok_of;
    return is_behind || precedes_statement(last) ? a_comment : "~ negates";
  }
  if (const std::string slip = slip_beside_word(wanted); slip != no_slip) return slip;
  if (wanted == '=' || wanted == tok_for || last == tok_for) return a_loop;
  if (next.code == '\n' && !next.ends_line)
    if (const std::string slip = slip_at_ampersand(wanted); slip != no_slip) return slip;
  // Needs the certain answer -1. With 0 the word might still follow on a continued line.
  if (wants_word(wanted) && comes(wanted) < 0) return std::string(c_scanner::reserved_word(wanted)) + " is missing";
  if (next.ends_line && m_inputs.top()->kind != c_input::string) return slip_at_line_end(wanted);
  if (lacks_comma(wanted)) return "a comma or an operator is missing";
  // Two tokens without a blank between them: "0x1F" is the number 0 and the name x1F, and 'it's'
  // is the string 'it' followed by the name s.
  if (next.code == tok_name && m_taken[0].end == next.start) {
    if (last == tok_number) return "2x is 2 * x, 0x1F is '1F'x";
    if (last == tok_string) return "a comma or an operator is missing, or a quote in the text is not doubled";
  }
  if (wanted == '}') return "a structure is {a: 1, b: 2}";
  if (wanted == tok_case) return "a branch is 5: x = 1, longer ones have BEGIN and END";
  if (next.code == ',' && last == tok_number && ahead(1) == tok_number)
    return "1.5 has a point, and an array is [1, 5]";
  if (next.code == ':' && last == tok_number && is_plain_value(ahead(1))) return "as an array, 0:9 is indgen(10)";
  return wanted != ':' && precedes_statement(last) ? slip_in_block() : no_slip;
}

// A statement that begins like a value or a target, and goes on with what is no assignment. In "x -1" that is missing.
std::string c_parser::slip_behind_target(bool is_known) {
  const s_token next = peek();
  // "x <- 5" is scanned as "<" and "-", so the columns must show that both touch. "x < -5" is left
  // alone.
  if (next.code == '<' && ahead(1) == '-' && next.end == peek(1).start) return "= assigns";
  if (next.code == '*' && ahead(1) == ',') return "no * stands before the comma: print, x";
  // True for "x -1", with a blank before the sign and none behind it, where a comma was probably
  // left out. Calling that a value alone would mislead, so it goes to usual_slip.
  const bool is_sign = m_taken[0].end < next.start && ahead(1) && next.end == peek(1).start;
  return is_known && !is_sign && values_come(false, false) ? value_alone : usual_slip(0);
}

}  // namespace tq
