// The library's own functions for the device, by name: every built-in kernel, and what programs are made of besides.
#pragma once
#include <string_view>
#include <unordered_map>
#include <vector>

#include "Basework/URL.h"
#include "Quarn/Quarn.h"

// A library file of the product, "<name>.quarnlib"; nil when there is none.
Ref<BWURL> internalLibraryURL(std::string_view name);
// Nil, and logged, when it isn't there or is damaged. Files are read once.
Ref<QRNLibrary> internalLibraryWithName(std::string_view name);
// Throws when a file couldn't be read for want of memory or of descriptors: that passes, so nobody may remember it.
void throwIfOutOfResources(const Ref<BWError>&);

namespace VL {

// Loaded on first use and kept for the process.
class KernelSet {
 public:
  static const KernelSet& stitchable();
  static const KernelSet& linkable();  // the same functions with plain linkage
  static void prepare();               // begins to load the first one

  bool empty() const { return functions_.empty(); }  // when a file is missing or damaged
  bool contains(std::string_view name) const { return functions_.contains(name); }
  Ref<QRNFunction> function(std::string_view name) const;  // nil, and logged, when there is none

 private:
  KernelSet(std::initializer_list<const char*> libraries, bool linkable);
  std::unordered_map<std::string_view, Ref<QRNFunction>> functions_;
};

}  // namespace VL
