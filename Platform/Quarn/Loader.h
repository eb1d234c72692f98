// Native code in memory.
#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "Quarn/Language/abi.h"

namespace quarn {

// An object file that was loaded into memory and linked with the device's functions.
class LoadedCode {
 public:
  // Null, with a message, for anything that is not such a file.
  static std::unique_ptr<const LoadedCode> load(std::string_view object, std::string& message);
  ~LoadedCode();
  LoadedCode(const LoadedCode&) = delete;
  LoadedCode& operator=(const LoadedCode&) = delete;
  const qrn_program& program() const { return *program_; }

 private:
  LoadedCode() = default;
  unsigned char* memory_ = nullptr;
  size_t size_ = 0;
  const qrn_program* program_ = nullptr;
};

}  // namespace quarn
