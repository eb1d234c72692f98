// Why an eye was not repaired. None of these ends the work on other eyes.
#pragma once
#include <variant>

namespace VL::RedEye::HullEngine {

enum class Failure {
  None = 0,
  BadRepairDictionary = 1,
  EmptyEyeRectangle = 16,
  IllegalDownsampleType = 17,
  NoPupil = 25,
  IllegalGradientChannel = 54,
  NoFaceBitmap = 55,  // the buffer doesn't cover the face, or there is no memory to work on it
  NoRepair = 56,      // nothing under the hull is to be changed, or most of it lies outside the lids
  ScleraRepair = 60,
  ShineRepair = 61,
};

template <class T>
using OrFailure = std::variant<T, Failure>;

constexpr const char* stringWithRER3Error(Failure failure) {
  switch (failure) {
    case Failure::BadRepairDictionary: return "bad repair dictionary";
    case Failure::EmptyEyeRectangle: return "empty eye rectangle";
    case Failure::IllegalDownsampleType: return "illegal downsample type";
    case Failure::IllegalGradientChannel: return "illegal gradient channel";
    case Failure::NoFaceBitmap: return "could not allocate face bitmap";
    case Failure::NoRepair: return "no repair";
    case Failure::ScleraRepair: return "disqualified sclera repair";
    case Failure::ShineRepair: return "disqualified shine repair";
    default: return "unknown error code";
  }
}

}  // namespace VL::RedEye::HullEngine
