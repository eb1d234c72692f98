// Judges both eyes of a face together, and turns their responses into masks. The right eye has been moved onto the left
// one, so that the four responses are the channels of one picture. One doubtful eye abandons both.
#include <cmath>

#include "filters/filter-kit.h"
#include "redeye/bitmap/rounding.h"
#include "redeye/masks/mask-measures.h"
#include "redeye/masks/mask-planes.h"
#include "redeye/masks/repair-log.h"
#include "redeye/two-image/eye-processor.h"

namespace VL::RedEye {
namespace {

// The positions of an eye's data: the indices of its inputs, of its BGRA bytes, and of its numbers in "threshold" and
// "area".
struct Side {
  // The first two only serve the messages; the third is the key of the argument that holds this
  // eye's offset.
  const char *letter, *word, *offsetKey;
  // Positions in the list of images, which must agree with inputFormats and with the list in the
  // filter's output.
  size_t centerInput, detectionInput;
  // Offsets into a pixel's four bytes, where blue comes first: blue 0, green 1, red 2, alpha 3.
  int repairByte, highlightByte;
  // Positions in the vectors, where red comes first: red 0, green 1, blue 2, alpha 3.
  size_t repairIndex, highlightIndex;
};
// The left pupil is in red, so its byte is 2 but its index 0. The right pupil is in blue, with
// byte 0 and index 2. Green and alpha have the same number in both orders.
constexpr Side kSides[] = {{"L", "left", "centerOffsetLeft", 1, 3, 2, 1, 0, 1},
                           {"R", "right", "centerOffsetRight", 2, 4, 0, 3, 2, 3}};

// Adds to the fixed positions what the tests find out: findCenter sets the centre and findLevels
// both levels. The later steps read them and change nothing here.
struct Pupil : Side {
  IPoint center{};
  uint8_t repairLevel = 0, highlightLevel = 0;  // only pixels above these levels count
};
using Pupils = std::array<Pupil, 2>;

// Returns false, so that a test that fails can return the result.
template <class... A>
bool log(std::string_view format, const A&... a) {
  // Every message gets the same prefix, so the formats start with their own text.
  logRepair("+[PercentileClipProcessor_RGBA8_CPU processWithInputs:arguments:output:error:]", format, a...);
  return false;
}

// The tunings were fitted with levels that wrap around.
uint8_t wrapped(double level) { return uint8_t(truncateToInt(level)); }

// Runs a chain of tests that ends at the first failure. What they learn is kept in local pupils,
// so the processor itself holds no state between pictures.
class PercentileClipProcessor_RGBA8_CPU final : public EyeProcessor {
  VL_PROCESSOR(PercentileClipProcessor_RGBA8_CPU)

 private:
  std::vector<VLFormat> inputFormats() const override {
    return {::kVLFormatBGRA8, kCenterFormat, kCenterFormat, ::kVLFormatR8, ::kVLFormatR8};
  }

  bool draw(const Eye& eye, Bitmap& result) const override {
    Pupils pupils{Pupil{kSides[0]}, Pupil{kSides[1]}};
    // Takes the left eye first and doesn't try the right one if that fails, so the log then names
    // only the left.
    const auto both = [&](auto step) { return std::ranges::all_of(pupils, [&](Pupil& p) { return step(eye, p); }); };
    // The order matters: centersAreRed and isDenseEnough need the centres and the levels.
    // drawMasks comes last because it alone writes to the result. If the right eye fails there,
    // the left masks are already drawn, and only the returned false says that they don't count.
    return both(findCenter) && centersAgree(eye, pupils) && both(findLevels) && centersAreRed(eye, pupils) &&
           both(isDenseEnough) && contrastsAgree(eye, pupils) &&
           both([&](const Eye&, const Pupil& p) { return drawMasks(eye, p, result); });
  }

  static float number(const Eye& eye, const char* key) { return eye.arguments[key]->floatValue(); }
  static Ref<VLVector> vector(const Eye& eye, const char* key) { return as<VLVector>(eye.arguments[key]); }

  static bool findCenter(const Eye& eye, Pupil& pupil) {
    const LXPoint c = eye.center(pupil.centerInput, vector(eye, pupil.offsetKey)->LXPointValue());
    // Needs its own test, since comparisons with NaN are false and the range test below would let
    // it pass.
    if (std::isnan(c.x) || std::isnan(c.y)) return log("[abort] %s center is NaN", pupil.letter);
    const double halfWidth = eye.rect.width / 2, halfHeight = eye.rect.height / 2;
    // In a rectangle 100 wide, x may lie from 10 to 90, which is up to 40 from the middle.
    if (std::abs(c.x - halfWidth) > 0.8 * halfWidth || std::abs(c.y - halfHeight) > 0.8 * halfHeight)
      return log("[abort] Centroid distance from %s center failed: (%.0f, %.0f)", pupil.letter, c.x, c.y);
    // May be dereferenced because the test above keeps the centre a tenth of each side away from
    // the border.
    pupil.center = *eye.pixelAt(c);
    return true;
  }

  static bool centersAgree(const Eye& eye, const Pupils& pupils) {
    const IPoint left = pupils[0].center, right = pupils[1].center;
    // Each axis is divided by its own side. In a picture of 100 by 50, centres that are 10 and 5
    // pixels apart differ by 0.1 on both axes, which gives about 0.14.
    const double distance = std::hypot((left.x - right.x) / eye.rect.width, (left.y - right.y) / eye.rect.height);
    const float most = number(eye, "abortMaxCenterDist");
    return float(distance) <= most || log("[abort] Inter centroid distance failed: %.3f > %.3f", distance, most);
  }

  // A level is a percentile of the channel times a factor, but at least the channel's minimum.
  // Only the product wraps around; the minimum is clamped. With a minimum of 0.5, which gives 127,
  // a percentile of 200 and a factor of 1.5, the product 300 becomes 44, and the level is 127.
  static bool findLevels(const Eye& eye, Pupil& pupil) {
    const Bitmap& responses = eye.pixels[0];
    const auto level = [&](const ByteCounts& counts, const char* percentileKey, const char* factorKey, size_t index) {
      const uint8_t least = clampToByte(truncateToInt(vector(eye, "threshold")->valueAtIndex(index) * 255));
      return std::max(wrapped(findPercentileNonZero(counts, number(eye, percentileKey)) * number(eye, factorKey)),
                      least);
    };
    // Is kept in a variable because the quartile below is taken from the same counts.
    const ByteCounts repair = countBytes(responses, pupil.repairByte, responses.bounds());
    pupil.repairLevel = level(repair, "percentileRepair", "percentRepair", pupil.repairIndex);
    pupil.highlightLevel = level(countBytes(responses, pupil.highlightByte, responses.bounds()), "percentileSpecular",
                                 "percentSpecular", pupil.highlightIndex);

    // Compares the finished level, with its factor and minimum, and not the bare percentile. A
    // level of 180 over a quartile of 60 gives 120, which passes an inputInterPeakMinRepair of
    // 0.25, because that becomes 63.
    const uint8_t distance = wrapped(pupil.repairLevel - wrapped(findPercentileNonZero(repair, 0.25f)));
    const uint8_t least = wrapped(number(eye, "interPeakMinRepair") * 255);
    return distance >= least || log("[abort] Interpeak percentile distance failed at p=%.2f: %d < %d",
                                    number(eye, "percentileRepair"), int(distance), int(least));
  }

  // The centre must be above half the level. Doubling the value avoids the rounding of a division:
  // for a level of 101, a value of 50 fails and 51 passes. The message shows the halves rounded
  // down, so it can read 50 < 50.
  static bool centersAreRed(const Eye& eye, const Pupils& pupils) {
    const auto value = [&](const Pupil& p) { return int(eye.pixels[0].pixel(p.center.x, p.center.y)[p.repairByte]); };
    const auto& [left, right] = pupils;
    return std::ranges::all_of(pupils, [&](const Pupil& p) { return 2 * value(p) > p.repairLevel; }) ||
           log("[abort] Center pixel failed: L = %d < %d | R = %d < %d", value(left), left.repairLevel / 2,
               value(right), right.repairLevel / 2);
  }

  static bool isDenseEnough(const Eye& eye, const Pupil& pupil) {
    // The fraction is dropped: 0.1 of a shorter side of 64 pixels gives a radius of 6.
    const int32_t radius =
        truncateToInt(number(eye, "densityRadius") * float(std::min(eye.rect.width, eye.rect.height)));
    // A density that can't be computed counts as 0 and so fails any positive minimum.
    const float density =
        computeDensity(eye.pixels[0], pupil.repairByte, pupil.repairLevel, pupil.center, radius).value_or(0);
    const float least = number(eye, "minDensity"), most = number(eye, "maxRelDensity");
    // Is logged for every eye that gets here, so this line alone doesn't mean a failure.
    log("Density (%s): %.4f < %.4f", pupil.word, density, least);
    if (density < least) return log("[abort] Minimum density failed (%s): %.4f < %.4f", pupil.word, density, least);
    if (density > most) return log("[abort] Maximum density failed (%s): %.4f > %.4f", pupil.word, density, most);
    return true;
  }

  // Measures the redness images and not the responses, so it needs the centres but no levels. Each
  // contrast must reach the minimum by itself before the two are compared.
  static bool contrastsAgree(const Eye& eye, const Pupils& pupils) {
    constexpr float kReach = 0.14f;  // relative to the shorter side of the eye's rectangle
    std::array<float, 2> contrasts;
    for (size_t i = 0; i < pupils.size(); i++) {
      contrasts[i] = sampleUnderCentroid(eye.pixels[pupils[i].detectionInput], pupils[i].center, kReach);
      if (contrasts[i] < number(eye, "minInterDispersion"))
        return log("[abort] Minimum dispersion not reached (%s): %.3f", pupils[i].letter, contrasts[i]);
    }
    const auto [left, right] = contrasts;
    // The difference is relative to the sum: 0.3 and 0.1 give 0.2 / 0.4 = 0.5. The small bound
    // keeps two contrasts of 0 from giving NaN, which would fail the comparison. The message names
    // the eye with the weaker contrast, but both are abandoned.
    const float difference = std::abs(left - right) / std::max(1e-6f, left + right);
    return difference <= number(eye, "maxInterDispersion") ||
           log("[abort] Maximum inter dispersion reached: %.3f. Eliminating %s.", difference,
               pupils[left > right].word);
  }

  static bool drawMasks(const Eye& eye, const Pupil& pupil, Bitmap& result) {
    constexpr uint32_t kSpeck = 8;
    const Bitmap& responses = eye.pixels[0];
    // A negative area counts as 0.
    const auto area = uint32_t(std::max(truncateToInt(vector(eye, "area")->valueAtIndex(pupil.highlightIndex)), 0));
    // The condition also draws: the first fill runs only if inputMaxAreaRatio isn't above 0. When
    // it returns no more than kSpeck, the circular fill follows, with 0 in place of the
    // highlight's level.
    if (number(eye, "areaMaxRatio") > 0 ||
        radialFillRGBA8(responses, result, pupil.highlightByte, pupil.highlightLevel, area, pupil.center) <= kSpeck)
      radialFillRGBA8_circular(responses, result, pupil.highlightByte, 0, area, 0.2f, pupil.center);

    // Must precede calculateMeans, which is given the result and this pupil's channel in it.
    clipRepair(responses, result, pupil.repairByte, pupil.repairLevel);
    const float prominence = calculateMeans(eye.pixels[pupil.detectionInput], result, pupil.repairByte, pupil.center);
    return prominence >= number(eye, "minGobalLocalMeanDiff") ||
           log("[abort] Mask response (%s) too close to global: %.0f%%", pupil.letter, 100 * prominence);
  }
};

// Passes its inputs on under the keys that the processor looks up; all judging happens there, when
// the picture is rendered.
class HistoClip_RGBA8_CPU final : public VLFilter {
  VL_FILTER(HistoClip_RGBA8_CPU, VLFilter,
            .about = "Makes masks of the pupils and highlights of both eyes, or of neither.")
  VL_INPUT(VLImage, inputImage,
           .about = "The left pupil's and highlight's responses in red and green, the right ones in blue and alpha.");
  VL_INPUT(VLImage, inputCenterLeft);
  VL_INPUT(VLImage, inputCenterRight);
  VL_INPUT(VLImage, inputDetectionLeft, .about = "The redness of the whole eye.");
  VL_INPUT(VLImage, inputDetectionRight);
  VL_INPUT(BWNumber, inputPercentileRepair, .about = "The percentile from which a pupil's level is taken.");
  VL_INPUT(BWNumber, inputPercentileSpecular);
  VL_INPUT(BWNumber, inputPercentRepair, .about = "A factor on that level.");
  VL_INPUT(BWNumber, inputPercentSpecular);
  VL_INPUT(BWNumber, inputInterPeakMinRepair, .about = "How far it must be above the first quartile.");
  // In the order of Side's indices: left pupil, left highlight, right pupil, right highlight. The
  // values are parts of 255.
  VL_INPUT(VLVector, inputMinimum, .about = "The least level of each channel.");
  // Has the same order, but only the second and fourth values are read.
  VL_INPUT(VLVector, inputMaxArea, .about = "The most pixels of the highlights, in their channels.");
  VL_INPUT(VLVector, inputCenterOffsetLeft, .about = "Is subtracted from the centre.");
  VL_INPUT(VLVector, inputCenterOffsetRight);
  VL_INPUT(VLVector, inputCenterExtentLeft, .about = "Changes nothing.");
  VL_INPUT(VLVector, inputCenterExtentRight, .about = "Changes nothing.");
  VL_INPUT(BWNumber, inputAbortMaxCenterDist, .about = "How far apart the centres may be, as a part of the picture.");
  VL_INPUT(BWNumber, inputMinDensity, .about = "How much of a disc around the centre must be above the level.");
  VL_INPUT(BWNumber, inputMaxRelDensity, .about = "And how much may be.");
  VL_INPUT(BWNumber, inputDensityRadius, .about = "That disc's radius, in shorter sides of the picture.");
  VL_INPUT(BWNumber, inputMinInterDispersion, .about = "The least contrast of the redness around a centre.");
  VL_INPUT(BWNumber, inputMaxInterDispersion, .about = "How much the two contrasts may differ.");
  VL_INPUT(BWNumber, inputMinGobalLocalMeanDiff, .about = "By how much the redness in a mask must stand out.");
  VL_INPUT(BWNumber, inputMaxAreaRatio, .about = "Above 0, highlights are always discs.");
  VL_INPUT(BWObject, inputTuning, .about = "Changes nothing.");

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    // The keys must match the strings in the processor exactly, and some differ from the names of
    // their inputs: "threshold" is inputMinimum, and "areaMaxRatio" is inputMaxAreaRatio.
    return PercentileClipProcessor_RGBA8_CPU::shared().applyToEye(
        inputImage->extent(), {inputImage, inputCenterLeft, inputCenterRight, inputDetectionLeft, inputDetectionRight},
        {{"percentileRepair", inputPercentileRepair},
         {"percentileSpecular", inputPercentileSpecular},
         {"percentRepair", inputPercentRepair},
         {"percentSpecular", inputPercentSpecular},
         {"interPeakMinRepair", inputInterPeakMinRepair},
         {"threshold", inputMinimum},
         {"area", inputMaxArea},
         {"centerOffsetLeft", inputCenterOffsetLeft},
         {"centerOffsetRight", inputCenterOffsetRight},
         {"abortMaxCenterDist", inputAbortMaxCenterDist},
         {"minDensity", inputMinDensity},
         {"maxRelDensity", inputMaxRelDensity},
         {"densityRadius", inputDensityRadius},
         {"minInterDispersion", inputMinInterDispersion},
         {"maxInterDispersion", inputMaxInterDispersion},
         {"minGobalLocalMeanDiff", inputMinGobalLocalMeanDiff},
         {"areaMaxRatio", inputMaxAreaRatio}});
  }
};

}  // namespace
}  // namespace VL::RedEye
