// The properties of a colour space. Only for the colour layers.
#pragma once
#include <mutex>
#include <string>
#include <variant>

#include "Lattix/Color/CodedSpaces.h"
#include "Lattix/Color/ColorConversion.h"
#include "Lattix/Color/Matrix3.h"

enum class LXTransfer : uint8_t { Curve, PQ, HLG };

struct LXColorSpace::Definition {
  LXColorSpaceType type = LXColorSpaceType::ICC;
  LXColorSpaceModel model = kLXColorSpaceModelRGB;
  size_t components = 3;
  std::string_view name;    // points to a constant
  std::string description;  // of the ICC profile
  bool extended = false;
  LXColorCode code;

  // For gray and RGB spaces: the transfer function of each channel, and the matrix from linear RGB to
  // XYZ, adapted to D50.
  std::array<Ref<LXColorTRC>, 3> decode;  // all nil if there are none
  LXMatrix3 toXYZ = LXMatrix3Identity;
  LXTriple luminance{0, 1, 0};  // weights of linear red, green and blue
  LXTransfer transfer = LXTransfer::Curve;

  // Tables of ICC profiles, from the space [0] and into it [1]. They take precedence over curves. Their steps are
  // created on first use.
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
// XYZ relative to D50, which connects the tables of profiles with other conversions.
const LXColorSpaceDefinition& lxConnectionSpace();
