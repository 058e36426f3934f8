// Code for calls: of built-in and compiled routines, of methods, of routines named at run time, and RETURN.
#include <algorithm>
#include "compiler/tq_generator.h"
#include "session/tq_session.h"

namespace tq {

using arch::t_pcode;
using t_arguments = std::vector<s_argument>;

// ---- arguments ----

// What follows the two header units of a call: the routine, the positional arguments, the keywords.
void c_generator::put_call(unsigned routine, const t_arguments& arguments) {
  put(number(routine));
  // Two units are kept free here and filled in at the end, when the sizes are known. With two
  // positional arguments and one keyword, 2 + 2 + 4 + 2 = 10 units follow the routine, and the
  // first of them holds 9, since the length does not count itself.
  const size_t count = m_code.size();
  m_code.resize(count + 2);
  uint32_t parts = 0;
  for (const s_argument& a : arguments) {
    if (!a.key.empty()) continue;
    // The place among the positional arguments: keywords are skipped and do not count, wherever
    // they stand in the list.
    const size_t i = m_code.size() - count - 2;
    // Bit i marks argument i as a part. The mask has 32 bits, so the arguments from the 32nd on
    // share bit 31.
    if (a.is_part) parts |= 1u << std::min<size_t>(i, 31);
    put(a.cell);
  }
  const size_t keys = m_code.size();
  // Four units stand before the keywords: their number with the mask of parts, one that is not
  // filled in here, and the places of _EXTRA and _STRICT_EXTRA.
  m_code.resize(keys + 4);

  size_t n_keys = 0;
  uint32_t key_parts = 0;
  // Places among the keywords, counted from 0; -1 remains when the call has no such keyword.
  int extra = -1, strict_extra = -1;
  for (const s_argument& a : arguments) {
    if (a.key.empty()) continue;
    if (a.key == "_EXTRA") extra = int(n_keys);
    if (a.key == "_STRICT_EXTRA") strict_extra = int(n_keys);
    if (a.is_part) key_parts |= 1u << std::min<size_t>(n_keys, 31);
    put(number(name_id(a.key)));
    put(a.cell);
    ++n_keys;
  }
  m_code[count] = number(m_code.size() - count - 1);
  m_code[count + 1] = {uint32_t(keys - count - 2), parts};
  m_code[keys] = {uint32_t(n_keys), key_parts};
  m_code[keys + 2] = number(size_t(extra));
  m_code[keys + 3] = number(size_t(strict_extra));
  // Released only now that the whole call is written, which lets call_result reuse one of these
  // cells.
  for (const s_argument& a : arguments) release(a.cell);
}

// A call whose routine is found at run time stands behind the instruction that finds it.
void c_generator::put_found_call(int opcode, const t_arguments& arguments) {
  // The finding instruction's has_trailing chooses between a function and a procedure call. This
  // unit and the empty one after it are the header that put_call expects, and 0 holds the place of
  // the routine.
  put(number(opcode::ms_ops[opcode].has_trailing ? op_call_usr_fun : op_call_usr_pro));
  put({});
  put_call(0, arguments);
}

// The result may take the place of an argument.
s_operand c_generator::call_result() {
  // The result cell is the last unit of a function call, so this must come right after put_call,
  // before any other code is written.
  put(new_temp());
  return result(m_code.back(), s_operand::reference);
}

// Removes the leading positional argument, so that put_call does not pass it on. Its cell is then
// no longer released by put_call, and the caller has to do it.
static t_pcode take_first(t_arguments& arguments) {
  if (arguments.empty() || !arguments[0].key.empty()) throw c_error(err_too_few_args, "a name comes first");
  const t_pcode first = arguments[0].cell;
  arguments.erase(arguments.begin());
  return first;
}

// ---- calls that have no routine yet ----

void c_generator::call_named(int opcode, t_arguments& arguments) {
  const t_pcode name = take_first(arguments);
  emit(opcode, {name});
  put_found_call(opcode, arguments);
  release(name);
}

// In the place of the object, the routine gets a cell of its own that the machine fills.
t_pcode c_generator::replace_object(t_arguments& arguments) {
  // Keywords may stand before the object; the first positional argument is the one that counts.
  const auto first = std::find_if(arguments.begin(), arguments.end(), [](auto& a) { return a.key.empty(); });
  if (first == arguments.end()) throw c_error(err_too_few_args, "an object is required");
  const t_pcode object = first->cell;
  // Given back before the new cell is taken, so both may be the same one.
  release(object);
  first->cell = new_temp();
  return object;
}

// The order of the two steps matters: once the name has been removed, the object is the first
// positional argument. From 'Show', obj, 5 the call keeps a fresh cell and 5.
void c_generator::call_named_method(int opcode, t_arguments& arguments) {
  const t_pcode name = take_first(arguments);
  const t_pcode object = replace_object(arguments);
  emit(opcode, {name, object, {}});
  put_found_call(opcode, arguments);
  release(name);
}

// OBJ_NEW may come without a positional argument and then hands undefined to the machine.
// OBJ_DESTROY goes through replace_object in any case, which throws when there is no object.
void c_generator::call_object(int opcode, t_arguments& arguments) {
  const bool has_class = std::any_of(arguments.begin(), arguments.end(), [](auto& a) { return a.key.empty(); });
  const t_pcode object = has_class || opcode == op_obj_destroy ? replace_object(arguments) : undefined;
  emit(opcode, {object, {}});
  put_found_call(opcode, arguments);
}

// Only the function form has a result cell; the procedure form gives back an empty operand.
s_operand c_generator::call_method(int opcode, const std::string& name, t_arguments& arguments) {
  const t_pcode object = replace_object(arguments);
  emit(opcode, {object, number(name_id(name)), {}});
  put_found_call(opcode, arguments);
  return opcode == op_call_meth_fun ? call_result() : s_operand();
}

// ---- functions and procedures by their names ----

s_operand c_generator::call_function(const std::string& name, t_arguments& arguments) {
  if (name == "CALL_FUNCTION") {
    call_named(op_call_fun_name, arguments);
  } else if (name == "CALL_METHOD") {
    call_named_method(op_call_class_fun, arguments);
  } else if (name == "OBJ_NEW") {
    call_object(op_obj_new, arguments);
  } else {
    unsigned id;
    // An unknown name is entered as a user function, so a call can be compiled before its routine
    // is.
    if (!m_session->functions.has(name, &id)) id = m_session->add_usr_fun(name);
    const c_sys_call* builtin = m_session->get_sys_fun(id);
    // With one positional argument, such a built-in becomes a single unary instruction. It returns
    // at once, because call_result would add a cell to code that is no call.
    if (builtin && builtin->inline_op != op_none && arguments.size() == 1 && arguments[0].key.empty()) {
      s_operand x = result(arguments[0].cell);
      return unary(builtin->inline_op, x);
    }
    begin_instruction(builtin ? op_call_sys_fun : op_call_usr_fun);
    put_call(id, arguments);
  }
  return call_result();
}

void c_generator::call_procedure(const std::string& name, t_arguments& arguments) {
  if (name == "CALL_PROCEDURE") return call_named(op_call_pro_name, arguments);
  if (name == "CALL_METHOD") return call_named_method(op_call_class_pro, arguments);
  if (name == "OBJ_DESTROY") return call_object(op_obj_destroy, arguments);
  if (name == "RETURN") return call_return(arguments);
  unsigned id;
  // Procedures have a table of their own, so an id found here means nothing among the functions.
  if (!m_session->procedures.has(name, &id)) id = m_session->add_usr_pro(name);
  begin_instruction(m_session->get_sys_pro(id) ? op_call_sys_pro : op_call_usr_pro);
  put_call(id, arguments);
}

// A line typed while a function is stopped returns from that function.
void c_generator::call_return(t_arguments& arguments) {
  if (m_exec->kind == c_exec::kind_execute) throw c_error(err_not_implemented, "return in execute");
  const c_exec* routine = m_exec->kind == c_exec::kind_command ? m_exec->twin : m_exec;
  const bool is_routine = routine && routine->kind == c_exec::kind_routine;
  const bool is_function = is_routine && static_cast<const c_module*>(routine)->c_call::kind == arch::call_fun;
  // The limit is one value in a function and none elsewhere. In a function, a keyword in place of
  // the value is refused here too, before take_first sees it.
  if (arguments.size() > size_t(is_function) || (is_function && !arguments.empty() && !arguments[0].key.empty()))
    throw c_error(err_too_many_args, is_function  ? "a function returns one value"
                                     : is_routine ? "a procedure returns no value"
                                                  : "a main program returns no value");
  if (!is_function) return emit(op_ret_pro, {});
  if (arguments.empty()) throw c_error(err_too_few_args, "a function returns a value");
  const t_pcode value = take_first(arguments);
  emit(op_ret_fun, {value});
  release(value);
}

}  // namespace tq
