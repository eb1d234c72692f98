// The blur of versions 2 and 3: each pixel gathers samples from rings that fill its disc.
#include "core/settings.h"
#include "depth/bokeh/blur.vlkl.h"
#include "depth/bokeh/bokeh.h"
#include "depth/bokeh/lens.h"
#include "depth/maps.h"
#include "depth/stage-image.h"
#include "filters/processor-pixels.h"

// Level 2 takes the tuned number as it is, and level 1 takes 4, or 2 if 4 is the tuned number. Any
// other level works the number out from the scale and the f-number, and gives at least 4.
int nRingsFromTuningParameters(const Ref<BWDictionary>& tuning, float scale, int draftLevel,
                               const Ref<BWNumber>& aperture) {
  constexpr int kFewest = 4;
  const int tuned = countOf(SDOFRenderingValue("nRings", tuning), kMostRings);
  if (draftLevel == 2) return tuned;
  if (draftLevel == 1) return tuned == kFewest ? 2 : kFewest;

  const float widest = SDOFRenderingValue("minimumSimulatedAperture", tuning),
              narrowest = SDOFSimpleLensModelValue("maximumSimulatedAperture", tuning),
              usual = SDOFSimpleLensModelValue("defaultSimulatedAperture", tuning), f = aperture->floatValue(),
              s = std::min(1.0f, scale);
  // Half the tuned number is the floor for small images. Rounding to float before ceil drops noise
  // in the last digits: 10 rings at a scale of 0.8 come to 8.0000001 in double, which ceil would
  // turn into 9 instead of 8.
  double rings = std::ceil(static_cast<float>(tuned * std::max(0.5, double{s})));
  if (s < 1 && widest > 0 && narrowest > 0 && usual > 0) {
    const float share = f < usual    ? 1 - 0.5f * (f - widest) / (usual - widest)
                        : f == usual ? 1
                                     : 1 + (f - usual) * (0.7f / (narrowest - usual));
    // The root softens the effect of the scale: at 0.25 it multiplies by about 0.76, or by 0.89
    // for an f-number below the usual.
    rings = static_cast<float>(tuned) * share * std::pow(double{s}, f < usual ? 1.0 / 12 : 0.2);
  }
  return std::max(countOf(rings, kMostRings), kFewest);
}

namespace {

// At a least weight of 1 there is nothing left to take from the person, and at a gain of 0 the
// matte has no effect, so either value spares the work on it.
bool matteWeighs(const Ref<BWDictionary>& tuning) {
  return SDOFRenderingValue("alphaEpsilon", tuning) != 1 && SDOFRenderingValue("alphaGain", tuning) != 0;
}

// The radii between which a clipped pixel comes to count as a light.
Ramp highlightRadii(const Ref<BWDictionary>& tuning, double scale) {
  return {SDOFHighlightRecoveryValue("blurRadiusT0", tuning) * scale,
          SDOFHighlightRecoveryValue("blurRadiusT1", tuning) * scale};
}

class VLSparseRendererPreFiltering final : public VLFilter {
  VL_FILTER(VLSparseRendererPreFiltering, VLFilter,
            .about = "Spreads the small lights of a portrait, so that they don't slip between the samples of its blur.")
  VL_INPUT(VLImage, inputImage, .about = "With the blur map in its alpha.");
  VL_INPUT(BWDictionary, inputTuningParameters);
  VL_INPUT(BWNumber, inputApertureScaling);
  VL_INPUT(BWNumber, inputScale, .about = "The size of the image as a part of the whole photo's.");

  Ref<VLImage> output() override {
    if (!inputImage) return VLImage::emptyImage();
    const Ref<BWDictionary> tuning = inputTuningParameters;
    const LXRect extent = inputImage->extent();
    const double radius = within(SDOFRenderingValue("preFilterRadius", tuning), 0, kMostRadius);
    // Bounds the product of radius and scale at kMostRadius, as both passes grow their regions by
    // it: with a radius of half kMostRadius, the scale may be at most 2.
    const double scale = within(inputScale->floatValue(), 0, kMostRadius * reciprocal(radius));
    const Ramp lights = highlightRadii(tuning, inputApertureScaling->floatValue());
    const auto p = vec(maxBlurOf(tuning), radius, SDOFRenderingValue("preFilterBlurStrength", tuning),
                       SDOFHighlightRecoveryValue("preFilterGain", tuning));
    const auto q = vec(lights.slope(), lights.offset(), extent.width, scale);
    // The first pass is left infinite so that the second finds rows above and below the photo. If
    // it were cut to the extent, the second would read emptiness at the edges.
    const auto rows = stageImage(VL::_sparserendering_prefilter_x, LXRectInfinite, grownBy(radius * scale, 0),
                                 {inputImage->imageByClampingToExtent(), p, q}, kVLFormatRGBAh);
    return stageImage(VL::_sparserendering_prefilter_y, extent, grownBy(0, radius * scale), {rows, p, q},
                      kVLFormatRGBAh);
  }
};

// The indexes are whether a kernel reads tables, is of the full form, and has a guide.
constexpr const VL::GeneralKernel* kRingKernels[2][2][2] = {
    {{&VL::_sparserendering_opt2x_sample, &VL::_sparserendering_opt2x_sampleWithAlpha},
     {&VL::_sparserendering_opt_sample, &VL::_sparserendering_sample}},
    {{&VL::_sparserendering_opt2x_sample_noAlphaLUT, &VL::_sparserendering_opt2x_sample_withAlphaLUT},
     {&VL::_sparserendering_sample_noAlphaLUT, &VL::_sparserendering_sample_withAlphaLUT}}};

// Renders the blur with the kernel bank, which has a form of all kernels that read no tables. The second input is the
// guide, if there is one.
class VLRingsProcessor final : public NeighborhoodProcessor {
  VL_PROCESSOR(VLRingsProcessor)

  VLFormat formatForInputAtIndex(int input, const Ref<BWDictionary>&) const override {
    return input == 1 ? kVLFormatRh : 0;
  }
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRGBAh; }
  LXRect roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect& r) const override {
    return reachedBy(valueIn<QKBLens>(arguments, "lens"), r);
  }

 private:
  Ref<QKBUnaryImageKernel> kernel(const Call& call) const override {
    const auto k = QKBImageRingBlur::withDevice(call.device, valueIn<QKBLens>(call.arguments, "lens"),
                                                valueIn<QKBRings>(call.arguments, "rings"));
    if (k && call.inputs.size() > 1) {
      // The guide's pixels may start elsewhere in its texture than the image's do, so the kernel
      // is told where the guide's origin lies.
      const LXPoint origin = placeInMemory(*call.inputs[1], LXRectZero);
      k->setGuide(call.inputs[1]->quarnTexture(), {static_cast<int64_t>(origin.x), static_cast<int64_t>(origin.y), 0});
    }
    return k;
  }
};

// The same blur has several forms: kernels with tables, kernels without, and the kernel bank's.
// They have to work from the same numbers, so a change to the arguments in output or addLens
// belongs in ringsOf too.
class VLSparseRenderer final : public VLFilter {
  VL_FILTER(VLSparseRenderer, VLFilter,
            .about = "Blurs each pixel over a disc whose radius is in its alpha, with rings of samples.")
  VL_INPUT(VLImage, inputImage, .about = "With the blur map in its alpha.");
  VL_INPUT(VLImage, inputMatteImage, .about = "Which pixels show the person, whose colours stay out of the blur.");
  VL_INPUT(BWDictionary, inputTuningParameters);
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 1.0, .sliderMin = 0.001, .sliderMax = 1.0,
           .about = "The size of the image as a part of the whole photo's.");
  VL_INPUT(BWNumber, inputApertureScaling);
  VL_INPUT(BWNumber, inputDraftMode, .type = Integer, .def = 0, .sliderMin = 0, .sliderMax = 2,
           .about = "Changes nothing.");
  VL_INPUT(BWNumber, inputAperture, .about = "The f-number that the map was made for.");

  Ref<VLImage> output() override {
    if (!hasFiniteArea(inputImage)) return orEmpty(inputImage);
    const LXRect extent = inputImage->extent();
    const bool tabled = VL_SDOF_LUT(), guided = needsFullForm();
    const int rings = nRingsFromTuningParameters(inputTuningParameters, inputScale->floatValue(), 0, inputAperture);
    // Three times the square of the count: 300 entries for 10 rings. addLens passes the same
    // number to the kernels, so the two must change together.
    const LXRect table{0, 0, 3.0 * rings * rings, 1};

    Arguments arguments;
    // The kernels take their arguments by position. The tables have to come first, because the
    // region below knows them by an index under 2.
    if (tabled)
      arguments = {stageImage(VL::_sparserendering_stepLUT, table, {table.width}, kVLFormatRGBAh),
                   stageImage(VL::_sparserendering_baseVecLUT, table, {}, kVLFormatRGh)};
    arguments.push_back(inputImage->imageByClampingToExtent());
    if (guided) arguments.push_back(guide()->imageByClampingToExtent());
    addLens(arguments, rings);
    if (guided)
      arguments.insert(arguments.end(),
                       {vec(light("mode") >= 0, light("preFilterGain"), light("weightGain"), light("intensityGain")),
                        vec(extent.width, extent.height, 1)});
    else
      arguments.push_back(vec(extent.width, extent.height));

    const double reach = maxBlurOf(inputTuningParameters) * std::max(extent.width, extent.height);
    // A table is needed whole, whichever part is drawn. The image and the guide are needed as far
    // beyond that part as the widest blur reaches.
    const Region region = [=](int index, LXRect r) {
      return tabled && index < 2 ? table : LXRectInset(r, -reach, -reach);
    };
    // The full form always goes with a guide here, so one flag serves both indexes.
    const auto result = stageImage(*kRingKernels[tabled][guided][guided], tabled ? extent : LXRectInfinite, region,
                                   arguments, kVLFormatRGBAh);
    if (tabled) return result;
    const QKBLens lens = lensOf(inputTuningParameters, reach, Ramp(0.95, 1.05));
    // If the widest radius is beyond what the bank allows, the result above is returned and the
    // closure is not used. The guide has to be the second input, since the processor finds it by
    // that index.
    return withLensForm(result, lens, [&] {
      std::vector<Ref<VLImage>> inputs{inputImage->imageByClampingToExtent()};
      if (guided) inputs.push_back(guide()->imageByClampingToExtent());
      return VLRingsProcessor::shared().applyWithExtent(LXRectInfinite, inputs,
                                                        {{"lens", dataOf(lens)}, {"rings", dataOf(ringsOf(rings))}});
    });
  }

  // Which pixels show the person or a lamp. Lamps are told from pale skies by a blur of what is clipped, for which a
  // quarter of the size and few rings will do.
  Ref<VLImage> guide() const {
    constexpr int kReduction = 4, kRings = 6;
    const LXRect extent = inputImage->extent(),
                 small{0, 0, std::ceil(extent.width / kReduction), std::ceil(extent.height / kReduction)};
    const Ramp lights = highlightRamp();
    const auto light = stageImage(VL::_sparserendering_clippedLight, extent,
                                  {inputImage, vec(lights.slope(), lights.offset())}, kVLFormatRGBAh);
    Arguments arguments{laidOver(light, small)};
    addLens(arguments, kRings);
    arguments.push_back(vec(small.width, small.height));
    // Both the reach and the size in the arguments are those of the small image, so the blur
    // covers the same part of the photo as at full size: 50 of 1000 pixels become 12.5 of 250.
    const double reach = maxBlurOf(inputTuningParameters) * std::max(small.width, small.height);
    // This must be the plain form, since the full one needs the very guide that is being made
    // here.
    const auto share =
        stageImage(VL::_sparserendering_opt2x_sample, small, grownBy(reach, reach), arguments, kVLFormatRGBAh);
    // The guide is also made for lamps alone. A black image then says that no pixel shows the
    // person.
    const auto person = ringsHeedMatte(inputImage, inputMatteImage, inputTuningParameters)
                            ? Ref<VLImage>(inputMatteImage)
                            : VLImage::blackImage();
    return stageImage(VL::_sparserendering_guide, extent, {light, fitted(share, extent), person}, kVLFormatRh);
  }

  QKBRings ringsOf(int count) const {
    const LXSize size = sizeOf(inputImage);
    // A negative mode turns the lamps off by zeroing both of their numbers.
    const bool lit = light("mode") >= 0;
    return {.count = static_cast<uint32_t>(count),
            .rimWeight = value("ringAmplitude"),
            .rimSharpness = value("ringSharpness"),
            .width = static_cast<float>(size.width),
            .height = static_cast<float>(size.height),
            .obstruction = obstruction(),
            .lampWeight = lit ? light("weightGain") : 0,
            .lampGain = lit ? light("intensityGain") : 0,
            .leastWeight = value("alphaEpsilon"),
            .personGain = value("alphaGain")};
  }

  float value(const char* key) const { return SDOFRenderingValue(key, inputTuningParameters); }
  float light(const char* key) const { return SDOFHighlightRecoveryValue(key, inputTuningParameters); }

  // Each value compared here is the one at which its effect vanishes. Only if all of them hold can
  // the plain form do, without the cost of a guide. A new effect in the full form needs its own
  // test here.
  bool needsFullForm() const {
    return value("ringAmplitude") != 1 || value("shapeObstructionCoeff") != 0 || light("weightGain") != 0 ||
           light("intensityGain") != 0 || value("highlightBoostGain") != 0 ||
           (inputMatteImage && matteWeighs(inputTuningParameters));
  }

  Ramp highlightRamp() const {
    // Dividing by maxBlur turns the radii into parts of the widest blur: with a scaling of 1, a
    // radius of 0.01 against a maxBlur of 0.05 becomes 0.2.
    return highlightRadii(inputTuningParameters,
                          inputApertureScaling->floatValue() * reciprocal(maxBlurOf(inputTuningParameters)));
  }
  float obstruction() const {
    return std::min(inputApertureScaling->floatValue() * value("shapeObstructionCoeff"), 1.0f);
  }

  // Adds the four vectors that the ring kernels share, in the order they expect. The guide is
  // blurred with a ring count of its own, so the count is a parameter and not read from the
  // tuning.
  void addLens(Arguments& arguments, int rings) const {
    const float maxBlur = maxBlurOf(inputTuningParameters);
    const Ramp relative = relativeWeightOf(inputTuningParameters), lights = highlightRamp();
    arguments.insert(
        arguments.end(),
        {vec(value("ringAmplitude"), value("ringSharpness"), value("highlightBoostGain"), relative.slope()),
         vec(relative.offset(), maxBlur, obstruction(), value("sharpRadius")),
         vec(value("basePixelWeight"), value("alphaEpsilon"), 1 - value("alphaEpsilon"), value("alphaGain")),
         vec(rings, lights.slope(), lights.offset(), 3 * rings * rings)});
  }
};

}  // namespace

// The weights are checked first, so the matte is not looked at when it could change nothing.
bool ringsHeedMatte(const Ref<VLImage>& image, const Ref<VLImage>& matte, const Ref<BWDictionary>& tuning) {
  return matteWeighs(tuning) && matte->extent().width > 1 && image->extent().height > 1;
}
