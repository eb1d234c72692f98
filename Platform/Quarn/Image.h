// The memory of textures and buffers.
#pragma once
#include <memory>

#include "Plexa/Pages.h"
#include "Plexa/Plexa.h"
#include "Quarn/Language/abi.h"

namespace quarn {

// Zeroed memory, with some spare bytes at the end for functions that read a little too far.
struct Storage {
  static std::shared_ptr<Storage> make(uint64_t size);  // null if there isn't enough memory
  uint8_t* bytes() const { return reinterpret_cast<uint8_t*>(pages.base() ? pages.base() : small.get()); }
  PlexaPages pages;
  struct Free {
    void operator()(char* p) const { std::free(p); }
  };
  std::unique_ptr<char, Free> small;
};

struct Image {
  qrn_texture layout{};
  std::shared_ptr<Storage> storage;
  Ref<Plexa> surface;
  uint64_t plane = 0;
};

}  // namespace quarn
