// Shared by the processors that render the two portrait blurs, scattered samples and rings, with the kernel bank.
#pragma once
#include <cmath>

#include "core/settings.h"
#include "depth/bokeh/bokeh.h"
#include "filters/bank-processor.h"
#include "filters/processor-rows.h"

inline QKBLens lensOf(const Ref<BWDictionary>& tuning, double largest, const Ramp& reaching) {
  const Ramp relative = relativeWeightOf(tuning);
  return {.largest = static_cast<float>(largest),
          .sharp = SDOFRenderingValue("sharpRadius", tuning),
          .ownWeight = SDOFRenderingValue("basePixelWeight", tuning),
          .brightness = SDOFRenderingValue("highlightBoostGain", tuning),
          .reaching = {reaching.slope(), reaching.offset()},
          .relative = {relative.slope(), relative.offset()}};
}
inline LXRect reachedBy(const QKBLens& lens, const LXRect& r) {
  const double reach = std::ceil(lens.largest) + 1;
  return LXRectInset(r, -reach, -reach);
}

// Renders with the kernel bank's form of a blur, if it has one for this lens.
template <class F>
Ref<VLImage> withLensForm(const Ref<VLImage>& image, const QKBLens& lens, const F& f) {
  const bool has = lens.largest <= QKBImageScatterBlur::kMostRadius && topRowFirst();
  return has && !VL_DISABLE_PORTRAIT_QUARN() ? withBankForm(image, f) : image;
}
