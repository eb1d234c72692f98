// A file in memory, opened by the OpenEXR library. Internal to Codexa.
#pragma once
#include <OpenEXR/openexr.h>

#include <cstdint>
#include <span>
#include <vector>

class LXEXRContext {
 public:
  LXEXRContext() = default;
  ~LXEXRContext();
  LXEXRContext(const LXEXRContext&) = delete;
  LXEXRContext& operator=(const LXEXRContext&) = delete;
  operator exr_context_t() const { return context_; }

  bool openToRead(std::span<const uint8_t>);
  bool openToWrite();
  std::vector<uint8_t> close();  // the file is whole once it is closed

 private:
  exr_context_t context_ = nullptr;
  std::span<const uint8_t> input_;
  std::vector<uint8_t> output_;
};
