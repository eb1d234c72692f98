// A portrait carries its tuning in the metadata of its disparity: the tag "RenderingParameters" is a blob in Base64. It
// starts with "REND", its version and its size.
#pragma once
#include <array>
#include <optional>

#include "Codexa/Metadata.h"
#include "Velorin/VLImage.h"

// The bytes of a blob whose header is sound.
using KipDepthBlurEffectRenderingParametersV1 = std::array<uint8_t, 48>;
using KipDepthBlurEffectRenderingParametersV2 = std::array<uint8_t, 320>;  // or 112 of them and zeroes: the short form
using KipDepthBlurEffectRenderingParametersV3 = std::array<uint8_t, 472>;

enum BlobStatus : int32_t { kBlobParsed, kBlobTooSmall, kBlobWithoutMarker, kBlobOfWrongVersion, kBlobOfWrongSize };
BlobStatus KipDepthBlurEffectRenderingParametersV1FromHXData(const Ref<BWData>&,
                                                             KipDepthBlurEffectRenderingParametersV1&);
BlobStatus KipDepthBlurEffectRenderingParametersV2FromHXData(const Ref<BWData>&,
                                                             KipDepthBlurEffectRenderingParametersV2&,
                                                             bool& isFullForm);
BlobStatus KipDepthBlurEffectRenderingParametersV3FromHXData(const Ref<BWData>&,
                                                             KipDepthBlurEffectRenderingParametersV3&);

std::optional<uint32_t> versionOfBlob(const Ref<BWData>&);  // none without a whole header
// Of a blob of version 1, 2 or 3; nil, and a status that says why, for any other.
Ref<BWDictionary> unpackedTuning(const Ref<BWData>&, BlobStatus* = nullptr);
// Nil unless the tuning states version 1, 2 or 3. What it lacks is stored as 0.
Ref<BWData> packedTuning(const Ref<BWDictionary>&);
// The portrait bundle is told its version by a blob, if only by the header of one. Nil for a version that it doesn't
// render.
Ref<BWData> headerForBundle(int version);

Ref<BWData> getRenderingParametersFromLXImageMetadata(const Ref<LXImageMetadata>&);
Ref<LXImageMetadata> withRenderingParameters(const Ref<LXImageMetadata>&, const Ref<BWData>& blob);

Ref<LXImageMetadata> metadataFromValue(const Ref<BWObject>&);  // metadata, or XMP as text or data
Ref<LXImageMetadata> metadataFromImage(const Ref<VLImage>&);
// A dictionary as it is. {"Version": 0} for metadata without a blob that can be used, and only the version for a blob
// of the portrait bundle.
Ref<BWDictionary> tuningParametersFromMetaData(const Ref<BWObject>& metadataOrTuning);
Ref<BWDictionary> tuningParametersFromImage(const Ref<VLImage>&);  // empty without metadata

// What a filter renders with, from its "inputAuxDataMetadata" or else from a map's own metadata. A client's dictionary
// is completed; metadata that store no parameters give the empty tuning, which is of version 1.
struct RenderingSettings {
  RenderingSettings(const Ref<BWObject>& auxDataMetadata, const Ref<VLImage>& map);
  Ref<LXImageMetadata> metadata;  // may be nil
  Ref<BWDictionary> tuning;
};
