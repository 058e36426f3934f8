// BYTEORDER, variables...: reverses the order of the bytes in groups of 2, 4 or 8.
#include "builtins/tq_args.h"

namespace tq {

// Chooses a group size from one keyword and reverses the bytes of each argument in place. Without
// a keyword the groups have 2 bytes. Arguments are handled in turn, so those before a wrong one
// are already swapped when the error comes.
TQ_KEYWORDS(sp_byteorder, dtoxdr, ftoxdr, htonl, htons, l64swap, lswap, ntohl, ntohs, sswap,
            swap_if_big_endian, swap_if_little_endian, xdrtod, xdrtof);

namespace {

int group_size(int key) {
  switch (key) {
    case k_ftoxdr: case k_htonl: case k_lswap: case k_ntohl: case k_xdrtof: return 4;
    case k_dtoxdr: case k_l64swap: case k_xdrtod: return 8;
    default: return 2;
  }
}

template <class T, class F>
void swap_all(char* bytes, int64_t size, F swap) {
  T* const v = reinterpret_cast<T*>(bytes);
  // The division rounds down: 10 bytes in groups of 4 are two groups, and the last 2 bytes stay as
  // they are.
  std::transform(v, v + size / sizeof(T), v, swap);
}

}  // namespace

void sp_byteorder(const s_arg& a) {
  const int group = group_size(chosen_key(a, {k_dtoxdr, k_ftoxdr, k_htonl, k_htons, k_l64swap, k_lswap,
                                              k_ntohl, k_ntohs, k_sswap, k_xdrtod, k_xdrtof}));
  if (a.key_set(k_swap_if_big_endian) && !a.key_set(k_swap_if_little_endian)) return;
  for (int i = 0; i < a.count; ++i) {
    check_target(a, i);
    c_data* v = a.args[i];
    v->check_def(s_arg::pos(i));
    v->check_num(s_arg::pos(i));
    v->check_misc(v->type, v->shape());
    if (v->segment == c_data::seg_const) continue;  // nobody could see the change but the code itself
    char* bytes = v->elems<char>();
    // Groups ignore where elements begin, so in groups of 8 four 2-byte integers also change
    // places.
    const int64_t size = int64_t(c_data::ms_types[v->type].size) * v->nelem();
    if (group == 2) swap_all<uint16_t>(bytes, size, [](uint16_t g) { return __builtin_bswap16(g); });
    else if (group == 4) swap_all<uint32_t>(bytes, size, [](uint32_t g) { return __builtin_bswap32(g); });
    else swap_all<uint64_t>(bytes, size, [](uint64_t g) { return __builtin_bswap64(g); });
  }
}

}  // namespace tq
