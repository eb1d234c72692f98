// Velorin's own software renderer, which leaves nothing to another. No option leads to it for certain:
// "software_renderer" true means OpenCL where there is a driver, and the number 2 hands large pictures to the GPU.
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

// That, or the context that clients get.
inline Ref<VLContext> softwareOrDefault(bool software, const Ref<BWDictionary>& options = nullptr) {
  return software ? softwareContext(options) : VLContext::contextWithOptions(options);
}
