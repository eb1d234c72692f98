/*
 * Unwraps the transform object of a filter's input into a plain struct, so that callers have one
 * optional to test, and builds the default that replaces a filter's own off the desktop.
 */
#include "filters/geometry/transform-input.h"

#include "Basework/AffineTransform.h"
#include "core/host.h"
#include "core/log.h"

std::optional<LXAffineTransform> transformOf(const VLFilter& filter, const Ref<BWObject>& object) {
  BWAffineTransform::Struct m;
  if (BWAffineTransform::fromObject(object.get(), m)) return LXAffineTransform{m.m11, m.m12, m.m21, m.m22, m.tX, m.tY};
  vl_logger_filter().log(BWLog::Error, "%{public}@: inputTransfom is not a valid object.",
                         BWString::box(filter.isa().name));
  return std::nullopt;
}

// Null on the desktop, where there is nothing to replace.
Ref<BWDictionary> identityOffTheDesktop() {
  if (VL::host().desktop) return nullptr;
  return BWDictionary::of({{"inputTransform", BWDictionary::of({{kVLAttributeDefault, make<BWAffineTransform>()}})}});
}
