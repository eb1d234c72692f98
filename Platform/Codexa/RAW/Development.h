// The parameters for developing a sensor image, and their form in the image's properties. Internal to Codexa.
#pragma once
#include "Basework/Dictionary.h"
#include "Codexa/RAW/CameraColors.h"
#include "Codexa/RAW/RAWModule.h"

// Positions count in the sensor's pixels, from its top left corner.
struct LXLensCorrection {
  struct Circle {
    double x = 0, y = 0, radius = 1;
  };
  codexa::RadialTable table;  // empty for no correction
  Circle distortion, vignette;
  std::array<double, 2> tangential{};
  bool isWarped = false;        // an opcode corrects the distortion
  bool vignetteIsLast = false;  // the gains apply after the distortion was corrected, not before
  bool expected = false;        // the file asks for it
};

struct LXDevelopment {
  codexa::RAWShot shot;
  std::array<double, 4> black{codexa::kSensorBlack, codexa::kSensorBlack, codexa::kSensorBlack, codexa::kSensorBlack};
  double white = codexa::kSensorWhite;
  LXCameraColors colors;
  LXChromaticity light = kLXDaylight;
  double baselineExposure = 0;
  // The noise's variance, as a multiple of what is usual at ISO 100; nullopt if it isn't known.
  std::optional<double> noisePower;
  LXLensCorrection lens;

  // Reads colours, exposure and noise from a DNG's values, which take precedence over those in `shot`.
  void readValues(const LXCameraColors::Lookup&);
  // The properties with the RAW dictionary and the decoder's defaults added.
  Ref<BWDictionary> described(const Ref<BWDictionary>& properties, const Ref<BWDictionary>& options) const;
};

inline constexpr int kLXRAWDecoderVersion = 8;
