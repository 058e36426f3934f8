// The scanner: turns the characters of the current line source into tokens, one at a time, since what has been compiled
// so far may decide how the next characters are read. Used by the parser.
#pragma once
#include <string>
#include "compiler/tq_inputs.h"
#include "core/tq_data.h"

namespace tq {

// Single characters stand for themselves; '\n' separates statements.
enum e_token : int {
  tok_eof = 256,
  tok_unit_end,  // the end of a line of the main level
  tok_name, tok_sysname, tok_number, tok_string, tok_include,
  // reserved words
#define TQ_WORD(name, text) tok_##name,
#include "core/tq_words.def"
#undef TQ_WORD
  // operators of several characters
  tok_arrow, tok_inc, tok_dec, tok_log_and, tok_log_or, tok_matmul, tok_matmul2, tok_last_index,
  tok_equals, tok_differs,  // "==" and "!=", which other languages have
  tok_assign_op  // a compound assignment, which holds the opcode
};

struct s_token {
  int code = 0;
  int opcode = 0;        // of a compound assignment
  std::string text;      // names in upper case; strings, digits and file names as written
  bool reserved = false; // a reserved word in a place where only names can stand
  bool ends_line = false;  // of a separator: not "&"
  bool is_open = false;    // of a string: without a closing quote
  c_data::e_type type = c_data::UNDEFINED;  // of a number; UNDEFINED: as small as its value and the options allow
  bool is_unsigned = false;
  int base = 10;
  int start = 0, end = 0;  // columns
};

// Thrown where the text is no program. The message follows when the place has been shown.
struct s_syntax_error {
  std::string text;
};

class c_scanner {
public:
  explicit c_scanner(c_inputs& inputs) : m_inputs(inputs) {}

  void start();  // drops what is left of the last line; inputs above the current one are included files
  s_token next();
  std::string marks() const;  // to stand below the line, under the current token
  // Whether the line holds a token that has not been read yet. What follows a "$" may still have to be typed.
  bool has_next() const;
  // What is wrong where a text like "2026.csv" has begun as an octal number and the token in this column does not fit.
  std::string octal_slip(int column) const;
  static const char* reserved_word(int code);  // null for other tokens

private:
  static s_token token(int code) {
    s_token t;
    t.code = code;
    return t;
  }
  s_token scan();
  s_token end_of_input() const;
  s_token scan_number();
  s_token scan_quoted_number(size_t digits_end, int behind, int base);
  s_token scan_string(char quote);
  s_token scan_text(char quote);  // that may span lines
  s_token scan_word();
  s_token scan_symbol();
  [[noreturn]] void refuse_character();
  void read_suffix(s_token& t);
  bool read_line();
  char at(size_t i) const { return i < m_line.size() ? m_line[i] : 0; }
  size_t skip(size_t i, bool (*is)(char)) const {
    while (is(at(i))) ++i;
    return i;
  }

  c_inputs& m_inputs;
  size_t m_base = 0;    // depth of the inputs without included files
  std::string m_line;   // with its line end
  size_t m_at = 0;
  int m_margin = 0;     // column of the line's first character
  int m_last = 0;       // code of the last token
  size_t m_octal = std::string::npos;  // of the line's last octal number behind a "
};

}  // namespace tq
