// The two run loops, from one template. In the first the run code names the cells of operands outright; it serves
// every activation but inner ones of recursive routines, whose cells lie at a distance from those.
// Each handler ends by jumping to the handler of the next instruction.
#include "core/tq_signal.h"
#include "machine/tq_place.h"
#include "machine/tq_state.h"

namespace tq {

using arch::t_rcode;

// "goto *" runs no destructors: nothing that owns anything may live in the function below. What needs such objects,
// or is too long to be worth it, is done by the members that it calls.

// The handler of an opcode.
#define OP(name) l_##name:
// The cell of the operand in unit i of the instruction.
#define CELL(i) (fixed ? pc[i].cell : cell(pc[i]))
// Goes on n units away.
#define NEXT(n)                                \
  do {                                         \
    pc += (n);                                 \
    goto *(fixed ? pc[1].srun : pc[1].mrun);   \
  } while (0)
// Follows the label in unit i. Ctrl-C is looked for wherever code has not gone on: the condition may be used up.
#define JUMP(i)                                          \
  do {                                                   \
    const int distance = int(pc[i].word0);               \
    pc += distance;                                      \
    if (distance <= 0 && c_signal::sigint) interrupt();  \
    NEXT(0);                                             \
  } while (0)
// After a call or a return the new activation may want the other loop. No instruction: the run is over.
#define CONTINUE(where)                                  \
  do {                                                   \
    const t_rcode* const to_ = (where);                  \
    if (!to_) return ended;                              \
    pc = to_;                                            \
    if ((top->level > 1) == fixed) {                     \
      top->pc = pc;                                      \
      return other_loop;                                 \
    }                                                    \
    NEXT(0);                                             \
  } while (0)

// The operations of a fused block run as the instructions that they are while they meet scalars. The first one that does
// not leaves the rest of the block to one loop over all elements.
#define IS_SCALAR(i) (follow(CELL(i))->flags == c_data::SCALAR)
// Hands the current operation and those after it to fused(). `back` is the distance to the head of
// the block, which takes 4 units, and each operation takes 5: a `back` of 14 gives (14 - 4) / 5 =
// 2, the third operation. Execution then goes on behind the whole block, so the code after this
// macro is not reached.
#define FUSE_REST                           \
  do {                                      \
    const int first = (pc->back - 4) / 5;   \
    pc -= pc->back;                         \
    fused(pc, first);                       \
    NEXT(pc->length);                       \
  } while (0)

// Tries the cells as they are, then what they stand for, and only then the general driver. Both
// fast attempts must leave the work undone when they return false, since the next attempt starts
// again from the same operands.
#define BINARY(op, driver)                                                                     \
  OP(op) {                                                                                     \
    c_data *l = CELL(2), *r = CELL(3), *d = CELL(4);                                           \
    if (!fast_binary<op>(l, r, d) && !fast_binary<op>(settled(l), settled(r), follow(d))) {    \
      if (pc->back) FUSE_REST;                                                                 \
      machine->bin_minor_##driver(l, r, d);                                                    \
    }                                                                                          \
    NEXT(5);                                                                                   \
  }
// Unit 3 is not read, but it keeps the instruction at 5 units, on which the arithmetic of
// FUSE_REST depends. The test for a scalar comes before the driver so that no element is computed
// twice.
#define UNARY(op, driver)                                  \
  OP(op) {                                                 \
    if (pc->back && !IS_SCALAR(2)) FUSE_REST;              \
    machine->una_minor_##driver(CELL(2), CELL(4));         \
    NEXT(5);                                               \
  }
// Compares and jumps: unit 5 when the relation holds, else unit 6.
#define COMPARE_JUMP(name)                                                       \
  OP(op_jump_##name) {                                                           \
    int holds = fast_compare<op_##name>(CELL(2), CELL(3));                       \
    if (holds < 0) holds = compared(op_##name, CELL(2), CELL(3));                \
    JUMP(holds ? 5 : 6);                                                         \
  }
// A negative result of fast_compare means undecided, not false, so it has to go through compared()
// before it is used as a condition.
#define COMPARE_SET(name)                                                        \
  OP(op_set_##name) {                                                            \
    int holds = fast_compare<op_##name>(CELL(2), CELL(3));                       \
    if (holds < 0) holds = compared(op_##name, CELL(2), CELL(3));                \
    if (holds) assign_if(CELL(5), CELL(6));                                      \
    NEXT(7);                                                                     \
  }

// Runs from top->pc until the run is over (`ended`) or the new activation needs the other
// instantiation (`other_loop`). In the latter case top->pc already holds the place to go on from.
// `fixed` decides both how CELL finds operands and which of the two handler addresses in unit 1
// NEXT follows.
template <bool fixed>
c_machine::s_state::e_loop c_machine::s_state::loop(const void** handlers_out) {
  // Addresses of labels exist only inside this function, and each instantiation has its own. The
  // order is that of tq_opcodes.def, and an opcode listed there without a handler below does not
  // compile.
  static const void* const table[op_count] = {
#define TQ_OP(name, ...) &&l_##name,
#include "machine/tq_opcodes.def"
#undef TQ_OP
  };
  // The constructor of the state asks for the tables this way when nothing is running yet, so this
  // has to return before `top` is used.
  if (handlers_out) {
    memcpy(handlers_out, table, sizeof table);
    return ended;
  }

  // The position is kept in this local variable. top->pc is brought up to date only where called
  // code may look at it, where the loop is left, and in the handler for exceptions at the end.
  const t_rcode* pc = top->pc;
  try {
    NEXT(0);

    BINARY(op_add, add)
    BINARY(op_sub, sub)
    BINARY(op_mul, mul)
    BINARY(op_div, div)
    BINARY(op_mod, mod)
    BINARY(op_min, min)
    BINARY(op_max, max)
    BINARY(op_eq, eq)
    BINARY(op_ne, ne)
    BINARY(op_ge, ge)
    BINARY(op_gt, gt)
    BINARY(op_le, le)
    BINARY(op_lt, lt)
#define PLAIN_BINARY(op, driver)                                \
  OP(op) {                                                      \
    if (pc->back && !(IS_SCALAR(2) && IS_SCALAR(3))) FUSE_REST; \
    machine->bin_minor_##driver(CELL(2), CELL(3), CELL(4));     \
    NEXT(5);                                                    \
  }
    PLAIN_BINARY(op_pow, pow)
    PLAIN_BINARY(op_and, bit_and)
    PLAIN_BINARY(op_or, bit_or)
    PLAIN_BINARY(op_xor, bit_xor)
    PLAIN_BINARY(op_land, log_and)
    PLAIN_BINARY(op_lor, log_or)

    UNARY(op_neg, neg)
    UNARY(op_not, bit_not)
    UNARY(op_lnot, log_not)
    UNARY(op_abs, abs)
    UNARY(op_alog, alog)
    UNARY(op_alog10, alog10)
    UNARY(op_cos, cos)
    UNARY(op_exp, exp)
    UNARY(op_sin, sin)
    UNARY(op_sqrt, sqrt)
    UNARY(op_tan, tan)

    OP(op_inc) OP(op_dec) {
      // One handler serves several opcodes; word0 is the opcode and tells step() which was meant.
      // The null pointer says that no result is wanted.
      step(CELL(2), nullptr, int(pc->word0));
      NEXT(3);
    }
    OP(op_inc_pre) OP(op_inc_post) OP(op_dec_pre) OP(op_dec_post) {
      step(CELL(2), CELL(3), int(pc->word0));
      NEXT(4);
    }
    // The head of a fused block does nothing itself: its operations follow as ordinary
    // instructions. FUSE_REST comes back here for the length of the block.
    OP(op_alu) NEXT(4);
    OP(op_matmul) {
      machine->matmul(read(CELL(2), 1), read(CELL(3), 2), target(CELL(4), 3), 0);
      NEXT(5);
    }
    OP(op_matmul2) {
      machine->matmul(read(CELL(2), 1), read(CELL(3), 2), target(CELL(4), 3), 1);
      NEXT(5);
    }

    OP(op_assign) {
      c_data *from = CELL(2), *to = CELL(3);
      // The flags must be exactly SCALAR, so a reference or a selection takes the general way, as
      // do types above DOUBLE and targets that are not free variables.
      if (from->type <= c_data::DOUBLE && from->flags == c_data::SCALAR && to->segment == c_data::seg_var &&
          is_free(to)) {
        put(to, from);
      } else {
        assign(from, to);
      }
      NEXT(4);
    }
    OP(op_assign_sel) {
      assign_read(CELL(2), CELL(3));
      NEXT(4);
    }
    OP(op_deref) {
      // As in the other handlers with a fast way, the general one gets the original cells and does
      // the whole job anew.
      if (!fast_deref(follow(CELL(2)), CELL(3))) deref(CELL(2), CELL(3));
      NEXT(4);
    }
    OP(op_free) {
      CELL(2)->free();
      NEXT(3);
    }
    OP(op_move) {
      move(CELL(2), CELL(3));
      NEXT(4);
    }
    OP(op_copy) {
      copy(CELL(2), CELL(3));
      NEXT(4);
    }
    OP(op_copy_sel) {
      copy_selection(CELL(2), CELL(3));
      NEXT(4);
    }
    OP(op_var_name) {
      name_variable(CELL(2), CELL(3));
      NEXT(4);
    }
    OP(op_var_index) {
      number_variable(CELL(2), CELL(3));
      NEXT(4);
    }
    OP(op_common) {
      name_common(pc);
      NEXT(pc->length);
    }
    OP(op_sysvar) {
      name_sysvar(*pc[2].name, CELL(3));
      NEXT(4);
    }

    // Distances count from the start of the instruction: with -12 in the label, execution goes on
    // 12 units before this one.
    OP(op_jump) JUMP(2);
    OP(op_jump_false) OP(op_jump_zero) OP(op_jump_nonzero) {
      if (condition(CELL(2), int(pc->word0))) JUMP(3);
      NEXT(4);
    }
    COMPARE_JUMP(eq)
    COMPARE_JUMP(ne)
    COMPARE_JUMP(ge)
    COMPARE_JUMP(gt)
    COMPARE_JUMP(le)
    COMPARE_JUMP(lt)
    COMPARE_SET(eq)
    COMPARE_SET(ne)
    COMPARE_SET(ge)
    COMPARE_SET(gt)
    COMPARE_SET(le)
    COMPARE_SET(lt)
    OP(op_case_test) {
      // Asks whether the two differ, with negative again for undecided. The jump is taken on a
      // mismatch; a match goes on with the next instruction.
      int differs = fast_compare<op_ne>(CELL(2), CELL(3));
      if (differs < 0) differs = case_differs(CELL(2), CELL(3));
      if (differs) JUMP(5);
      NEXT(6);
    }
    OP(op_case_none) throw c_error(err_no_case_match);

    OP(op_for_init) {
      // False means that the body is not to run even once, and the label in unit 6 leads past it.
      if (!for_init(pc)) JUMP(6);
      NEXT(8);
    }
    OP(op_for_init_step) {
      if (!for_init(pc)) JUMP(8);
      NEXT(10);
    }
    OP(op_for_next) {
      c_data *v = CELL(2), *limit = CELL(3);
      // Before the step, which .CONTINUE would do again.
      if (c_signal::sigint) interrupt();
      constexpr auto plain = scalar_of(c_data::LONG);
      // The comparison comes before the step, so the increment can't overflow even when the limit
      // is the largest LONG. With a limit of 5, a variable of 4 becomes 5 and the body runs again;
      // at 5 the decision is left to for_next.
      if (form(v) == plain && form(limit) == plain && v->value.i4 < limit->value.i4) ++v->value.i4;
      else if (!for_next(pc)) NEXT(5);
      NEXT(int(pc[4].word0));
    }
    OP(op_for_next_step) {
      if (c_signal::sigint) interrupt();
      if (!for_next(pc)) NEXT(7);
      NEXT(int(pc[6].word0));
    }
    OP(op_for_end) {
      // The entries of `loops` are told apart by frame. Without the test, a routine could take
      // away a loop of its caller.
      if (loops.belongs_to(index())) leave_loop();
      JUMP(3);
    }
    OP(op_goto) {
      // Has to be worked out before JUMP moves pc, since the distance counts from this
      // instruction.
      leave_loops(pc + int(pc[2].word0));
      JUMP(2);
    }

    OP(op_line) {
      // Reported before top->line changes, while it still has the line whose code has just run.
      if (except->value.u1 > 1) report_math();
      top->line = int(pc[2].word0);
      // Most markers should cost no more than these tests. at_line() is called only for Ctrl-C,
      // for profiling or when unit 3 is not negative, and finds the current position in top->pc.
      if (c_signal::sigint || int(pc[3].word0) >= 0 || profile) {
        top->pc = pc;
        at_line(const_cast<t_rcode*>(pc));
      }
      NEXT(4);
    }
    OP(op_opt) {
      top->options |= int(pc[2].word0);
      NEXT(3);
    }
    OP(op_copt) NEXT(3);
    OP(op_none) NEXT(2);
    OP(op_label) throw c_error(err_never_happens);
    OP(op_end) {
      top->pc = pc;
      if (except->value.u1 > 1) report_math();  // as the next line marker would
      leave();
      return ended;
    }
    OP(op_on_ioerror) {
      // Kept as an index into the code: an instruction at unit 100 with a distance of 40 gives
      // 140. -1 stands for no label.
      top->io_label = int(pc - top->exec->run->code.data()) + int(pc[2].word0);
      NEXT(3);
    }
    OP(op_on_ioerror_null) {
      top->io_label = -1;
      NEXT(2);
    }

    OP(op_call_sys_fun) OP(op_call_sys_pro) {
      if (c_signal::sigint) interrupt();  // a line may hold many calls that take long
      // Built-in routines look at this: set_catch, for one, takes the instruction after top->pc as
      // the place where errors resume.
      top->pc = pc;
      call_builtin(pc, pc, static_cast<c_sys_call*>(pc[2].routine), 0);
      NEXT(pc->length);
    }
    OP(op_call_usr_fun) OP(op_call_usr_pro) {
      top->pc = pc;
      // Null from call_simply means that it has not made the call, and call_any then does so in
      // full. CONTINUE changes loops if needed, for example when a recursive call raises the level
      // above 1.
      const t_rcode* first = call_simply(pc);
      if (!first) first = call_any(pc, pc, current(static_cast<c_module*>(pc[2].routine)), 0);
      CONTINUE(first);
    }
    OP(op_call_meth_fun) OP(op_call_meth_pro) OP(op_call_fun_name) OP(op_call_pro_name)
    OP(op_call_class_fun) OP(op_call_class_pro) {
      top->pc = pc;
      CONTINUE(call_found(pc));
    }
    OP(op_obj_new) {
      top->pc = pc;
      CONTINUE(create_object(pc));
    }
    OP(op_obj_destroy) {
      top->pc = pc;
      CONTINUE(destroy_objects(pc));
    }
    OP(op_ret_fun) {
      // If the short way does not apply, this runs on into the next handler, which sees from word0
      // that there is a result to pass.
      const t_rcode* const next = return_simply(CELL(2));
      if (next) CONTINUE(next);
    }
    OP(op_ret_pro) {
      const t_rcode* const call = leave_routine(pc, pc->word0 == op_ret_fun ? CELL(2) : nullptr);
      if (!call) return ended;
      // From here on `top` is the caller's activation. If after_return throws, the handler at the
      // end stores pc there, so it must already point into the caller's code.
      pc = call;  // storing the result is the caller's doing, and so are its errors
      CONTINUE(after_return(call));
    }

    OP(op_rsub_1) {
      // The array may be held by another cell than the operand. After a fast read the operand, if
      // temporary, has served its purpose and is reset here; when the fast way fails, access()
      // gets the instruction untouched.
      c_data *const base = follow(CELL(2)), *const array = holder(base);
      if (!fast_read(array, fast_place(array, follow(CELL(3))), follow(CELL(4)))) access(pc);
      else if (array != base) base->reset_if_tmp();
      NEXT(5);
    }
    OP(op_rsub_2) {
      const c_data *array = follow(CELL(2)), *column = follow(CELL(3)), *row = follow(CELL(4));
      if (!fast_read(array, fast_place(array, column, row), follow(CELL(5)))) access(pc);
      NEXT(6);
    }
    OP(op_lsub_1) {
      c_data *const base = follow(CELL(2)), *const array = holder(base);
      // Here unit 4 is the source, not the destination. A place that fast_place can't give makes
      // fast_write fail, and access() deals with it.
      if (!fast_write(array, fast_place(array, follow(CELL(3))), follow(CELL(4)))) access(pc);
      else if (array != base) base->reset_if_tmp();
      NEXT(5);
    }
    OP(op_lsub_2) {
      c_data* const array = follow(CELL(2));
      const c_data *column = follow(CELL(3)), *row = follow(CELL(4));
      if (!fast_write(array, fast_place(array, column, row), follow(CELL(5)))) access(pc);
      NEXT(6);
    }
    OP(op_get_tag_name) {
      c_data *const base = follow(CELL(2)), *const structure = holder(base);
      // field_unit is given the operand itself, not the structure that it holds, as it also needs
      // the instruction.
      if (!fast_get(field_unit(pc, base), structure, follow(CELL(6)))) access(pc);
      else if (structure != base) base->reset_if_tmp();
      NEXT(7);
    }
    OP(op_set_tag_name) {
      c_data *const base = follow(CELL(2)), *const structure = holder(base);
      if (!fast_set(field_unit(pc, base), structure, follow(CELL(6)))) access(pc);
      else if (structure != base) base->reset_if_tmp();
      NEXT(7);
    }
    OP(op_sel_1) {
      if (!fast_select(follow(CELL(2)), follow(CELL(3)), CELL(4))) access(pc);
      NEXT(5);
    }
    OP(op_sel_tag_name) {
      if (!fast_select_field(pc[4], follow(CELL(2)), CELL(6))) access(pc);
      NEXT(7);
    }
    OP(op_struct_anon) {
      // False leaves the whole construction to access(). The number of units varies with the
      // fields, hence the length from the instruction.
      if (!construct_again(pc)) access(pc);
      NEXT(pc->length);
    }
    // These have no short way. access() tells them apart by the instruction, and their lengths
    // differ.
    OP(op_struct_named) OP(op_struct_named_tags)
    OP(op_sel_sub) OP(op_sel_level) OP(op_sel_lo) OP(op_sel_lohi) OP(op_sel_lostep) OP(op_sel_lohistep)
    OP(op_sel_star_i) OP(op_sel_i_star) OP(op_sel_2) OP(op_sel_vals) OP(op_sel_tag_index) OP(op_sel_sep)
    OP(op_rsub) OP(op_rsub_all) OP(op_rsub_lo) OP(op_rsub_lohi) OP(op_rsub_lostep) OP(op_rsub_lohistep)
    OP(op_rsub_2as) OP(op_rsub_2sa) OP(op_rsub_vals) OP(op_get_tag_index)
    OP(op_lsub) OP(op_lsub_all) OP(op_lsub_lo) OP(op_lsub_lohi) OP(op_lsub_lostep) OP(op_lsub_lohistep)
    OP(op_lsub_2as) OP(op_lsub_2sa) OP(op_lsub_vals) OP(op_set_tag_index)
    OP(op_concat) OP(op_enclose) OP(op_last_index) {
      access(pc);
      NEXT(pc->length);
    }
  } catch (...) {
    // Leaves the failing position where whoever handles the error can find it. `top` is null when
    // no activation is left.
    if (top) top->pc = pc;
    throw;
  }
}

// The template is defined only in this file, so both forms have to be instantiated here for
// callers elsewhere, such as the constructor of the state.
template c_machine::s_state::e_loop c_machine::s_state::loop<true>(const void**);
template c_machine::s_state::e_loop c_machine::s_state::loop<false>(const void**);

}  // namespace tq
