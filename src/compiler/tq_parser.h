// The parser: recognises the constructs of the language by recursive descent and has the generator write their code at
// once. It reads no further than it must, since a statement may decide how the text behind it is to be read.
#pragma once
#include <initializer_list>
#include <memory>
#include <set>
#include <string>
#include <vector>
#include "compiler/tq_generator.h"
#include "compiler/tq_scanner.h"

namespace tq {

inline bool is_end(int code) { return code >= tok_end && code <= tok_endwhile; }
bool ends_statement(int code);

class c_parser {
public:
  c_parser(c_session* session, c_inputs& inputs) : m_session(session), m_inputs(inputs), m_scanner(inputs) {
    m_scanner.start();
  }

  // A line of the main level.
  void parse_line(c_exec* target, int* options);
  // A routine file; with a name, only as far as that routine. False when a main program came before it.
  bool parse_file(int kind, const std::string& name);

  void begin_line();  // the scanner has got a new one
  std::string marks() const { return m_scanner.marks(); }
  c_exec* target() const { return m_gen ? m_gen->exec() : nullptr; }  // of the code being written

private:
  // ---- tokens ----
  const s_token& peek(int ahead = 0);
  s_token take();
  bool take_if(int code);
  void expect(int code);
  [[noreturn]] void unexpected(const std::string& message);  // the next token
  [[noreturn]] void unexpected(int wanted = 0) { unexpected(usual_slip(wanted)); }  // in the place of the wanted one
  std::string expect_name();

  // ---- what may have been meant (tq_slips.cc) ----
  std::string usual_slip(int wanted);
  std::string slip_at_line_end(int wanted);
  std::string slip_at_ampersand(int wanted);
  std::string slip_in_brackets(int wanted);
  std::string slip_beside_word(int wanted);
  std::string slip_in_block();
  std::string slip_behind_target(bool is_known);
  bool lacks_comma(int wanted);
  void count_brackets(int code);
  int ahead(int i);  // the code of token i, 0 where the line does not tell it
  // The bracket that closes the one at i, or the outermost of `depth` ones that are open before i; -1 without it.
  int closing(int i, int depth = 0);
  int comes(int code);  // whether the rest of this statement has it: 1, -1, or 0 where the line does not tell
  // Whether what comes next, up to the end of the statement, is a value or the rest of one, or a list of arguments.
  bool values_come(bool wants_value, bool as_list);

  // ---- units (tq_statements.cc) ----
  void start_unit(c_exec* target, int options);
  std::string routine(int kind);
  void parameter();
  void main_program();
  void include(const std::string& text);
  void forward_functions();
  std::vector<std::string> names();

  // ---- statements (tq_statements.cc) ----
  void statements();
  void statement_or_none();
  bool statement();
  void must_be_statement(int end = tok_end);
  void needs_lines();  // refuses a block whose lines can't come, as those of the prompt
  void block(int end);
  s_operand tested();
  void if_statement();
  void for_statement();
  void while_statement();
  void repeat_statement();
  void branches(bool run_on);
  void assignment_or_call();
  bool is_procedure(const std::string& name);
  bool exists_procedure(const std::string& name);
  bool is_called_like_function();
  bool lacks_first_comma();
  void store(const s_operand& variable);

  // ---- expressions ----
  struct s_operator {
    int token, opcode;
  };
  s_operand operators(s_operand left, std::initializer_list<s_operator> level, s_operand (c_parser::*tighter)());
  s_operand expression();
  s_operand logical();
  s_operand bitwise();
  s_operand relation();
  s_operand sum();
  s_operand product();
  s_operand power();
  s_operand operand();
  s_operand brackets();
  s_operand structure();
  s_field field(bool by_place);
  s_operand target_operand();
  s_operand part();
  s_operand variable();
  s_operand parenthesised();
  s_operand subscripted(s_operand base, int end);
  s_subscript subscript();
  void arguments(std::vector<s_argument>& list, bool may_be_variable);
  s_argument argument(bool may_be_variable);
  std::string method_name();
  bool is_function(const std::string& name);
  bool only_calls_have_this();
  bool is_main_program() const;
  void mention(const std::string& variable);
  bool is_variable(const std::string& name);
  bool comes_later(const std::string& function);

  // Constructs within one another, so that no text can exhaust the stack.
  class c_depth {
  public:
    explicit c_depth(c_parser* parser);
    ~c_depth() { --m_depth; }

  private:
    static constexpr int deepest = 400;
    int& m_depth;
  };
  struct s_taken {
    int code = 0;
    int end = 0;  // column
    bool is_open = false;
  };
  struct s_subscripted {
    arch::t_pcode base;
    std::vector<size_t> dimensions;  // units that hold the dimension of a "###"
  };

  c_session* m_session;
  c_inputs& m_inputs;
  c_scanner m_scanner;
  std::unique_ptr<c_generator> m_gen;
  std::vector<s_token> m_ahead;
  s_taken m_taken[2];    // the last tokens, the newest first
  int m_open = 0;        // brackets of all kinds
  bool m_apart = false;  // whether blanks stand before subscripts of the target, where = may be missing
  struct s_block { int end, line; };
  std::vector<s_block> m_blocks;  // around the statement: the words that end them besides END, and where they begin
  int m_single = 0;           // what would end the control statement whose only statement this is, had it a BEGIN
  int m_closed = 0;           // the last one that has ended
  int m_end = tok_end;   // what may close the block that the next statement can be, besides END
  std::string m_misfit;  // the first END of the unit that closes another block than it names
  std::vector<int> m_lists;  // members so far of the lists that are open
  std::vector<s_subscripted> m_subscripted;
  std::string m_searched;           // the file whose functions these are
  std::set<std::string> m_functions;
  std::set<std::string> m_mentioned;  // variables, by the typed line or main program
  int m_depth = 0;
};

}  // namespace tq
