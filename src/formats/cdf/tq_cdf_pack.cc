// GZIP through zlib, and run lengths of zero bytes: a zero is followed by the number of zeros less one.
#include "formats/cdf/tq_cdf_pack.h"
#include <zlib.h>
#include <memory>
#include <string>
#include "formats/cdf/tq_cdf_status.h"

namespace tq {

// Packs or unpacks a stream of any length by pulling pieces from a source and pushing results to a
// sink. cdf_pack() and cdf_unpack() choose between run lengths and zlib, and refuse other types.
// Input is taken in chunks, so state such as an unfinished run has to outlive each chunk.
static constexpr size_t chunk = 1 << 16;
static constexpr int gzip_header = 16, window_bits = 15;  // as zlib wants them added

static void pack_zeros(const t_cdf_source& source, const t_cdf_sink& sink) {
  std::string in(chunk, 0), out;
  int zeros = 0;
  const auto end_run = [&] {
    if (zeros) out += {'\0', char(zeros - 1)};
    zeros = 0;
  };
  while (const size_t n = source(in.data(), chunk)) {
    out.clear();
    for (size_t i = 0; i < n; ++i) {
      // A count of 256 is the most that fits in a byte as 255, so longer runs are split: 300 zeros
      // become 0, 255, 0, 43.
      if (in[i] || zeros == 256) end_run();
      if (in[i]) out += in[i];
      else ++zeros;
    }
    sink(out.data(), out.size());
  }
  out.clear();
  // A run that reaches the end of the input is still pending here.
  end_run();
  sink(out.data(), out.size());
}

static void unpack_zeros(const t_cdf_source& source, const t_cdf_sink& sink) {
  std::string in(chunk, 0), out;
  bool after_zero = false;
  while (const size_t n = source(in.data(), chunk)) {
    out.clear();
    for (size_t i = 0; i < n; ++i) {
      // The cast keeps counts above 127 from turning negative where char is signed.
      if (after_zero) out.append(size_t(uint8_t(in[i])) + 1, '\0');
      else if (in[i]) out += in[i];
      // A count may itself be 0, for a single zero, and must not be taken for the start of another
      // run.
      after_zero = !after_zero && !in[i];
    }
    sink(out.data(), out.size());
  }
  // The input ended between a zero and its count.
  cdf_require(!after_zero, cdf_decompression_error);
}

// Runs deflate or inflate over all that the source gives, until the end of the packed data.
static void run_zlib(z_stream& z, int (*step)(z_stream*, int), const t_cdf_source& source, const t_cdf_sink& sink) {
  std::string in(chunk, 0), out(chunk, 0);
  bool at_end = false;
  for (int result = Z_OK; result != Z_STREAM_END;) {
    // Input is refilled only once used up, as a full output buffer can leave some of it unread.
    if (!z.avail_in && !at_end) {
      z.next_in = reinterpret_cast<Bytef*>(in.data());
      z.avail_in = uInt(source(in.data(), chunk));
      at_end = !z.avail_in;
    }
    z.next_out = reinterpret_cast<Bytef*>(out.data());
    z.avail_out = uInt(chunk);
    result = step(&z, at_end ? Z_FINISH : Z_NO_FLUSH);
    const size_t made = chunk - z.avail_out;
    // Z_BUF_ERROR only means that no progress was possible. It is an error once the source is
    // exhausted and nothing more comes out, as with truncated data.
    cdf_require(result == Z_STREAM_END || result == Z_OK || (result == Z_BUF_ERROR && (made || !at_end)),
                cdf_decompression_error);
    sink(out.data(), made);
  }
}

void cdf_pack(const s_cdf_compression& how, const t_cdf_source& source, const t_cdf_sink& sink) {
  if (how.type == s_cdf_compression::rle) return pack_zeros(source, sink);
  cdf_require(how.type == s_cdf_compression::gzip, cdf_unknown_compression);
  z_stream z{};
  if (deflateInit2(&z, how.level, Z_DEFLATED, window_bits + gzip_header, 8, Z_DEFAULT_STRATEGY) != Z_OK)
    throw std::bad_alloc();
  // Releases zlib's state on every way out, also when source or sink throws.
  const std::unique_ptr<z_stream, int (*)(z_stream*)> end(&z, deflateEnd);
  run_zlib(z, deflate, source, sink);
}

void cdf_unpack(const s_cdf_compression& how, const t_cdf_source& source, const t_cdf_sink& sink) {
  if (how.type == s_cdf_compression::rle) return unpack_zeros(source, sink);
  cdf_require(how.type == s_cdf_compression::gzip, cdf_unknown_compression);
  z_stream z{};
  if (inflateInit2(&z, window_bits + gzip_header) != Z_OK) throw std::bad_alloc();
  const std::unique_ptr<z_stream, int (*)(z_stream*)> end(&z, inflateEnd);
  run_zlib(z, inflate, source, sink);
}

}  // namespace tq
