// A portrait carries its tuning in the metadata of its disparity: the tag "RenderingParameters" is a blob in Base64. It
// starts with "REND", its version and its size.
#pragma once
#include <array>
#include <optional>

#include "Codexa/Metadata.h"
#include "Velorin/VLImage.h"

// The bytes of a blob with a valid header.
using KipDepthBlurEffectRenderingParametersV1 = std::array<uint8_t, 48>;
// The short form has 112 bytes, followed by zeroes.
using KipDepthBlurEffectRenderingParametersV2 = std::array<uint8_t, 320>;
using KipDepthBlurEffectRenderingParametersV3 = std::array<uint8_t, 472>;

enum BlobStatus : int32_t { kBlobParsed, kBlobTooSmall, kBlobWithoutMarker, kBlobOfWrongVersion, kBlobOfWrongSize };
BlobStatus KipDepthBlurEffectRenderingParametersV1FromHXData(const Ref<BWData>&,
                                                             KipDepthBlurEffectRenderingParametersV1&);
BlobStatus KipDepthBlurEffectRenderingParametersV2FromHXData(const Ref<BWData>&,
                                                             KipDepthBlurEffectRenderingParametersV2&,
                                                             bool& isFullForm);
BlobStatus KipDepthBlurEffectRenderingParametersV3FromHXData(const Ref<BWData>&,
                                                             KipDepthBlurEffectRenderingParametersV3&);

std::optional<uint32_t> versionOfBlob(const Ref<BWData>&);  // empty if the header is incomplete
// Reads the tuning of a blob of version 1, 2 or 3. For any other, returns nil and a status that says why.
Ref<BWDictionary> unpackedTuning(const Ref<BWData>&, BlobStatus* = nullptr);
// Nil unless the tuning states version 1, 2 or 3. Missing values are stored as 0.
Ref<BWData> packedTuning(const Ref<BWDictionary>&);
// Returns a blob with only a header, from which the portrait bundle reads the version. Nil for versions that the bundle
// doesn't render.
Ref<BWData> headerForBundle(int version);

Ref<BWData> getRenderingParametersFromLXImageMetadata(const Ref<LXImageMetadata>&);
Ref<LXImageMetadata> withRenderingParameters(const Ref<LXImageMetadata>&, const Ref<BWData>& blob);

Ref<LXImageMetadata> metadataFromValue(const Ref<BWObject>&);  // accepts metadata, or XMP as text or data
Ref<LXImageMetadata> metadataFromImage(const Ref<VLImage>&);
// Returns a dictionary as it is. For metadata, returns the tuning in their blob, or only the version if the blob is for
// the portrait bundle, or {"Version": 0} if no blob can be used.
Ref<BWDictionary> tuningParametersFromMetaData(const Ref<BWObject>& metadataOrTuning);
Ref<BWDictionary> tuningParametersFromImage(const Ref<VLImage>&);  // empty without metadata

// The settings of a filter, from its "inputAuxDataMetadata" or else from a map's own metadata. An application's
// dictionary is completed. Metadata that store no parameters give the empty tuning, which is of version 1.
struct RenderingSettings {
  RenderingSettings(const Ref<BWObject>& auxDataMetadata, const Ref<VLImage>& map);
  Ref<LXImageMetadata> metadata;  // may be nil
  Ref<BWDictionary> tuning;
};
