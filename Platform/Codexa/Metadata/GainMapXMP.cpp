/*
 * Translates gain map metadata between the "hdrgm" properties that other programs use and the
 * "HDRToneMap" tags, and builds the properties that announce a gain map in a JPEG file. Both
 * directions go through kFields, which pairs the names and tells which of them depend on whether
 * the base image is the HDR one. They return nil if a mandatory value is missing, and otherwise
 * new metadata in which the tags of one form replace those of the other, while unrelated tags
 * stay.
 */
#include "Codexa/Metadata/GainMapXMP.h"

#include <algorithm>

#include "Basework/Format.h"

namespace {

using Tag = LXImageMetadataTag;
using Values = std::vector<std::pair<std::string, std::string>>;
constexpr const char* kCommonPrefix = "hdrgm";
constexpr size_t kChannels = 3;

// The "hdrgm" properties of other programs are named after the SDR and the HDR image, "HDRToneMap" tags after the base
// image, which is the stored one, and the alternate image.
struct Field {
  // Offsets and headrooms change sides with a bright base: HDRCapacityMax is then the
  // BaseHeadroom, otherwise the AlternateHeadroom. The gains and gamma keep their names.
  const char *common, *own, *ownWithBrightBase;
  const char* standard;  // the default value; empty for mandatory fields
  bool ofEachChannel;
  const char* ownName(bool brightBase) const { return brightBase ? ownWithBrightBase : own; }
};
constexpr Field kFields[] = {
    {"GainMapMin", "GainMapMin", "GainMapMin", "0", true},
    {"GainMapMax", "GainMapMax", "GainMapMax", "", true},
    {"Gamma", "Gamma", "Gamma", "1", true},
    {"OffsetSDR", "BaseOffset", "AlternateOffset", "0.015625", true},
    {"OffsetHDR", "AlternateOffset", "BaseOffset", "0.015625", true},
    {"HDRCapacityMin", "BaseHeadroom", "AlternateHeadroom", "0", false},
    {"HDRCapacityMax", "AlternateHeadroom", "BaseHeadroom", "", false},
};

std::string ownPath(const Field& f, bool brightBase, size_t channel) {
  return f.ofEachChannel ? bwFormat("ChannelMetadata[%zu].%s", channel, f.ownName(brightBase)) : f.ownName(brightBase);
}

// Returns the metadata with `values` as the only tags of the namespace `space`, and without the tags for which
// `isReplaced` returns true.
template <class Replaced>
Ref<LXImageMetadata> translated(const LXImageMetadata& from, Replaced isReplaced, std::string_view space,
                                const char* prefix, const Values& values) {
  // Tags already in the target namespace are left out as well, so that old values don't stand
  // beside the new ones.
  Tag::Children tags = LXImageMetadataCreateWithValues(space, prefix, values)->tags();
  for (const auto& tag : from.tags())
    if (!isReplaced(*tag) && tag->space() != space) tags.push_back(tag);
  return make<LXImageMetadata>(std::move(tags));
}

}  // namespace

Ref<LXImageMetadata> LXGainMapFromCommonForm(const Ref<LXImageMetadata>& metadata) {
  const auto isCommon = [](const Tag& tag) { return tag.space() == kLXGainMapSpace; };
  const auto common = [&](std::string_view name) -> Ref<Tag> {
    const auto& tags = metadata->tags();
    const auto found = std::ranges::find_if(tags, [&](auto& t) { return isCommon(*t) && t->name() == name; });
    return found == tags.end() ? nullptr : *found;
  };
  if (!common("Version")->text().starts_with('1')) return nullptr;
  const std::string bright = common("BaseRenditionIsHDR")->text();
  const bool brightBase = bright == "True" || bright == "true";
  // One property with a list is enough to make all fields of a channel come out three times, so
  // that the result has either one full channel or three.
  const bool several = std::ranges::any_of(kFields, [&](auto& f) { return common(f.common)->children().size() > 1; });
  Values values = {{"Version", "1"}, {"BaseColorIsWorkingColor", "True"}};
  for (const Field& f : kFields) {
    const Ref<Tag> tag = common(f.common);
    const Tag::Children& each = tag->children();
    for (size_t c = 0; c < (f.ofEachChannel && several ? kChannels : 1); c++) {
      // A single text counts for all channels, and a list that is too short is filled up with its
      // first item: {1, 2} becomes 1, 2, 1. A missing property gets the default, which is empty
      // for GainMapMax and HDRCapacityMax and so ends in nil.
      const std::string text = !tag ? f.standard : (each.empty() ? tag : each[c < each.size() ? c : 0])->text();
      if (text.empty()) return nullptr;
      values.emplace_back(ownPath(f, brightBase, c), text);
    }
  }
  return translated(*metadata, isCommon, kLXToneMapSpace, kLXToneMapPrefix, values);
}

Ref<LXImageMetadata> LXGainMapInCommonForm(const Ref<LXImageMetadata>& metadata) {
  const auto own = [&](const std::string& path) -> std::string {
    return LXImageMetadataCopyTagWithPath(metadata, bwFormat("%s:%s", kLXToneMapPrefix, path))->text();
  };
  // "hdrgm" properties can't say that the gains apply in another colour space than the main image's.
  if (own("Version") != "1" || own("BaseColorIsWorkingColor") != "True") return nullptr;
  // No tag says directly which image is the HDR one, so the larger headroom decides. A base of 2.3
  // and an alternate of 0 give a bright base, and HDRCapacityMin gets the 0; equal headrooms count
  // as an SDR base.
  const bool brightBase = bwDoubleFromText(own("BaseHeadroom")) > bwDoubleFromText(own("AlternateHeadroom"));
  Values values = {{"Version", "1.0"}, {"BaseRenditionIsHDR", brightBase ? "True" : "False"}};
  for (const Field& f : kFields) {
    std::vector<std::string> texts;
    for (size_t c = 0; c < kChannels; c++) {
      const std::string text = own(ownPath(f, brightBase, c));
      // Defaults aren't filled in here: the first channel must have each value. Further channels
      // fall back to the first, and a field that isn't per channel yields the same text three
      // times.
      if (text.empty() && c == 0) return nullptr;
      texts.push_back(text.empty() ? texts[0] : text);
    }
    // Equal texts are merged into one plain property; otherwise the three become items, such as
    // "GainMapMax[0]" to "GainMapMax[2]". The texts are compared, not the numbers, so "1" and
    // "1.0" stay separate.
    if (std::ranges::count(texts, texts[0]) == kChannels)
      values.emplace_back(f.common, texts[0]);
    else
      for (size_t c = 0; c < kChannels; c++) values.emplace_back(bwFormat("%s[%zu]", f.common, c), texts[c]);
  }
  const auto isOwn = [](const Tag& tag) { return tag.prefix() == kLXToneMapPrefix; };
  return translated(*metadata, isOwn, kLXGainMapSpace, kCommonPrefix, values);
}

// `length` is the gain map's size in bytes. It is written only in the second entry; the primary
// image comes first and gets no length.
Tag::Children LXGainMapAnnouncement(size_t length) {
  const auto container = [](const char* name, Tag::Kind kind, Tag::Children children) {
    return make<Tag>(Tag::Content{kLXContainerSpace, "Container", name, kind, "", std::move(children)});
  };
  const auto entry = [&](const Values& values) {
    const auto fields = LXImageMetadataCreateWithValues(kLXContainerItemSpace, "Item", values);
    // The items of the outer sequence carry its own name, "Directory". Each is a structure around
    // an "Item" structure, which holds the fields in their separate namespace.
    return container("Directory", Tag::Kind::Structure, {container("Item", Tag::Kind::Structure, fields->tags())});
  };
  return {LXImageMetadataCreateWithValues(kLXGainMapSpace, kCommonPrefix, {{"Version", "1.0"}})->tags()[0],
          container("Directory", Tag::Kind::Sequence,
                    {entry({{"Semantic", "Primary"}, {"Mime", "image/jpeg"}}),
                     entry({{"Semantic", "GainMap"}, {"Mime", "image/jpeg"}, {"Length", std::to_string(length)}})})};
}
