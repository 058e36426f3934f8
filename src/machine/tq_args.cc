// Binds arguments and keywords: to the variables of compiled routines by reference, move or copy, and to the slots of
// built-in ones; keywords may come from the _EXTRA structure or be handed on from the caller's own caller.
#include <bitset>
#include <list>
#include "machine/tq_state.h"
#include "session/tq_session.h"

namespace tq {

using arch::t_rcode;

namespace {

bool is_extra_source(const std::string& name) { return name == "_EXTRA" || name == "_STRICT_EXTRA"; }

[[noreturn]] void nothing_to_forward(e_errno code) {
  throw c_error(code, code == err_never_happens ? "_ref_extra not allowed here" : "");
}

}  // namespace

// Finds the slot of each keyword of the call in key_slots. The call site remembers what was found.
void c_machine::s_state::match_keywords(const s_call& call, const std::vector<std::string>& keywords, bool takes_more,
                                        const void* id, int stamp) {
  key_slots.resize(call.n_keys);
  const bool has_cache = call.block != nullptr;
  const s_call_block block{call.block};
  if (has_cache && block.cache().cache == uint64_t(id) && int(block.cache().word1) == stamp) {
    for (int i = 0; i < call.n_keys; ++i) key_slots[i] = int(block.key(i).word1);
    return;
  }
  for (int i = 0; i < call.n_keys; ++i) {
    const std::string& name = *call.key_names[i];
    int slot = is_extra_source(name) ? int(slot_extra_source) : keyword_match(name, keywords);
    if (slot == -2 && !is_extra_source(name)) throw c_error(err_ambiguous_keyword, name);
    if (slot == -1 && !takes_more) throw c_error(err_keyword_not_allowed, name);
    const auto end = key_slots.begin() + i;
    if (slot >= 0 && std::find(key_slots.begin(), end, slot) != end) throw c_error(err_duplicate_keyword, name);
    key_slots[i] = slot;
  }
  if (!has_cache) return;
  for (int i = 0; i < call.n_keys; ++i) block.key(i).word1 = uint32_t(key_slots[i]);
  block.cache().cache = uint64_t(id);
  block.cache().word1 = uint32_t(stamp);
}

// The structure or the names that are given as _EXTRA or _STRICT_EXTRA; null when there are none. Names stand for
// keywords that the running routine has got through _REF_EXTRA; for others there is the error `missing`.
c_data* c_machine::s_state::extra_source(const s_call& call, bool* strict, e_errno missing) {
  *strict = call.extra < 0 && call.strict_extra >= 0;
  const int i = call.extra >= 0 ? call.extra : call.strict_extra;
  if (i < 0) return nullptr;
  c_data* source = read(call.keys[i], 0);
  if (source->type == c_data::STRUCT) {
    if (source->nelem() != 1) throw c_error(err_scalar_required);
    return source;
  }
  if (source->type == c_data::STRING) {
    if (!refs.belongs_to(index())) nothing_to_forward(missing);
    return source;
  }
  if (!source->is_defined()) return nullptr;
  throw c_error(err_invalid_type, "_EXTRA is no structure");
}

// The keyword with name number i of those that _REF_EXTRA holds, which have entries in the same order.
const s_ref_extra& c_machine::s_state::forwarded(const c_data* names, int i, e_errno missing) {
  const std::string& given = names->elems<std::string>()[i];
  const size_t expected = refs.size() - size_t(names->nelem()) + size_t(i);
  if (expected < refs.size() && refs[expected].frame == index() && refs[expected].name == given) return refs[expected];
  const std::string name = upper(given);
  for (size_t i = refs.size(); i-- > 0 && refs[i].frame == index();)
    if (refs[i].name == name) return refs[i];
  nothing_to_forward(missing);
}

// Binds the keywords of a call where _EXTRA plays a part: some may come out of a source that the caller gives, and some
// may have no variable in the routine, which takes them together.
class c_machine::s_state::c_extras {
public:
  c_extras(s_state* state, c_module* routine, c_data* variables)
      : m(state), m_routine(routine), m_variables(variables), m_taken(routine->keywords.size()) {}

  // Keywords from the fields of a structure, or by the names of those that the caller hands on. They beat the call's.
  void take(c_data* source, bool strict);
  bool has_taken(int slot) const { return m_taken[slot]; }
  bool add(const std::string& name, c_data* value);  // of the call, without a variable; false when the source has it
  void store(bool keep_temporaries);

private:
  struct s_extra {
    std::string name;
    c_data* cell = nullptr;  // the argument, or a value of its own
    c_data value{c_data::seg_temp};
    const s_ref_extra* forwarded = nullptr;
  };
  // Each name once. Their hashes tell most of them apart, so that long lists are hardly ever searched.
  class c_list {
  public:
    s_extra* find(const std::string& name) {
      if (!m_hashes[hash(name)]) return nullptr;
      const auto found = std::find_if(all.begin(), all.end(), [&](const s_extra& e) { return e.name == name; });
      return found == all.end() ? nullptr : &*found;
    }
    s_extra& append(const std::string& name) {
      if (find(name)) throw c_error(err_duplicate_keyword, name);
      m_hashes[hash(name)] = true;
      all.emplace_back().name = name;
      return all.back();
    }
    std::list<s_extra> all;

  private:
    static size_t hash(const std::string& name) { return std::hash<std::string>()(name) % 1024; }
    std::bitset<1024> m_hashes;
  };
  c_data* variable(const std::string& name, bool strict);
  void take_fields(c_data* structure, bool strict);
  void take_forwarded(const s_ref_extra& handed, bool strict);
  void store_values(c_data* target);
  void store_references(c_data* target, bool keep_temporaries);

  s_state* m;
  c_module* m_routine;
  c_data* m_variables;
  std::vector<char> m_taken;  // the routine's keywords that the source has given
  c_list m_from_call, m_from_source;
};

// The routine's variable for a keyword of the source, now empty; null when it has none.
c_data* c_machine::s_state::c_extras::variable(const std::string& name, bool strict) {
  if (is_extra_source(name)) throw c_error(err_never_happens);
  const int slot = keyword_match(name, m_routine->keywords);
  if (slot == -2) throw c_error(err_ambiguous_keyword, name);
  if (slot == -1 && strict) throw c_error(err_keyword_not_allowed, name);
  if (slot < 0) return nullptr;
  m_taken[slot] = 1;
  c_data* const v = m_variables + m_routine->max_args + slot;
  v->reset();
  return v;
}

void c_machine::s_state::c_extras::take(c_data* source, bool strict) {
  if (source->type == c_data::STRUCT) return take_fields(source, strict);
  const std::string* names = source->elems<std::string>();
  for (int i = 0; i < source->nelem(); ++i)
    if (!names[i].empty()) take_forwarded(m->forwarded(source, i, err_no_ref_extra), strict);
}

void c_machine::s_state::c_extras::take_fields(c_data* structure, bool strict) {
  const auto& tags = c_data::ms_strucs->values[structure->kind]->field_names;
  for (unsigned i = 0; i < tags.size(); ++i) {
    c_data* to = variable(tags[i], strict);
    if (!to) {
      s_extra& e = m_from_source.append(tags[i]);
      to = e.cell = &e.value;
    }
    structure->get_field(i, to);
  }
}

void c_machine::s_state::c_extras::take_forwarded(const s_ref_extra& handed, bool strict) {
  c_data* const to = variable(handed.name, strict);
  if (to) return handed.has_own_value() ? to->clone(&handed.own) : to->new_ref(handed.ref);
  // A structure can't hold an undefined variable, which then leaves the place to the call's own keyword.
  if (m_routine->extra_kind == 1 && !m->machine->un_ref(handed.ref)->is_defined()) return;
  m_from_source.append(handed.name).forwarded = &handed;
}

bool c_machine::s_state::c_extras::add(const std::string& name, c_data* value) {
  s_extra* const given = m_from_source.find(name);
  if (!given) {
    m_from_call.append(name).cell = value;
    return true;
  }
  // An undefined variable that is handed on may wait for a result, which a mere value in the call doesn't.
  const bool is_value = !value->is_variable() && !(value->flags & (c_data::REF | c_data::PTR));
  if (!is_value || !given->forwarded || m->machine->un_ref(given->forwarded->ref)->is_defined()) return false;
  given->forwarded = nullptr;
  given->cell = value;
  return true;
}

// What is left goes to the routine's _EXTRA or _REF_EXTRA.
void c_machine::s_state::c_extras::store(bool keep_temporaries) {
  m_from_call.all.splice(m_from_call.all.end(), m_from_source.all);
  if (!m_routine->extra_kind || m_from_call.all.empty()) return;
  c_data* const target = &m_variables[m_routine->extra_var];
  target->reset();
  if (m_routine->extra_kind == 1) store_values(target);
  else store_references(target, keep_temporaries);
}

// As a structure.
void c_machine::s_state::c_extras::store_values(c_data* target) {
  std::vector<std::string> names;
  std::vector<c_data*> values;
  for (const s_extra& e : m_from_call.all) {
    c_data* v = e.forwarded ? m->machine->un_ref(e.forwarded->ref) : e.cell;
    if (v->is_meta()) v = m->machine->un_meta(v, 0);
    if (!v->is_defined()) continue;
    names.push_back(e.name);
    values.push_back(v);
  }
  if (!names.empty()) m->machine->define_struct("", names, values, target);
}

// As their names, by which the routine can hand them on.
void c_machine::s_state::c_extras::store_references(c_data* target, bool keep_temporaries) {
  target->create_vector(c_data::STRING, int32_t(m_from_call.all.size()), c_data::zero);
  std::string* name = target->elems<std::string>();
  for (const s_extra& e : m_from_call.all) {
    *name++ = e.name;
    s_ref_extra& entry = m->refs.push();
    entry.frame = m->count();  // the routine that is being entered
    entry.name = e.name;
    entry.ref.kind = c_data::ref_cell;
    entry.ref.cell = &entry.own;
    if (e.forwarded) {
      if (e.forwarded->has_own_value()) entry.own.clone(&e.forwarded->own);
      else entry.ref = e.forwarded->ref;
    } else if (e.cell->flags & (c_data::REF | c_data::PTR) || e.cell->is_variable()) {
      m->machine->make_ref(entry.ref, e.cell);
    } else if (e.cell->segment == c_data::seg_temp && !keep_temporaries) {
      entry.own.move(e.cell);
    } else {
      entry.own.clone(e.cell);
    }
  }
}

void c_machine::s_state::bind_keywords(c_module* routine, const s_call& call, c_data* variables) {
  match_keywords(call, routine->keywords, routine->extra_kind, routine, static_cast<c_exec*>(routine)->compile_count);
  const auto bind_known = [&](int i) {
    bind(variables + routine->max_args + key_slots[i], call.keys[i], call.keep_temporaries);
  };
  if (std::all_of(key_slots.begin(), key_slots.end(), [](int slot) { return slot >= 0; })) {
    for (int i = 0; i < call.n_keys; ++i) bind_known(i);
    return;
  }

  c_extras extras(this, routine, variables);
  bool strict;
  c_data* const source = extra_source(call, &strict, err_no_ref_extra);
  if (source) extras.take(source, strict && !routine->extra_kind);
  for (int i = 0; i < call.n_keys; ++i) {
    const int slot = key_slots[i];
    if (slot == slot_extra_source) continue;
    const bool is_wanted = slot == slot_unknown ? extras.add(*call.key_names[i], call.keys[i]) : !extras.has_taken(slot);
    // A temporary that went on standing for a variable would have the next value stored there.
    if (!is_wanted && !call.keep_temporaries) call.keys[i]->reset_if_tmp();
    else if (is_wanted && slot != slot_unknown) bind_known(i);
  }
  if (source) source->reset_if_tmp();
  extras.store(call.keep_temporaries);
}

// Keywords of a built-in routine by their places in its list; those that were not given are null.
void c_machine::s_state::fill_keywords(c_sys_call* routine, const s_call& call, s_level& level, c_data** slots) {
  if (routine->any_keyword) {
    level.names.clear();
    for (int i = 0; i < call.n_keys; ++i) {
      level.names.push_back(*call.key_names[i]);
      slots[i] = read(call.keys[i], 0);
    }
    return;
  }
  const std::vector<std::string>& keywords = routine->keywords;
  match_keywords(call, keywords, false, routine, int(session->modules.size()));  // a new one may have taken the name
  std::fill(slots, slots + keywords.size(), nullptr);
  for (int i = 0; i < call.n_keys; ++i) {
    const int slot = key_slots[i];
    if (slot < 0) continue;
    slots[slot] = read(call.keys[i], s_arg::key_pos(slot));
  }
  bool strict;
  if (c_data* source = extra_source(call, &strict, err_never_happens)) fill_from_extra(routine, source, strict, level, slots);
}

void c_machine::s_state::fill_from_extra(c_sys_call* routine, c_data* source, bool strict, s_level& level,
                                         c_data** slots) {
  const std::vector<std::string>& keywords = routine->keywords;
  const auto slot_of = [&](const std::string& name) {
    if (is_extra_source(name)) return -1;
    const int slot = keyword_match(name, keywords);
    if (slot == -2) throw c_error(err_ambiguous_keyword, name);
    if (slot == -1 && strict) throw c_error(err_keyword_not_allowed, name);
    return slot;
  };
  if (source->type == c_data::STRUCT) {
    if (level.extra.size() < keywords.size()) level.extra.resize(keywords.size());
    const auto& tags = c_data::ms_strucs->values[source->kind]->field_names;
    for (unsigned i = 0; i < tags.size(); ++i) {
      const int slot = slot_of(tags[i]);
      if (slot < 0) continue;
      c_data* value = &level.extra[slot];
      value->reset();
      value->segment = c_data::seg_temp;
      source->get_field(i, value);
      slots[slot] = value;
    }
    source->reset_if_tmp();
    return;
  }
  const std::string* names = source->elems<std::string>();
  for (int i = 0; i < source->nelem(); ++i) {
    if (names[i].empty()) continue;
    const s_ref_extra& handed = forwarded(source, i, err_never_happens);
    // Here a keyword of the call beats one that is handed on.
    const int slot = slot_of(handed.name);
    if (slot < 0 || slots[slot]) continue;
    c_data* value = machine->un_ref(handed.ref);
    slots[slot] = value->is_meta() ? machine->un_meta(value, 0) : value;
  }
}

}  // namespace tq
