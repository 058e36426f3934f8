// Tokens of the language: names and reserved words, literals, operators, and what lies between them.
#include "compiler/tq_scanner.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include "core/tq_util.h"

namespace tq {

namespace {

// The classes of characters do not depend on the locale.
bool is_digit(char c) { return c >= '0' && c <= '9'; }
bool is_octal(char c) { return c >= '0' && c <= '7'; }
bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
bool is_hex(char c) { return is_digit(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F'); }
bool begins_name(char c) { return is_letter(c) || c == '_'; }
// A $ may stand within a name but not begin one; outside a name it continues the line.
bool is_in_name(char c) { return begins_name(c) || is_digit(c) || c == '$'; }
// A carriage return is a blank, so scan() skips the one before the line end of a CR LF file.
bool is_blank(char c) { return c == ' ' || c == '\t' || c == '\v' || c == '\f' || c == '\r'; }
char to_upper(char c) { return c >= 'a' && c <= 'z' ? char(c - 32) : c; }

struct s_word {
  const char* text;
  int token;
};
// word_token() searches this table by halves, so tq_words.def must list its words in upper case
// and in ascending order.
constexpr s_word reserved_words[] = {
#define TQ_WORD(name, text) {text, tok_##name},
#include "core/tq_words.def"
#undef TQ_WORD
};

// The token of a reserved word in upper case, else tok_name.
int word_token(const std::string& word) {
  // Spares the search for names that can't match. A reserved word longer than 16 characters would
  // not be found unless this limit grew with it.
  if (word.size() < 2 || word.size() > 16) return tok_name;
  const auto end = std::end(reserved_words);
  const auto precedes = [](const s_word& w, const std::string& text) { return text.compare(w.text) > 0; };
  const auto found = std::lower_bound(std::begin(reserved_words), end, word, precedes);
  return found != end && word == found->text ? found->token : tok_name;
}

// The operation of a word that makes an assignment with "=" right behind it, or -1.
int assigning_opcode(int word) {
  switch (word) {
    case tok_and: return op_and;
    case tok_or: return op_or;
    case tok_xor: return op_xor;
    case tok_eq: return op_eq;
    case tok_ne: return op_ne;
    case tok_ge: return op_ge;
    case tok_gt: return op_gt;
    case tok_le: return op_le;
    case tok_lt: return op_lt;
    case tok_mod: return op_mod;
    default: return -1;
  }
}

// opcode matters only with tok_assign_op, where it is the operation that goes with the assignment;
// the other rows hold 0.
struct s_symbol {
  const char* text;
  int token;
  int opcode;
};
// Longer ones come before those that they begin with.
constexpr s_symbol symbols[] = {
    {"###", tok_last_index, 0}, {"##=", tok_assign_op, op_matmul}, {"##", tok_matmul, 0},
    {"#=", tok_assign_op, op_matmul2}, {"#", tok_matmul2, 0}, {"->", tok_arrow, 0}, {"--", tok_dec, 0},
    {"-=", tok_assign_op, op_sub}, {"++", tok_inc, 0}, {"+=", tok_assign_op, op_add}, {"*=", tok_assign_op, op_mul},
    {"/=", tok_assign_op, op_div}, {"^=", tok_assign_op, op_pow}, {"<=", tok_assign_op, op_min},
    {">=", tok_assign_op, op_max}, {"&&", tok_log_and, 0}, {"&", '\n', 0}, {"||", tok_log_or, 0},
    {"==", tok_equals, 0}, {"!=", tok_differs, 0}};

}  // namespace

const char* c_scanner::reserved_word(int code) {
  // The table is ordered by text and not by token, so this has to look at one entry after another.
  const auto word = std::find_if(std::begin(reserved_words), std::end(reserved_words),
                                 [=](const s_word& w) { return w.token == code; });
  return word == std::end(reserved_words) ? nullptr : word->text;
}

void c_scanner::start() {
  // Remembers how deep the stack is now. scan() pops the sources above this level when they end,
  // but leaves the one at it to whoever pushed it.
  m_base = m_inputs.depth();
  m_line.clear();
  m_at = 0;
  m_last = 0;
  m_inputs.top()->continued = m_inputs.top()->verbatim = 0;
}

// The whole next line of the current source.
bool c_scanner::read_line() {
  m_line.clear();
  m_at = 0;
  m_octal = std::string::npos;
  char buffer[8192];
  // A line longer than the buffer comes in pieces, and only the first sets the margin, the column
  // where the line begins. The newline is sought in the last two characters because a blank may
  // follow it.
  do {
    const int n = m_inputs.top()->read(buffer, sizeof buffer);
    if (n <= 0) return false;
    if (m_line.empty()) m_margin = m_inputs.top()->token_end;
    m_line.append(buffer, n);
  } while (m_line.find('\n', m_line.size() - std::min<size_t>(m_line.size(), 2)) == std::string::npos);
  // From here on the newline is the last character. The skipping of comments, the include text and
  // the loop in scan_string() all rely on that.
  if (m_line.back() == ' ') m_line.pop_back();  // the blank behind the line end
  return true;
}

s_token c_scanner::next() {
  s_token t = scan();
  // scan_symbol() and scan_word() judge a character or word by the token before it, so this must
  // be set after each scan.
  m_last = t.code;
  return t;
}

s_token c_scanner::scan() {
  for (;;) {
    // Fetched anew on each pass, because the pop below destroys a source that the stack owns.
    c_input* input = m_inputs.top();
    if (m_at >= m_line.size()) {
      if (read_line()) continue;
      if (m_inputs.depth() <= m_base) return end_of_input();
      m_inputs.pop();  // the including file goes on
      continue;
    }
    const size_t start = m_at;
    const char c = m_line[m_at];
    if (is_blank(c)) {
      m_at = skip(m_at, is_blank);
      continue;
    }
    if (c == ';') {
      // A comment that begins with ;#tq and a blank or tab is code: those five characters are
      // skipped and scanning goes on behind them. Any other comment is skipped up to the newline,
      // which still yields its token.
      const bool is_code = lower(m_line.substr(m_at, 4)) == ";#tq" && (at(m_at + 4) == ' ' || at(m_at + 4) == '\t');
      m_at = is_code ? m_at + 5 : m_line.size() - 1;
      continue;
    }
    input->token_start = m_margin + int(start);
    input->token_end = input->token_start + 1;
    // Drops the rest of the line with its newline, so no line-end token appears and the statement
    // runs on. The flag stays set until a newline is scanned.
    if (c == '$') {
      input->continued = 1;
      m_at = m_line.size();
      continue;
    }
    s_token t = scan_symbol();
    input->token_end = m_margin + int(m_at);
    t.start = input->token_start;
    t.end = input->token_end;
    return t;
  }
}

// Stands where the last line ended.
s_token c_scanner::end_of_input() const {
  s_token t = token(tok_eof);
  t.start = m_inputs.top()->token_start;
  t.end = m_inputs.top()->token_end;
  return t;
}

s_token c_scanner::scan_symbol() {
  const char c = m_line[m_at], next = at(m_at + 1);
  if (c == '\n') {
    ++m_at;
    m_inputs.top()->continued = 0;
    // At the main level each line is a unit of its own. An & gives '\n' in either mode and leaves
    // ends_line unset, which tells it from a real line end.
    s_token t = token(m_inputs.mode() == c_compiler::main_level ? int(tok_unit_end) : '\n');
    t.ends_line = true;
    return t;
  }
  // Must be tested before names, since m is a letter. This text may span lines, unlike one in
  // plain quotes.
  if ((c == 'm' || c == 'M') && (next == '"' || next == '\'')) {
    // Where no text can stand it ends one such as "5 m" or "2 W/m", and would take in all lines that follow.
    const bool ends_text = m_last == tok_number || m_last == tok_name || m_last == '/';
    const std::string slip = ends_text ? octal_slip(m_margin + int(m_at)) : "";
    if (!slip.empty()) throw s_syntax_error{slip};
    m_at += 2;
    return scan_text(next);
  }
  if (begins_name(c)) return scan_word();
  if (is_digit(c) || (c == '.' && is_digit(next))) return scan_number();
  // A double quote before an octal digit begins a number without a closing quote: "17 is 15. The
  // position of the quote is kept for octal_slip(), to explain errors further along the line.
  if (c == '"' && is_octal(next)) {
    m_octal = m_at++;
    return scan_quoted_number(skip(m_at, is_octal), 0, 8);
  }
  if (c == '"' || c == '\'') {
    ++m_at;
    return scan_string(c);
  }
  if (c == '!' && begins_name(next)) {
    const size_t end = skip(m_at + 1, is_in_name);
    s_token t = token(tok_sysname);
    t.text = upper(m_line.substr(m_at + 1, end - m_at - 1));
    m_at = end;
    return t;
  }
  if (c == '@') {
    s_token t = token(tok_include);
    // Takes all that follows the @ up to the newline, which is left for the next token: "@abc" and
    // its newline make 5 characters, of which 5-0-2 = 3 are copied.
    t.text = m_line.substr(m_at + 1, m_line.size() - m_at - 2);
    m_at = m_line.size() - 1;
    return t;
  }
  // The first match wins, so "##=" has to be tried before "##" and "#".
  for (const s_symbol& s : symbols) {
    const size_t n = strlen(s.text);
    if (m_line.compare(m_at, n, s.text)) continue;
    m_at += n;
    s_token t = token(s.token);
    t.opcode = s.opcode;
    return t;
  }
  // strchr also finds the terminating zero, so a zero byte needs the separate test to be refused.
  if (!c || !strchr("!()*+,-./:<=>?[]^{}~`", c)) refuse_character();
  ++m_at;
  return token(c);
}

// One that may look like another, or like nothing, is told by its number.
void c_scanner::refuse_character() {
  if (const std::string slip = octal_slip(m_margin + int(m_at)); !slip.empty()) throw s_syntax_error{slip};
  const unsigned char c = m_line[m_at];
  if (c > ' ' && c < 127) throw s_syntax_error{"invalid character"};
  size_t next = m_at;
  const int letter = next_letter(m_line, next);
  char number[16];
  // More than one byte read means a code point, shown as U+; a single byte is shown in plain
  // hexadecimal.
  snprintf(number, sizeof number, next > m_at + 1 ? "U+%04X" : "0x%02X", letter);
  throw s_syntax_error{std::string("invalid character ") + number};
}

s_token c_scanner::scan_word() {
  const size_t end = skip(m_at, is_in_name);
  s_token t = token(tok_name);
  t.text = upper(m_line.substr(m_at, end - m_at));
  m_at = end;
  const int word = word_token(t.text);
  if (word == tok_name) return t;
  // "and=" is one token, but only without a blank before the equals sign.
  if (at(end) == '=' && assigning_opcode(word) >= 0) {
    ++m_at;
    t.code = tok_assign_op;
    t.opcode = assigning_opcode(word);
    return t;
  }
  // Keywords and tags may be called like reserved words.
  const bool is_name = m_last == '/' || m_last == '(' || m_last == '{' || (m_last == ',' && word != tok_inherits);
  // The word stays a tok_name but is marked, so that c_parser::variable() can refuse it as a
  // variable. NOT is exempt because it may begin an expression there, as in (not a).
  if (is_name && word != tok_not) t.reserved = true;
  else t.code = word;
  return t;
}

bool c_scanner::has_next() const {
  // The newline counts as something to come; a $ or nothing but blanks does not.
  const size_t next = skip(m_at, is_blank);
  return next < m_line.size() && m_line[next] != '$';
}

std::string c_scanner::octal_slip(int column) const {
  const size_t at = size_t(column - m_margin);
  // Without an octal number on the line m_octal is npos, the comparison fails and the result is
  // empty. In x = "5 m" the quote is at 4 and the closing one at 8, so an error at the m, at 7,
  // lies between them and the message quotes '5 m'.
  const size_t end = m_octal < at ? m_line.find('"', m_octal + 1) : std::string::npos;
  if (end == std::string::npos || at > end) return "";
  return "\" before a digit begins an octal number: '" + m_line.substr(m_octal + 1, end - m_octal - 1) + "'";
}

std::string c_scanner::marks() const {
  const c_input* input = m_inputs.top();
  const std::string& line = input->last_line;
  // At least one column is marked, even for an empty token.
  const int end = std::max(input->token_end, input->token_start + 1);
  int column = std::min(m_margin, input->token_start);
  std::string marks(column, ' ');
  for (; column < end; ++column) {
    const size_t i = size_t(column - m_margin);
    const char c = i < line.size() ? line[i] : ' ';
    const bool is_continued = (c & 0xc0) == 0x80;  // a further byte of a character
    // Further bytes of a character add nothing, and tabs before the token are copied, so that the
    // marks line up below the text.
    if (!is_continued) marks += column >= input->token_start ? '^' : c == '\t' ? '\t' : ' ';
  }
  return marks;
}

// ---- literals ----

void c_scanner::read_suffix(s_token& t) {
  // Longer suffixes stand before their own beginnings: with UL ahead of ULL, 5ULL would leave an L
  // behind.
  static constexpr struct { const char* text; c_data::e_type type; } suffixes[] = {
      {"ULL", c_data::ULONG64}, {"UL", c_data::ULONG}, {"LL", c_data::LONG64}, {"UB", c_data::BYTE},
      {"US", c_data::UINT}, {"SB", c_data::SBYTE}, {"B", c_data::BYTE}, {"S", c_data::INT}, {"L", c_data::LONG}};
  const char next[] = {to_upper(at(m_at)), to_upper(at(m_at + 1)), to_upper(at(m_at + 2)), 0};
  for (auto& s : suffixes) {
    if (strncmp(next, s.text, strlen(s.text))) continue;
    t.type = s.type;
    m_at += strlen(s.text);
    return;
  }
  // A lone U, as in 5u, sets no type, only the flag.
  if (next[0] != 'U') return;
  t.is_unsigned = true;
  ++m_at;
}

// An exponent needs no digits; a sign belongs to it only before one.
s_token c_scanner::scan_number() {
  const size_t start = m_at;
  const size_t whole = skip(start, is_digit);
  size_t end = at(whole) == '.' ? skip(whole + 1, is_digit) : whole;
  const char exponent = to_upper(at(end));
  s_token t = token(tok_number);
  // Neither point nor exponent: an integer, and the only form here that takes a suffix.
  if (end == whole && exponent != 'E' && exponent != 'D') {
    t.text = m_line.substr(start, end - start);
    m_at = end;
    read_suffix(t);
    return t;
  }
  t.type = exponent == 'D' ? c_data::DOUBLE : c_data::FLOAT;
  t.text = m_line.substr(start, end - start);
  if (exponent == 'E' || exponent == 'D') {
    ++end;
    // In 1e+x the e belongs to the number and the plus is left as an operator. With digits the
    // text gets an E for either letter: 1.5d3 becomes "1.5E3" of type DOUBLE.
    const size_t digits = end + (at(end) == '+' || at(end) == '-');
    if (is_digit(at(digits))) {
      const size_t last = skip(digits, is_digit);
      t.text += "E" + m_line.substr(end, last - end);
      end = last;
    }
  }
  m_at = end;
  return t;
}

// behind: characters between the digits and the suffix.
s_token c_scanner::scan_quoted_number(size_t digits_end, int behind, int base) {
  s_token t = token(tok_number);
  // m_at must be at the first digit. For 'FF'XB the two characters behind the digits are the quote
  // and the X, after which the B is read as the suffix.
  t.text = m_line.substr(m_at, digits_end - m_at);
  t.base = base;
  m_at = digits_end + behind;
  read_suffix(t);
  return t;
}

// Text up to the closing quote or the end of the line; digits with a letter behind the quote are a number.
s_token c_scanner::scan_string(char quote) {
  if (quote == '\'') {
    // Octal digits are hexadecimal too, so the letter behind the quote decides: '17'X is 23, '17'O
    // is 15. Without digits it remains a string.
    const size_t hex = skip(m_at, is_hex), octal = skip(m_at, is_octal);
    if (hex > m_at && at(hex) == quote && to_upper(at(hex + 1)) == 'X') return scan_quoted_number(hex, 2, 16);
    if (octal > m_at && at(octal) == quote && to_upper(at(octal + 1)) == 'O') return scan_quoted_number(octal, 2, 8);
  }
  s_token t = token(tok_string);
  for (; m_line[m_at] != '\n'; ++m_at) {
    // The increment steps behind the quote. If a second one stands there it is added to the text,
    // so 'it''s' gives it's; otherwise the string is complete.
    if (m_line[m_at] == quote && m_line[++m_at] != quote) return t;
    t.text += m_line[m_at];
  }
  // The closing quote is missing. m_at stays on the newline, so the line end still follows as a
  // token.
  t.is_open = true;
  return t;
}

s_token c_scanner::scan_text(char quote) {
  // Clears both flags on every way out, including the return at the end of the source.
  struct s_mark {
    c_input* input;
    explicit s_mark(c_input* i) : input(i) { input->verbatim = input->continued = 1; }
    ~s_mark() { input->verbatim = input->continued = 0; }
  } mark(m_inputs.top());
  s_token t = token(tok_string);
  for (;;) {
    if (m_at >= m_line.size()) {
      // The text can't continue in an including file: the end of its own source discards what was
      // read and gives tok_eof.
      if (!read_line()) return end_of_input();
      mark.input->token_start = m_margin;
    }
    const char c = m_line[m_at++];
    if (c == quote && at(m_at) != quote) return t;
    if (c == quote) ++m_at;
    // Newlines are copied like other characters, so the text keeps its lines.
    t.text += c;
  }
}

}  // namespace tq
