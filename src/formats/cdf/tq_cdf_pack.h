// Compression of CDF data: of blocks of records, and of whole files.
#pragma once
#include <cstddef>
#include <functional>

namespace tq {

struct s_cdf_compression {
  enum e_type { none = 0, rle = 1, huffman = 2, adaptive_huffman = 3, gzip = 5 };
  int type = none;
  int level = 0;  // of gzip

  // The most that a packed byte can stand for.
  int max_ratio() const { return type == gzip ? 1032 : 128; }
};

using t_cdf_source = std::function<size_t(char* data, size_t n)>;  // up to n bytes; 0 at the end
using t_cdf_sink = std::function<void(const char* data, size_t n)>;

void cdf_pack(const s_cdf_compression& how, const t_cdf_source& source, const t_cdf_sink& sink);
void cdf_unpack(const s_cdf_compression& how, const t_cdf_source& source, const t_cdf_sink& sink);

}  // namespace tq
