// The XMP by which cameras and other programs know a gain map in a JPEG file. Clients see the same values as
// "HDRToneMap" tags. Internal to Codexa.
#pragma once
#include "Codexa/Metadata.h"

inline constexpr std::string_view kLXToneMapSpace = "http://ns.velorin.org/hdr-tone-map/1.0/";
inline constexpr const char* kLXToneMapPrefix = "HDRToneMap";
inline constexpr std::string_view kLXGainMapSpace = "http://ns.adobe.com/hdr-gain-map/1.0/";
inline constexpr std::string_view kLXContainerSpace = "http://ns.google.com/photos/1.0/container/";
inline constexpr std::string_view kLXContainerItemSpace = "http://ns.google.com/photos/1.0/container/item/";

// Replace the "hdrgm" properties of other programs by "HDRToneMap" tags, and back. Nil if there are none to replace, or
// if a value is missing.
Ref<LXImageMetadata> LXGainMapFromCommonForm(const Ref<LXImageMetadata>&);
Ref<LXImageMetadata> LXGainMapInCommonForm(const Ref<LXImageMetadata>&);
// The XMP by which the main image announces a gain map of `length` bytes that follows it.
LXImageMetadataTag::Children LXGainMapAnnouncement(size_t length);
