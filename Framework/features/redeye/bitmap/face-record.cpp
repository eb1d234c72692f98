#include "redeye/bitmap/face-record.h"

#include <string>

namespace VL::RedEye {
namespace {

constexpr const char* kContourNames[] = {"Left", "lidNW", "lidUpper", "lidNE", "Right", "lidSE", "lidLower", "lidSW"};

std::optional<LXPoint> pointNamed(const BWDictionary& face, const std::string& name) {
  const Ref<BWObject> x = face[name + "X"], y = face[name + "Y"];
  if (!x || !y) return std::nullopt;
  return LXPoint{x->doubleValue(), y->doubleValue()};
}

EyeLandmarks eyeNamed(const BWDictionary& face, const std::string& name) {
  const std::optional<LXPoint> center = pointNamed(face, name);
  EyeLandmarks eye{.center = center.value_or(LXPoint{}), .present = center.has_value()};
  for (size_t i = 0; i < eye.contour.size(); i++)
    eye.contour[i] = pointNamed(face, name + kContourNames[i]).value_or(LXPoint{});
  return eye;
}

}  // namespace

FaceRecord faceRecordFromDictionary(const BWDictionary& face) {
  return {.leftEye = eyeNamed(face, "leftEye"),
          .rightEye = eyeNamed(face, "rightEye"),
          .mouthCenter = pointNamed(face, "mouthCenter"),
          .center = pointNamed(face, "center"),
          .noseTip = pointNamed(face, "noseTip").value_or(LXPoint{})};
}

}  // namespace VL::RedEye
