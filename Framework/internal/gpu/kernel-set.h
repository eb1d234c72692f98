// The library's own functions for the device, by name: all built-in kernels, and the helpers that programs call.
#pragma once
#include <string_view>
#include <unordered_map>
#include <vector>

#include "Basework/URL.h"
#include "Quarn/Quarn.h"

// Path of an installed library file, "<name>.quarnlib"; nil if there is none.
Ref<BWURL> internalLibraryURL(std::string_view name);
// Nil, with a log message, if the file is missing or damaged. Files are read once.
Ref<QRNLibrary> internalLibraryWithName(std::string_view name);
// Throws if a file couldn't be read for lack of memory or file descriptors. That may pass, so the failure
// mustn't be cached.
void throwIfOutOfResources(const Ref<BWError>&);

namespace VL {

// Loaded on first use and kept for the process.
class KernelSet {
 public:
  static const KernelSet& stitchable();
  static const KernelSet& linkable();  // the functions with plain linkage instead of stitchable ones
  static void prepare();               // begins to load the stitchable set

  bool empty() const { return functions_.empty(); }  // true if a file is missing or damaged
  bool contains(std::string_view name) const { return functions_.contains(name); }
  Ref<QRNFunction> function(std::string_view name) const;  // nil, and logged, when there is none

 private:
  KernelSet(std::initializer_list<const char*> libraries, bool linkable);
  std::unordered_map<std::string_view, Ref<QRNFunction>> functions_;
};

}  // namespace VL
