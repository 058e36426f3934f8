// The virtual machine: runs compiled code, keeps frames, the heap of pointers and objects, and holds the operators.
// Its members are implemented in machine/ (running, calls, errors, heap), alu/ (operators) and subscript/.
// Interpreter thread only.
#pragma once
#include <complex>
#include <string>
#include <vector>
#include "core/tq_data.h"
#include "core/tq_thread.h"
#include "machine/tq_code.h"

namespace tq {

class c_file_unit;
class c_random;
class c_session;
struct s_arg;

namespace arch {
// Unit of run code, made from the pcode unit of the same place.
struct t_rcode {
  union {
    struct { uint32_t word0, word1; };  // as in pcode; labels as distances from the header
    const void* srun;                   // second header unit: handler with fixed addresses
  };
  union {
    struct { int32_t back, length; };   // header: in a fused block the units from the block's, else 0; length
    c_data* cell;                       // operand
    const std::string* name;            // name id
    c_prog* routine;                    // routine id
    const void* mrun;                   // second header unit: handler with computed addresses
    uint64_t cache;                     // spare units hold the call site's caches
  };
};
}  // namespace arch
static_assert(sizeof(arch::t_rcode) == 16);

// The run code of a code object; as many units as its pcode has.
struct c_exec::s_run {
  std::vector<arch::t_rcode> code;
};

// One operation of a fused block.
struct s_alu_op {
  int opcode;
  c_data* left;
  c_data* right;  // ignored by unary operators
  c_data* result;
};

// Binary operators in the order of their opcodes, then those that fused blocks don't hold.
#define TQ_BINARY_OPS(X) \
  X(add) X(sub) X(mul) X(div) X(mod) X(pow) X(min) X(max) X(eq) X(ne) X(ge) X(gt) X(le) X(lt) \
  X(bit_and) X(bit_or) X(bit_xor) X(log_and) X(log_or) X(shift)
// Unary operators in the order of their opcodes, then those that only functions use.
#define TQ_UNARY_OPS(X) \
  X(neg) X(bit_not) X(log_not) X(abs) X(alog) X(alog10) X(cos) X(exp) X(sin) X(sqrt) X(tan) \
  X(conj) X(real_part) X(imaginary)

// Functions of one and two numbers that built-ins apply to whole arrays, one for each type that is computed in:
// integers and texts in FLOAT, the others in their own. They run on worker threads. Complex values are refused
// where the complex forms are null.
struct s_fun1 {
  float (*f4)(float) = nullptr;
  double (*f8)(double) = nullptr;
  std::complex<float> (*c4)(std::complex<float>) = nullptr;
  std::complex<double> (*c8)(std::complex<double>) = nullptr;
  void (*many4)(const float*, float*, int32_t) = nullptr;  // faster ways for arrays, with the results of f4 and f8
  void (*many8)(const double*, double*, int32_t) = nullptr;
};
struct s_fun2 {
  float (*f4)(float, float) = nullptr;
  double (*f8)(double, double) = nullptr;
  std::complex<float> (*c4)(std::complex<float>, std::complex<float>) = nullptr;
  std::complex<double> (*c8)(std::complex<double>, std::complex<double>) = nullptr;
  int limit = 30000;  // elements from which on threads are worth it
  void (*many4)(const float*, const float*, float*, int32_t) = nullptr;
  void (*many8)(const double*, const double*, double*, int32_t) = nullptr;
};
// Functions with integral results, for many numbers at a time.
struct s_round1 {
  void (*f4)(const float*, float* whole, int32_t n);
  void (*f8)(const double*, double* whole, int32_t n);
};
// Questions about numbers, answered for many at a time with 0 or 1.
struct s_test1 {
  void (*f4)(const float*, uint8_t* answers, int32_t n) = nullptr;
  void (*f8)(const double*, uint8_t* answers, int32_t n) = nullptr;
  void (*c4)(const std::complex<float>*, uint8_t* answers, int32_t n) = nullptr;
  void (*c8)(const std::complex<double>*, uint8_t* answers, int32_t n) = nullptr;
  uint8_t integers = 0;  // the answer for every integer
};

// Thrown to end running code early where nothing has failed. The machine's runs catch it.
struct s_stop {
  enum e_reason {
    stopped,         // by STOP, which is reported
    silently,        // by STOP with arguments, which have been printed
    at_breakpoint,
    interrupted,     // Ctrl-C
    returned,        // RETURN typed at the prompt: the routine that is stopped there ends
    all_returned     // RETALL: everything ends
  } reason;
};

class c_machine {
public:
  explicit c_machine(c_session* session);
  ~c_machine();
  c_machine(const c_machine&) = delete;

  c_session* session;
  c_file_unit* out;  // units -1 and -2
  c_file_unit* err;
  c_random* random;

  // ---- running (machine/) ----
  int run(c_exec* exec);  // 1 when it ended without an error, which has been reported otherwise
  int cont();             // .CONTINUE
  void skip(int n);       // .SKIP
  void retall();
  void recode(c_exec* exec);          // prepares finished pcode for running
  int execute(const std::string& text);  // EXECUTE
  int call_module(c_module* routine, int n_args, c_data** args, int n_keys, c_data** keys, c_data* result,
                  const std::vector<std::string>& key_names);
  void define_struct(const std::string& name, const std::vector<std::string>& tags, const std::vector<c_data*>& values,
                     c_data* result);
  c_exec* current() const { return m_exec; }
  void test_stack() const;  // for all that nests by calls in C++: throws before these get too deep
  void set_breakpoints(c_exec* exec);

  // ---- profiler: kinds are 's' built-in routines, 'm' compiled ones, 'l' lines ----
  void set_debug(int kind, int on);
  void reset_prof(int kind);
  void print_prof(int kind, int sort, unsigned max_rows, int full_path);  // sorted by 'n'ame, 's'elf time or 't'ime
  void ann_prof(const std::string& file);  // writes every known source with counts and times beside its lines

  // ---- errors ----
  void set_on_error(int mode);
  void set_catch();
  void cancel_catch();
  int check_math(const std::string& text, int mask, int clear, int print);
  void warning(const std::string& message);  // "% Warning: ROUTINE: message" on the error unit
  void print(const std::string& s);
  void print_nl(const std::string& s);
  void print_traceback(c_file_unit* unit, const std::string& prefix);

  // ---- operands ----
  // What an operand stands for: references, heap variables and pending selections are followed; `position` names the
  // argument in errors. A temporary that stood for something else is reset.
  c_data* un_ref(c_data* v);
  c_data* un_ref(const s_data_ref& r);
  c_data* un_ptr(c_data* v, int position);
  c_data* un_ref_ptr(c_data* v, int position);      // for results: selections stay
  c_data* un_ref_ptr_sel(c_data* v, int position);
  c_data* un_meta(c_data* v, int position);         // for reading: also refuses file views
  void make_ref(s_data_ref& r, c_data* v);          // a stored reference to what v stands for
  void make_ref(c_data* dst, c_data* v);            // dst becomes a reference to it
  // The cell that an operand unit of the running code means, as it is. For those who look at their own call: the
  // argument was written as a variable when the cell is one, and a parameter when it is a reference.
  c_data* operand(const arch::t_rcode& unit) const;
  // Refuses an argument or keyword of the running built-in routine that was written as an element or a field, for one
  // that takes a result: it comes as a value, and the result would be lost.
  static void check_output(const c_data* key);
  [[noreturn]] static void refuse_part();  // the error for those that are known to be written so
  // Name of a value for messages: of its variable, or a placeholder such as <expr>.
  std::string get_data_name(const c_data* v, const c_exec* exec = nullptr);
  std::string get_arg_name(int position);  // of an operand of the current instruction

  // ---- frames, for the routines that look at scopes ----
  struct s_frame {
    c_exec* exec = nullptr;
    const arch::t_rcode* pc = nullptr;
    int line = 0;
    int n_params = 0;       // positional arguments passed
    int level = 0;          // activation of the exec
    c_data* variables = nullptr;  // of this activation
  };
  int n_frames() const;
  const s_frame& frame(int i) const;     // 0 is the outermost; the last one holds the current state
  int module_level(int* main_at_bottom); // routine levels on the stack
  c_exec* get_scope(int level, int* frame_index);
  void get_execs(c_exec* exec, c_module** routine, c_exec** command, c_exec** execute);
  c_data* variable(int frame_index, uint64_t address);  // the cell of a variable in that activation

  // ---- heap (machine/) ----
  unsigned heap_new(c_data::e_segment segment);  // seg_ptr or seg_obj; returns the id
  void heap_free(unsigned id);
  bool heap_valid(unsigned id, c_data::e_segment segment) const;
  c_data* obj_addr(unsigned id, int position);
  c_data* ptr_addr(unsigned id, int position);
  void heap_gc(c_data* root, int type, int verbose);  // HEAP_GC (root null) and HEAP_FREE
  // The structure of this name; 0 when there is none. One that nobody has defined yet is defined by the procedure
  // NAME__DEFINE, which `must` be found if so wanted.
  unsigned find_struct(const std::string& name, bool must);
  int obj_isa(unsigned id, const std::string& class_name);
  int obj_access(unsigned sid);
  unsigned obj_function(unsigned sid, const std::string& method, int kind, int* inherited, bool must);
  bool has_method(unsigned sid, const std::string& method);  // of either kind
  void obj_new(const s_arg& a);
  void obj_destroy(const s_arg& a);

  // ---- operators (alu/): references are followed, temporaries released, the result written last ----
#define X(name) void bin_minor_##name(c_data* left, c_data* right, c_data* result);
  TQ_BINARY_OPS(X)
#undef X
#define X(name) void una_minor_##name(c_data* operand, c_data* result);
  TQ_UNARY_OPS(X)
#undef X
  void bin_minor_fun(const s_fun2& fun, c_data* left, c_data* right, c_data* result);
  void una_minor_fun(const s_fun1& fun, c_data* operand, c_data* result);
  void una_minor_round(const s_round1& fun, int l64, c_data* operand, c_data* result);  // to LONG or LONG64
  void una_minor_test(const s_test1& test, c_data* operand, c_data* result);            // to BYTE 0 or 1
  void alu_block(int n, const s_alu_op* ops);  // as if the operations were done one by one
  void matmul(c_data* left, c_data* right, c_data* result, int mode);
  void alu_vector(int on);  // SIMD kernels on or off

  // ---- subscripts, tags, structures and brackets (subscript/) ----
  // ops: cells of the operand units in their order, the trailing one last, none of them followed yet.
  void access_op(const arch::t_rcode* pc, c_data** ops, int n_ops);
  void lhs_sel(c_data* sel, c_data* value);  // stores through a pending selection and consumes it
  void rhs_sel(c_data* sel);                 // reads one into its own cell
  void sel_form(c_data* sel);                // the same without the elements, which only type and shape tell of
  void assoc_rhs(c_data* file, int64_t record, c_data* result);
  void assoc_lhs(c_data* file, int64_t record, c_data* value);
  // level: how many brackets at least each operand has come out of
  void concat(int n, c_data** operands, unsigned level, c_data* result);

  // ---- thread pool ----
  void thread_pool_reconfig();  // applies !CPU

  // Largest numbers of arguments and keywords of any registered routine, raised by the session.
  int max_args = 8;
  int max_keys = 8;

private:
  struct s_state;  // machine/tq_state.h
  c_exec* m_exec = nullptr;
  s_state* m = nullptr;
};

}  // namespace tq
