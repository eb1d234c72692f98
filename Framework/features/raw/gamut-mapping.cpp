/*
 * Develops a RAW picture's colours in linear Adobe RGB: an optional matrix first, then a tone
 * curve, both read from the decoder's dictionary. One of three ways of applying the curve is
 * chosen by the dictionary's version and kind. Without a dictionary the picture passes through
 * unchanged, and an unknown kind gives null.
 */
#include "core/log.h"
#include "raw/boost-curve.h"
#include "raw/boost.vlkl.h"
#include "raw/color-spaces.h"

namespace {

float getFloatKey(const BWDictionary& raw, const char* key, float otherwise) {
  if (const auto value = raw[key]) return value->floatValue();
  vl_logger_filter().log(BWLog::Error, "VLRAWGamutMapping: key %s was not found in the RAW dictionary", key);
  return otherwise;
}

class VLRAWGamutMapping final : public VLFilter {
  VL_FILTER(VLRAWGamutMapping, VLFilter, .about = "Finishes a RAW picture with a colour matrix and a tone curve.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWDictionary, inputRAWDictionary, .about = "A decoder's numbers for both.");

  Ref<VLImage> output() override {
    if (!inputRAWDictionary) return inputImage;
    const BWDictionary& raw = *inputRAWDictionary;
    const auto space = GetLinearAdobeRGB();
    // Has no fallback, unlike getFloatKey: a key read here must be in the dictionary.
    const auto number = [&](std::string_view key) -> double { return raw[key]->floatValue(); };
    // The first digit of a key is the row, so column("1") gathers mc01, mc11 and mc21.
    const auto column = [&](const std::string& j) {
      return vec(number("mc0" + j), number("mc1" + j), number("mc2" + j));
    };
    Ref<VLImage> image = inputImage;
    if (raw["mc00"])
      image = applyInOutSpace(VL::_convertUsingColorMatrix, image, {column("0"), column("1"), column("2")}, space);

    enum Kind { PerChannel, Hybrid };
    const int kind = truncated(getFloatKey(raw, "bknd", PerChannel));
    const float breakpoint = getFloatKey(raw, "btpnt", 0.25), width = getFloatKey(raw, "btwid", 0.25);
    const float luminance = getFloatKey(raw, "blamt", 1), amount = getFloatKey(raw, "bamt", 1);
    const BoostCurve full{{0, number("otrcY1"), number("otrcY2"), number("otrcY3"), 1},
                          {number("otrcS0"), number("otrcS1"), number("otrcS2"), number("otrcS3"), number("otrcS4")}};
    const Arguments curve = full.blended(amount).arguments();

    // Version 0 is tested before the kind and so overrules it; a missing version goes on to the
    // kind.
    if (raw["version"] && raw["version"]->intValue() == 0) return applyInOutSpace(VL::_localBoost, image, curve, space);
    if (kind == PerChannel) return applyInOutSpace(VL::_boostRGB, image, curve, space);
    if (kind != Hybrid) return nullptr;
    const auto boosted = applyInSpace(VL::_boostRGBLNoGamma, image, curve, space);
    // The lower bound keeps a width of 0 out of the kernel.
    return applyInOutSpace(VL::_boostHybrid, image, {boosted, breakpoint, std::max(1e-6f, width), luminance}, space);
  }
};

}  // namespace
