/*
 * Writes properties of several kinds, turns them into an XMP packet, parses that again and reads
 * them back by namespace and name. The detour through the packet matters because XMP stores its
 * values as text, from which the getters have to recover the types.
 */
#include "core/metadata-property.h"

#include <gtest/gtest.h>

#include "Basework/Dictionary.h"

TEST(MetadataProperty, ReadsBackPlainValues) {
  const auto name = [](std::string_view n) { return MetadataName{"http://a/", "a", n}; };
  // The second structure is empty and has to keep its place in the array.
  const Ref<BWArray> repairs = BWArray::of(BWDictionary::of({{"size", 2.5}, {"center", "1 2"}}), BWDictionary::of({}));
  const auto written = BWArray::of(
      metadataPropertyWithBool(name("on"), true), metadataPropertyWithDouble(name("small"), 1e-7),
      metadataPropertyWithString(name("text"), "x y"), metadataPropertyWithArray(name("list"), BWArray::of("one", 2)),
      metadataPropertyWithArrayOfStructs(name("repairs"), "http://f/", "f", repairs));
  LXImageMetadataTag::Children tags;
  for (auto& property : *written) tags.push_back(as<LXImageMetadataTag>(property));
  const auto packet = LXImageMetadataCreateXMPData(make<LXImageMetadata>(std::move(tags)));
  const auto metadata = LXImageMetadataCreateFromXMPData(*packet);
  auto p = make<BWArray>();
  for (auto& tag : metadata->tags()) p->push_back(tag);

  const char* space = "http://a/";
  EXPECT_EQ(metadataPropertyArrayGetBool(p, space, "on"), true);
  EXPECT_EQ(metadataPropertyArrayGetDouble(p, space, "small"), 1e-7);
  EXPECT_EQ(metadataPropertyArrayGetString(p, space, "text")->str(), "x y");
  EXPECT_EQ(metadataPropertyArrayGetArrayOfStrings(p, space, "list")->description(), "(one, 2)");
  // A property that isn't an array gives an empty array, whereas a missing one gives null, as the
  // last line shows.
  EXPECT_EQ(metadataPropertyArrayGetArrayOfStrings(p, space, "text")->count(), 0u);
  const auto back = metadataPropertyArrayGetArrayOfStructs(p, space, "http://f/", "repairs");
  EXPECT_TRUE(back->isEqual(*repairs)) << back->description();

  // The name exists, but in another namespace.
  EXPECT_FALSE(metadataPropertyArrayGetBool(p, "http://b/", "on"));
  EXPECT_FALSE(metadataPropertyArrayGetDouble(p, space, "none"));
  EXPECT_FALSE(metadataPropertyArrayGetArrayOfStrings(p, space, "none"));
}
