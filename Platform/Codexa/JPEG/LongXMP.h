// XMP that is too long for one segment of a JPEG file. The first names its continuation by a digest, and that stands in
// as many segments as it needs. For this layer.
#pragma once
#include "Codexa/Metadata.h"

inline constexpr std::string_view kLXXMPContinuationSignature{"http://ns.adobe.com/xmp/extension/\0", 35};

class LXXMPContinuations {
 public:
  void add(std::span<const uint8_t> segment);  // without its signature
  // Empty when the XMP names none, or it isn't whole.
  std::vector<uint8_t> of(std::span<const uint8_t> xmp) const;

 private:
  std::vector<std::span<const uint8_t>> segments_;
};

struct LXLongXMP {
  Ref<BWData> first;                           // as long as a segment may be, less its signature
  std::vector<std::vector<uint8_t>> segments;  // of the continuation, with their signature
};
// The first tags, so many, stay in the first part. Nil there when even that has no room.
LXLongXMP LXDivideXMP(const LXImageMetadataTag::Children&, size_t staying, size_t mostBytes);
// The tags, and behind them XMP that couldn't be read. Nil where the former have no room in the first part.
LXLongXMP LXContinueXMP(const LXImageMetadataTag::Children&, const Ref<BWData>& unread, size_t mostBytes);
// Tags of both parts together, without the name of the second.
Ref<LXImageMetadata> LXMetadataWithContinuation(const Ref<LXImageMetadata>&, const Ref<LXImageMetadata>& continuation);
