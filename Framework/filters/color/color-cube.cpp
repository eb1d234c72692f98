// Every colour looked up in a client's table: a cube of colours, or a curve for each component.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "Basework/Null.h"
#include "Lattix/ColorSpace.h"
#include "Pixway/Half.h"
#include "core/host.h"
#include "core/log.h"
#include "filters/color/color-cube.vlkl.h"
#include "filters/filter-kit.h"

namespace {

template <class... A>
bool refused(const char* format, A... a) {
  vl_logger_filter().log(BWLog::Error, format, a...);
  return false;
}

// None, or the given one; false for anything that is no RGB space.
bool readSpace(const char* filter, const Ref<BWObject>& input, Ref<LXColorSpace>& space) {
  if (!input || input->isKindOf<BWNull>()) return true;
  space = as<LXColorSpace>(input);
  return (space && LXColorSpaceGetModel(space) == kLXColorSpaceModelRGB) ||
         refused("%s inputColorSpace must be an RGB LXColorSpaceRef", filter);
}

// Tables count in pixels for desktop programs, and from 0 to 1 for others.
double unitOf(double pixels) { return VL::host().desktop ? 1 : 1 / pixels; }

template <size_t N>
Ref<BWDictionary> defaultData(const char* key, const float (&values)[N]) {
  const auto data = BWData::withBytesNoCopy(values, sizeof values);
  return BWDictionary::of({{key, BWDictionary::of({{kVLAttributeDefault, data}, {kVLAttributeIdentity, data}})}});
}

constexpr float kIdentityCube[] = {0, 0, 0, 1, 1, 0, 0, 1, 0, 1, 0, 1, 1, 1, 0, 1,
                                   0, 0, 1, 1, 1, 0, 1, 1, 0, 1, 1, 1, 1, 1, 1, 1};
constexpr int kLargestCube = 128;

class VLColorCube : public VLFilter {
  VL_FILTER(VLColorCube, VLFilter, "5", "10.4",
            {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, HighDynamicRange, BuiltIn},
            "Looks each colour up in a three-dimensional table.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputCubeDimension, .type = Count, .def = 2, .min = 2, .max = 128, .identity = 2,
           .about = "The number of entries along each side.");
  VL_INPUT(BWData, inputCubeData, .about = "Premultiplied RGBA entries; red varies fastest, then green, then blue.");
  VL_INPUT(BWNumber, inputExtrapolate, .type = Boolean, .def = false, .min = false, .max = true,
           .about = "Whether the table goes on beyond 0 and 1.");

  Ref<BWDictionary> customAttributes() const override { return defaultData("inputCubeData", kIdentityCube); }
  Ref<VLImage> output() override { return inputImage && readCube() ? mapped(inputImage) : nullptr; }

  // Red, green, blue and alpha as bytes or as floats, red fastest.
  bool readCube() {
    const int n = inputCubeDimension->intValue();
    if (n < 2 || n > kLargestCube)
      return refused("VLColorCube inputCubeDimension must be from 2 through %d.", kLargestCube);
    if (!inputCubeData) return refused("VLColorCube inputCubeData must be of type BWData.");
    const size_t values = size_t(n) * n * n * 4, length = inputCubeData->length();
    if (length != values && length != values * sizeof(float))
      return refused("VLColorCube inputCubeData is not of the expected length.");
    if (cube_ && from_ == inputCubeData.get()) return true;

    uint8_t* to;
    const auto data = BWData::withLength(values, &to);
    if (!data) return false;
    const uint8_t* from = inputCubeData->bytes();
    opaque_ = true;
    for (size_t i = 0; i < values; ++i) {
      float f;
      if (length == values) {
        to[i] = from[i];
      } else {
        std::memcpy(&f, from + i * sizeof f, sizeof f);
        to[i] = f > 0 ? static_cast<uint8_t>(std::min(f, 1.0f) * 255 + 0.5f) : 0;
      }
      if (i % 4 == 3) opaque_ &= to[i] == 255;
    }
    for (size_t i = 0; i < values; i += 4) std::swap(to[i], to[i + 2]);
    from_ = Ref<BWData>(inputCubeData);
    cube_ = tableImage("VLColorCube", data, size_t(n), size_t(n) * n, kVLFormatBGRA8, opaque_);
    return true;
  }
  Ref<VLImage> mapped(const Ref<VLImage>& image) const {
    const bool extend = inputExtrapolate->boolValue();
    if (extend && !opaque_) return nullptr;
    const double n = inputCubeDimension->intValue();
    return onStraightColor(image,
                           extend    ? VL::_colorcubeopaque_extend
                           : opaque_ ? VL::_colorcubeopaque
                                     : VL::_colorcube,
                           {cube_, vec(n - 1, 1 / (n - 1), unitOf(n), unitOf(n * n))});
  }

 private:
  Ref<BWData> from_;  // what the cube was made of
  Ref<VLImage> cube_;
  bool opaque_ = true;
};

class VLColorCubeWithColorSpace final : public VLColorCube {
  VL_FILTER(VLColorCubeWithColorSpace, VLColorCube, "7", "10.9",
            {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, HighDynamicRange, BuiltIn},
            "Looks each colour up in a three-dimensional table that was made for a colour space.")
  VL_INPUT(LXColorSpace, inputColorSpace);

  Ref<VLImage> output() override {
    Ref<LXColorSpace> space;
    if (!inputImage || !readCube() || !readSpace("VLColorCubeWithColorSpace", inputColorSpace.object(), space))
      return nullptr;
    return inColorSpace(inputImage, space, [&](const Ref<VLImage>& image) { return mapped(image); });
  }
};

constexpr float kIdentityCurves[] = {0, 0, 0, 0.5, 0.5, 0.5, 1, 1, 1};

class VLColorCurves final : public VLFilter {
  VL_FILTER(VLColorCurves, VLFilter, "11", "10.13",
            {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, BuiltIn},
            "Sends red, green and blue through a curve each.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWData, inputCurvesData, .about = "The curves' values, as triples of floats at equal steps.");
  VL_INPUT(VLVector, inputCurvesDomain, .def = {0, 1}, .about = "The values at which the curves begin and end.");
  VL_INPUT(LXColorSpace, inputColorSpace);

  Ref<BWDictionary> customAttributes() const override { return defaultData("inputCurvesData", kIdentityCurves); }
  // Triples of floats: the values of the three curves at even steps over the domain.
  bool checkInputs() const {
    constexpr size_t kEntry = 3 * sizeof(float);
    if (!inputCurvesData) return refused("VLColorCurves inputCurvesData must be of type BWData.");
    if (inputCurvesData->length() < 2 * kEntry || inputCurvesData->length() % kEntry)
      return refused("VLColorCurves inputCurvesData is not of the expected length.");
    if (!inputCurvesDomain || inputCurvesDomain->count() != 2)
      return refused("VLColorCurves inputCurvesDomain must be of type VLVector and count 2.");
    return inputCurvesDomain->X() < inputCurvesDomain->Y() ||
           refused("VLColorCurves inputCurvesDomain X must be less than Y.");
  }
  Ref<VLImage> output() override {
    Ref<LXColorSpace> space;
    if (!inputImage || !checkInputs() || !readSpace("VLColorCurves", inputColorSpace.object(), space)) return nullptr;
    const size_t count = inputCurvesData->length() / (3 * sizeof(float));
    std::vector<uint16_t> halves;
    for (size_t i = 0; i < count * 3; ++i) {
      float f;
      std::memcpy(&f, inputCurvesData->bytes() + i * sizeof f, sizeof f);
      halves.push_back(PixwayHalfFromFloat(f));
      if (i % 3 == 2) halves.push_back(kPixwayHalfOne);
    }
    const auto table = tableImage("VLColorCurves", BWData::withBytes(halves.data(), halves.size() * sizeof(uint16_t)),
                                  count, 1, kVLFormatRGBAh);
    const double n = double(count), unit = unitOf(n);
    return inColorSpace(inputImage, space, [&](const Ref<VLImage>& image) {
      return onStraightColor(image, VL::_colorcurves, {table, inputCurvesDomain, vec((n - 1) * unit, 0.5 * unit)});
    });
  }
};

}  // namespace
