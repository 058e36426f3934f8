// CPU: threads, cache and vector units for work on arrays, as !CPU tells.
#include "builtins/tq_args.h"
#include "builtins/tq_excluded.h"
#include "session/tq_session.h"

namespace tq {

// Carries out one of three actions on !CPU: change single fields, restore a saved copy, or reset
// to what the host offers. The session's variable is the shared state, and each action writes
// straight into it. The thread pool is reconfigured last, when the new values are in place.
TQ_KEYWORDS(sp_cpu, cache_size, cuda_enable, reset, restore, tpool_max_elts, tpool_min_elts,
            tpool_nthreads, vector_enable);

// Writes through a pointer into the variable, so the field has to be a 32-bit integer.
static void set_field(const s_arg& a, const char* name, int value) {
  *static_cast<int32_t*>(a.session->get_sysvar_field("CPU", name)) = value;
}

static void change(const s_arg& a) {
  const struct { int key; const char* field; int least, most; } numbers[] = {
      {k_cache_size, "CACHE_SIZE", 8, 4096},
      {k_tpool_nthreads, "TPOOL_NTHREADS", 1, 64},
      {k_tpool_max_elts, "TPOOL_MAX_ELTS", 0, INT32_MAX},
      {k_tpool_min_elts, "TPOOL_MIN_ELTS", 0, INT32_MAX}};
  for (const auto& [key, field, least, most] : numbers) {
    if (!a.key(key)) continue;
    const int n = int_key(a, key, 0);
    // Both limits are allowed: CACHE_SIZE takes 4096 and refuses 4097. Fields earlier in the table
    // are already stored by then.
    if (n < least || n > most) throw c_error(err_size_mismatch, s_arg::key_pos(key));
    set_field(a, field, n);
  }
  if (a.key(k_vector_enable)) set_field(a, "VECTOR_ENABLE", a.key_set(k_vector_enable));
}

static void restore(const s_arg& a) {
  const c_data* saved = a.key(k_restore);
  c_data* cpu = a.session->get_sysvar("CPU");
  // The copy below uses one layout for both sides, so the saved value has to be of the very same
  // structure kind.
  if (saved->type != c_data::STRUCT || cpu->type != c_data::STRUCT || saved->kind != cpu->kind)
    throw c_error(err_invalid_type, s_arg::key_pos(k_restore));
  c_data::struct_assign(cpu->kind, saved->data(), cpu->data());
}

// Whatever the program has stored there.
static void reset(const s_arg& a) {
  c_data fresh(c_data::seg_temp);
  fresh.create_struct(a.session->get_struct("!CPU"));
  a.session->get_sysvar("CPU")->assign(&fresh);
  const s_host_info& host = c_session::ms_host_info;
  const int vector = host.mmx || host.sse || host.sse2;
  set_field(a, "HW_VECTOR", vector);
  set_field(a, "VECTOR_ENABLE", vector);
  set_field(a, "HW_NCPU", host.ncpu);
  set_field(a, "TPOOL_NTHREADS", host.ncpu);
  set_field(a, "TPOOL_MIN_ELTS", 0);
  set_field(a, "TPOOL_MAX_ELTS", 0);
  set_field(a, "CACHE_SIZE", host.cache_kb);
}

void sp_cpu(const s_arg& a) {
  const bool changes = a.key(k_cache_size) || a.key(k_tpool_max_elts) || a.key(k_tpool_min_elts) ||
                       a.key(k_tpool_nthreads) || a.key(k_vector_enable);
  // Counts the actions asked for. RESET with CACHE_SIZE makes 2 and no keyword makes 0, both
  // errors, while several fields to change count as one.
  if (a.key_set(k_reset) + (a.key(k_restore) != nullptr) + changes != 1)
    throw excluded_keys(
        a, {k_reset}, {k_restore, k_cache_size, k_tpool_max_elts, k_tpool_min_elts, k_tpool_nthreads, k_vector_enable});
  if (changes) change(a);
  else if (a.key(k_restore)) restore(a);
  else reset(a);
  a.machine->thread_pool_reconfig();
}

}  // namespace tq
