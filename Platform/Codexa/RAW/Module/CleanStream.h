// A file in memory for LibRaw, whose decoders leave parts of a damaged picture as malloc gave them: they would show
// what lay there before. The first thing that is done with the memory for a picture is to look for the pixels in the
// file.
#pragma once
#include <libraw/libraw.h>
#include <malloc.h>

#include <cstring>
#include <utility>

#include "Codexa/Modules.h"

class CleanStream final : public LibRaw_buffer_datastream {
 public:
  explicit CleanStream(codexa::File file) : LibRaw_buffer_datastream(const_cast<uint8_t*>(file.data()), file.size()) {}
  // Where the decoder notes the memory that it makes; null while it makes none.
  void clear(void* const* memory) { memory_ = memory; }
  int seek(INT64 place, int from) override {
    if (memory_ && *memory_) {
      void* const made = *std::exchange(memory_, nullptr);
      std::memset(made, 0, malloc_usable_size(made));
    }
    return LibRaw_buffer_datastream::seek(place, from);
  }

 private:
  void* const* memory_ = nullptr;
};
