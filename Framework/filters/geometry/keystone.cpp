// The picture that the camera would have taken had it been turned: by given angles, or by those that make the edges of
// a quadrilateral parallel.
#include "core/perspective.h"
#include "filters/geometry/homography.h"

namespace {

using namespace VL::Perspective;

// Angles in radians. The filters below fill this by position, so the order of the fields matters.
struct Rotation {
  float pitch = 0, yaw = 0, roll = 0;
};

// Returns the map from the image to that of the rotated camera, moved so that the centre stays in place.
std::optional<Homography> reprojection(const LXRect& extent, double focalLength, const Rotation& angles) {
  // This matrix takes directions from the camera to pixels; its inverse takes pixels to
  // directions.
  const auto camera = Homography::of(computeCameraIntrinsics(extent, focalLength));
  if (!camera) return std::nullopt;
  const LXMatrix3 r = getRotation(angles.pitch, angles.yaw, angles.roll);
  // The rotation moves the line of sight (0, 0, 1) to its third column, which is seen at (r[2] /
  // r[8], r[5] / r[8]). Subtracting that brings the centre back. For a turn of 0.1 about one axis
  // the shift is tan 0.1 ≈ 0.1003, in units of the focal length.
  const LXMatrix3 recentre{1, 0, -r[2] / r[8], 0, 1, -r[5] / r[8], 0, 0, 1};
  // Read from right to left: pixel to direction, rotation, recentring, and back to a pixel. The
  // recentring has to come before the intrinsics, because its shift is measured between
  // directions, not in pixels.
  return Homography::of(
      LXMatrix3Multiply(LXMatrix3Multiply(camera->forward, recentre), LXMatrix3Multiply(r, camera->inverse)));
}

// Returns the rows of the forward matrix, one after the other.
Ref<VLVector> vectorOf(const std::optional<Homography>& h) {
  return h ? VLVector::vectorWithValues(h->forward.data(), h->forward.size()) : nullptr;
}

// An infinite picture gives no image, and a missing homography an empty one. A matrix close to the
// identity returns the input itself, so that angles of 0 do not cost sharpness through resampling.
Ref<VLImage> perspectiveTransformImage(const Ref<VLImage>& image, const std::optional<Homography>& h) {
  const LXRect picture = image->_extentOfPicture();
  if (!image || LXRectIsInfinite(picture)) return nullptr;
  if (!h) return VLImage::emptyImage();
  if (LXMatrix3IsNearIdentity(h->forward, 1e-6)) return image;
  // With a wide lens the corners are soon behind the horizon. Parts that would be enlarged more than this are cut off.
  constexpr double kLeastDepthShown = 0.05;
  // The warp looks up source positions, so it takes the inverse, while the bounds of the result
  // need the forward matrix. Positions are divided by the depth: at the limit of 0.05 they are
  // multiplied by 20.
  return projectedWhole(image, h->inverse, boundsBeforeHorizon(h->forward, picture, kLeastDepthShown));
}

constexpr const char* kAboutFocalLength = "Of the lens that took the picture, in millimetres for a frame of 36 by 24.";

class VLPerspectiveRotate final : public VLFilter {
  VL_FILTER(VLPerspectiveRotate, VLFilter, "13", "10.15", {GeometryAdjustment, Video, StillImage, BuiltIn},
            "Shows a picture as if the camera had been turned up, sideways or about its axis.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputFocalLength, .type = Scalar, .def = 28, .sliderMin = 15, .sliderMax = 100,
           .about = kAboutFocalLength);
  VL_INPUT(BWNumber, inputPitch, .type = Angle, .def = 0, .sliderMin = -kPi / 6, .sliderMax = kPi / 6, .identity = 0,
           .about = "The turn about the level axis; positive ones widen the top.");
  VL_INPUT(BWNumber, inputYaw, .type = Angle, .def = 0, .sliderMin = -kPi / 6, .sliderMax = kPi / 6, .identity = 0,
           .about = "The turn about the upright axis; positive ones enlarge the left.");
  VL_INPUT(BWNumber, inputRoll, .type = Angle, .def = 0, .sliderMin = -kPi / 4, .sliderMax = kPi / 4, .identity = 0,
           .about = "The turn about the line of sight; positive ones turn the picture clockwise.");

  // Both outputs use this, so the vector describes the very map with which the image is drawn.
  std::optional<Homography> transform() const {
    return reprojection(inputImage->_extentOfPicture(), inputFocalLength->doubleValue(),
                        {inputPitch->floatValue(), inputYaw->floatValue(), inputRoll->floatValue()});
  }
  VL_OUTPUT(VLVector, outputTransform) { return vectorOf(transform()); }
  Ref<VLImage> output() override { return perspectiveTransformImage(inputImage, transform()); }
};

// The corners of the quadrilateral, as directions from the camera.
struct Corners {
  // rotation() fills these by position: top left, top right, bottom right, bottom left.
  vec2 tl, tr, br, bl;
};

#define KEYSTONE_FILTER(Self, Super, about) \
  VL_FILTER(Self, Super, "13", "10.15", {GeometryAdjustment, Video, StillImage, BuiltIn}, about)

// Subclasses override only computeRotation(). rotation() turns the four points into directions and
// calls it, and transform() makes the homography from the angles. The version here returns angles
// of 0, for which the picture stays as it is.
class VLKeystoneCorrection : public VLFilter {
  KEYSTONE_FILTER(VLKeystoneCorrection, VLFilter, "What the keystone corrections share; by itself it changes nothing.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputFocalLength, .type = Scalar, .def = 28, .about = kAboutFocalLength);
  VL_INPUT(VLVector, inputTopLeft, .type = Position);
  VL_INPUT(VLVector, inputTopRight, .type = Position);
  VL_INPUT(VLVector, inputBottomRight, .type = Position);
  VL_INPUT(VLVector, inputBottomLeft, .type = Position);

  virtual Rotation computeRotation(const Corners&) const { return {}; }

  // The corners have no default, so each may be null until it is set.
  bool hasCorners() const { return inputTopLeft && inputTopRight && inputBottomRight && inputBottomLeft; }
  Rotation rotation() const {
    const auto camera =
        Homography::of(computeCameraIntrinsics(inputImage->_extentOfPicture(), inputFocalLength->doubleValue()));
    // This has to precede the lambda's use, which dereferences the camera and the points. Without
    // them the angles are 0.
    if (!camera || !hasCorners()) return {};
    // The points go through the same intrinsics, from the same extent and focal length, as in
    // reprojection(). With others, the angles would not fit the warp.
    const auto seen = [&](const Ref<VLVector>& p) { return project(camera->inverse, {float(p->X()), float(p->Y())}); };
    return computeRotation({seen(inputTopLeft), seen(inputTopRight), seen(inputBottomRight), seen(inputBottomLeft)});
  }
  std::optional<Homography> transform() const {
    return reprojection(inputImage->_extentOfPicture(), inputFocalLength->doubleValue(), rotation());
  }

  VL_OUTPUT(VLVector, outputTransform) { return vectorOf(transform()); }
  // Returns the same correction as a filter that takes angles.
  VL_OUTPUT(VLFilter, outputRotationFilter) {
    const auto [pitch, yaw, roll] = rotation();
    const auto filter =
        filterWithName("VLPerspectiveRotate", {{"inputPitch", pitch}, {"inputYaw", yaw}, {"inputRoll", roll}});
    // The angles hold only for this picture's extent and focal length, so both inputs are handed
    // over with them.
    filter->setValue(inputImage, kVLInputImageKey);
    filter->setValue(inputFocalLength, "inputFocalLength");
    return filter;
  }
  Ref<VLImage> output() override {
    // Until all four corners are set, the input passes through unchanged.
    return hasCorners() ? perspectiveTransformImage(inputImage, transform()) : Ref<VLImage>(inputImage);
  }
};

class VLKeystoneCorrectionVertical final : public VLKeystoneCorrection {
  KEYSTONE_FILTER(VLKeystoneCorrectionVertical, VLKeystoneCorrection,
                  "Turns the camera so that the left and right edges between four points stand upright.")
  Rotation computeRotation(const Corners& c) const override {
    // Each pair is one upright edge from bottom to top, first the left and then the right. The
    // roll is computed last, because it depends on the pitch already found.
    const float pitch = keystoneV(c.bl, c.tl, c.br, c.tr);
    return {pitch, 0, horizonV(c.bl, c.tl, c.br, c.tr, pitch, 0)};
  }
};

class VLKeystoneCorrectionHorizontal final : public VLKeystoneCorrection {
  KEYSTONE_FILTER(VLKeystoneCorrectionHorizontal, VLKeystoneCorrection,
                  "Turns the camera so that the top and bottom edges between four points lie level.")
  Rotation computeRotation(const Corners& c) const override {
    // Here the pairs are the top and the bottom edge, each from left to right. The yaw comes
    // first, since the roll is computed for the camera already turned by it.
    const float yaw = keystoneH(c.tl, c.tr, c.bl, c.br);
    return {0, yaw, horizonH(c.tl, c.tr, c.bl, c.br, 0, yaw)};
  }
};

class VLKeystoneCorrectionCombined final : public VLKeystoneCorrection {
  KEYSTONE_FILTER(VLKeystoneCorrectionCombined, VLKeystoneCorrection,
                  "Turns the camera so that what lies between four points comes near to an upright rectangle.")
  Rotation computeRotation(const Corners& c) const override {
    // Pitch and yaw are each found from the unturned corners, without regard to the other, so
    // together they only approximate a rectangle. The roll then takes both into account, but is
    // judged by the upright edges alone.
    const float pitch = keystoneV(c.bl, c.tl, c.br, c.tr), yaw = keystoneH(c.tl, c.tr, c.bl, c.br);
    return {pitch, yaw, horizonV(c.bl, c.tl, c.br, c.tr, pitch, yaw)};
  }
};

}  // namespace
