// Profiles as lcms2 reads them. For this layer only.
#pragma once
#include <lcms2_plugin.h>

#include <memory>

#include "Basework/Data.h"
#include "Lattix/ColorConversion.h"

struct LXCloseProfile {
  void operator()(void* p) const { cmsCloseProfile(p); }
};
using LXOpenProfile = std::unique_ptr<void, LXCloseProfile>;

// Gives no profile more memory than an honest one needs.
cmsContext lxProfileContext();
LXOpenProfile lxOpenProfile(const BWData&);  // null when it is none, or too large

template <class T>
const T* lxReadTag(const LXOpenProfile& p, cmsTagSignature signature) {
  return static_cast<const T*>(cmsReadTag(p.get(), signature));
}

Ref<LXColorTRC> lxFormulaOf(const cmsToneCurve&);  // nil when it has none
std::vector<float> lxSamplesOf(const cmsToneCurve&);
