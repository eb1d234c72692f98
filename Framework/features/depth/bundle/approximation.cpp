// The library's own portrait classes. They render version 4 as version 3 with the standard tuning, as the meaning of
// its stored parameters isn't known, and leave glasses and gain maps aside.
#include "Mediary/CameraCalibration.h"
#include "Velorin/VLPortraitBundle.h"
#include "depth/maps.h"
#include "depth/tuning/tuning.h"
#include "filters/filter-kit.h"

namespace {

// BQSDOFMetadata reports these limits and apertureOf() applies them, so the range that callers are
// told is also the range that is rendered.
constexpr float kWidestAperture = 1, kNarrowestAperture = 22;

// The tuning starts from the version alone, so nothing from a photo's stored parameters gets into
// it. The blur map, the blur and the combination all use it, which keeps the three steps in
// agreement.
Ref<BWDictionary> standardTuning() { return completedTuning({{"Version", 3}}); }

// A positive aperture is limited to the range above, so 0.5 becomes 1 and 30 becomes 22. Zero and
// negative values count as not set and give the default parameter, which isn't limited here.
double apertureOf(const Ref<VLPortraitValues>& arguments) {
  const double asked = arguments->valueForKey("simulatedAperture")->doubleValue();
  return asked > 0 ? within(asked, kWidestAperture, kNarrowestAperture)
                   : SDOFParameterValue("SLM", "simulatedAperture");
}

// The stored blob is handed back unread as the rendering parameters. The aperture limits therefore
// can't depend on it, and both methods ignore their argument.
class BQSDOFMetadata final : public VLPortraitMetadata {
  BW_CLASS(BQSDOFMetadata)
  Ref<BWObject> getRenderingParametersFromMetaData(const Ref<BWData>& blob) const override { return blob; }
  float minSimulatedAperture(const Ref<BWObject>&) const override { return kWidestAperture; }
  float maxSimulatedAperture(const Ref<BWObject>&) const override { return kNarrowestAperture; }
};

// This class and the two below add nothing to VLPortraitValues. They are separate because
// portraitValues() finds a class by its name, and the renderers then read the values by key.
class BQFacePoints final : public VLPortraitValues {
  BW_CLASS(BQFacePoints)
};
class BQMakeBlurMapArgs final : public VLPortraitValues {
  BW_CLASS(BQMakeBlurMapArgs)
};
class BQApplyBlurMapArgs final : public VLPortraitValues {
  BW_CLASS(BQApplyBlurMapArgs)
};

// Renames the values of the arguments to the inputs of VLDepthEffectMakeBlurMap, and derives those
// that have no direct counterpart: the aperture, the calibration and the positions of the faces.
class BQMakeBlurMap final : public VLPortraitRenderer {
  BW_CLASS(BQMakeBlurMap)
  Ref<VLImage> imageUsingArgs(const Ref<VLPortraitValues>& arguments) override {
    const auto faces = as<BWArray>(arguments->valueForKey("facePoints"));
    const double focal = arguments->valueForKey("focalLengthInPixels")->doubleValue();
    // Only the focal length is known, so it is used for both axes and the principal point stays at
    // 0. A focal length of 3000 gives 3000, 0, 0, 0, 3000, 0, 0, 0, 1, which reads the same by
    // rows and by columns.
    const auto calibration = RQFDepthCameraCalibrationDataInitWithDictionary(
        {{kRQCameraCalibrationIntrinsicMatrix, BWArray::of(focal, 0, 0, 0, focal, 0, 0, 0, 1)}});
    return as<VLImage>(arguments->valueForKey("inputImage"))
        ->imageByApplyingFilter("VLDepthEffectMakeBlurMap",
                                {{"inputShiftmapImage", arguments->valueForKey("inputShiftMap")},
                                 {"inputMatteImage", arguments->valueForKey("inputSegmentation")},
                                 {"inputHairImage", arguments->valueForKey("inputHair")},
                                 {"inputFocusRect", arguments->valueForKey("focusWindow")},
                                 {"inputScale", arguments->valueForKey("inputScale")},
                                 {"inputAperture", apertureOf(arguments)},
                                 {"inputCalibrationData", calibration},
                                 {"inputLeftEyePosition", pairsOf(faces, "leftEyeCenterPos")},
                                 {"inputRightEyePosition", pairsOf(faces, "rightEyeCenterPos")},
                                 {"inputFaceMidPoint", pairsOf(faces, "centerPos")},
                                 {"inputChinPosition", pairsOf(faces, "chinCenterPos")},
                                 {"inputAuxDataMetadata", standardTuning()}});
  }

 private:
  // Flattens one landmark of all faces into x, y, x, y. Faces at (0.3, 0.4) and (0.6, 0.5) give
  // 0.3, 0.4, 0.6, 0.5. The four vectors made this way must keep the order of the faces, as only
  // the position in the vector tells which face a pair belongs to.
  static Ref<VLVector> pairsOf(const Ref<BWArray>& faces, const char* landmark) {
    std::vector<double> pairs;
    for (const auto& face : *faces) {
      const auto point = as<VLVector>(face->valueForKey(landmark));
      pairs.insert(pairs.end(), {point->X(), point->Y()});
    }
    // Without faces the filter gets nil instead of a vector with no elements.
    return pairs.empty() ? nullptr : VLVector::vectorWithValues(pairs.data(), pairs.size());
  }
};

// The background is the blur before it is combined with the photo: linear Display P3, with the blur map in alpha.
class BQApplyBlurMap final : public VLPortraitRenderer {
  BW_CLASS(BQApplyBlurMap)
  Ref<VLImage> imageUsingArgs(const Ref<VLPortraitValues>& arguments) override {
    // The same as calling the two methods below in turn. A caller that needs the background as
    // well can make it first and pass it on, without blurring twice.
    return imageUsingArgsBackgroundBlur(arguments, backgroundImageUsingArgs(arguments));
  }

  Ref<VLImage> backgroundImageUsingArgs(const Ref<VLPortraitValues>& arguments) override {
    const auto blur = VLFilter::filterWithName("VLPortraitBlurV2",
                                               {{"inputImage", photoOf(arguments)},
                                                {"inputBlurmapImage", arguments->valueForKey("inputBlurMap")},
                                                {"inputMatteImage", arguments->valueForKey("inputAlpha")},
                                                {"inputLumaNoiseScale", arguments->valueForKey("lumaNoiseAmplitude")},
                                                {"inputScale", arguments->valueForKey("inputScale")},
                                                {"inputAperture", apertureOf(arguments)},
                                                {"inputTuningParameters", standardTuning()}});
    // Nil if the filter can't be made. imageUsingArgsBackgroundBlur() passes that nil on, so
    // imageUsingArgs() then returns nil too.
    return blur ? as<VLImage>(blur->valueForKey("outputBlurImage")) : nullptr;
  }

  // The background must be in linear Display P3, as backgroundImageUsingArgs() returns it, because
  // the photo is converted to that space before the two are combined. The last step brings the
  // result back to the working space.
  Ref<VLImage> imageUsingArgsBackgroundBlur(const Ref<VLPortraitValues>& arguments,
                                            const Ref<VLImage>& background) override {
    if (!background) return nullptr;
    return photoOf(arguments)
        ->imageByApplyingFilter("VLPortraitBlurCombiner", {{"inputBlurImage", background},
                                                           {"inputMatteImage", arguments->valueForKey("inputAlpha")},
                                                           {"inputTuningParameters", standardTuning()}})
        ->imageByColorMatchingColorSpaceToWorkingSpace(linearP3ColorSpace());
  }

 private:
  // Both steps take the photo from here, so that the blur and the sharp photo have the same color
  // space when they meet in the combiner.
  static Ref<VLImage> photoOf(const Ref<VLPortraitValues>& arguments) {
    return as<VLImage>(arguments->valueForKey("inputImage"))
        ->imageByColorMatchingWorkingSpaceToColorSpace(linearP3ColorSpace());
  }
};

BW_CLASS_IMPLEMENT(BQSDOFMetadata, VLPortraitMetadata)
BW_CLASS_IMPLEMENT(BQFacePoints, VLPortraitValues)
BW_CLASS_IMPLEMENT(BQMakeBlurMapArgs, VLPortraitValues)
BW_CLASS_IMPLEMENT(BQApplyBlurMapArgs, VLPortraitValues)
BW_CLASS_IMPLEMENT(BQMakeBlurMap, VLPortraitRenderer)
BW_CLASS_IMPLEMENT(BQApplyBlurMap, VLPortraitRenderer)

}  // namespace
