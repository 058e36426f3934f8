// Binds arguments and keywords: to the variables of compiled routines by reference, move or copy, and to the slots of
// built-in ones; keywords may come from the _EXTRA structure or be handed on from the caller's own caller.
#include "machine/tq_state.h"

namespace tq {

using arch::t_rcode;

namespace {

bool is_extra_source(const std::string& name) { return name == "_EXTRA" || name == "_STRICT_EXTRA"; }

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
    key_slots[i] = slot;
  }
  if (!has_cache) return;
  for (int i = 0; i < call.n_keys; ++i) block.key(i).word1 = uint32_t(key_slots[i]);
  block.cache().cache = uint64_t(id);
  block.cache().word1 = uint32_t(stamp);
}

// The structure or the names that are given as _EXTRA or _STRICT_EXTRA; null when there are none.
c_data* c_machine::s_state::extra_source(const s_call& call, bool* strict) {
  *strict = call.extra < 0 && call.strict_extra >= 0;
  const int i = call.extra >= 0 ? call.extra : call.strict_extra;
  if (i < 0) return nullptr;
  c_data* source = read(call.keys[i], 0);
  if (source->type == c_data::STRUCT) {
    if (source->nelem() != 1) throw c_error(err_scalar_required);
    return source;
  }
  if (source->type == c_data::STRING) return source;
  if (!source->is_defined()) return nullptr;
  throw c_error(err_invalid_type);
}

// A keyword that the running routine has got through _REF_EXTRA.
const s_ref_extra& c_machine::s_state::forwarded(const std::string& name, e_errno missing) {
  for (size_t i = refs.size(); i-- > 0 && refs[i].frame == index();)
    if (refs[i].name == name) return refs[i];
  throw c_error(missing, missing == err_never_happens ? "_ref_extra not allowed here" : "");
}

namespace {

// A keyword that the routine has no variable for.
struct s_extra {
  std::string name;
  c_data* cell = nullptr;  // the argument, or a value of its own
  c_data value{c_data::seg_temp};
  const s_ref_extra* forwarded = nullptr;
};

s_extra& add_extra(std::deque<s_extra>& extras, const std::string& name) {
  for (const s_extra& e : extras)
    if (e.name == name) throw c_error(err_duplicate_keyword, name);
  extras.emplace_back();
  extras.back().name = name;
  return extras.back();
}

}  // namespace

void c_machine::s_state::bind_keywords(c_module* routine, const s_call& call, c_data* variables) {
  const std::vector<std::string>& keywords = routine->keywords;
  c_data* const cells = variables + routine->max_args;
  match_keywords(call, keywords, routine->extra_kind, routine, static_cast<c_exec*>(routine)->compile_count);
  const auto bind_known = [&](int i) {
    c_data* const to = &cells[key_slots[i]];
    if (to->flags != c_data::UNDEF) throw c_error(err_duplicate_keyword, *call.key_names[i]);
    bind(to, call.keys[i], call.keep_temporaries);
  };
  if (std::all_of(key_slots.begin(), key_slots.end(), [](int slot) { return slot >= 0; })) {
    for (int i = 0; i < call.n_keys; ++i) bind_known(i);
    return;
  }

  bool strict;
  c_data* const source = extra_source(call, &strict);
  strict = strict && !routine->extra_kind;
  std::vector<char> taken;  // by the source, which beats keywords of the call
  std::deque<s_extra> from_source, extras;
  if (source) {
    taken.resize(keywords.size());
    const auto slot_of = [&](const std::string& name) {
      if (is_extra_source(name)) throw c_error(err_never_happens);
      const int slot = keyword_match(name, keywords);
      if (slot == -2) throw c_error(err_ambiguous_keyword, name);
      if (slot == -1 && strict) throw c_error(err_keyword_not_allowed, name);
      if (slot >= 0) {
        taken[slot] = 1;
        cells[slot].reset();
      }
      return slot;
    };
    if (source->type == c_data::STRUCT) {
      const auto& tags = (*c_data::ms_strucs).values[source->kind]->field_names;
      for (unsigned i = 0; i < tags.size(); ++i) {
        const int slot = slot_of(tags[i]);
        if (slot >= 0) {
          source->get_field(i, &cells[slot]);
        } else {
          s_extra& e = add_extra(from_source, tags[i]);
          source->get_field(i, &e.value);
          e.cell = &e.value;
        }
      }
    } else {
      const std::string* names = source->is_array() ? source->elems<std::string>() : source->value.sg;
      for (int i = 0; i < source->nelem(); ++i) {
        if (names[i].empty()) continue;
        const s_ref_extra& handed = forwarded(upper(names[i]), err_no_ref_extra);
        const int slot = slot_of(handed.name);
        if (slot < 0) {
          add_extra(from_source, handed.name).forwarded = &handed;
        } else if (handed.ref.kind == c_data::ref_cell && handed.ref.cell == &handed.own) {
          cells[slot].clone(&handed.own);
        } else {
          cells[slot].new_ref(handed.ref);
        }
      }
    }
  }

  for (int i = 0; i < call.n_keys; ++i) {
    const int slot = key_slots[i];
    if (slot == slot_extra_source) continue;
    if (slot >= 0) {
      if (!source || !taken[slot]) bind_known(i);
      continue;
    }
    bool in_source = false;
    for (const s_extra& e : from_source) in_source |= e.name == *call.key_names[i];
    if (!in_source) add_extra(extras, *call.key_names[i]).cell = call.keys[i];
  }
  for (s_extra& e : from_source) {
    extras.emplace_back();
    extras.back().name = e.name;
    extras.back().forwarded = e.forwarded;
    if (e.cell) {
      extras.back().value.move(&e.value);
      extras.back().cell = &extras.back().value;
    }
  }
  if (source) source->reset_if_tmp();
  if (!routine->extra_kind || extras.empty()) return;

  c_data* const target = &variables[routine->extra_var];
  target->reset();
  std::vector<std::string> names;
  if (routine->extra_kind == 1) {
    std::vector<c_data*> values;
    for (s_extra& e : extras) {
      c_data* v = e.forwarded ? machine->un_ref(e.forwarded->ref) : e.cell;
      if (v->is_meta()) v = machine->un_meta(v, 0);
      if (!v->is_defined()) continue;
      names.push_back(e.name);
      values.push_back(v);
    }
    if (!names.empty()) machine->define_struct("", names, values, target);
    return;
  }
  target->create_vector(c_data::STRING, int32_t(extras.size()), c_data::zero);
  std::string* name = target->elems<std::string>();
  for (s_extra& e : extras) {
    *name++ = e.name;
    s_ref_extra& entry = refs.push();
    entry.frame = count();  // the routine that is being entered
    entry.name = e.name;
    entry.ref.kind = c_data::ref_cell;
    entry.ref.cell = &entry.own;
    if (e.forwarded) {
      if (e.forwarded->ref.kind == c_data::ref_cell && e.forwarded->ref.cell == &e.forwarded->own) entry.own.clone(&e.forwarded->own);
      else entry.ref = e.forwarded->ref;
    } else if (e.cell->flags & (c_data::REF | c_data::PTR) || is_variable(e.cell)) {
      machine->make_ref(entry.ref, e.cell);
    } else if (e.cell->segment == c_data::seg_temp && !call.keep_temporaries) {
      entry.own.move(e.cell);
    } else {
      entry.own.clone(e.cell);
    }
  }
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
  match_keywords(call, keywords, false, routine, 1);
  std::fill(slots, slots + keywords.size(), nullptr);
  for (int i = 0; i < call.n_keys; ++i) {
    const int slot = key_slots[i];
    if (slot < 0) continue;
    if (slots[slot]) throw c_error(err_duplicate_keyword, *call.key_names[i]);
    slots[slot] = read(call.keys[i], 0);
  }
  bool strict;
  c_data* const source = extra_source(call, &strict);
  if (!source) return;
  const auto slot_of = [&](const std::string& name) {
    if (is_extra_source(name)) return -1;
    const int slot = keyword_match(name, keywords);
    if (slot == -2) throw c_error(err_ambiguous_keyword, name);
    if (slot == -1 && strict) throw c_error(err_keyword_not_allowed, name);
    return slot;
  };
  if (source->type == c_data::STRUCT) {
    if (level.extra.size() < keywords.size()) level.extra.resize(keywords.size());
    const auto& tags = (*c_data::ms_strucs).values[source->kind]->field_names;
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
  const std::string* names = source->is_array() ? source->elems<std::string>() : source->value.sg;
  for (int i = 0; i < source->nelem(); ++i) {
    if (names[i].empty()) continue;
    const std::string name = upper(names[i]);
    const s_ref_extra& handed = forwarded(name, err_never_happens);
    // Here a keyword of the call beats one that is handed on.
    const int slot = slot_of(name);
    if (slot < 0 || slots[slot]) continue;
    c_data* value = machine->un_ref(handed.ref);
    slots[slot] = value->is_meta() ? machine->un_meta(value, 0) : value;
  }
}

}  // namespace tq
