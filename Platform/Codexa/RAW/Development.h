// What there is to know for developing a sensor's picture, and the properties that say it. For this layer.
#pragma once
#include "Basework/Dictionary.h"
#include "Codexa/RAW/CameraColors.h"
#include "Codexa/RAW/RAWModule.h"

// Places count in the sensor's pixels, from its top left corner.
struct LXLensCorrection {
  struct Circle {
    double x = 0, y = 0, radius = 1;
  };
  codexa::RadialTable table;  // empty for no correction
  Circle distortion, vignette;
  std::array<double, 2> tangential{};
  bool isWarped = false;        // by the factors or the tangential terms
  bool vignetteIsLast = false;  // the gains count in the straightened picture, not in what the lens has drawn
  bool expected = false;        // the camera counts on it
};

struct LXDevelopment {
  codexa::RAWShot shot;
  std::array<double, 4> black{codexa::kSensorBlack, codexa::kSensorBlack, codexa::kSensorBlack, codexa::kSensorBlack};
  double white = codexa::kSensorWhite;
  LXCameraColors colors;
  LXChromaticity light = kLXDaylight;
  double baselineExposure = 0;
  std::optional<double>
      noisePower;  // its variance, as a multiple of what is usual at ISO 100; none where it isn't told
  LXLensCorrection lens;

  // Takes what a DNG's values say of colours, exposure and noise over what the shot says.
  void readValues(const LXCameraColors::Lookup&);
  // The properties with the RAW dictionary and the decoder's defaults added.
  Ref<BWDictionary> described(const Ref<BWDictionary>& properties, const Ref<BWDictionary>& options) const;
};

inline constexpr int kLXRAWDecoderVersion = 8;
