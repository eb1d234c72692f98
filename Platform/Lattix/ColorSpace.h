// Colour spaces: device, calibrated, Lab, indexed, ICC and named ones. They never change once made. Functions that make
// one give nil when the parameters or the data are not usable.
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
  ICC = 6,  // named spaces too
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
  std::array<double, 9> matrix;  // XYZ of red, of green, of blue
};
struct LXLabData {
  std::array<double, 3> whitePoint, blackPoint;
  std::array<double, 4> range;  // a from, to; b from, to
};

class LXColorSpace : public BWObject {
  BW_CLASS(LXColorSpace)
  struct Definition;
  LXColorSpace();
  explicit LXColorSpace(std::unique_ptr<const Definition>);
  const Definition& definition() const { return *definition_; }  // for this layer: Lattix/ColorSpaceDefinition.h
  // As LXColorSpaceEqualToColorSpace.
  bool isEqual(const BWObject& other) const override;
  uint64_t hash() const override;
  std::string description() const override;

 protected:
  ~LXColorSpace() override;

 private:
  std::unique_ptr<const Definition> definition_;
};

// One shared object for each name, so that named spaces can be compared by identity.
Ref<LXColorSpace> LXColorSpaceCreateWithName(std::string_view name);
Ref<LXColorSpace> LXColorSpaceCreateDeviceGray();
Ref<LXColorSpace> LXColorSpaceCreateDeviceRGB();
Ref<LXColorSpace> LXColorSpaceCreateDeviceCMYK();
Ref<LXColorSpace> LXColorSpaceCreateCalibratedGray(const LXCalibratedGrayData&);
Ref<LXColorSpace> LXColorSpaceCreateCalibratedRGB(const LXCalibratedRGBData&);
Ref<LXColorSpace> LXColorSpaceCreateLab(const LXLabData&);
// `table` holds 8-bit components of the base space for each index from 0 to `last`, which is 255 at most.
Ref<LXColorSpace> LXColorSpaceCreateIndexed(const Ref<LXColorSpace>& base, size_t last, std::span<const uint8_t> table);
Ref<LXColorSpace> LXColorSpaceCreateWithICCData(const Ref<BWData>& profile);
// The same primaries with linear values of any size. Nil when the space is neither gray nor RGB.
Ref<LXColorSpace> LXColorSpaceCreateExtendedLinearized(const Ref<LXColorSpace>&);
// Gray or RGB with the curve of the other one's green; the primaries are those of sRGB.
Ref<LXColorSpace> LXColorSpaceCreateWithCurveOf(const Ref<LXColorSpace>&, LXColorSpaceModel);
// A form of texts, numbers and data that can be stored and read back: a name stays a name.
Ref<BWObject> LXColorSpaceCopyPropertyList(const Ref<LXColorSpace>&);
Ref<LXColorSpace> LXColorSpaceCreateWithPropertyList(const Ref<BWObject>&);

// No space at all answers Unknown, 0, false or nothing.
LXColorSpaceType LXColorSpaceGetType(const Ref<LXColorSpace>&);  // -1 for none
LXColorSpaceModel LXColorSpaceGetModel(const Ref<LXColorSpace>&);
size_t LXColorSpaceGetNumberOfComponents(const Ref<LXColorSpace>&);
std::string_view LXColorSpaceGetName(const Ref<LXColorSpace>&);  // empty unless made by name
Ref<BWData> LXColorSpaceCopyICCData(const Ref<LXColorSpace>&);   // of named and ICC spaces
// That, or for a calibrated space a profile of the same colours: for files, which know no other description.
Ref<BWData> LXColorSpaceCopyEquivalentICCData(const Ref<LXColorSpace>&);
std::string LXColorSpaceCopyICCProfileDescription(const Ref<LXColorSpace>&);
const LXCalibratedGrayData* LXColorSpaceGetCalibratedGrayData(
    const Ref<LXColorSpace>&);                                                          // null when not calibrated gray
const LXCalibratedRGBData* LXColorSpaceGetCalibratedRGBData(const Ref<LXColorSpace>&);  // null when not calibrated RGB
const LXLabData* LXColorSpaceGetLabData(const Ref<LXColorSpace>&);                      // null when not Lab
Ref<LXColorSpace> LXColorSpaceGetBaseColorSpace(const Ref<LXColorSpace>&);              // of indexed spaces
std::span<const uint8_t> LXColorSpaceGetColorTable(const Ref<LXColorSpace>&);           // of indexed spaces
bool LXColorSpaceEqualToColorSpace(const Ref<LXColorSpace>&, const Ref<LXColorSpace>&);  // two nils are equal
bool LXColorSpaceSupportsOutput(const Ref<LXColorSpace>&);
bool LXColorSpaceIsHDR(const Ref<LXColorSpace>&);  // PQ or HLG
bool LXColorSpaceIsPQBased(const Ref<LXColorSpace>&);
bool LXColorSpaceIsHLGBased(const Ref<LXColorSpace>&);
bool LXColorSpaceUsesExtendedRange(const Ref<LXColorSpace>&);
// Whether the space describes its own tone mapping; none does here, and callers then use their own.
bool LXColorSpaceContainsFlexGTCInfo(const Ref<LXColorSpace>&);
