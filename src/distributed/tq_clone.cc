// The copy of a whole session. Numbers of structures and heap variables keep their meaning, because the receiver's tables
// become equal to the sender's. Those of routines and system variables can't: modules that only one of the sessions
// knows have their places among them. Their names go along, and the code is numbered anew.
#include "distributed/tq_clone.h"

#include <algorithm>
#include <deque>
#include <memory>

#include "core/tq_osdep.h"
#include "graphics/tq_graphics.h"
#include "session/tq_modules.h"
#include "session/tq_session.h"

namespace tq {

using arch::t_pcode;

static constexpr auto with_heap = c_dtq_socket::with_heap;
static constexpr uint64_t most = 1 << 28;  // entries of any table
enum e_struct_marks : uint32_t { is_defined = 1, is_hidden = 2 };

// Names by number. Where two numbers had the same name, only the later one has it.
template <class K>
static std::vector<std::string> names_of(const c_symbol_table<K>& table, size_t n) {
  // The index in the result is the number. A number without a name keeps an empty string, so that
  // the following names don't move up.
  std::vector<std::string> names(n);
  for (const auto& [name, id] : table.names)
    if (size_t(id) < n) names[id] = name;
  return names;
}

// The number of names isn't sent here. The caller has to send it, or something it follows from,
// before the names, because the other side reads exactly as many strings as it was told.
static void put_names(c_dtq_socket& to, const std::vector<std::string>& names, size_t first = 0) {
  for (size_t i = first; i < names.size(); ++i) to.put_string(names[i]);
}

static std::vector<std::string> get_names(c_dtq_socket& from, uint64_t n) {
  std::vector<std::string> names;
  while (n-- > 0) names.push_back(from.get_string());
  return names;
}

// Built-in routines, aliases and routines without code are passed over. The order of the result
// matters: the details of routines are sent without names, and the receiver matches them by the
// order in which the routines themselves came.
static std::vector<c_module*> compiled(const std::vector<c_prog*>& table) {
  std::vector<c_module*> routines;
  for (size_t i = 1; i < table.size(); ++i) {
    if (table[i]->cls != c_prog::routine) continue;
    auto* routine = static_cast<c_module*>(table[i]);
    if (!routine->alias && !routine->pcode.empty()) routines.push_back(routine);
  }
  return routines;
}

// ---- sending ----

static void send_module(c_dtq_socket& to, int kind, const c_module* m) {
  // The order of the fields from here on is that of get_module, which has no tags to go by. A
  // field that is added or moved on one side needs the same change on the other.
  to.put_header(OP_MODULE, kind, 0);
  to.put_string(m->name);
  to.put_i64(m->variables.size());
  std::vector<std::pair<uint64_t, const std::string*>> variables;  // in the order of their places
  for (const auto& [name, address] : m->variable_table.names) variables.emplace_back(address, &name);
  std::sort(variables.begin(), variables.end());
  to.put_i64(variables.size());
  for (const auto& [address, name] : variables) {
    to.put_string(*name);
    to.put_u64(address);
  }
  to.put_i64(m->constants.size());
  for (const c_data& value : m->constants) to.send_data(nullptr, &value, false, 0, with_heap);
  // Temporaries hold nothing that outlives a call, so their number is enough. The receiver makes
  // empty ones.
  to.put_i64(m->temporaries.size());
  to.put_i64(m->pcode.size());
  // The code goes as it lies in memory. Both sides need the same layout of t_pcode, and the
  // numbers in it are still those of the sender.
  to.put_mem(m->pcode.data(), m->pcode.size() * sizeof(t_pcode));
  to.put_i64(m->name_table.next_id);
  put_names(to, names_of(m->name_table, m->name_table.next_id));
  to.put_i64(m->keywords.size());
  put_names(to, m->keywords);
  to.put_i64(m->first_line);
  to.put_i64(m->last_line);
  // The receiver takes the numbers at 1 to 4 and at 6. It knows the kind from the header already.
  const int32_t call[8] = {m->c_call::kind, m->max_args, m->min_args, m->extra_kind, m->extra_var, -1, m->is_method, 0};
  to.put_mem(call, sizeof call);
  to.put_string(m->name);
}

// Receivers of older versions take `most` ids at most, and want them all.
static bool sends_live_ids_only(const c_session* s) { return s->heap_ids.next_id() >= most; }

// There are two forms. The full one has the slot of each id from 1 on, with the ids implied by
// their places. The other has pairs of id and slot for the ids in use, which saves the gaps when
// many ids have come and gone. The flag live_ids_only in the clone's header tells the receiver
// which one to read.
static void send_heap_ids(c_dtq_socket& to, const c_session* s) {
  const c_heap_ids& ids = s->heap_ids;
  if (!sends_live_ids_only(s)) {
    to.put_u32(uint32_t(ids.next_id()));
    for (uint32_t id = 1; id < ids.next_id(); ++id) to.put_u32(ids.slot(id));
    return;
  }
  to.put_u64(ids.next_id());
  for (uint32_t id = 0; (id = ids.after(id));) {
    to.put_u32(id);
    to.put_u32(ids.slot(id));
  }
  // No variable has the id 0, so it ends the pairs. As 64 bits it takes the room of one pair, and
  // the receiver reads its two halves one after the other.
  to.put_u64(0);
}

static void send_heap(c_dtq_socket& to, const c_session* s) {
  // The number includes cell 0, which isn't sent because the receiver has its own. The cells go
  // before the ids, as the receiver checks each slot against the number of cells it holds.
  to.put_u64(s->heap_cells.size());
  for (size_t i = 1; i < s->heap_cells.size(); ++i) to.send_data(nullptr, &s->heap_cells[i], false, 0, with_heap);
  send_heap_ids(to, s);
  to.put_u32(uint32_t(s->heap_free.size()));
  for (const uint32_t slot : s->heap_free) to.put_u32(slot);
  // The receiver works out the same parity from the next id and the number of free slots to know
  // whether this word follows. Both conditions must stay alike.
  if ((s->heap_ids.next_id() + s->heap_free.size()) % 2) to.put_u32(0);
}

// What the tables and values themselves don't tell.
static void send_details(c_dtq_socket& to, const c_session* s, const std::vector<c_module*>& routines) {
  for (size_t i = s->n_builtin_structures; i < s->structures.values.size(); ++i) {
    const c_struct_desc* d = s->structures.values[i];
    to.put_u32(d->defined * is_defined | (d->hidden != 0) * is_hidden);
    to.put_u32(uint32_t(d->supers.size()));
    for (const auto& super : d->supers) {
      to.put_u32(super.id);
      to.put_u32(super.offset);
    }
  }
  std::vector<uint8_t> marks;
  // One byte for each system variable, in the order in which their values were sent. The receiver
  // uses those of variables that it didn't have before.
  for (const c_data& value : s->sysvars) marks.push_back(value.access);
  to.put_mem(marks.data(), marks.size());
  marks.clear();
  for (const c_data& value : s->heap_cells) marks.push_back(value.segment);
  to.put_mem(marks.data(), marks.size());
  to.put_u64(s->containers.size());
  for (const auto& [id, objects] : s->containers) {
    to.put_u32(id);
    to.put_u32(uint32_t(objects.size()));
    for (const uint32_t object : objects) to.put_u32(object);
  }
  // The code refers to routines by their numbers here. These lists let the receiver go from such a
  // number to the name, and from the name to its own number. Built-in routines are among them,
  // since their numbers may differ too.
  for (const auto* table : {&s->functions, &s->procedures}) {
    to.put_u64(table->values.size());
    put_names(to, names_of(*table, table->values.size()));
  }
  to.put_u64(s->modules.size());
  for (const c_dlm* module : s->modules) to.put_string(module->library);
  for (const c_module* m : routines) {
    to.put_string(m->file_name);
    to.put_string(m->file_path);
    to.put_u32(m->options);
    to.put_u32(uint32_t(m->statements.size()));
    for (const uint32_t statement : m->statements) to.put_u32(statement);
  }
}

// Sends the session in the order in which c_receiver::receive takes it: tables first, then the
// values that refer to them, then the routines, and last the details. The result is the serial
// number of the header.
uint32_t send_clone(c_dtq_socket& to, c_session* s, uint32_t slave_number) {
  const std::vector<c_module*> functions = compiled(s->functions.values), procedures = compiled(s->procedures.values);
  std::vector<c_module*> routines = functions;
  routines.insert(routines.end(), procedures.begin(), procedures.end());
  const std::string directory = c_osdep::getcwd();

  // The flags lie in the low bits of the header's value, and the number of the slave lies above
  // them from number_shift on.
  uint32_t what = with_details | takes_changes;
  if (sends_live_ids_only(s)) what |= live_ids_only;
  const uint32_t serial = to.put_sync_header(OP_CLONE, what | slave_number << number_shift, 0);
  to.put_string(directory);
  to.put_u64(s->layouts.next_id);
  // Layouts count from 1. The receiver also starts at 1, so the name at 0 must be left out.
  put_names(to, names_of(s->layouts, s->layouts.next_id), 1);
  const size_t n_structures = s->structures.values.size(), first = s->n_builtin_structures;
  to.put_u32(uint32_t(n_structures));
  to.put_u32(uint32_t(first));
  // The receiver sets the same two limits on its socket, from the numbers that it reads. Both ends
  // must agree on them.
  to.shared_structures = unsigned(n_structures);
  to.shared_heap_ids = s->heap_ids.next_id();
  for (size_t i = first; i < n_structures; ++i) to.send_struct(s->structures.values[i], with_heap);
  to.put_u64(s->commons.values.size());
  for (const c_common* block : s->commons.values) to.send_common(block, with_heap);
  const std::vector<std::string> names = names_of(s->sysvar_names, s->sysvars.size());
  to.put_u64(names.size());
  for (size_t i = 0; i < names.size(); ++i) to.send_data(&names[i], &s->sysvars[i], false, 0, with_heap);
  send_heap(to, s);
  to.put_u64(functions.size());
  for (const c_module* m : functions) send_module(to, arch::call_fun, m);
  to.put_u64(procedures.size());
  for (const c_module* m : procedures) send_module(to, arch::call_pro, m);
  const int32_t call_areas[4] = {s->machine->max_args, s->machine->max_keys, 0, 0};
  to.put_mem(call_areas, sizeof call_areas);
  send_details(to, s, routines);
  to.put_flush();
  return serial;
}

// ---- receiving ----

namespace {

// Gives the routines and system variables in code the numbers that they have here. The code has come over the wire:
// whatever names a place that isn't there is refused.
class c_renumber : public c_code_dump {
public:
  // The lists are kept as references and must live until the last routine is converted. The names
  // are indexed by the sender's numbers of routines, and sysvars gives the local number for each
  // of the sender's.
  c_renumber(c_session* session, const std::vector<std::string>& functions, const std::vector<std::string>& procedures,
             const std::vector<unsigned>& sysvars)
      : m_session(session), m_functions(functions), m_procedures(procedures), m_sysvars(sysvars) {}

  void convert(c_exec* exec) {
    m_exec = exec;
    m_size = exec->pcode.size();
    // The work is done on a copy. If anything is refused halfway, the routine still has its code
    // as it came, and not a mixture of both numberings.
    m_code = exec->pcode;
    m_code.resize(m_size + 16);  // an instruction that breaks off is noticed there
    for (size_t at = 0; at < m_size;) {
      const unsigned op = m_code[at].word0;
      require(op < op_count);
      const int count = opcode::ms_ops[op].count_place;
      // A count decides how far walk goes, so it is checked before walk reads it. Zero as
      // count_place means that the instruction has no count.
      require(!count || (at + count < m_size && m_code[at + count].word0 < m_size));
      const size_t length = walk(m_code.data(), at);
      // The length that the instruction states must be the one that walk found. It also may not
      // reach into the 16 additional entries, which lie beyond m_size.
      require(m_code[at].word1 == length && at + length <= m_size);
      at += length;
    }
    m_code.resize(m_size);
    exec->pcode = std::move(m_code);
  }

  // do_routine needs the start of the instruction, because the operation itself may have to change
  // with the routine.
  void do_op(size_t at) override { m_instruction = at; }
  void do_alu_op(size_t at) override { require(at + 5 <= m_size && m_code[at].word0 < op_count); }
  void do_int(size_t at) override { require(at < m_size); }
  void do_string(size_t at) override { do_key(at); }
  void do_key(size_t at) override { require(at < m_size && m_code[at].word0 < m_exec->name_table.next_id); }
  // A label must lie within the code. The place just after the last entry, m_size, is refused too.
  void do_label(size_t at, size_t) override { require(at < m_size && m_code[at].word0 < m_size); }

  // word1 tells the kind of place and word0 the number in it. For most kinds, the number only has
  // to be below the size of the block or table.
  void do_var(size_t at) override {
    require(at < m_size);
    t_pcode& u = m_code[at];
    const auto place = [&](size_t n) { require(u.word0 < n); };
    switch (u.word1) {
      case arch::kind_const_block: return place(arch::n_const_block);
      case arch::kind_temp_block: return place(arch::n_temp_block);
      case arch::kind_register: return place(arch::n_registers);
      case arch::kind_variable: return place(m_exec->variables.size());
      case arch::kind_constant: return place(m_exec->constants.size());
      case arch::kind_temporary: return place(m_exec->temporaries.size());
      case arch::kind_sysvar:
        // The number is checked against the sender's variables before it is replaced. If variable
        // 12 there is 15 here, word0 goes from 12 to 15. This must happen once for each operand: a
        // second pass would take 15 for a number of the sender.
        place(m_sysvars.size());
        u.word0 = m_sysvars[u.word0];
        return;
      default: {
        // From kind_common on, the kind is the number of a common block. Any lower value that no
        // case has handled leaves the pointer null and is refused.
        const c_common* block = u.word1 >= arch::kind_common ? m_session->get_common(u.word1) : nullptr;
        require(block);
        place(block->values.size());
      }
    }
  }

  // A routine that was part of a module there may be none here: then it is looked for among the user's.
  void do_routine(size_t at, int opcode) override {
    const bool is_function = opcode == op_call_sys_fun || opcode == op_call_usr_fun;
    const std::vector<std::string>& names = is_function ? m_functions : m_procedures;
    require(at < m_size && m_code[at].word0 < names.size());
    const std::string& name = names[m_code[at].word0];
    require(!name.empty());
    auto& table = is_function ? m_session->functions : m_session->procedures;
    unsigned id;
    if (!table.has(name, &id)) id = is_function ? m_session->add_usr_fun(name) : m_session->add_usr_pro(name);
    m_code[at].word0 = id;
    const bool is_builtin = table.values[id]->cls == c_prog::builtin;
    // A name may be built in on one side and a user's routine on the other. The operation
    // therefore follows what the routine is here: op_call_usr_fun becomes op_call_sys_fun when the
    // function is built in here.
    m_code[m_instruction].word0 = is_function ? (is_builtin ? op_call_sys_fun : op_call_usr_fun)
                                              : (is_builtin ? op_call_sys_pro : op_call_usr_pro);
  }

private:
  static void require(bool holds) {
    if (!holds) throw c_error(err_socket);
  }

  c_session* m_session;
  const std::vector<std::string>&m_functions, &m_procedures;
  const std::vector<unsigned>& m_sysvars;
  c_exec* m_exec = nullptr;
  std::vector<t_pcode> m_code;
  size_t m_size = 0, m_instruction = 0;
};

// Puts the parts of a clone into their places.
class c_receiver {
public:
  c_receiver(c_dtq_socket& from, c_session* session) : m_from(from), m_session(session) {}

  // The parts must be read in just the order in which send_clone writes them. Structures come
  // before everything that may contain them, and heap cells before the ids that point to them. The
  // code is converted last, when the tables that it is checked against are complete. The result is
  // the sender's working directory.
  std::string receive(uint32_t what) {
    const std::string directory = m_from.get_string();
    get_structures();
    for (uint64_t n = m_from.get_count(most); n > 0; --n) m_from.receive_common(m_from.get_header(), with_heap);
    get_sysvars();
    get_heap(what & live_ids_only);
    for (const int kind : {arch::call_fun, arch::call_pro})
      for (uint64_t n = m_from.get_count(most); n > 0; --n) get_module(kind);
    int32_t call_areas[4];
    m_from.get_mem(call_areas, sizeof call_areas);
    c_machine* machine = m_session->machine;
    // The areas for calls only grow, and what is asked for is cut to 65536. With 100 here and
    // 1000000 sent, max_args becomes 65536; with 100 here and 20 sent, it stays 100.
    machine->max_args = std::max(machine->max_args, std::min(call_areas[0], 1 << 16));
    machine->max_keys = std::max(machine->max_keys, std::min(call_areas[1], 1 << 16));

    // Without details there are no names from the sender. The session's own names stand in for
    // them, so that the number of a named routine leads back to itself.
    std::vector<std::string> functions = names_of(m_session->functions, m_session->functions.values.size());
    std::vector<std::string> procedures = names_of(m_session->procedures, m_session->procedures.values.size());
    if (what & with_details) {
      get_struct_details();
      get_value_details();
      functions = get_names(m_from, m_from.get_count(most));
      procedures = get_names(m_from, m_from.get_count(most));
      get_modules();
      for (c_module* m : m_routines) get_module_details(m);
    }
    c_renumber renumber(m_session, functions, procedures, m_sysvars);
    // Modules must be registered by now. Otherwise their routines would be unknown names, and
    // do_routine would enter them as the user's.
    for (c_module* m : m_routines) renumber.convert(m);
    for (c_module* m : m_routines) machine->recode(m);
    return directory;
  }

private:
  static void require(bool holds) {
    if (!holds) throw c_error(err_socket);
  }

  // The built-in ones are known. Each of the others gets the number that it has there.
  void get_structures() {
    const uint64_t n_layouts = m_from.get_count(most);
    for (unsigned id = 1; id < n_layouts; ++id) m_session->layouts.id(m_from.get_string(), id);
    m_session->layouts.next_id = std::max(m_session->layouts.next_id, unsigned(n_layouts));
    const uint32_t n = m_from.get_u32(), first = m_from.get_u32();
    auto& structures = m_session->structures;
    // The sender's first own structure must get the number that is next here. This holds only when
    // both sessions have equally many built-in ones and this one has no others yet.
    require(first == structures.values.size() && n >= first && n < most);
    for (uint32_t id = first; id < n; ++id) {
      const auto header = m_from.get_header();
      require(header.op == OP_STRUCT);
      const std::string name = m_from.get_string();
      require(!name.empty());
      std::vector<std::string> tags(m_from.get_count(1 << 20));
      std::deque<c_data> protos(tags.size());
      c_mangle mangle;
      mangle.init("#");
      for (size_t i = 0; i < tags.size(); ++i) {
        m_from.receive_data(m_from.get_header(), &tags[i], &protos[i], with_heap);
        mangle.add(tags[i], &protos[i]);
      }
      // The pointer owns the structure until its definition is complete, so it is freed if a field
      // is refused. After that, the table has it.
      auto d = std::make_unique<c_struct_desc>(name);
      d->def_begin(&mangle, unsigned(tags.size()));
      for (size_t i = 0; i < tags.size(); ++i) d->def_field(tags[i], &protos[i], 0);
      d->def_end();
      structures.values.push_back(d.release());
      // The entry is made by hand, so the name, the index in values and next_id must be kept in
      // step here.
      structures.names[name] = id;
      structures.next_id = id + 1;
    }
    m_from.shared_structures = n;
    m_first_structure = first;
  }

  void get_sysvars() {
    for (uint64_t n = m_from.get_count(most); n > 0; --n) {
      std::string name;
      c_data value(c_data::seg_temp);
      m_from.receive_data(m_from.get_header(), &name, &value, with_heap);
      // This has to be asked before add_sysvar, after which the name is known in any case.
      m_is_new.push_back(!m_session->sysvar_names.has(name));
      const unsigned id = m_session->add_sysvar(name);
      m_sysvars.push_back(id);
      c_data& variable = m_session->sysvars[id];
      constexpr int marks = c_data::FIXED_TYPE | c_data::FIXED_SIZE | c_data::READ_ONLY;
      // A variable that is read-only or fixed in type or size keeps the value of this session, and
      // so does one whose value came undefined.
      if (value.is_defined() && !(variable.access & marks)) variable.free_and_move(&value);
      try {
        if (name == "CPU") set_threads();
        if (name == "D") m_session->graphics->set_plot(*sysvar<std::string>("D", "NAME"));  // before !P and the axes
      } catch (const c_error&) {
        // The program has made the variable something of its own.
      }
    }
  }

  // We may have more processors than the master. All are used unless it has been told otherwise.
  void set_threads() {
    int32_t &here = *sysvar<int32_t>("CPU", "HW_NCPU"), &threads = *sysvar<int32_t>("CPU", "TPOOL_NTHREADS");
    // This comparison must come before HW_NCPU is overwritten. With 8 processors and 8 threads in
    // the variables and 32 processors here, 32 threads are used. With 8 and 4, the 4 was chosen
    // and stays.
    if (threads == here) threads = c_session::ms_host_info.ncpu;
    here = c_session::ms_host_info.ncpu;
    m_session->machine->thread_pool_reconfig();
  }

  // Returns the id that comes next.
  uint64_t get_heap_ids(bool are_live_only) {
    c_heap_ids& ids = m_session->heap_ids;
    const uint64_t n = are_live_only ? m_from.get_u64() : m_from.get_u32();
    require(n > 0 && n <= uint64_t(1) << 32);
    const auto get_slot = [&](uint64_t id) {
      const uint32_t slot = m_from.get_u32();
      require(slot < m_session->heap_cells.size());
      // Slot 0 stands for an id without a variable. Nothing is entered, and the next skip passes
      // over it.
      if (!slot) return;
      ids.skip(id);
      ids.add(slot);
    };
    if (are_live_only) {
      while (const uint32_t id = m_from.get_u32()) {
        // Ids must rise, since each is reached by skipping forward from the one before.
        require(id >= ids.next_id() && id < n);
        get_slot(id);
      }
      m_from.get_u32();
    } else {
      for (uint64_t id = 1; id < n; ++id) get_slot(id);
    }
    // The last ids may have no variable any more. They are passed over as well, so that the first
    // new id here is the one that would have come next there.
    ids.skip(n);
    return n;
  }

  void get_heap(bool has_live_ids_only) {
    auto& cells = m_session->heap_cells;
    const uint64_t n = m_from.get_count(most);
    // The session must be a new one that has nothing but cell 0. Other cells would shift all the
    // slots that follow.
    require(n > 0 && cells.size() == 1);
    const unsigned slave_class = m_session->get_struct("DTQ_SLAVE");
    while (cells.size() < n) {
      c_data& cell = cells.emplace_back();
      m_from.receive_data(m_from.get_header(), nullptr, &cell, with_heap);
      // The master's slaves are not ours.
      if (cell.type == c_data::STRUCT && cell.kind == slave_class) std::fill_n(cell.elems<uint32_t>(), cell.nelem(), 0);
    }
    const uint64_t n_ids = get_heap_ids(has_live_ids_only);
    // Ids below this number came with the clone, and those from it on are made by this session.
    m_from.shared_heap_ids = m_session->first_own_heap_id = n_ids;
    const uint32_t n_free = m_from.get_u32();
    require(n_free < most);
    for (uint32_t i = 0; i < n_free; ++i) {
      m_session->heap_free.push_back(m_from.get_u32());
      require(m_session->heap_free.back() > 0 && m_session->heap_free.back() < n);
    }
    if ((n_ids + n_free) % 2) m_from.get_u32();
  }

  void get_module(int kind) {
    const auto header = m_from.get_header();
    // The kind in the header must fit the list being read, so functions and procedures can't be
    // mixed up.
    require(header.op == OP_MODULE && int(header.value) == kind);
    const std::string name = m_from.get_string();
    require(!name.empty());
    const unsigned id = kind == arch::call_fun ? m_session->add_usr_fun(name) : m_session->add_usr_pro(name);
    c_module* m = kind == arch::call_fun ? m_session->get_usr_fun(id) : m_session->get_usr_pro(id);
    m_routines.push_back(m);
    const uint64_t n_variables = m_from.get_count(1 << 16);
    for (uint64_t n = m_from.get_count(most); n > 0; --n) {
      const std::string variable = m_from.get_string();
      m->variable_table.id(variable, m_from.get_u64());
    }
    while (m->variables.size() < n_variables) m->variables.emplace_back(c_data::seg_var);
    // The address after the last variable is the next to be given out. It comes from the number of
    // variables, because not all of them need a name.
    m->variable_table.next_id = c_exec::address(unsigned(n_variables), arch::kind_variable);
    std::deque<c_data> constants;
    for (uint64_t n = m_from.get_count(most); n > 0; --n)
      m_from.receive_data(m_from.get_header(), nullptr, &constants.emplace_back(), with_heap);
    // The constants are gathered first, so room is reserved for those that have arrived and not
    // merely for the number announced.
    m->constants.reserve(constants.size());
    for (c_data& value : constants) m->constants.emplace_back(c_data::seg_const).move(&value);
    const uint64_t n_temporaries = m_from.get_count(1 << 20);
    m->temporaries.reserve(n_temporaries);
    while (m->temporaries.size() < n_temporaries) m->temporaries.emplace_back(c_data::seg_temp);
    m->pcode.resize(m_from.get_count(most));
    m_from.get_mem(m->pcode.data(), m->pcode.size() * sizeof(t_pcode));
    const uint64_t n_names = m_from.get_count(most);
    for (unsigned i = 0; i < n_names; ++i) m->name_table.id(m_from.get_string(), i);
    m->name_table.next_id = unsigned(n_names);
    m->keywords = get_names(m_from, m_from.get_count(1 << 16));
    m->first_line = unsigned(m_from.get_i64());
    m->last_line = unsigned(m_from.get_i64());
    ++m->compile_count;
    int32_t call[8];
    m_from.get_mem(call, sizeof call);
    m->max_args = call[1];
    m->min_args = call[2];
    m->extra_kind = call[3];
    m->extra_var = call[4];
    m->is_method = call[6];
    // Arguments and keywords have their places among the variables. With 2 arguments and 3
    // keywords, at least 5 variables must have come.
    require(m->max_args >= 0 && m->max_args + m->keywords.size() <= n_variables && m->extra_var < int(n_variables));
    // The name comes a second time. It is read only to reach what follows.
    m_from.get_string();
  }

  void get_struct_details() {
    auto& structures = m_session->structures.values;
    for (size_t i = m_first_structure; i < structures.size(); ++i) {
      c_struct_desc* d = structures[i];
      const uint32_t marks = m_from.get_u32();
      d->defined = marks & is_defined;
      d->hidden = marks & is_hidden ? 1 : 0;
      for (uint32_t n = m_from.get_u32(); n > 0; --n) {
        const uint32_t id = m_from.get_u32(), offset = m_from.get_u32();
        // A structure may inherit only from one with a lower number. That rules out circles, and
        // because the structures are gone through upwards, the super's has_heap_refs is already
        // final when it is taken over below.
        require(id > 0 && id < i && offset <= uint32_t(d->size));
        d->supers.push_back({id, int(offset)});
        d->has_super = 1;
        d->has_heap_refs |= structures[id]->has_heap_refs;
      }
    }
  }

  void get_value_details() {
    std::vector<uint8_t> marks(m_sysvars.size());
    // All the marks are read, also those that aren't used, because the next block begins after
    // them.
    m_from.get_mem(marks.data(), marks.size());
    for (size_t i = 0; i < marks.size(); ++i)
      if (m_is_new[i]) m_session->sysvars[m_sysvars[i]].access = marks[i];
    marks.resize(m_session->heap_cells.size());
    m_from.get_mem(marks.data(), marks.size());
    // The byte for cell 0 has come along but is passed over, as that cell is the session's own.
    for (size_t i = 1; i < marks.size(); ++i) {
      require(marks[i] >= c_data::seg_ptr && marks[i] <= c_data::seg_freed);
      m_session->heap_cells[i].segment = marks[i];
    }
    for (uint64_t n = m_from.get_count(most); n > 0; --n) {
      c_object_list& objects = m_session->containers[m_from.get_u32()];
      for (uint32_t k = m_from.get_u32(); k > 0; --k) objects.push_back(m_from.get_u32());
    }
  }

  // The libraries of the master that lie at the same place here.
  void get_modules() {
    m_session->dlm_init();
    for (const std::string& library : get_names(m_from, m_from.get_count(most))) {
      try {
        // The description lies beside the library: "/lib/a.so" gives "/lib/a.tqm". A failure is
        // caught for each library by itself, so the others are still registered.
        m_session->dlm_register(library.substr(0, library.rfind('.')) + ".tqm");
      } catch (const c_error&) {
        // It is known already, or another one than there.
      }
    }
  }

  void get_module_details(c_module* m) {
    m->file_name = m_from.get_string();
    m->file_path = m_from.get_string();
    m->options = int(m_from.get_u32());
    for (uint32_t n = m_from.get_u32(); n > 0; --n) m->statements.push_back(m_from.get_u32());
    // Everything that was sent for the routine has been read by now, so leaving early doesn't
    // disturb the next one. A routine without a path, or with a last line of 16777216 or more,
    // gets no source file.
    if (m->file_path.empty() || m->last_line >= 1 << 24) return;
    m_session->add_source_file(m->file_name, m->file_path, int(m->last_line));
    m_session->sources.has(m->file_path, &m->source);
  }

  c_dtq_socket& m_from;
  c_session* m_session;
  // Set by get_structures, for get_struct_details to start at the same structure as the sender.
  size_t m_first_structure = 0;
  std::vector<unsigned> m_sysvars;  // their numbers here by those there
  // Runs parallel to m_sysvars: whether the variable was unknown here before the clone came.
  std::vector<bool> m_is_new;
  std::vector<c_module*> m_routines;
};

}  // namespace

// The flags in the header's value decide how the rest is read. The receiver serves for one clone
// only, and content that doesn't fit together ends in an error, by which time the session may be
// partly filled.
std::string receive_clone(c_dtq_socket& from, const c_dtq_socket::s_header& header, c_session* session) {
  return c_receiver(from, session).receive(header.value);
}

}  // namespace tq
