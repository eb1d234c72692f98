// Looks up every colour in an application's table: a cube of colours, or a curve for each component.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "Basework/Null.h"
#include "Lattix/ColorSpace.h"
#include "Pixway/Half.h"
#include "color/color-conversion.h"
#include "core/host.h"
#include "core/log.h"
#include "filters/color/color-cube.vlkl.h"
#include "filters/color/known-headroom.h"
#include "filters/filter-kit.h"

namespace {

// Logs the reason and returns false, so that a check can end in `|| refused(...)`.
template <class... A>
bool refused(const char* format, A... a) {
  vl_logger_filter().log(BWLog::Error, format, a...);
  return false;
}

// Reads the colour space, which may be nil. Returns false for anything but an RGB space.
bool readSpace(const char* filter, const Ref<BWObject>& input, Ref<LXColorSpace>& space) {
  if (!input || input->isKindOf<BWNull>()) return true;
  space = as<LXColorSpace>(input);
  return (space && LXColorSpaceGetModel(space) == kLXColorSpaceModelRGB) ||
         refused("%s inputColorSpace must be an RGB LXColorSpaceRef", filter);
}

// The functions below convert a gray between linear light, where 1 is white, and its value in a colour space. Without a
// space both are the same.
float matchedGray(float gray, const LXColorSpace* from, const LXColorSpace* to) {
  float color[] = {gray, gray, gray};
  VL::match_color(color, from, to);
  return color[0];
}
// The extended space lets values above 1 through, which peaks brighter than white need.
Ref<LXColorSpace> light() { return LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB); }
float codeOf(float gray, const Ref<LXColorSpace>& space) { return matchedGray(gray, light().get(), space.get()); }
float lightOf(float code, const Ref<LXColorSpace>& space) { return matchedGray(code, space.get(), light().get()); }

// Kernels address tables in pixels on the desktop, and from 0 to 1 elsewhere.
double unitOf(double pixels) { return VL::host().desktop ? 1 : 1 / pixels; }

// Eight entries of red, green, blue and alpha, for two entries along an edge. Each corner of the
// cube maps to itself.
constexpr float kIdentityCube[] = {0, 0, 0, 1, 1, 0, 0, 1, 0, 1, 0, 1, 1, 1, 0, 1,
                                   0, 0, 1, 1, 1, 0, 1, 1, 0, 1, 1, 1, 1, 1, 1, 1};
constexpr int kLargestCube = 128;

Ref<BWDictionary> cubeAttributes() {
  // The data point to the array without copying it, which needs an array that lives as long as the
  // program.
  const auto data = BWData::withBytesNoCopy(kIdentityCube, sizeof kIdentityCube);
  return BWDictionary::of({{kVLAttributeDefault, data}, {kVLAttributeIdentity, data}});
}

// A cube with the name of its input for the log. The pointer is borrowed for the length of the
// check.
struct CubeInput {
  const char* key;
  const BWData* data;
};
// Whether the data are cubes with `n` entries along an edge. An entry is red, green, blue and alpha as bytes or as
// floats; red changes fastest.
bool areCubes(int n, std::initializer_list<CubeInput> cubes) {
  if (n < 2 || n > kLargestCube)
    return refused("VLColorCube inputCubeDimension must be from 2 through %d.", kLargestCube);
  for (const auto& [key, data] : cubes)
    if (!data) return refused("VLColorCube %s must be of type BWData.", key);
  // Two entries along an edge make 32 values, so 32 bytes or, as floats, 128. One length can't
  // mean both for the same `n`, which lets readCube tell the format by the length alone.
  const size_t values = size_t(n) * n * n * 4;
  for (const auto& [key, data] : cubes)
    if (data->length() != values && data->length() != values * sizeof(float))
      return refused("VLColorCube %s is not of the expected length.", key);
  return true;
}

class VLColorCube : public VLFilter {
  VL_FILTER(VLColorCube, VLFilter, "5", "10.4",
            {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, HighDynamicRange, BuiltIn},
            "Looks each colour up in a three-dimensional table.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputCubeDimension, .type = Count, .def = 2, .min = 2, .max = 128, .identity = 2,
           .about = "The number of entries along each side.");
  VL_INPUT(
      BWData, inputCubeData,
      .about =
          "RGBA entries, as bytes or floats, which are rounded to bytes; red varies fastest, then green, then blue.");
  VL_INPUT(BWNumber, inputExtrapolate, .type = Boolean, .def = false, .min = false, .max = true,
           .about = "Whether the table goes on beyond 0 and 1.");

  Ref<BWDictionary> customAttributes() const override {
    return BWDictionary::of({{"inputCubeData", cubeAttributes()}});
  }
  Ref<VLImage> output() override { return inputImage && readCube() ? mapped(inputImage) : nullptr; }

  // Checks the inputs and turns the data into a table image, which is kept until other data are
  // set. It must succeed before `mapped` is called, which relies on the table and on `opaque_`.
  bool readCube() {
    const int n = inputCubeDimension->intValue();
    if (!areCubes(n, {{"inputCubeData", inputCubeData.get()}})) return false;
    // The same data object means the same cube. The dimension needn't be compared: it has just
    // passed the length check, and no length fits two dimensions, be it as bytes or as floats.
    // Holding the data in `from_` also keeps their address from being reused.
    if (cube_ && from_ == inputCubeData.get()) return true;

    const size_t values = size_t(n) * n * n * 4, length = inputCubeData->length();
    uint8_t* to;
    const auto data = BWData::withLength(values, &to);
    // Leaves before any member changes, so that a table made earlier still agrees with its flags.
    if (!data) return false;
    const uint8_t* from = inputCubeData->bytes();
    opaque_ = true;
    greatest_ = 0;
    for (size_t i = 0; i < values; ++i) {
      float f;
      if (length == values) {
        to[i] = from[i];
      } else {
        std::memcpy(&f, from + i * sizeof f, sizeof f);
        // Negative values and NaN fail the comparison and become 0, and values above 1 become 255.
        // Adding 0.5 rounds to the nearest byte: 0.5 becomes 128.
        to[i] = f > 0 ? static_cast<uint8_t>(std::min(f, 1.0f) * 255 + 0.5f) : 0;
      }
      // Every fourth value is alpha, which decides whether the cube is opaque but mustn't count as
      // brightness.
      if (i % 4 == 3)
        opaque_ &= to[i] == 255;
      else
        greatest_ = std::max(greatest_, to[i]);
    }
    // The table's format puts blue first, so red and blue change places: 10, 20, 30, 255 becomes
    // 30, 20, 10, 255.
    for (size_t i = 0; i < values; i += 4) std::swap(to[i], to[i + 2]);
    from_ = Ref<BWData>(inputCubeData);
    // The slices of equal blue lie one after another along the height: entry (r, g, b) is in
    // column r and row g + n * b. A cube of 32 gives a table of 32 by 1024.
    cube_ = tableImage("VLColorCube", data, size_t(n), size_t(n) * n, kVLFormatBGRA8, opaque_);
    return true;
  }
  Ref<VLImage> mapped(const Ref<VLImage>& image) const {
    const bool extend = inputExtrapolate->boolValue();
    // The kernel that goes on beyond the table exists for opaque cubes alone.
    if (extend && !opaque_) return nullptr;
    // A double, so that 1 / (n - 1) isn't a whole-number division. The check for at least 2
    // entries keeps the divisor above 0.
    const double n = inputCubeDimension->intValue();
    return onStraightColorUpTo(extend ? 0 : 1, image,
                               extend    ? VL::_colorcubeopaque_extend
                               : opaque_ ? VL::_colorcubeopaque
                                         : VL::_colorcube,
                               {cube_, vec(n - 1, 1 / (n - 1), unitOf(n), unitOf(n * n))});
  }

 private:
  Ref<BWData> from_;  // the data from which the cube was made
  Ref<VLImage> cube_;
  bool opaque_ = true;

 protected:
  uint8_t greatest_ = 0;  // the greatest red, green or blue value in the cube
};

// Reuses the table and the look-up of VLColorCube, but brings the image into the cube's colour
// space before and back after.
class VLColorCubeWithColorSpace final : public VLColorCube {
  VL_FILTER(VLColorCubeWithColorSpace, VLColorCube, "7", "10.9",
            {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, HighDynamicRange, BuiltIn},
            "Looks each colour up in a three-dimensional table that was made for a colour space.")
  VL_INPUT(LXColorSpace, inputColorSpace);

  Ref<VLImage> output() override {
    // Stays nil if no space is given; that isn't an error, while a space that isn't RGB ends the
    // filter.
    Ref<LXColorSpace> space;
    if (!inputImage || !readCube() || !readSpace("VLColorCubeWithColorSpace", inputColorSpace.object(), space))
      return nullptr;
    if (inputExtrapolate->boolValue()) return extrapolated(space);
    const auto graded = inColorSpace(inputImage, space, [&](const Ref<VLImage>& image) { return mapped(image); });
    return LXColorSpaceIsHDR(space) ? endingWithCube(graded, space) : graded;
  }
  // An extrapolated table keeps HDR values. So the image is converted to the table's colour space without tone mapping,
  // which also loses its peak: that is set again.
  Ref<VLImage> extrapolated(const Ref<LXColorSpace>& space) const {
    const auto graded = mapped(inputImage->imageByColorMatchingWorkingSpaceToRGBorGrayColorSpace(space))
                            ->imageByColorMatchingColorSpaceToWorkingSpace(space);
    const float light = inputImage->_light();
    // An image that is no brighter than white has no peak to restore, and a result that already
    // has one keeps it.
    if (!graded || light == 1 || graded->_light() > 1) return graded;
    return graded->imageByTaggingWithColorSpace(inputImage->baseColorSpace())->_imageWithLightUpTo(light);
  }
  // Limits the peak brightness of the result to that of the table, which may be lower than the image's.
  Ref<VLImage> endingWithCube(const Ref<VLImage>& graded, const Ref<LXColorSpace>& space) const {
    // The greatest byte is turned back into a code value and that into light. The clamp can lower
    // the peak of the result but not raise it, and never goes below white. It needs a `_light()`
    // of at least 1, since its limits must be in order.
    return graded->_imageWithLightUpTo(std::clamp(lightOf(greatest_ / 255.0f, space), 1.0f, graded->_light()));
  }
};

class VLColorCubesMixedWithMask final : public VLFilter {
  VL_FILTER(VLColorCubesMixedWithMask, VLFilter, "11", "10.13",
            {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, HighDynamicRange, BuiltIn},
            "Looks colours up in one cube where a mask is black, and in another where it is white.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputMaskImage, .about = "Its green is the share of the second cube.");
  VL_INPUT(BWNumber, inputCubeDimension, .type = Count, .def = 2, .min = 2, .max = 128, .identity = 2,
           .about = "The number of entries along each edge of both cubes.");
  VL_INPUT(BWData, inputCube0Data,
           .about = "The first cube: RGBA as bytes, or as floats that are rounded to them, red varying fastest.");
  VL_INPUT(BWData, inputCube1Data, .about = "The second cube, laid out like the first.");
  VL_INPUT(LXColorSpace, inputColorSpace, .about = "The RGB space of the cubes; none for the working space.");
  VL_INPUT(BWNumber, inputExtrapolate, .type = Boolean, .def = false, .min = false, .max = true,
           .about = "Whether colours outside of the cubes go on beyond them, rather than stop at their faces.");

  Ref<BWDictionary> customAttributes() const override {
    const auto identity = cubeAttributes();
    return BWDictionary::of({{"inputCube0Data", identity}, {"inputCube1Data", identity}});
  }
  // Runs the image through one cube with the settings that both share, so the two results differ
  // by the cube alone.
  Ref<VLImage> through(const Ref<BWData>& cube) const {
    return inputImage->imageByApplyingFilter("VLColorCubeWithColorSpace", {{"inputCubeDimension", inputCubeDimension},
                                                                           {"inputCubeData", cube},
                                                                           {"inputColorSpace", inputColorSpace},
                                                                           {"inputExtrapolate", inputExtrapolate}});
  }
  Ref<VLImage> output() override {
    // Both cubes are checked before either is used, so the log names the input that is wrong; the
    // inner filter would call either one inputCubeData.
    if (!inputImage || !areCubes(inputCubeDimension->intValue(),
                                 {{"inputCube0Data", inputCube0Data.get()}, {"inputCube1Data", inputCube1Data.get()}}))
      return nullptr;
    const auto first = through(inputCube0Data);
    // Nil here can still come from a colour space that isn't RGB, or from extrapolating a cube
    // that isn't opaque, which areCubes doesn't check.
    if (!first) return nullptr;
    // The second cube's result lies on top and the first one's is the background, so a black mask
    // shows the first.
    return through(inputCube1Data)
        ->imageByApplyingFilter("VLBlendWithMask",
                                {{"inputBackgroundImage", first}, {"inputMaskImage", inputMaskImage}});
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

  Ref<BWDictionary> customAttributes() const override {
    const auto curves = BWData::withBytesNoCopy(kIdentityCurves, sizeof kIdentityCurves);
    return BWDictionary::of({{"inputCurvesData", BWDictionary::of({{kVLAttributeDefault, curves}})}});
  }
  // The other methods rely on these checks: two entries or more keep count() - 1 above 0, whole
  // triples keep reads within the data, and a domain in ascending order keeps its width positive.
  // A domain with NaN fails the comparison too.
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
  size_t count() const { return inputCurvesData->length() / (3 * sizeof(float)); }
  // Returns the value of a curve, interpolated linearly between its entries.
  float valueAt(double place, size_t curve) const {
    const auto value = [&](size_t entry) {
      float f;
      // The components of an entry lie side by side, so green in entry 2 is float 7. Copying the
      // bytes makes no demand on their alignment.
      std::memcpy(&f, inputCurvesData->bytes() + (3 * entry + curve) * sizeof f, sizeof f);
      return f;
    };
    const auto entry = static_cast<size_t>(place);
    const auto rest = static_cast<float>(place - static_cast<double>(entry));
    // The next entry is read just when there is a fraction, so the last place doesn't read past
    // the end.
    return rest > 0 ? std::lerp(value(entry), value(entry + 1), rest) : value(entry);
  }
  // Returns the peak brightness, relative to white, that the curves give an image whose peak is `headroom`. For HDR
  // colour spaces it returns 1, since their peak doesn't depend on the curves.
  double brightest(float headroom, const Ref<LXColorSpace>& space) const {
    if (LXColorSpaceIsHDR(space)) return 1;
    const double begin = inputCurvesDomain->X(), end = inputCurvesDomain->Y(), last = double(count() - 1);
    // Finds where on the curves the peak falls: its code value, as a share of the domain, times
    // the last index. With three entries over 0 to 1, a code of 0.75 falls on place 1.5. A
    // headroom below 1 tells no peak, so the whole curve counts.
    const double reached = headroom >= 1 ? (codeOf(headroom, space) - begin) / (end - begin) * last : last;
    // An infinite domain gives NaN, which counts as the last entry.
    const double place = std::fmax(0, std::fmin(reached, last));
    float most = 1;
    // A curve may fall again, so the entries before the peak count as well as the value at it.
    // Between entries the curve is straight, so no point in between can be higher. As `most`
    // starts at 1, darker curves leave the peak at white.
    for (size_t k = 0; k < 3; ++k) {
      for (size_t i = 0; double(i) < place; ++i) most = std::fmax(most, valueAt(double(i), k));
      most = std::fmax(most, valueAt(place, k));
    }
    // An infinite entry has no peak that could be converted, and gives 0.
    return std::isfinite(most) ? std::max(lightOf(most, space), 1.0f) : 0;
  }
  // Repacks the triples as half floats with an alpha of 1, so an entry takes 8 bytes. At whole
  // places valueAt returns the entries as they are.
  Ref<BWData> entries() const {
    std::vector<uint16_t> halves;
    halves.reserve(4 * count());
    for (size_t i = 0; i < count(); ++i) {
      for (size_t k = 0; k < 3; ++k) halves.push_back(PixwayHalfFromFloat(valueAt(double(i), k)));
      halves.push_back(kPixwayHalfOne);
    }
    return BWData::withBytes(halves.data(), halves.size() * sizeof(uint16_t));
  }
  Ref<VLImage> output() override {
    Ref<LXColorSpace> space;
    // The checks come first, since building the table and finding the peak divide by, and index
    // with, the number of entries.
    if (!inputImage || !checkInputs() || !readSpace("VLColorCurves", inputColorSpace.object(), space)) return nullptr;
    const auto table = tableInRows("VLColorCurves", entries(), kVLFormatRGBAh);
    const LXRect pixels = table->extent();
    const double last = double(count()) - 1, unit = unitOf(pixels.width);
    return inColorSpace(inputImage, space, [&](const Ref<VLImage>& image) {
      const double light = brightest(image->contentHeadroom(), space);
      // A table too long for one row continues in the next. Its kernel gets the index of the last
      // entry and the size of a unit separately, so that it can find the row.
      if (pixels.height > 1)
        return onStraightColorUpTo(light, image, VL::_longcolorcurves,
                                   {table, inputCurvesDomain, vec(last, unit, unitOf(pixels.height))});
      // In a single row, place and unit can be multiplied beforehand. The half unit leads to the
      // centre of a pixel: with 256 entries on the desktop, the vector is (255, 0.5), and the end
      // of the domain falls on 255.5, the middle of the last one.
      return onStraightColorUpTo(light, image, VL::_colorcurves,
                                 {table, inputCurvesDomain, vec(last * unit, 0.5 * unit)});
    });
  }
};

}  // namespace
