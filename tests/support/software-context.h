// Returns a context that only uses Velorin's own software renderer. No public option ensures that: if
// "software_renderer" is true, OpenCL renders if there is a driver; if it is 2, the GPU renders large images.
#pragma once
#include "Velorin/VLContext.h"
#include "Velorin/context/context-settings.h"
#include "software/sw-context.h"

inline Ref<VLContext> softwareContext(const Ref<BWDictionary>& options = nullptr) {
  const Ref<BWDictionary> given = options ? options : make<BWDictionary>();
  auto read = readContextOptions(*given);
  if (!read) return nullptr;
  read->cpuOnly = true;
  const auto context = make<VL::SWContext>(*read);
  applyContextSettings(*context, *given, "softwareContext");
  return VLContext::_withInternalRepresentation(context, "softwareContext");
}

// Returns the software context, or the one that applications get.
inline Ref<VLContext> softwareOrDefault(bool software, const Ref<BWDictionary>& options = nullptr) {
  return software ? softwareContext(options) : VLContext::contextWithOptions(options);
}
