/*
 * Loads the libraries that are installed with the product and gathers their functions by name. A
 * name becomes a file's URL, then a library that the process keeps, and a KernelSet makes each
 * function from it with the same constants. The two sets are built on first use and never
 * destroyed.
 */
#include "gpu/kernel-set.h"

#include <map>
#include <mutex>

#include "Basework/Error.h"
#include "Basework/Process/Module.h"
#include "Work/OutOfMemory.h"
#include "Work/Pool.h"
#include "core/log.h"

Ref<BWURL> internalLibraryURL(std::string_view name) {
  if (name.find('/') != name.npos) return nullptr;
  const std::string path = bwProductFile(std::string(name) + ".quarnlib");
  std::error_code ignored;
  return std::filesystem::exists(path, ignored) ? BWURL::fileURLWithPath(path) : nullptr;
}

void throwIfOutOfResources(const Ref<BWError>& error) {
  // Other domains number their errors differently, so only POSIX codes may be read as errno
  // values.
  if (error->domain() == kBWPOSIXErrorDomain) work::throwIfOutOfResources(static_cast<int>(error->code()));
}

Ref<QRNLibrary> internalLibraryWithName(std::string_view name) {
  static std::mutex lock;
  static auto& known = *new std::map<std::string, Ref<QRNLibrary>, std::less<>>;
  const std::lock_guard guard(lock);
  if (const auto found = known.find(name); found != known.end()) return found->second;
  const Ref<BWURL> url = internalLibraryURL(name);
  Ref<BWError> error;
  const Ref<QRNLibrary> library = url ? QRNCreateSystemDefaultDevice()->newLibraryWithURL(url, &error) : nullptr;
  // Comes before the result is stored. A nil library is kept, so a failed load is not tried again,
  // but when this throws nothing is stored and the next call tries afresh.
  throwIfOutOfResources(error);
  if (!library) vl_logger_render().log(BWLog::Error, "Failed to load '%s' Quarn library.", name);
  if (error) vl_logger_render().log(BWLog::Error, "%s: %s", url->path(), error->localizedDescription());
  return known[std::string(name)] = library;
}

namespace VL {

// Sets the only constant that the functions have: texture coordinates count pixels.
static Ref<QRNFunctionConstantValues> constants() {
  auto values = make<QRNFunctionConstantValues>();
  const bool normalized = false;
  values->setConstantValue(&normalized, QRNDataTypeBool, "velorin::_texture2D_is_normalized");
  return values;
}

KernelSet::KernelSet(std::initializer_list<const char*> libraries, bool linkable) {
  const auto values = constants();
  for (const char* name : libraries) {
    const Ref<QRNLibrary> library = internalLibraryWithName(name);
    if (!library) {  // a set needs all of its libraries
      functions_.clear();
      return;
    }
    for (const std::string& function : linkable ? library->externFunctionNames() : library->functionNames()) {
      Ref<QRNFunction> made = library->newFunctionWithName(function, values);
      // If two libraries have a function of the same name, the one from the library listed first
      // stays.
      if (made) functions_.try_emplace(made->name(), made);
    }
  }
}

const KernelSet& KernelSet::stitchable() {
  static const KernelSet& set = *new KernelSet({"vl_stdlib_stitchable", "vl_filters_stitchable"}, false);
  return set;
}
const KernelSet& KernelSet::linkable() {
  static const KernelSet& set = *new KernelSet({"vl_stdlib", "vl_filters"}, true);
  return set;
}
void KernelSet::prepare() {
  // Builds the set ahead of its first use. A call of stitchable() that comes meanwhile waits for
  // it, as a static is initialized by one thread while others block.
  work::async([] { work::tryAllocating(stitchable); });
}

// In a set left empty by a missing library, every name ends in the message and nil.
Ref<QRNFunction> KernelSet::function(std::string_view name) const {
  const auto found = functions_.find(name);
  if (found != functions_.end()) return found->second;
  vl_logger_compile().log(BWLog::Error, "The kernel libraries have no function '%{public}s'.", name);
  return nullptr;
}

}  // namespace VL
