// Colour spaces: device, calibrated, Lab, indexed, ICC and named ones. They are immutable. Functions that create one
// return nil if the parameters or the data aren't valid.
#pragma once
#include <array>
#include <memory>
#include <span>

#include "Basework/Data.h"

enum class LXColorSpaceType : int32_t {
  DeviceGray = 0,
  DeviceRGB = 1,
  DeviceCMYK = 2,
  CalibratedGray = 3,
  CalibratedRGB = 4,
  Lab = 5,
  ICC = 6,  // including named spaces
  Indexed = 7,
};
enum LXColorSpaceModel : int32_t {
  kLXColorSpaceModelUnknown = -1,
  kLXColorSpaceModelMonochrome = 0,
  kLXColorSpaceModelRGB = 1,
  kLXColorSpaceModelCMYK = 2,
  kLXColorSpaceModelLab = 3,
  kLXColorSpaceModelIndexed = 5,
};

inline constexpr const char* kLXColorSpaceSRGB = "kLXColorSpaceSRGB";
inline constexpr const char* kLXColorSpaceExtendedSRGB = "kLXColorSpaceExtendedSRGB";
inline constexpr const char* kLXColorSpaceLinearSRGB = "kLXColorSpaceLinearSRGB";
inline constexpr const char* kLXColorSpaceExtendedLinearSRGB = "kLXColorSpaceExtendedLinearSRGB";
inline constexpr const char* kLXColorSpaceDisplayP3 = "kLXColorSpaceDisplayP3";
inline constexpr const char* kLXColorSpaceExtendedDisplayP3 = "kLXColorSpaceExtendedDisplayP3";
inline constexpr const char* kLXColorSpaceLinearDisplayP3 = "kLXColorSpaceLinearDisplayP3";
inline constexpr const char* kLXColorSpaceExtendedLinearDisplayP3 = "kLXColorSpaceExtendedLinearDisplayP3";
inline constexpr const char* kLXColorSpaceDisplayP3_PQ = "kLXColorSpaceDisplayP3_PQ";
inline constexpr const char* kLXColorSpaceDisplayP3_HLG = "kLXColorSpaceDisplayP3_HLG";
inline constexpr const char* kLXColorSpaceITUR_709 = "kLXColorSpaceITUR_709";
inline constexpr const char* kLXColorSpaceITUR_709_PQ = "kLXColorSpaceITUR_709_PQ";
inline constexpr const char* kLXColorSpaceITUR_709_HLG = "kLXColorSpaceITUR_709_HLG";
inline constexpr const char* kLXColorSpaceITUR_2020 = "kLXColorSpaceITUR_2020";
inline constexpr const char* kLXColorSpaceExtendedITUR_2020 = "kLXColorSpaceExtendedITUR_2020";
inline constexpr const char* kLXColorSpaceLinearITUR_2020 = "kLXColorSpaceLinearITUR_2020";
inline constexpr const char* kLXColorSpaceExtendedLinearITUR_2020 = "kLXColorSpaceExtendedLinearITUR_2020";
inline constexpr const char* kLXColorSpaceITUR_2100_PQ = "kLXColorSpaceITUR_2100_PQ";
inline constexpr const char* kLXColorSpaceITUR_2100_HLG = "kLXColorSpaceITUR_2100_HLG";
inline constexpr const char* kLXColorSpaceAdobeRGB1998 = "kLXColorSpaceAdobeRGB1998";
inline constexpr const char* kLXColorSpaceGenericRGB = "kLXColorSpaceGenericRGB";
inline constexpr const char* kLXColorSpaceGenericRGBLinear = "kLXColorSpaceGenericRGBLinear";
inline constexpr const char* kLXColorSpaceGenericGray = "kLXColorSpaceGenericGray";
inline constexpr const char* kLXColorSpaceGenericGrayGamma2_2 = "kLXColorSpaceGenericGrayGamma2_2";
inline constexpr const char* kLXColorSpaceLinearGray = "kLXColorSpaceLinearGray";
inline constexpr const char* kLXColorSpaceExtendedLinearGray = "kLXColorSpaceExtendedLinearGray";

struct LXCalibratedGrayData {
  std::array<double, 3> whitePoint, blackPoint;
  double gamma;
};
struct LXCalibratedRGBData {
  std::array<double, 3> whitePoint, blackPoint, gamma;
  std::array<double, 9> matrix;  // XYZ of red, then of green, then of blue
};
struct LXLabData {
  std::array<double, 3> whitePoint, blackPoint;
  std::array<double, 4> range;  // minimum and maximum of a*, then of b*
};

class LXColorSpace : public BWObject {
  BW_CLASS(LXColorSpace)
  struct Definition;
  LXColorSpace();
  explicit LXColorSpace(std::unique_ptr<const Definition>);
  // Only for this layer, see Lattix/Color/ColorSpaceDefinition.h.
  const Definition& definition() const { return *definition_; }
  // The same as LXColorSpaceEqualToColorSpace.
  bool isEqual(const BWObject& other) const override;
  uint64_t hash() const override;
  std::string description() const override;

 protected:
  ~LXColorSpace() override;

 private:
  std::unique_ptr<const Definition> definition_;
};

// Returns one shared object for each name, so named spaces can be compared by their address.
Ref<LXColorSpace> LXColorSpaceCreateWithName(std::string_view name);
Ref<LXColorSpace> LXColorSpaceCreateDeviceGray();
Ref<LXColorSpace> LXColorSpaceCreateDeviceRGB();
Ref<LXColorSpace> LXColorSpaceCreateDeviceCMYK();
Ref<LXColorSpace> LXColorSpaceCreateCalibratedGray(const LXCalibratedGrayData&);
Ref<LXColorSpace> LXColorSpaceCreateCalibratedRGB(const LXCalibratedRGBData&);
Ref<LXColorSpace> LXColorSpaceCreateLab(const LXLabData&);
// `table` has the 8-bit components of the base space for each index from 0 to `last`, which is at most 255.
Ref<LXColorSpace> LXColorSpaceCreateIndexed(const Ref<LXColorSpace>& base, size_t last, std::span<const uint8_t> table);
Ref<LXColorSpace> LXColorSpaceCreateWithICCData(const Ref<BWData>& profile);
// The same primaries with linear values that aren't limited to 0 to 1. Nil if the space is neither gray nor RGB.
Ref<LXColorSpace> LXColorSpaceCreateExtendedLinearized(const Ref<LXColorSpace>&);
// Gray or RGB with the sRGB primaries and the green curve of the other space.
Ref<LXColorSpace> LXColorSpaceCreateWithCurveOf(const Ref<LXColorSpace>&, LXColorSpaceModel);
// The space as strings, numbers and data that can be stored. Named spaces are stored by name.
Ref<BWObject> LXColorSpaceCopyPropertyList(const Ref<LXColorSpace>&);
Ref<LXColorSpace> LXColorSpaceCreateWithPropertyList(const Ref<BWObject>&);

// For nil, these functions return Unknown, 0, false or an empty result.
LXColorSpaceType LXColorSpaceGetType(const Ref<LXColorSpace>&);  // -1 for nil
LXColorSpaceModel LXColorSpaceGetModel(const Ref<LXColorSpace>&);
size_t LXColorSpaceGetNumberOfComponents(const Ref<LXColorSpace>&);
std::string_view LXColorSpaceGetName(const Ref<LXColorSpace>&);  // empty for spaces without a name
Ref<BWData> LXColorSpaceCopyICCData(const Ref<LXColorSpace>&);   // nil unless the space is a named or ICC one
// Also creates an equivalent profile for calibrated spaces. For files, which can only contain profiles.
Ref<BWData> LXColorSpaceCopyEquivalentICCData(const Ref<LXColorSpace>&);
std::string LXColorSpaceCopyICCProfileDescription(const Ref<LXColorSpace>&);
// These return null for spaces of another type.
const LXCalibratedGrayData* LXColorSpaceGetCalibratedGrayData(const Ref<LXColorSpace>&);
const LXCalibratedRGBData* LXColorSpaceGetCalibratedRGBData(const Ref<LXColorSpace>&);
const LXLabData* LXColorSpaceGetLabData(const Ref<LXColorSpace>&);
Ref<LXColorSpace> LXColorSpaceGetBaseColorSpace(const Ref<LXColorSpace>&);     // nil unless the space is indexed
std::span<const uint8_t> LXColorSpaceGetColorTable(const Ref<LXColorSpace>&);  // empty unless the space is indexed
bool LXColorSpaceEqualToColorSpace(const Ref<LXColorSpace>&, const Ref<LXColorSpace>&);  // true for two nils
bool LXColorSpaceSupportsOutput(const Ref<LXColorSpace>&);
bool LXColorSpaceIsHDR(const Ref<LXColorSpace>&);  // PQ or HLG
bool LXColorSpaceIsPQBased(const Ref<LXColorSpace>&);
bool LXColorSpaceIsHLGBased(const Ref<LXColorSpace>&);
bool LXColorSpaceUsesExtendedRange(const Ref<LXColorSpace>&);
// Whether the space describes its own tone mapping. Always false here, so callers use their own.
bool LXColorSpaceContainsFlexGTCInfo(const Ref<LXColorSpace>&);
