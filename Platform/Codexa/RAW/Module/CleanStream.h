// Lets LibRaw read a file in memory, and makes damaged files harmless. Some of LibRaw's decoders leave parts of a
// damaged image uninitialized, which would show old memory. So that memory is cleared when the decoder first
// seeks the pixels in the file. Other decoders fill missing parts with gray or black without an error, so this
// also counts what couldn't be read.
#pragma once
#include <libraw/libraw.h>
#include <malloc.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <utility>

extern "C" {
#include <jpeglib.h>
}

#include "Codexa/Modules.h"

// Clears the stack, where LibRaw has tables. Damaged files leave gaps in these, and the pixels would reveal old memory.
template <size_t kBytes = 128 << 10>
[[gnu::noinline]] void clearStack() {
  std::array<uint8_t, kBytes> room;
  explicit_bzero(room.data(), room.size());
}

class CleanStream final : public LibRaw_buffer_datastream {
 public:
  explicit CleanStream(codexa::File file) : LibRaw_buffer_datastream(const_cast<uint8_t*>(file.data()), file.size()) {}
  // `memory` is where the decoder stores the pointer to the image's memory; null if it allocates none.
  void clear(void* const* memory) { memory_ = memory; }
  // A header, or a list of corrections, may claim billions of entries, which LibRaw would all try to read behind the
  // end. While this is on, only some are allowed.
  void readLists(bool on) { leftBehindEnd_ = on ? kMostBehindEnd : SIZE_MAX; }
  // Parts of a header can be nested a million times, or refer to the next part twice, and LibRaw follows each by
  // recursion. While this is on, depth and time are limited.
  void readHeader(bool on) {
    readLists(on);
    top_ = on ? static_cast<const char*>(__builtin_frame_address(0)) : nullptr;
    steps_ = 0;
  }
  // LibRaw's buffer for lossy tiles has 64 values. If pixels have several samples, it would read beyond that, and the
  // pixels would reveal memory addresses.
  void refuseLossyTiles(bool on) { refusesLossy_ = on; }
  // For damaged files, LibRaw decodes Sony's rows from two bytes behind them as well. Its memory has room
  // for these, so they are cleared.
  void clearBehind(bool on) { bytesBehind_ = on ? 2 : 0; }
  // Any thread may call this. From then on every read throws, which ends the work.
  void refuse() { refuses_ = true; }
  // While this is on, there are ones behind the end, where reading fails otherwise. Also forgets
  // what the header failed to read.
  void readOn(bool on) {
    readsOn_ = on;
    if (on) missing_ = 0;
  }
  int seek(INT64 place, int from) override {
    if (memory_ && *memory_) {
      void* const made = *std::exchange(memory_, nullptr);
      std::memset(made, 0, malloc_usable_size(made));
    }
    characters_ = 0;
    endIfRefused();
    step(0);
    const int result = LibRaw_buffer_datastream::seek(place, from);
    if (top_) clearStack<8 << 10>();  // for LibRaw's tables while it reads the part that begins here
    return result;
  }
  int read(void* to, size_t size, size_t count) override {
    endIfRefused();
    step(size * count);
    const INT64 from = tell();
    const int result = LibRaw_buffer_datastream::read(to, size, count);
    // Decoders go on with whatever is in their buffers, so the part that couldn't be read is cleared.
    const auto given = static_cast<size_t>(tell() - from), room = size * count + bytesBehind_;
    if (!top_ && given < room) std::memset(static_cast<uint8_t*>(to) + given, 0, room - given);
    if (result < 1) noteEnd();
    if (readsOn_ && result < 1) {
      missing_++;
      const size_t given = lacksData() ? count : 1;
      std::memset(to, 0xFF, size * given);
      return static_cast<int>(given);
    }
    if (refusesLossy_ && size == 2 && count == 2 && beginsLossyFrame(static_cast<const uint8_t*>(to)))
      throw LIBRAW_EXCEPTION_IO_CORRUPT;
    if (const size_t bytes = size * count; bytes <= 4) {
      std::memmove(&latest_[0], &latest_[0] + bytes, latest_.size() - bytes);
      std::memcpy(&latest_[0] + latest_.size() - bytes, to, bytes);
    }
    characters_ = 0;
    return result;
  }
  int eof() override { return !readsOn_ && LibRaw_buffer_datastream::eof(); }
  INT64 size() override { return readsOn_ ? UINT32_MAX : LibRaw_buffer_datastream::size(); }
  int get_char() override {
    if (++characters_ == kColors + 1 && isListOfColors()) throw LIBRAW_EXCEPTION_IO_CORRUPT;
    endIfRefused();
    step(1);
    const int c = LibRaw_buffer_datastream::get_char();
    if (c < 0) missing_++, noteEnd();
    return c;
  }
  // LibRaw leaves messages to libjpeg, which would print them.
  int jpeg_src(void* decompressor) override {
    auto* jpeg = static_cast<jpeg_decompress_struct*>(decompressor);
    jpeg->client_data = this;
    jpeg->err->output_message = [](j_common_ptr) {};
    jpeg->err->emit_message = [](j_common_ptr any, int level) {
      if (level < 0) static_cast<CleanStream*>(any->client_data)->missing_ = kReadAhead + 1;
    };
    jpeg->err->error_exit = [](j_common_ptr any) {
      any->mem->self_destruct(any);  // LibRaw forgets that when a frame can't be begun
      throw LIBRAW_EXCEPTION_DECODE_JPEG;
    };
    // RAW files have baseline JPEG in a single scan. Others could cost a hundred times as much as their size suggests.
    progress_.progress_monitor = [](j_common_ptr any) {
      const auto* jpeg = reinterpret_cast<const jpeg_decompress_struct*>(any);
      if (jpeg->arith_code || jpeg->progressive_mode || jpeg->comps_in_scan < jpeg->num_components)
        any->err->error_exit(any);
    };
    jpeg->progress = &progress_;
    return LibRaw_buffer_datastream::jpeg_src(decompressor);
  }
  bool lacksData() const { return missing_ > kReadAhead; }

 private:
  // Where LibRaw reads on several threads, its loops are limited by the image's size.
  void endIfRefused() const {
    if (refuses_.load(std::memory_order_relaxed) && !readsOn_) throw LIBRAW_EXCEPTION_IO_CORRUPT;
  }
  void step(size_t bytes) {
    constexpr ptrdiff_t kDeepest = 512 << 10;
    constexpr size_t kMostSteps = 1 << 23, kBytesInStep = 256;
    if (!top_) return;
    steps_ += 1 + std::min(bytes, static_cast<size_t>(LibRaw_buffer_datastream::size())) / kBytesInStep;
    if (steps_ > kMostSteps || top_ - static_cast<const char*>(__builtin_frame_address(0)) > kDeepest)
      throw LIBRAW_EXCEPTION_IO_CORRUPT;
  }
  void noteEnd() {
    if (leftBehindEnd_-- == 0) throw LIBRAW_EXCEPTION_IO_EOF;
  }
  // Whether a JPEG marker, which is read together with its length, begins a lossy frame.
  static bool beginsLossyFrame(const uint8_t* marker) {
    return marker[0] == 0xFF && (marker[1] == 0xC0 || marker[1] == 0xC1);
  }
  // Whether the last tag lists the colours of a 6 × 6 mosaic. If the file doesn't tell that it is 6 × 6, LibRaw reads
  // them without an end, over all that it has in memory.
  bool isListOfColors() const {
    for (const bool bigEndian : {false, true}) {
      const auto whole = [&](size_t at, size_t size) {
        uint32_t v = 0;
        for (size_t i = 0; i < size; i++) v = v << 8 | latest_[at + (bigEndian ? i : size - 1 - i)];
        return v;
      };
      if ((whole(0, 2) == 0x828E || whole(0, 2) == 0xFD09) && whole(4, 4) == kColors) return true;
    }
    return false;
  }

  static constexpr size_t kColors = 36;
  std::array<uint8_t, 12> latest_{};        // the last bytes that were read in pieces of up to 4, such as an IFD entry
  size_t characters_ = 0;                   // single bytes that were read since then
  static constexpr size_t kReadAhead = 64;  // even for intact files, decoders may read that far beyond the end
  static constexpr size_t kMostBehindEnd = 1 << 16;
  void* const* memory_ = nullptr;
  size_t missing_ = 0, leftBehindEnd_ = SIZE_MAX, bytesBehind_ = 0;
  bool readsOn_ = false, refusesLossy_ = false;
  const char* top_ = nullptr;  // where the stack began when the header was read; null afterwards
  size_t steps_ = 0;
  jpeg_progress_mgr progress_{};
  std::atomic<bool> refuses_ = false;
};
