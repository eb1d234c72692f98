/*
 * Runs two compute functions in one pass: the first fills a small buffer from the faces' landmarks
 * and the blur map, and the second reads that buffer while it covers the output texture. The
 * buffer is made anew for each call, so no state passes from one image to the next. Without a
 * buffer or an input texture the call fails before any work is encoded.
 */
#include "depth/blur-map/face-mask-processor.h"

#include "Basework/Format.h"
#include "depth/compute-pass.h"
#include "depth/faces.h"

namespace {

// Has the same layout as in face-mask-processor.qrn.
struct FaceMaskSettings {
  float maxBlur = 0.03f;
  alignas(16) float landmarks[8][kMostFaces] = {};
  float maxBlurOnEyes = 0.0022f, maxBlurDistFromFocus = 0.00074405f, eyeToEyebrowRatio = 1.4f, chinThetaLimit = 0.001f;
  float growthC = 0.000279f, growthM = 0.01f, capMultip = 1, gainMultip = 2;
  float distToBlurScaling = 0.2f, chinVectorSnapping = 0.5f, spare = 0, aspect = 1;
};
static_assert(sizeof(FaceMaskSettings) == 192);

// The order is that of the rows in FaceMaskSettings::landmarks: entry 2 for face 1 is read from
// "face1LeftEyeX" into landmarks[2][1].
constexpr const char* kLandmarks[] = {"CentreX",   "CentreY",   "LeftEyeX", "LeftEyeY",
                                      "RightEyeX", "RightEyeY", "ChinX",    "ChinY"};
constexpr uint64_t kMaskBytes = 160;

}  // namespace

bool VLFaceMaskKernel::processWithInputs(const Inputs& inputs, const Ref<BWDictionary>& arguments,
                                         const Ref<VLImageProcessorOutput>& output, Ref<BWError>* error) const {
  const auto mask = output->device()->newBufferWithLength(kMaskBytes);
  const auto blurMap = inputs.empty() ? nullptr : inputs[0]->quarnTexture();
  if (!mask || !blurMap) return false;

  FaceMaskSettings settings{.aspect = static_cast<float>(output->region().height / output->region().width)};
  for (size_t landmark = 0; landmark < std::size(kLandmarks); ++landmark)
    for (int face = 0; face < kMostFaces; ++face) {
      const auto given = (*arguments)[bwFormat("face%d%s", face, kLandmarks[landmark])];
      // A missing, infinite or NaN number becomes -1, the mark of a landmark that isn't there.
      settings.landmarks[landmark][face] = given && std::isfinite(given->floatValue()) ? given->floatValue() : -1;
    }

  ComputePass pass(output->quarnCommandBuffer(), error);
  pass.function("VLFaceMask_calc").bytes(settings, 0).buffer(mask, 1).textures({blurMap}).groups({1, 1}, {1, 1});
  pass.function("VLFaceMask_apply")
      .buffer(mask, 0)
      .textures({blurMap, output->quarnTexture()})
      .cover(output->quarnTexture());
  return pass.end();
}
