// What an image file tells about its picture in XMP: properties, each with a namespace, a name and a value.
#pragma once
#include <vector>

#include "Basework/Array.h"
#include "Basework/Data.h"
#include "Basework/String.h"

// One property, element of an array, or field of a structure.
class LXImageMetadataTag : public BWObject {
  BW_CLASS(LXImageMetadataTag)
  enum class Kind { Text, Sequence, Bag, Alternatives, Structure };
  using Children = std::vector<Ref<LXImageMetadataTag>>;
  struct Content {
    // URI and prefix of the namespace, which array elements don't need. The strings are shared, because a long edit
    // history repeats them in every entry.
    Ref<BWString> space{}, prefix{}, name{};
    Kind kind = Kind::Text;
    std::string text{};
    Children children{};       // elements or fields
    Ref<BWString> language{};  // of the text, as "en-GB"; none when it isn't told
  };
  LXImageMetadataTag() = default;
  explicit LXImageMetadataTag(Content c) : content_(std::move(c)) {}

  const std::string& space() const { return content_.space->str(); }
  const std::string& prefix() const { return content_.prefix->str(); }
  const std::string& name() const { return content_.name->str(); }
  Kind kind() const { return content_.kind; }
  bool isArray() const { return kind() != Kind::Text && kind() != Kind::Structure; }
  const std::string& text() const { return content_.text; }
  const Children& children() const { return content_.children; }
  const std::string& language() const { return content_.language->str(); }
  const Content& content() const { return content_; }
  std::string description() const override;

 private:
  Content content_;
};

class LXImageMetadata : public BWObject {
  BW_CLASS(LXImageMetadata)
  LXImageMetadata() = default;
  explicit LXImageMetadata(LXImageMetadataTag::Children tags) : tags_(std::move(tags)) {}
  LXImageMetadataTag::Children tags() const { return tags_; }  // a copy, so that loops over a temporary work
  std::string description() const override;
  void encodeWithCoder(BWCoder&) const override;  // as XMP
  bool initWithCoder(BWCoder&) override;

 private:
  LXImageMetadataTag::Children tags_;
};

// Nil when there is no XMP in the data, or it is damaged.
Ref<LXImageMetadata> LXImageMetadataCreateFromXMPData(std::span<const uint8_t> xmp);
// Writes XMP. Nil if a name or a text can't be written in it.
Ref<BWData> LXImageMetadataCreateXMPData(const Ref<LXImageMetadata>&);
// The tag at a path such as "crs:CropAngle" or "hdr:Channels[1].Gamma"; nil when there is none.
Ref<LXImageMetadataTag> LXImageMetadataCopyTagWithPath(const Ref<LXImageMetadata>&, std::string_view path);
// Returns a copy that contains this tag, in place of any with the same namespace and name.
Ref<LXImageMetadata> LXImageMetadataCreateWithTag(const Ref<LXImageMetadata>&, const Ref<LXImageMetadataTag>&);
// Creates properties of one namespace from pairs of path and text: {"Version", "1"}, {"Channels[0].Gamma", "2.2"}. In
// the face regions of the Metadata Working Group, areas and dimensions get the standard's own namespaces.
Ref<LXImageMetadata> LXImageMetadataCreateWithValues(std::string_view space, std::string_view prefix,
                                                     const std::vector<std::pair<std::string, std::string>>& values);
