#include "Codexa/PNG/Deflate.h"

#include <libdeflate.h>
#include <zlib.h>

#include <algorithm>
#include <new>

#include "Basework/Owned.h"

namespace {

// What zlib makes with its usual effort is no smaller and takes four times as long. Drawings and text are worth more:
// they repeat themselves from afar, and are soon done.
constexpr int kEffort = 5, kEffortForDrawings = 8;
constexpr size_t kRatioOfDrawings = 12;

using Compressor = decltype(&libdeflate_deflate_compress);

std::vector<uint8_t> compressed(std::span<const uint8_t> bytes, Compressor compress, int effort) {
  const BWOwned<libdeflate_compressor, libdeflate_free_compressor> compressor(libdeflate_alloc_compressor(effort));
  if (!compressor) throw std::bad_alloc();
  std::vector<uint8_t> out(libdeflate_zlib_compress_bound(compressor.get(), bytes.size()));
  out.resize(compress(compressor.get(), bytes.data(), bytes.size(), out.data(), out.size()));
  return out;
}

std::vector<uint8_t> compressed(std::span<const uint8_t> bytes, Compressor compress) {
  std::vector<uint8_t> out = compressed(bytes, compress, kEffort);
  if (out.size() > bytes.size() / kRatioOfDrawings) return out;
  std::vector<uint8_t> other = compressed(bytes, compress, kEffortForDrawings);
  return other.size() < out.size() ? other : out;
}

// Takes the mark off the last block that nothing follows. The answer is how many bits of the last byte are unused. Only
// reading the stream tells where its blocks begin.
int openEnd(std::span<uint8_t> stream) {
  constexpr int kWithoutHeader = -MAX_WBITS, kAtBlock = 128, kUnused = 7;
  z_stream reader{};
  if (inflateInit2(&reader, kWithoutHeader) != Z_OK) throw std::bad_alloc();
  reader.next_in = stream.data();
  reader.avail_in = static_cast<uInt>(stream.size());
  std::vector<uint8_t> window(1 << 16);
  bool last = stream[0] & 1;
  stream[0] &= ~1;
  for (int result = Z_OK; result == Z_OK;) {
    reader.next_out = window.data();
    reader.avail_out = static_cast<uInt>(window.size());
    result = inflate(&reader, Z_BLOCK);
    if (!(reader.data_type & kAtBlock)) continue;
    if (last) break;
    // The mark is the next bit, the lowest of a byte being its first.
    const int unused = reader.data_type & kUnused;
    uint8_t& byte = unused ? *(reader.next_in - 1) : *reader.next_in;
    const int mark = unused ? 0x100 >> unused : 1;
    last = byte & mark;
    byte = static_cast<uint8_t>(byte & ~mark);
  }
  inflateEnd(&reader);
  return reader.data_type & kUnused;
}

}  // namespace

std::vector<uint8_t> LXDeflatePiece(std::span<const uint8_t> bytes) {
  std::vector<uint8_t> out = compressed(bytes, &libdeflate_deflate_compress);
  // A block with nothing in it, which fills its last byte: three bits, then its length in both forms.
  if (openEnd(out) < 3) out.push_back(0);
  out.insert(out.end(), {0, 0, 0xFF, 0xFF});
  return out;
}

std::vector<uint8_t> LXDeflate(std::span<const uint8_t> bytes) { return compressed(bytes, &libdeflate_zlib_compress); }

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
