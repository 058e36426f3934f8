// The heap of pointers and objects: cells that live outside any routine, named by ids that are never reused.
#include "core/tq_failure.h"
#include "machine/tq_help.h"
#include "machine/tq_place.h"
#include "machine/tq_state.h"
#include "session/tq_session.h"

namespace tq {

namespace {

// The marks in the table of ids. The marker's stand there only while it works.
constexpr uint32_t being_destroyed = 0x80000000u, as_pointer = 0x40000000u, as_object = 0x20000000u;
static_assert(!(c_heap_ids::slot_bits & (being_destroyed | as_pointer | as_object)));

// Of the heap variable that lies in the cell; 0 for other cells. Few need it, so there is no table for it.
uint32_t id_of(const c_session* session, const c_data* cell) {
  const auto& cells = session->heap_cells;
  if (cell <= cells.begin() || cell >= cells.end()) return 0;
  return session->heap_ids.of_slot(uint32_t(cell - cells.data()));
}

// Finds what can be reached from a set of values. Its work grows with what it finds, not with the heap.
class c_marker {
public:
  explicit c_marker(c_session* session) : m_session(session) {}
  c_marker(const c_marker&) = delete;
  ~c_marker() {
    for (const uint32_t id : m_found) m_session->heap_ids.in_use(id) &= ~(as_pointer | as_object);
  }

  // Marks the ids in a value; close() then follows them.
  void visit(const c_data& v) {
    if (v.flags & (c_data::PTR | c_data::REF)) {
      if (v.flags & c_data::PTR || v.kind == c_data::ref_heap) mark(v.heap_id, as_pointer);
      else if (v.target->segment == c_data::seg_module) visit(*v.target);
      else mark(id_of(m_session, v.target), as_pointer);
      return;
    }
    if (v.flags & c_data::SEL) {
      c_data base;
      base.new_ref(selection_base(&v));
      return visit(base);
    }
    if (!v.is_defined() || v.type < c_data::STRUCT || !v.data()) return;  // of some values only the form is known
    visit_elements(v.type, v.kind, v.data(), v.nelem());
  }

  void close() {
    for (; m_n_followed < m_found.size(); ++m_n_followed) {
      const uint32_t id = m_found[m_n_followed];
      visit(m_session->heap_cells[m_session->heap_ids.slot(id)]);
      const auto container = m_session->containers.find(id);
      if (container == m_session->containers.end()) continue;
      for (const uint32_t object : container->second) mark(object, as_object);
    }
  }

  const std::vector<uint32_t>& found() const { return m_found; }

private:
  struct s_leaf { c_data::e_type type; int offset, count; };

  void mark(uint32_t id, uint32_t how) {
    if (!m_session->heap_ids[id]) return;
    uint32_t& entry = m_session->heap_ids.in_use(id);
    if (!(entry & (as_pointer | as_object))) m_found.push_back(id);
    entry |= how;
  }

  void visit_elements(c_data::e_type type, unsigned struct_id, const void* data, int n) {
    if (type == c_data::POINTER) {
      for (int i = 0; i < n; ++i) mark(uint32_t(static_cast<const t_pt*>(data)[i].id), as_pointer);
    } else if (type == c_data::OBJREF) {
      for (int i = 0; i < n; ++i) mark(static_cast<const t_ob*>(data)[i].id, as_object);
    } else if (type == c_data::STRUCT) {
      const std::vector<s_leaf>& leaves = references_of(struct_id);
      if (leaves.empty()) return;
      const int size = c_data::get_elem_st((*c_data::ms_strucs).values[struct_id]);
      const char* element = static_cast<const char*>(data);
      for (int i = 0; i < n; ++i, element += size)
        for (const s_leaf& leaf : leaves) visit_elements(leaf.type, 0, element + leaf.offset, leaf.count);
    }
  }

  // Where the references lie in a structure, those of nested structures included.
  const std::vector<s_leaf>& references_of(unsigned struct_id) {
    auto [at, is_new] = m_leaves.try_emplace(struct_id);
    if (!is_new) return at->second;
    std::vector<s_leaf> leaves;
    for (const c_struct_field& field : (*c_data::ms_strucs).values[struct_id]->fields) {
      const c_data& proto = field.proto;
      const int n = proto.is_array() ? proto.desc->nelem : 1;
      if (proto.type == c_data::POINTER || proto.type == c_data::OBJREF) {
        leaves.push_back({proto.type, field.offset, n});
      } else if (proto.type == c_data::STRUCT) {
        const std::vector<s_leaf> inner = references_of(proto.kind);
        const int size = c_data::get_elem_st((*c_data::ms_strucs).values[proto.kind]);
        for (int i = 0; i < n; ++i)
          for (const s_leaf& leaf : inner) leaves.push_back({leaf.type, field.offset + i * size + leaf.offset, leaf.count});
      }
    }
    return m_leaves[struct_id] = std::move(leaves);
  }

  c_session* m_session;
  std::vector<uint32_t> m_found;
  size_t m_n_followed = 0;
  std::map<unsigned, std::vector<s_leaf>> m_leaves;
};

}  // namespace

// ---- ids ----

uint32_t c_heap_ids::add(uint32_t slot) {
  if (m_next > UINT32_MAX)
    throw c_error(err_operation_failed, "no numbers are left for pointers, .reset_session begins anew");
  const size_t page = m_next / page_size;
  if (page >= m_pages.size()) {
    auto fresh = std::make_unique<s_page>();
    const size_t before = m_pages.size();
    m_pages.resize(page + 1);
    m_pages[page] = std::move(fresh);
    if (before && !m_pages[before - 1]->n_in_use) m_pages[before - 1].reset();
  }
  ++m_pages[page]->n_in_use;
  m_pages[page]->entries[m_next % page_size] = slot;
  return uint32_t(m_next++);
}

// The last page is still being filled.
void c_heap_ids::remove(uint32_t id) {
  std::unique_ptr<s_page>& page = m_pages[id / page_size];
  page->entries[id % page_size] = 0;
  if (!--page->n_in_use && &page != &m_pages.back()) page.reset();
}

void c_heap_ids::clear() {
  m_pages.clear();
  m_next = 1;
}

uint32_t c_heap_ids::after(uint32_t id) const {
  for (uint64_t i = uint64_t(id) + 1; i < m_next;) {
    const size_t page = i / page_size;
    if (page >= m_pages.size()) return 0;
    if (!m_pages[page]) i = (page + 1) * page_size;
    else if (m_pages[page]->entries[i % page_size]) return uint32_t(i);
    else ++i;
  }
  return 0;
}

// Mostly that of a young one is wanted.
uint32_t c_heap_ids::of_slot(uint32_t slot) const {
  for (size_t page = m_pages.size(); page-- > 0;) {
    if (!m_pages[page]) continue;
    for (uint32_t i = page_size; i-- > 0;)
      if ((m_pages[page]->entries[i] & slot_bits) == slot) return uint32_t(page * page_size + i);
  }
  return 0;
}

// ---- heap variables ----

unsigned c_machine::heap_new(c_data::e_segment segment) {
  auto& free = session->heap_free;
  auto last = std::find_if(free.rbegin(), free.rend(),
                           [&](uint32_t slot) { return !m->is_argument(&session->heap_cells[slot]); });
  if (last == free.rend()) {
    session->heap_cells.emplace_back(c_data::seg_freed);
    free.push_back(uint32_t(session->heap_cells.size() - 1));
    last = free.rbegin();
  }
  const uint32_t slot = *last, id = session->heap_ids.add(slot);
  free.erase(std::next(last).base());
  session->heap_cells[slot].reset();  // a routine whose argument it was may have stored something
  session->heap_cells[slot].segment = segment;
  return id;
}

void c_machine::heap_free(unsigned id) {
  const uint32_t slot = session->heap_ids.slot(id);
  if (!slot) return;
  session->heap_ids.remove(id);
  session->containers.erase(id);
  session->heap_cells[slot].reset();
  session->heap_cells[slot].segment = c_data::seg_freed;
  session->heap_free.push_back(slot);
}

c_data* c_machine::s_state::heap_variable(uint32_t id) const {
  const uint32_t slot = session->heap_ids.slot(id);
  return slot ? &session->heap_cells[slot] : nullptr;
}

// Of a running built-in routine, which goes on using the cell when code that it calls has freed it.
bool c_machine::s_state::is_argument(const c_data* cell) const {
  for (int i = 0; i < depth; ++i) {
    const auto first = levels[i].cells.begin(), end = first + levels[i].n_cells;
    if (std::find(first, end, cell) != end) return true;
  }
  return false;
}

bool c_machine::heap_valid(unsigned id, c_data::e_segment segment) const {
  const c_data* const v = m->heap_variable(id);
  return v && v->segment == segment;
}

c_data* c_machine::obj_addr(unsigned id, int position) {
  if (!id) throw c_error(err_null_object, position);
  c_data* const v = m->heap_variable(id);
  if (!v) throw c_error(err_invalid_object, position);
  return v;
}

c_data* c_machine::ptr_addr(unsigned id, int position) {
  if (!id) throw c_error(err_null_pointer, position);
  c_data* const v = m->heap_variable(id);
  if (!v) throw c_error(err_invalid_pointer, position);
  return v;
}

uint32_t c_machine::s_state::heap_id(const c_data* cell) const { return id_of(session, cell); }

// False when the object is gone or when its destruction is under way already: whoever began that frees it.
bool c_machine::s_state::begin_destruction(uint32_t id) {
  const uint32_t entry = session->heap_ids[id];
  if (!entry || entry & being_destroyed) return false;
  machine->obj_addr(id, 1)->check_st();
  session->heap_ids.in_use(id) |= being_destroyed;
  return true;
}

void c_machine::s_state::break_off_destruction(uint32_t id) {
  if (session->heap_ids[id]) session->heap_ids.in_use(id) &= ~being_destroyed;
}

// Without a root: frees what nothing refers to. With one: frees what it refers to. type: POINTER, OBJREF or both.
// Objects that have come from a master may still be in use there. Without a root their CLEANUP is not called: it would
// end what they have outside of the session, such as work files.
void c_machine::heap_gc(c_data* root, int type, int verbose) {
  const c_spare_memory spare;  // the heap may hold all other
  std::vector<uint32_t> selected;
  {
    c_marker marker(session);
    if (root) marker.visit(*root);
    else m->visit_roots([&](const c_data& v) { marker.visit(v); });
    marker.close();
    const auto select = [&](uint32_t id, bool is_pointer, bool is_object) {
      if ((is_pointer && type != c_data::OBJREF) || (is_object && type != c_data::POINTER)) selected.push_back(id);
    };
    if (root) {
      for (const uint32_t id : marker.found())
        select(id, session->heap_ids[id] & as_pointer, session->heap_ids[id] & as_object);
      std::sort(selected.begin(), selected.end());
    } else {
      for (uint32_t id = 0; (id = session->heap_ids.after(id));)
        if (!(session->heap_ids[id] & (as_pointer | as_object)))
          select(id, heap_valid(id, c_data::seg_ptr), heap_valid(id, c_data::seg_obj));
    }
  }
  // Objects go first: their CLEANUP may still need what their pointers lead to.
  for (const bool objects : {true, false}) {
    for (const uint32_t id : selected) {
      if (!heap_valid(id, objects ? c_data::seg_obj : c_data::seg_ptr)) continue;
      if (verbose) print_data(this, out, "<PtrHeapVar" + std::to_string(id) + ">", ptr_addr(id, 0), 0);
      if (objects && (root || id >= session->first_own_heap_id)) {
        s_call call;
        m->destroy(id, call);
      } else {
        heap_free(id);
      }
    }
  }
}

// The session knows the variables that live on; these are the ones of running code.
void c_machine::s_state::visit_roots(const std::function<void(const c_data&)>& visit) {
  session->heap_roots(visit);
  const auto visit_cells = [&](const c_data* first, size_t n) {
    for (size_t i = 0; i < n; ++i) visit(first[i]);
  };
  for (int i = 0; i < count(); ++i) {
    const s_activation& a = frames[i];
    visit_cells(storage(a, arch::kind_variable), a.exec->variables.size());
    if (!a.has_lost_its_code()) visit_cells(a.temporaries, a.exec->temporaries.size());
    visit_cells(a.exec->constants.data(), a.exec->constants.size());
    if (a.exec->twin) visit_cells(a.exec->twin->variables.data(), a.exec->twin->variables.size());
    if (a.twin_variables) visit_cells(a.twin_variables->data(), a.twin_variables->size());
  }
  for (size_t i = 0; i < refs.size(); ++i) {
    const s_ref_extra& r = refs[i];
    visit(r.own);
    if (r.ref.kind == c_data::ref_heap) {
      c_data heap_variable;
      heap_variable.flags |= c_data::PTR;
      heap_variable.heap_id = r.ref.heap_id;
      visit(heap_variable);
    }
  }
  for (size_t i = 0; i < destroys.size(); ++i) {
    for (const uint32_t id : destroys[i].ids) {
      c_data object;
      object.set_ob(id);
      visit(object);
    }
  }
  for (int i = 0; i < depth; ++i) {
    const s_level& level = levels[i];
    visit(level.result);
    visit_cells(level.extra.data(), level.extra.size());
    for (int k = 0; k < level.n_cells; ++k) {
      if (!level.cells[k]) continue;
      c_data argument;
      argument.new_pref(level.cells[k]);
      visit(argument);
      visit(*level.cells[k]);
    }
  }
  visit(returned);
  visit_cells(temporaries, std::size(temporaries));
  visit_cells(registers, std::size(registers));
}

}  // namespace tq
