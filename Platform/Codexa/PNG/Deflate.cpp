#include "Codexa/PNG/Deflate.h"

#include <isa-l/igzip_lib.h>
#include <zlib.h>

#include <algorithm>
#include <memory>
#include <new>

namespace {

// Both answer the length, or 0 when they fail.

size_t deflateQuickly(std::span<uint8_t> bytes, std::span<uint8_t> out) {
  // Clear: what is found in them decides between matches, and equal pixels are to make equal files.
  const auto tables = std::make_unique<uint8_t[]>(ISAL_DEF_LVL1_DEFAULT);
  const auto stream = std::make_unique<isal_zstream>();
  isal_deflate_stateless_init(stream.get());
  stream->level = 1;
  stream->level_buf = tables.get();
  stream->level_buf_size = ISAL_DEF_LVL1_DEFAULT;
  stream->flush = FULL_FLUSH;
  stream->next_in = bytes.data();
  stream->avail_in = static_cast<uint32_t>(bytes.size());
  stream->next_out = out.data();
  stream->avail_out = static_cast<uint32_t>(out.size());
  return isal_deflate_stateless(stream.get()) == COMP_OK ? stream->total_out : 0;
}

size_t deflateCarefully(std::span<uint8_t> bytes, std::span<uint8_t> out) {
  constexpr int kWithoutHeader = -MAX_WBITS, kUsualMemory = 8;
  z_stream stream{};
  if (deflateInit2(&stream, Z_BEST_SPEED, Z_DEFLATED, kWithoutHeader, kUsualMemory, Z_FILTERED) != Z_OK) return 0;
  stream.next_in = bytes.data();
  stream.avail_in = static_cast<uInt>(bytes.size());
  stream.next_out = out.data();
  stream.avail_out = static_cast<uInt>(out.size());
  const bool done = deflate(&stream, Z_SYNC_FLUSH) == Z_OK && stream.avail_out > 0;
  deflateEnd(&stream);
  return done ? out.size() - stream.avail_out : 0;
}

}  // namespace

// ISA-L is six times as fast as zlib and makes photographs no larger. But it misses the repetitions within gray pixels
// of 16 bits, and spends more on what is nearly flat.
std::vector<uint8_t> LXDeflatePiece(std::span<uint8_t> bytes, size_t sampleBytes) {
  constexpr size_t kFlatRatio = 64;
  const size_t most = bytes.size() + bytes.size() / 1024 + 1024;
  const auto out = std::make_unique_for_overwrite<uint8_t[]>(most);
  std::vector<uint8_t> best;
  const auto attempt = [&](auto deflate) {
    const size_t length = deflate(bytes, {out.get(), most});
    if (length && (best.empty() || length < best.size())) best.assign(out.get(), out.get() + length);
  };
  if (sampleBytes == 1) attempt(deflateQuickly);
  if (best.size() <= bytes.size() / kFlatRatio) attempt(deflateCarefully);
  if (best.empty()) throw std::bad_alloc();
  return best;
}

std::optional<std::vector<uint8_t>> LXInflate(std::span<const uint8_t> bytes, size_t most) {
  constexpr size_t kFirst = 1 << 12;
  z_stream stream{};
  if (bytes.size() > UINT32_MAX || inflateInit(&stream) != Z_OK) return {};
  stream.next_in = const_cast<uint8_t*>(bytes.data());
  stream.avail_in = static_cast<uInt>(bytes.size());
  std::vector<uint8_t> out;
  int result = Z_OK;
  while (result == Z_OK && out.size() <= most) {
    const size_t done = out.size();
    out.resize(std::max(kFirst, std::min(2 * done, most + 1)));
    stream.next_out = out.data() + done;
    stream.avail_out = static_cast<uInt>(out.size() - done);
    result = inflate(&stream, Z_NO_FLUSH);
    out.resize(out.size() - stream.avail_out);
  }
  inflateEnd(&stream);
  if (result != Z_STREAM_END || out.size() > most) return {};
  return out;
}

std::vector<uint8_t> LXDeflate(std::span<const uint8_t> bytes) {
  uLongf length = compressBound(bytes.size());
  std::vector<uint8_t> out(length);
  if (compress(out.data(), &length, bytes.data(), bytes.size()) != Z_OK) throw std::bad_alloc();
  out.resize(length);
  return out;
}
