// The XMP by which cameras and other programs know a gain map in a JPEG file. Clients see the same values as
// "HDRToneMap" tags. For this layer.
#pragma once
#include "Codexa/Metadata.h"

inline constexpr std::string_view kLXToneMapSpace = "http://ns.velorin.org/hdr-tone-map/1.0/";
inline constexpr const char* kLXToneMapPrefix = "HDRToneMap";
inline constexpr std::string_view kLXGainMapSpace = "http://ns.adobe.com/hdr-gain-map/1.0/";
inline constexpr std::string_view kLXContainerSpace = "http://ns.google.com/photos/1.0/container/";
inline constexpr std::string_view kLXContainerItemSpace = "http://ns.google.com/photos/1.0/container/item/";

// The map's metadata with one form in the place of the other. Nil when they don't have it, or lack a value.
Ref<LXImageMetadata> LXGainMapFromCommonForm(const Ref<LXImageMetadata>&);
Ref<LXImageMetadata> LXGainMapInCommonForm(const Ref<LXImageMetadata>&);
// What the main picture says of a map of so many bytes that stands right behind it.
LXImageMetadataTag::Children LXGainMapAnnouncement(size_t length);
