#include "gpu/kernel-set.h"

#include <map>
#include <mutex>

#include "Basework/Module.h"
#include "Basework/URL.h"
#include "Work/Pool.h"
#include "core/log.h"

Ref<QRNLibrary> internalLibraryWithName(std::string_view name) {
  static std::mutex lock;
  static auto& known = *new std::map<std::string, Ref<QRNLibrary>, std::less<>>;
  std::lock_guard guard(lock);
  if (const auto found = known.find(name); found != known.end()) return found->second;
  const auto file = BWURL::fileURLWithPath(bwProductFile(std::string(name) + ".quarnlib"));
  const Ref<QRNLibrary> library = QRNCreateSystemDefaultDevice()->newLibraryWithURL(file);
  if (!library) x_log("Failed to load '%s' Quarn library.", name);
  return known[std::string(name)] = library;
}

namespace VL {

// Only the runtime header's constant has a value here: positions in textures count pixels.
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
    for (const std::string& function : linkable ? library->externFunctionNames() : library->functionNames()) {
      Ref<QRNFunction> made =
          linkable ? library->newExternFunctionWithName(function) : library->newFunctionWithName(function, values);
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
  work::async([] { stitchable(); });
}

Ref<QRNFunction> KernelSet::function(std::string_view name) const {
  const auto found = functions_.find(name);
  if (found != functions_.end()) return found->second;
  vl_logger_compile().log(BWLog::Error, "The kernel libraries have no function '%{public}s'.", name);
  return nullptr;
}

}  // namespace VL
