// Filters keep their settings in images as metadata properties. These make single properties from plain values, and
// read plain values from an array of properties.
#pragma once
#include <optional>

#include "Codexa/Metadata.h"

// Namespace and prefix for the adjustments that filters make.
inline constexpr std::string_view kAdjustmentSpace = "http://ns.velorin.org/adjustment-settings/1.0/";
inline constexpr std::string_view kAdjustmentPrefix = "vuz";
// Namespace and prefix for developed raw photos, which other programs read as well.
inline constexpr std::string_view kCameraRawSpace = "http://ns.velorin.org/camera-raw-settings/1.0/";
inline constexpr std::string_view kCameraRawPrefix = "crs";

// The URI of a property's namespace, that namespace's prefix, and the property's name.
struct MetadataName {
  std::string_view space, prefix, name;
};
Ref<LXImageMetadataTag> metadataPropertyWithBool(const MetadataName&, bool);
// Six significant digits.
Ref<LXImageMetadataTag> metadataPropertyWithDouble(const MetadataName&, double);
Ref<LXImageMetadataTag> metadataPropertyWithString(const MetadataName&, const Ref<BWString>&);  // nil for a nil string
Ref<LXImageMetadataTag> metadataPropertyWithArray(const MetadataName&, const Ref<BWArray>&);
// Turns each dictionary of the array into a structure with fields in that namespace.
Ref<LXImageMetadataTag> metadataPropertyWithArrayOfStructs(const MetadataName&, std::string_view fieldSpace,
                                                           std::string_view fieldPrefix, const Ref<BWArray>&);

// No value, or nil, if the property is missing.
std::optional<bool> metadataPropertyArrayGetBool(const Ref<BWArray>&, std::string_view space, std::string_view name);
std::optional<double> metadataPropertyArrayGetDouble(const Ref<BWArray>&, std::string_view space,
                                                     std::string_view name);
Ref<BWString> metadataPropertyArrayGetString(const Ref<BWArray>&, std::string_view space, std::string_view name);
// These return an empty array if the property is no array.
Ref<BWArray> metadataPropertyArrayGetArrayOfStrings(const Ref<BWArray>&, std::string_view space, std::string_view name);
// A dictionary for each structure, with its fields in `fieldSpace`. Fields without a space character are numbers.
Ref<BWArray> metadataPropertyArrayGetArrayOfStructs(const Ref<BWArray>&, std::string_view space,
                                                    std::string_view fieldSpace, std::string_view name);
