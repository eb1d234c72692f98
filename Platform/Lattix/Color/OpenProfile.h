// ICC profiles as lcms2 reads them. Only for this layer.
#pragma once
#include <lcms2_plugin.h>

#include <memory>

#include "Basework/Data.h"
#include "Lattix/Color/ColorConversion.h"

struct LXCloseProfile {
  void operator()(void* p) const { cmsCloseProfile(p); }
};
using LXOpenProfile = std::unique_ptr<void, LXCloseProfile>;

// The lcms2 context for reading profiles. Its allocator limits how much memory a profile can ask for.
cmsContext lxProfileContext();
LXOpenProfile lxOpenProfile(const BWData&);  // null if the data is no profile or too large

template <class T>
const T* lxReadTag(const LXOpenProfile& p, cmsTagSignature signature) {
  return static_cast<const T*>(cmsReadTag(p.get(), signature));
}

Ref<LXColorTRC> lxFormulaOf(const cmsToneCurve&);  // nil if the curve has no formula
std::vector<float> lxSamplesOf(const cmsToneCurve&);
