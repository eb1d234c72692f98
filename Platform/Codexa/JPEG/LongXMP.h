// ExtendedXMP, for XMP that is too long for one segment of a JPEG file. The first segment refers to the continuation by
// its digest, and the continuation takes as many segments as it needs. Internal to Codexa.
#pragma once
#include "Codexa/Metadata.h"

inline constexpr std::string_view kLXXMPContinuationSignature{"http://ns.adobe.com/xmp/extension/\0", 35};

class LXXMPContinuations {
 public:
  void add(std::span<const uint8_t> segment);  // `segment` begins after the signature
  // Returns the continuation of this XMP; empty if it has none, or if a part of that is missing.
  std::vector<uint8_t> of(std::span<const uint8_t> xmp) const;

 private:
  std::vector<std::span<const uint8_t>> segments_;
};

struct LXLongXMP {
  Ref<BWData> first;                           // fits into a segment together with the signature
  std::vector<std::vector<uint8_t>> segments;  // the continuation's segments, each with the signature
};
// Moves the longest tags to a continuation if necessary; the first `staying` ones stay. The first part
// is nil if even those don't fit.
LXLongXMP LXDivideXMP(const LXImageMetadataTag::Children&, size_t staying, size_t mostBytes);
// Writes the tags into the first part, and XMP that couldn't be parsed into the continuation. The first
// part is nil if the tags don't fit.
LXLongXMP LXContinueXMP(const LXImageMetadataTag::Children&, const Ref<BWData>& unread, size_t mostBytes);
// Joins the tags of both parts, without the reference to the continuation.
Ref<LXImageMetadata> LXMetadataWithContinuation(const Ref<LXImageMetadata>&, const Ref<LXImageMetadata>& continuation);
