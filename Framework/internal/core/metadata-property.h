// Filters keep their settings in images as metadata properties. These make single properties from plain values, and
// read plain values from an array of properties.
#pragma once
#include <optional>

#include "Codexa/Metadata.h"

// The namespace of the adjustments that filters make, and its prefix.
inline constexpr std::string_view kAdjustmentSpace = "http://ns.velorin.org/adjustment-settings/1.0/";
inline constexpr std::string_view kAdjustmentPrefix = "vuz";
// That of developed photographs, which other programs read too.
inline constexpr std::string_view kCameraRawSpace = "http://ns.velorin.org/camera-raw-settings/1.0/";
inline constexpr std::string_view kCameraRawPrefix = "crs";

// Where a property belongs: the address of its namespace, that namespace's prefix, and its name.
struct MetadataName {
  std::string_view space, prefix, name;
};
Ref<LXImageMetadataTag> metadataPropertyWithBool(const MetadataName&, bool);
Ref<LXImageMetadataTag> metadataPropertyWithDouble(const MetadataName&, double);                // six digits
Ref<LXImageMetadataTag> metadataPropertyWithString(const MetadataName&, const Ref<BWString>&);  // nil for nil
Ref<LXImageMetadataTag> metadataPropertyWithArray(const MetadataName&, const Ref<BWArray>&);
// Each dictionary of the array becomes a structure, whose fields belong to the field's namespace and prefix.
Ref<LXImageMetadataTag> metadataPropertyWithArrayOfStructs(const MetadataName&, std::string_view fieldSpace,
                                                           std::string_view fieldPrefix, const Ref<BWArray>&);

// Nothing when the property is missing.
std::optional<bool> metadataPropertyArrayGetBool(const Ref<BWArray>&, std::string_view space, std::string_view name);
std::optional<double> metadataPropertyArrayGetDouble(const Ref<BWArray>&, std::string_view space,
                                                     std::string_view name);
Ref<BWString> metadataPropertyArrayGetString(const Ref<BWArray>&, std::string_view space, std::string_view name);
// These two are empty when the property is no array.
Ref<BWArray> metadataPropertyArrayGetArrayOfStrings(const Ref<BWArray>&, std::string_view space, std::string_view name);
// A dictionary for each structure, with its fields in the given namespace. A field without a space in it is a number.
Ref<BWArray> metadataPropertyArrayGetArrayOfStructs(const Ref<BWArray>&, std::string_view space,
                                                    std::string_view fieldSpace, std::string_view name);
