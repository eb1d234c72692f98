/*
 * Packs bytes into an .xz stream with one call, and unpacks one in a loop whose buffer grows up to
 * a fixed limit. On failure, both return nil and pass liblzma's status to BWError.
 */
#include "Basework/Formats/Compression.h"

#include <lzma.h>

#include <vector>

namespace {

constexpr const char* kDomain = "BWCompression";
constexpr size_t kMostBytes = 64 << 20;

}  // namespace

Ref<BWData> bwCompressed(std::span<const uint8_t> bytes, Ref<BWError>* error) {
  constexpr uint32_t kPreset = 1;  // higher presets use a hundred megabytes, whatever the input
  // The bound covers input that doesn't shrink.
  std::vector<uint8_t> out(lzma_stream_buffer_bound(bytes.size()));
  size_t used = 0;
  const lzma_ret status = lzma_easy_buffer_encode(kPreset, LZMA_CHECK_CRC32, nullptr, bytes.data(), bytes.size(),
                                                  out.data(), &used, out.size());
  if (status == LZMA_OK) return BWData::withBytes(out.data(), used);
  BWError::set(error, kDomain, status, "The data could not be compressed.");
  return nullptr;
}

Ref<BWData> bwDecompressed(std::span<const uint8_t> bytes, Ref<BWError>* error) {
  lzma_stream stream = LZMA_STREAM_INIT;
  lzma_ret status = lzma_stream_decoder(&stream, 2 * kMostBytes, 0);
  stream.next_in = bytes.data();
  stream.avail_in = bytes.size();
  std::vector<uint8_t> out;
  while (status == LZMA_OK && stream.total_out <= kMostBytes) {
    // Grows to 4096, 12288, then 28672 bytes, and so on. The cap is one byte above the limit, so a
    // result of exactly 64 MB can still finish, while a longer one shows itself by that extra
    // byte.
    out.resize(std::min<size_t>(2 * stream.total_out + 4096, kMostBytes + 1));
    stream.next_out = out.data() + stream.total_out;
    stream.avail_out = out.size() - stream.total_out;
    // All input is there from the start. If it is cut off, calls stop making progress and
    // LZMA_BUF_ERROR ends the loop.
    status = lzma_code(&stream, LZMA_FINISH);
  }
  const size_t length = stream.total_out;
  lzma_end(&stream);
  if (status == LZMA_STREAM_END && length <= kMostBytes) return BWData::withBytes(out.data(), length);
  BWError::set(error, kDomain, status, length > kMostBytes ? "The data are too large." : "The data are damaged.");
  return nullptr;
}
