// What a colour space is made of. For the colour layers only.
#pragma once
#include <mutex>
#include <string>
#include <variant>

#include "Lattix/CodedSpaces.h"
#include "Lattix/ColorConversion.h"
#include "Lattix/Matrix3.h"

enum class LXTransfer : uint8_t { Curve, PQ, HLG };

struct LXColorSpace::Definition {
  LXColorSpaceType type = LXColorSpaceType::ICC;
  LXColorSpaceModel model = kLXColorSpaceModelRGB;
  size_t components = 3;
  std::string_view name;    // a constant's text
  std::string description;  // of the ICC profile
  bool extended = false;
  LXColorCode code;

  // Gray and RGB spaces: each channel's way to linear light, and linear RGB's way to XYZ with a D50 white.
  std::array<Ref<LXColorTRC>, 3> decode;  // all nil when it has none
  LXMatrix3 toXYZ = LXMatrix3Identity;
  LXTriple luminance{0, 1, 0};  // weights of linear red, green and blue
  LXTransfer transfer = LXTransfer::Curve;

  // Of profiles, from the space and into it. Tables come before curves; their steps are made on first use.
  std::array<bool, 2> hasTables{};
  mutable std::array<std::once_flag, 2> tablesOnce;
  mutable std::array<LXColorConversionSteps, 2> tables;

  mutable std::once_flag profileOnce;
  mutable Ref<BWData> profile;

  std::variant<std::monostate, LXCalibratedGrayData, LXCalibratedRGBData, LXLabData> numbers;
  Ref<LXColorSpace> base;
  std::vector<uint8_t> colorTable;

  bool isReadable() const { return decode[0] || hasTables[false]; }
  bool isWritable() const { return decode[0] || hasTables[true]; }
  bool isGray() const { return model == kLXColorSpaceModelMonochrome; }
  bool hasOneCurve() const { return decode[0] == decode[1] && decode[0] == decode[2]; }
};
using LXColorSpaceDefinition = LXColorSpace::Definition;

void lxSetPrimaries(LXColorSpaceDefinition&, const LXPrimaries&);
// XYZ as shares of D50, in which tables of profiles meet the rest.
const LXColorSpaceDefinition& lxConnectionSpace();
