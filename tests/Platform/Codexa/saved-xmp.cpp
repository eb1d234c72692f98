// XMP is copied to the new file as far as it is still correct.
#include "saved-again.h"

TEST(SavingAgain, DescriptionsOfTheOldFilesPagesAreRemoved) {
  // Saves a TIFF file with this description and returns the one that is read from it. An empty
  // result means that it was left out.
  const auto again = [](const char* description) {
    const auto tiff = BWDictionary::of({{"ImageDescription", description}});
    const auto back =
        savedAgain(kLXImageTypeTIFF, BWDictionary::of({{kLXImagePropertyTIFFDictionary, tiff}}), picture());
    return (*as<BWDictionary>((*back)[kLXImagePropertyTIFFDictionary]))["ImageDescription"]->description();
  };
  EXPECT_EQ(again("A shape in the fog"), "A shape in the fog");
  // These tell other programs how the pages or dimensions of the old file are arranged, which may
  // be wrong for the new one. The sentence above also has the word "shape", so a single word isn't
  // enough to remove a caption.
  for (const char* layout :
       {"{\"shape\": [40, 120]}", "ImageJ=1.54f\nimages=3", "<?xml version=\"1.0\"?><OME xmlns=\"\">"})
    EXPECT_EQ(again(layout), "");
}

TEST(SavingAgain, APropertyThatXMPCantStoreDoesntRemoveOthers) {
  // XML can't contain the character 1, and a name in XML can't have a space. Only the third value
  // can be written as it is.
  const Ref<BWDictionary> properties = {
      {kLXImagePropertyMetadata, LXImageMetadataCreateWithValues(
                                     kDublinCore, "dc", {{"title", "a\x01"}, {"two words", "b"}, {"rights", "mine"}})}};
  for (const char* type : kTypes) EXPECT_EQ(textAt(savedAgain(type, properties, picture()), "dc:rights"), "mine");
}

TEST(SavingAgain, KeepsCopiesOfTagsInXMPUntilTheTagsChange) {
  // Makes a simple text tag of XMP, as other programs write them next to the real tags.
  const auto tag = [](std::string_view space, const char* name, const char* text) {
    return make<Tag>(
        Tag::Content{std::string(space), space == kLXExifSpace ? "exif" : "tiff", name, Tag::Kind::Text, text});
  };
  const auto properties = propertiesOfPhoto(false);
  properties->set(kLXImagePropertyMetadata,
                  make<LXImageMetadata>(Tag::Children{
                      tag(kLXExifSpace, "ExposureTime", "1/60"), tag(kLXExifSpace, "GPSLatitude", "52,30N"),
                      tag(kLXExifSpace, "LensFreeText", "soft"), tag(kLXTIFFSpace, "Make", "Me"),
                      tag(kLXNewerExifSpace, "LensModel", "50 mm"), tag(kLXTIFFSpace, "ImageWidth", "16"),
                      tag(kLXTIFFSpace, "Compression", "1")}));
  // Saves the photo as PNG with the current properties and lists the names of the XMP tags that
  // are left, in their order.
  const auto names = [&](const Ref<LXImage>& image) {
    std::string all;
    const auto again = savedAgain(kLXImageTypePNG, properties, image);
    for (auto& t : as<LXImageMetadata>((*again)[kLXImagePropertyMetadata])->tags()) all += t->name() + " ";
    return all;
  };
  // Only Compression is missing, although nothing was changed yet: it tells how the old file
  // stored its pixels.
  EXPECT_EQ(names(picture()), "ExposureTime GPSLatitude LensFreeText Make LensModel ImageWidth ");
  as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary])->set("ExposureTime", 2);
  as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary])->set("LensModel", "35 mm");
  // The two changed tags lose their copies, and the smaller picture makes the old ImageWidth
  // wrong. GPSLatitude stays, because the change was in the Exif dictionary and not in the one for
  // GPS. LensFreeText and Make weren't touched.
  EXPECT_EQ(names(picture(8)), "GPSLatitude LensFreeText Make ");
  // XMP has the number and its direction in one text, "52,30N", so a change of the direction alone
  // makes the copy wrong.
  as<BWDictionary>((*properties)[kLXImagePropertyGPSDictionary])->set("LatitudeRef", "S");
  EXPECT_EQ(names(picture(8)), "LensFreeText Make ");
}

// For example, a photo for print is converted for the web.
TEST(SavingAgain, XMPDescribesTheColorsOfTheNewFile) {
  // Saves a picture in the given color space, with XMP that makes claims about its colors, and
  // returns the names of the tags that are left. City has nothing to do with colors and must stay
  // in each case.
  const auto told = [](const char* space, const char* mode, const char* profile) {
    const auto xmp = LXImageMetadataCreateWithValues("http://ns.adobe.com/photoshop/1.0/", "photoshop",
                                                     {{"ColorMode", mode}, {"ICCProfile", profile}, {"City", "Ulm"}});
    const auto again = savedAgain(kLXImageTypeJPEG, {{kLXImagePropertyMetadata, xmp}}, picture(16, space));
    std::string all;
    for (auto& t : as<LXImageMetadata>((*again)[kLXImagePropertyMetadata])->tags()) all += t->name() + " ";
    return all;
  };
  EXPECT_EQ(told(kLXColorSpaceAdobeRGB1998, "3", "Adobe RGB (1998)"), "ColorMode ICCProfile City ");
  // The old profile's name is wrong now, but the mode is still right, since both color spaces are
  // RGB.
  EXPECT_EQ(told(kLXColorSpaceSRGB, "3", "Adobe RGB (1998)"), "ColorMode City ");
  EXPECT_EQ(told(kLXColorSpaceSRGB, "4", "Coated FOGRA39"), "City ");
}

// Some programs use the orientation in XMP if there is no tag for it.
TEST(SavingAgain, TheOrientationInXMPNeverContradictsTheTags) {
  const auto orientation =
      make<Tag>(Tag::Content{std::string(kLXTIFFSpace), "tiff", "Orientation", Tag::Kind::Text, "6"});
  // 0 stands for properties without an orientation, while XMP says 6 each time.
  for (const int told : {0, 1, 6}) {
    const Ref<BWDictionary> properties = {
        {kLXImagePropertyMetadata, make<LXImageMetadata>(Tag::Children{orientation})}};
    if (told) properties->set(kLXImagePropertyOrientation, told);
    for (const char* type : {kLXImageTypeJPEG, kLXImageTypePNG, kLXImageTypeTIFF}) {
      const auto again = savedAgain(type, properties, picture());
      // The orientation is the only tag in this XMP, so without it the new file has no XMP at all.
      // It may stay only if the properties say 6 too. Without a tag, a program that falls back to
      // XMP would rotate the picture.
      EXPECT_EQ(static_cast<bool>((*again)[kLXImagePropertyMetadata]), told == 6) << type << told;
    }
  }
}

TEST(SavingAgain, LongXMPIsContinuedInFurtherSegments) {
  Tag::Children tags;
  // A JPEG segment holds less than 64 KB. The 299 short values have about 120,000 characters
  // together, and Part7 alone is too long for two segments, so both many tags and a single value
  // have to be split.
  for (int i = 0; i < 300; i++)
    tags.push_back(make<Tag>(Tag::Content{"http://h/", "h", bwFormat("Part%d", i), Tag::Kind::Text,
                                          std::string(i == 7 ? 150'000 : 400, 'x')}));
  const Ref<BWDictionary> properties = {{kLXImagePropertyMetadata, make<LXImageMetadata>(tags)}};
  const auto again = savedAgain(kLXImageTypeJPEG, properties, picture());
  EXPECT_EQ(as<LXImageMetadata>((*again)[kLXImagePropertyMetadata])->tags().size(), tags.size());
  // The number of tags wouldn't show that a long value was cut.
  EXPECT_EQ(textAt(again, "h:Part7").size(), 150'000u);
}

TEST(SavingAgain, DamagedXMPIsKeptUntilThePhotoIsChanged) {
  const auto added = LXImageMetadataCreateWithValues(kDublinCore, "dc", {{"title", "new"}});
  // The short text fits into one JPEG segment, the long one doesn't.
  for (const size_t length : {200, 200'000})
    for (const char* type : kTypes) {
      // The record and the properties share one empty metadata object and the size is that of the
      // picture, so nothing counts as changed yet.
      const auto record = make<LXFileRecord>();
      record->xmp = make<LXImageMetadata>();
      record->width = record->height = 16;
      // Neither element is closed, and the padding below has no tags, so this isn't complete XML
      // at either length.
      const std::string_view start = "<x:xmpmeta><dc:title>Cut off";
      record->unreadXMP.assign(start.begin(), start.end());
      record->unreadXMP.resize(length, '!');
      const Ref<BWDictionary> properties = {{kLXImagePropertyFileRecord, record},
                                            {kLXImagePropertyMetadata, record->xmp}};
      // The second time, the properties are those read from a file, not the ones put together
      // above.
      const auto again = savedAgain(type, savedAgain(type, properties, picture()), picture());
      EXPECT_EQ(recordOf(again).unreadXMP, record->unreadXMP) << type << length;
      // Saves with a picture of this size and tells whether the damaged text is still in the file.
      // A file that gives no record counts as not kept.
      const auto isKept = [&](const Ref<BWDictionary>& now, size_t side) {
        const auto saved = as<LXFileRecord>((*savedAgain(type, now, picture(side)))[kLXImagePropertyFileRecord]);
        return saved && !saved->unreadXMP.empty();
      };
      // A picture of another size is a change, even with the same metadata.
      EXPECT_FALSE(isKept(again, 12)) << type;
      // New metadata takes the place of the damaged text and has to be readable in the new file.
      again->set(kLXImagePropertyMetadata, added);
      EXPECT_EQ(textAt(savedAgain(type, again, picture()), "dc:title"), "new") << type;
      // The size is that of the record again, so only the removal of the metadata can be the
      // reason here.
      again->set(kLXImagePropertyMetadata, nullptr);
      EXPECT_FALSE(isKept(again, 16)) << type;
    }
}
