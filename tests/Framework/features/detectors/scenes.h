// Images for the detectors, made of the tests' photo, and the positions of its details.
#pragma once
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "Velorin/Velorin.h"
#include "showcase/showcase.h"
#include "support/log-capture.h"

inline constexpr LXPoint kLeftEye{203, 410}, kRightEye{247, 408}, kMouth{223, 367}, kFlag{30, 380};
inline constexpr double kFaceAngle = 3;
inline constexpr LXRect kHead{144, 300, 160, 200};

inline double distance(LXPoint a, LXPoint b) { return std::hypot(a.x - b.x, a.y - b.y); }
inline LXPoint operator*(LXPoint p, const LXAffineTransform& t) { return LXPointApplyAffineTransform(p, t); }
inline LXAffineTransform operator*(const LXAffineTransform& a, const LXAffineTransform& b) {
  return LXAffineTransformConcat(a, b);
}

inline Ref<VLImage> onGray(const Ref<VLImage>& image, const LXRect& extent) {
  return image->imageByCompositingOverImage(VLImage::grayImage())->imageByCroppingToRect(extent);
}

// Moves the middle of the head to `at`, and turns the head clockwise.
inline LXAffineTransform headTo(LXPoint at, double scale = 1, double degrees = 0) {
  return LXAffineTransformMakeTranslation(-LXRectGetMidX(kHead), -LXRectGetMidY(kHead)) *
         LXAffineTransformMakeScale(scale, scale) * LXAffineTransformMakeRotation(-degrees * std::numbers::pi / 180) *
         LXAffineTransformMakeTranslation(at.x, at.y);
}
inline Ref<VLImage> heads(const std::vector<LXAffineTransform>& places, const LXRect& extent) {
  Ref<VLImage> all = VLImage::emptyImage();
  for (const LXAffineTransform& place : places)
    all = showcase::photo()->imageByCroppingToRect(kHead)->imageByApplyingTransform(place)->imageByCompositingOverImage(
        all);
  return onGray(all, extent);
}

// The photo as a camera would store it in this orientation. It is cropped, so that it isn't a square.
struct Stored {
  explicit Stored(int orientation) {
    const auto upright = showcase::photo()->imageByCroppingToRect({0, 0, 400, 512});
    place = upright->imageTransformForOrientation(orientation == 6 ? 8 : orientation == 8 ? 6 : orientation);
    image = upright->imageByApplyingTransform(place)->imageBySettingProperties(
        BWDictionary::of({{kLXImagePropertyOrientation, orientation}}));
  }
  LXAffineTransform place;
  Ref<VLImage> image;
};

template <class T>
std::vector<Ref<T>> allAs(const Ref<BWArray>& array) {
  std::vector<Ref<T>> all;
  for (const auto& one : *array) all.push_back(as<T>(one));
  return all;
}

// Returns what is logged while `f` runs.
template <class F>
std::string reportedBy(const F& f) {
  const LogCapture log(BWLog::Default);
  f();
  return log.text();
}
