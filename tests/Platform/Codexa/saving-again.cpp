// What a file tells about its picture is told by every file that the picture is saved in afterwards.
#include <gtest/gtest.h>

#include "Codexa/DecodedPixels.h"
#include "Codexa/ImageDestination.h"
#include "Codexa/ImageSource.h"
#include "Codexa/JPEG/JPEGSegments.h"
#include "Codexa/JPEG/LongXMP.h"
#include "Codexa/Metadata/ExifProperties.h"
#include "Codexa/Metadata/FileRecord.h"
#include "Codexa/Metadata/PhotoResources.h"
#include "Codexa/Metadata/PressProperties.h"
#include "Codexa/StoredMetadata.h"

namespace {

using Tag = LXImageMetadataTag;
using Bytes = std::vector<uint8_t>;
constexpr const char* kTypes[] = {kLXImageTypeJPEG, kLXImageTypePNG, kLXImageTypeTIFF, kLXImageTypeHEIC};
constexpr uint16_t kTitle = 0x9C9B, kNameOfWhomItShows = 0xC6D2, kFocalPlane = 0xA20E, kUnknown = 0xA999,
                   kExposure = 0x829A;
constexpr size_t kNotePlace = 700;

Ref<LXImage> picture(size_t side = 16, const char* space = kLXColorSpaceSRGB) {
  const LXDecodedPixels pixels(side, side, {});
  for (size_t y = 0; y < side; y++) std::fill_n(pixels.row(y), pixels.rowBytes(), uint8_t{200});
  return pixels.image(LXColorSpaceCreateWithName(space));
}

Ref<BWData> fileOf(const char* type, const Ref<BWDictionary>& properties, const Ref<LXImage>& image) {
  const auto destination = LXImageDestinationCreate(type);
  LXImageDestinationAddImage(destination, image, properties);
  return LXImageDestinationFinalize(destination);
}
Ref<BWDictionary> savedAgain(const char* type, const Ref<BWDictionary>& properties, const Ref<LXImage>& image) {
  return LXImageSourceCopyPropertiesAtIndex(LXImageSourceCreateWithData(fileOf(type, properties, image)), 0);
}

void addSegment(Bytes& to, uint8_t marker, std::string_view signature, std::span<const uint8_t> bytes) {
  const size_t length = 2 + signature.size() + bytes.size();
  to.insert(to.end(), {0xFF, marker, static_cast<uint8_t>(length >> 8), static_cast<uint8_t>(length)});
  to.insert(to.end(), signature.begin(), signature.end());
  to.insert(to.end(), bytes.begin(), bytes.end());
}

// A note of a value that stands behind it, by its place in the whole block, in the block's byte order.
LXTagBlock cameraTags(bool bigEndian) {
  LXTagBlock block;
  block.bigEndian = bigEndian;
  block.notePlace = kNotePlace;
  block.main[0x010F] = {LXTagType::Text, {'M', 'e', 0}};
  block.main[kTitle] = {LXTagType::Byte, {'T', 0, 'i', 0, 0, 0}};
  block.main[kNameOfWhomItShows] = {LXTagType::Undefined, {'E', 'v', 'e', 0, 0, 0, 0, 0}};
  block.exif[kExposure] = {LXTagType::Rational, {10, 0, 0, 0, 88, 2, 0, 0}};  // 10/600, which has a shorter form
  block.exif[kFocalPlane] = {LXTagType::Rational, {1, 2, 0, 0, 7, 0, 0, 0}};
  block.exif[kUnknown] = {LXTagType::Short, {1, 2, 3, 4}};
  Bytes note(40);
  for (size_t i = 0; i < note.size(); i++) note[i] = static_cast<uint8_t>(i + 1);
  block.exif[kLXMakerNoteTag] = {LXTagType::Undefined, note};
  block.gps[0x0001] = {LXTagType::Text, {'N', 0}};
  block.gps[0x7777] = {LXTagType::Long, {1, 2, 3, 4}};
  block.interoperability[1] = {LXTagType::Text, {'R', '9', '8', 0}};
  return block;
}

Ref<BWDictionary> propertiesOfPhoto(const LXTagBlock& tags) {
  const auto destination = LXImageDestinationCreate(kLXImageTypeJPEG);
  LXImageDestinationAddImage(destination, picture(), nullptr);
  const auto plain = LXImageDestinationFinalize(destination);
  Bytes file{0xFF, 0xD8};
  addSegment(file, 0xE1, kLXExifSignature, LXWriteTags(tags));
  const Bytes record{0x1C, 2,    25,   0, 3,  's', 'e', 'a', 0x1C, 2,   120, 0,   4,   'c', 'a',
                     'f',  0xE9, 0x1C, 2, 55, 0,   8,   '2', '0',  '2', '6', '1', '2', '0', '0'};
  addSegment(file, 0xED, kLXResourcesSignature, LXResourcesWithPressRecord(record));
  file.insert(file.end(), plain->bytes() + 2, plain->bytes() + plain->length());
  return LXImageSourceCopyPropertiesAtIndex(LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size())),
                                            0);
}

Ref<BWDictionary> propertiesOfPhoto(bool bigEndian) { return propertiesOfPhoto(cameraTags(bigEndian)); }

const LXFileRecord& recordOf(const Ref<BWDictionary>& properties) {
  return *as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
}
std::string textAt(const Ref<BWDictionary>& properties, std::string_view path) {
  return LXImageMetadataCopyTagWithPath(as<LXImageMetadata>((*properties)[kLXImagePropertyMetadata]), path)->text();
}

// As if the photo's file had held it.
constexpr const char* kDublinCore = "http://purl.org/dc/elements/1.1/";
void setXMP(const Ref<BWDictionary>& properties, const std::vector<std::pair<std::string, std::string>>& values) {
  const auto metadata = LXImageMetadataCreateWithValues(kDublinCore, "dc", values);
  as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->xmp = metadata;
  properties->set(kLXImagePropertyMetadata, metadata);
}

}  // namespace

TEST(SavingAgain, KeepsTagsWithoutANameAndTheMakersNoteAtItsPlace) {
  for (const bool bigEndian : {false, true})
    for (const char* type : kTypes) {
      SCOPED_TRACE(type);
      const auto first = propertiesOfPhoto(bigEndian), again = savedAgain(type, first, picture());
      const LXTagBlock &before = recordOf(first).tags, &after = recordOf(again).tags;
      for (const uint16_t tag : {kExposure, kFocalPlane, kUnknown, kLXMakerNoteTag})
        EXPECT_EQ(after.exif.at(tag), before.exif.at(tag)) << tag;
      for (const uint16_t tag : {kTitle, kNameOfWhomItShows}) EXPECT_EQ(after.main.at(tag), before.main.at(tag)) << tag;
      EXPECT_EQ(after.gps, before.gps);
      EXPECT_EQ(after.interoperability, before.interoperability);
      EXPECT_EQ(after.notePlace, kNotePlace);
      EXPECT_EQ(after.bigEndian, bigEndian);
    }
}

// Cameras write no profile for it.
TEST(SavingAgain, AdobeRGBIsToldByTagsAlone) {
  for (const auto& [space, rule] : {std::pair{kLXColorSpaceAdobeRGB1998, "R03"}, {kLXColorSpaceGenericRGB, ""}})
    for (const char* type : {kLXImageTypeJPEG, kLXImageTypeTIFF, kLXImageTypeHEIC}) {
      SCOPED_TRACE(bwFormat("%s %s", space, type));
      const auto properties = propertiesOfPhoto(false);
      as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->tags.interoperability[1].bytes = {'R', '0', '3', 0};
      const auto destination = LXImageDestinationCreate(type);
      LXImageDestinationAddImage(destination, picture(16, space), properties);
      std::string file(LXImageDestinationFinalize(destination)->text());
      file[file.find("acsp")] = 'X';  // in the profile's header
      const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
      EXPECT_EQ(LXColorSpaceGetName(LXImageSourceCreateImageAtIndex(source, 0)->colorSpace()),
                *rule ? kLXColorSpaceAdobeRGB1998 : kLXColorSpaceSRGB);
      const auto tags = recordOf(LXImageSourceCopyPropertiesAtIndex(source, 0)).tags.interoperability;
      EXPECT_EQ(!tags.empty(), *rule != 0);
    }
}

// Many programs write profiles of their own.
TEST(SavingAgain, TagsTellOfTheColorsAndNotOfTheProfilesName) {
  for (const auto& [space, told, rule] : {std::tuple{kLXColorSpaceSRGB, 1, false},
                                          {kLXColorSpaceAdobeRGB1998, 65535, true},
                                          {kLXColorSpaceDisplayP3, 65535, false}}) {
    SCOPED_TRACE(space);
    std::string profile(LXColorSpaceCopyICCData(LXColorSpaceCreateWithName(space))->text());
    constexpr size_t kCreator = 80;
    profile[kCreator] = 'X';
    const auto own = LXColorSpaceCreateWithICCData(BWData::withBytes(profile.data(), profile.size()));
    EXPECT_EQ(LXColorSpaceGetName(own), "");
    const auto properties = propertiesOfPhoto(false);
    as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->tags.interoperability[1].bytes = {'R', '0', '3', 0};
    const auto tags = recordOf(savedAgain(kLXImageTypeJPEG, properties, LXDecodedPixels(16, 16, {}).image(own))).tags;
    EXPECT_EQ(tags.exif.at(0xA001).number(), told);
    EXPECT_EQ(!tags.interoperability.empty(), rule);
  }
}

TEST(SavingAgain, ChangesWhatWasChangedAndDropsWhatWasRemoved) {
  const auto properties = propertiesOfPhoto(true);
  const auto exif = as<BWDictionary>(as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary])->copy());
  exif->set("ExposureTime", 0.5);
  exif->set("UserComment", "Grüße");
  exif->set("MakerNote", nullptr);
  properties->set(kLXImagePropertyExifDictionary, exif);
  properties->set(kLXImagePropertyGPSDictionary, nullptr);
  const auto again = savedAgain(kLXImageTypeJPEG, properties, picture(8));
  const LXTagBlock& tags = recordOf(again).tags;
  EXPECT_EQ(tags.exif.at(kExposure).number(), 0.5);
  EXPECT_TRUE(tags.exif.contains(kUnknown));
  EXPECT_FALSE(tags.exif.contains(kLXMakerNoteTag));
  EXPECT_TRUE(tags.gps.empty());
  const Bytes comment{'U', 'N', 'I', 'C', 'O', 'D', 'E', 0, 0, 'G', 0, 'r', 0, 0xFC, 0, 0xDF, 0, 'e'};
  EXPECT_EQ(tags.exif.at(0x9286).bytes, comment);
}

// Old cameras and scanners write Latin letters in one byte.
TEST(SavingAgain, OldTextsAreReadAsAnyOtherAndGoAlongAsTheyWere) {
  constexpr uint16_t kDescription = 0x010E;
  LXTagBlock tags = cameraTags(false);
  tags.main[kDescription] = {LXTagType::Text, {'c', 'a', 'f', 0xE9, 0}};
  const auto properties = propertiesOfPhoto(tags);
  const auto tiff = as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary]);
  EXPECT_EQ((*tiff)["ImageDescription"]->description(), "café");
  for (const char* type : kTypes) {
    const auto again = savedAgain(type, properties, picture());
    EXPECT_EQ(recordOf(again).tags.main.at(kDescription), tags.main[kDescription]) << type;
  }
}

// Their letters are named before them, and those of two bytes have the order of the file.
TEST(SavingAgain, NotesAreReadAsTheTextsThatTheyWereWrittenAs) {
  constexpr uint16_t kNote = 0x9286;
  for (const bool bigEndian : {false, true}) {
    for (const char* note : {"", "plain", "Grüße aus 東京 🗼"}) {
      const auto properties = propertiesOfPhoto(cameraTags(bigEndian));
      as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary])->set("UserComment", note);
      for (const char* type : kTypes) {
        const auto again = savedAgain(type, properties, picture());
        EXPECT_EQ((*as<BWDictionary>((*again)[kLXImagePropertyExifDictionary]))["UserComment"]->description(), note)
            << type << bigEndian;
      }
    }
    const auto noteOf = [&](std::string_view bytes) {
      LXTagBlock tags = cameraTags(bigEndian);
      tags.exif[kNote] = {LXTagType::Undefined, {bytes.begin(), bytes.end()}};
      const auto properties = propertiesOfPhoto(tags);
      EXPECT_EQ(recordOf(savedAgain(kLXImageTypeJPEG, properties, picture())).tags.exif.at(kNote), tags.exif[kNote]);
      const auto note = (*as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary]))["UserComment"];
      return note->isKindOf<BWString>() ? "\"" + note->description() + "\"" : "data";
    };
    EXPECT_EQ(noteOf({"ASCII\0\0\0      ", 14}), "\"\"");  // as cameras leave it
    EXPECT_EQ(noteOf({"\0\0\0\0\0\0\0\0caf\xE9\0\0", 14}), "\"café\"");
    EXPECT_EQ(noteOf({"\0\0\0\0\0\0\0\0\1\2\3", 11}), "data");
    EXPECT_EQ(noteOf({"JIS\0\0\0\0\0F|", 10}), "data");
    EXPECT_EQ(noteOf("short"), "data");
  }
}

// The file's orientation stands twice among the properties. Who turns the pixels removes the one at the top.
TEST(SavingAgain, TellsTheOrientationThatWasChanged) {
  LXTagBlock tags = cameraTags(false);
  tags.main[0x0112] = LXTagWithNumber(LXTagType::Short, 6);
  struct Case {
    int top, inTIFF, expected;
  };
  for (const auto& [top, inTIFF, expected] :
       {Case{6, 6, 6}, {6, 3, 3}, {6, 1, 1}, {6, 0, 6}, {8, 6, 8}, {8, 3, 8}, {1, 6, 1}, {0, 6, 1}})
    for (const char* type :
         {kLXImageTypeJPEG, kLXImageTypePNG, kLXImageTypeTIFF, kLXImageTypeHEIC, kLXImageTypeOpenEXR}) {
      const auto properties = propertiesOfPhoto(tags);
      properties->set(kLXImagePropertyOrientation, top ? Any(top) : Any(nullptr));
      as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary])
          ->set(kLXImagePropertyOrientation, inTIFF ? Any(inTIFF) : Any(nullptr));
      const auto again = savedAgain(type, properties, picture());
      EXPECT_EQ(std::max((*again)[kLXImagePropertyOrientation]->intValue(), 1), expected) << type << top << inTIFF;
    }
}

TEST(SavingAgain, ListsInATextAreJoined) {
  const Ref<BWDictionary> properties = {
      {kLXImagePropertyTIFFDictionary,
       BWDictionary::of({{"Copyright", BWArray::of("Ann", "Bo")}, {"Make", BWArray::of()}, {"Model", 3}})}};
  for (const char* type : {kLXImageTypeJPEG, kLXImageTypeOpenEXR}) {
    const auto again = savedAgain(type, properties, picture());
    const auto& tiff = *as<BWDictionary>((*again)[kLXImagePropertyTIFFDictionary]);
    EXPECT_EQ(tiff["Copyright"]->description(), "Ann; Bo") << type;
    EXPECT_EQ(tiff["Model"]->description(), "3") << type;
    EXPECT_FALSE(tiff["Make"]);
  }
}

// A crop must not carry along what it cut off, nor the names of faces that are elsewhere now.
TEST(SavingAgain, OldFormsOfThePictureStayBehindAndMarksLieWhereTheyDid) {
  const auto properties = propertiesOfPhoto(false);
  auto& tags = as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->tags;
  constexpr uint16_t kSubjectArea = 0x9214;
  tags.exif[kSubjectArea] = {LXTagType::Short, {4, 0, 5, 0}};
  const auto exif = as<BWDictionary>(as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary])->copy());
  exif->set("SubjectArea", BWArray::of(4, 5));
  properties->set(kLXImagePropertyExifDictionary, exif);
  const auto tag = [](const char* space, const char* prefix, const char* name) {
    return make<Tag>(Tag::Content{space, prefix, name, Tag::Kind::Text, "old"});
  };
  const auto metadata = make<LXImageMetadata>(Tag::Children{
      tag("http://ns.adobe.com/xap/1.0/", "xmp", "Thumbnails"), tag("http://ns.adobe.com/xap/1.0/", "xmp", "PageInfo"),
      tag("http://ns.adobe.com/xap/1.0/mm/", "xmpMM", "Pantry"),
      tag("http://ns.google.com/photos/1.0/image/", "GImage", "Data"),
      tag("http://ns.google.com/photos/1.0/panorama/", "GPano", "ProjectionType"),
      tag("http://ns.adobe.com/camera-raw-settings/1.0/", "crs", "CropTop"),
      tag("http://ns.adobe.com/camera-raw-settings/1.0/", "crs", "Exposure2012"),
      tag("http://www.metadataworkinggroup.com/schemas/regions/", "mwg-rs", "Regions")});
  properties->set(kLXImagePropertyMetadata, metadata);
  as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->xmp = metadata;
  const double focalPlane = tags.exif.at(kFocalPlane).number();  // pixels on a stretch of the sensor
  for (const auto& [width, height, isCropped, marks, area, scale] :
       {std::tuple{16, 16, false, "old", true, 1.0},
        {8, 8, false, "old", false, 0.5},
        {16, 12, false, "", false, 0.0},
        {16, 16, true, "", false, 0.0}}) {  // and enlarged again
    SCOPED_TRACE(bwFormat("%d %d", height, isCropped));
    properties->set(kLXImagePropertyIsCropped, isCropped);
    const LXDecodedPixels pixels(width, height, {});
    const auto again =
        savedAgain(kLXImageTypePNG, properties, pixels.image(LXColorSpaceCreateWithName(kLXColorSpaceSRGB)));
    for (const char* small : {"xmp:Thumbnails", "xmp:PageInfo", "xmpMM:Pantry"}) EXPECT_EQ(textAt(again, small), "");
    EXPECT_EQ(textAt(again, "GImage:Data"), "");
    EXPECT_EQ(textAt(again, "mwg-rs:Regions"), marks);
    EXPECT_EQ(textAt(again, "GPano:ProjectionType"), marks);
    EXPECT_EQ(textAt(again, "crs:CropTop"), marks);
    EXPECT_EQ(textAt(again, "crs:Exposure2012"), "old");
    EXPECT_EQ(recordOf(again).tags.exif.contains(kSubjectArea), area);
    EXPECT_EQ(recordOf(again).tags.exif.contains(kFocalPlane), scale > 0);
    if (scale > 0) EXPECT_NEAR(recordOf(again).tags.exif.at(kFocalPlane).number(), focalPlane * scale, 1e-6);
  }
}

// Shops cut their goods out by such a path, in photos of all sizes.
TEST(SavingAgain, AClippingPathGoesWithSmallerCopiesOfTheWholePicture) {
  const auto properties = propertiesOfPhoto(false);
  constexpr uint8_t kGuides[] = {'8', 'B', 'I', 'M', 4, 8, 0, 0, 0, 0, 0, 2, 7, 7},
                    kPath[] = {'8', 'B', 'I', 'M', 7, 0xD0, 0, 0, 0, 0, 0, 2, 7, 7};
  Bytes& old = as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->resources;
  old.assign(std::begin(kGuides), std::end(kGuides));
  old.insert(old.end(), std::begin(kPath), std::end(kPath));
  const Bytes all = old, path(std::begin(kPath), std::end(kPath)), none;
  for (const auto& [side, turn, isCropped, expected] : {std::tuple{16, 1, false, all},
                                                        {8, 1, false, path},
                                                        {8, 3, false, none},
                                                        {16, 2, false, none},
                                                        {8, 1, true, none}}) {
    properties->set(kLXImagePropertyTurn, turn);
    properties->set(kLXImagePropertyIsCropped, isCropped);
    for (const char* type : {kLXImageTypeJPEG, kLXImageTypePNG, kLXImageTypeTIFF})
      EXPECT_EQ(recordOf(savedAgain(type, properties, picture(side))).resources, expected) << type << side << turn;
  }
}

// Cameras put them into their notes, press programs beside the captions, others into tags of their own.
TEST(SavingAgain, SmallFormsOfThePictureStayBehindAndAllAroundThemIsKept) {
  const auto destination = LXImageDestinationCreate(kLXImageTypeJPEG);
  LXImageDestinationAddImage(destination, picture(), nullptr);
  const std::string jpeg(LXImageDestinationFinalize(destination)->text());
  const std::string head("Nikon\0\2\xFF\xD8\xFF", 10), keyword("\x1C\2\x19\0\3sky", 8);
  const struct {
    char first;  // some makers change it
    size_t missing;
    std::string tail;
  } cases[] = {{'\xFF', 0, "\7\xFF\xD9"}, {'\2', 0, "\7\xFF\xD9"}, {'\xFF', 3, ""}};
  for (const auto& c : cases) {
    const std::string small = c.first + jpeg.substr(1, jpeg.size() - c.missing - 1), note = head + small + c.tail;
    const auto properties = propertiesOfPhoto(false);
    as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary])
        ->set("MakerNote", BWData::withBytes(note.data(), note.size()));
    const std::string longLength{
        '\x80', 4, 0, 0, static_cast<char>(small.size() >> 8), static_cast<char>(small.size())};
    const std::string press = keyword + "\x1C\2\xCA" + longLength + small + keyword;
    const auto record = as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
    record->resources = LXResourcesWithPressRecord(Bytes(press.begin(), press.end()));
    constexpr uint16_t kOwnPreview = 0x501B;
    record->tags.main[kOwnPreview] = {LXTagType::Undefined, Bytes(small.begin(), small.end())};
    for (const char* type : kTypes) {
      SCOPED_TRACE(bwFormat("%s %d %zu", type, c.first, c.missing));
      const auto again = savedAgain(type, properties, picture(8));
      const auto& main = recordOf(again).tags.main;
      if (const auto preview = main.find(kOwnPreview); preview != main.end())
        EXPECT_EQ(std::ranges::count(preview->second.bytes, 0), small.size());
      const Bytes& kept = recordOf(again).tags.exif.at(kLXMakerNoteTag).bytes;
      EXPECT_TRUE(std::string(kept.begin(), kept.end()) == head + std::string(small.size(), '\0') + c.tail);
      const auto captions = LXPressRecordOf(recordOf(again).resources);
      if (type != std::string_view(kLXImageTypeHEIC))
        EXPECT_TRUE(std::string(captions.begin(), captions.end()) == keyword + keyword);
    }
  }
}

TEST(SavingAgain, FacesAreWhereTheyWereWhenAPictureWasMadeUpright) {
  const struct {
    int orientation;
    const char *x, *y, *width;
  } cases[] = {{2, "0.75", "0.1", "0.2"},  {3, "0.75", "0.9", "0.2"},  {4, "0.25", "0.9", "0.2"},
               {5, "0.1", "0.25", "0.05"}, {6, "0.9", "0.25", "0.05"}, {7, "0.9", "0.75", "0.05"},
               {8, "0.1", "0.75", "0.05"}};
  const auto tag = [](const char* name, Tag::Kind kind, const char* text, Tag::Children children = {}) {
    return make<Tag>(Tag::Content{"http://r/", "r", name, kind, text, std::move(children)});
  };
  const auto field = [&](const char* name, const char* text) { return tag(name, Tag::Kind::Text, text); };
  const auto regions = tag("Regions", Tag::Kind::Structure, "",
                           {tag("Area", Tag::Kind::Structure, "",
                                {field("x", "0.25"), field("y", "0.1"), field("w", "0.2"), field("h", "0.05")})});
  // By the other standards, from the corner: as shares and in pixels of a picture of 16 x 12.
  const auto info = tag("RegionInfo", Tag::Kind::Structure, "", {field("Rectangle", "0.15, 0.075, 0.2, 0.05")});
  const auto boundary = [&](const char* x, const char* y, const char* width, const char* height, const char* unit) {
    return tag("RegionBoundary", Tag::Kind::Structure, "",
               {field("rbUnit", unit), field("rbX", x), field("rbY", y), field("rbW", width), field("rbH", height)});
  };
  const auto press =
      tag("ImageRegion", Tag::Kind::Structure, "",
          {tag("Shares", Tag::Kind::Structure, "", {boundary("0.15", "0.075", "0.2", "0.05", "relative")}),
           tag("Pixels", Tag::Kind::Structure, "", {boundary("2.4", "0.9", "3.2", "0.6", "pixel")})});
  for (const auto& c : cases) {
    SCOPED_TRACE(c.orientation);
    const auto properties = propertiesOfPhoto(false);
    auto& record = *as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
    record.tags.main[0x0112] = {LXTagType::Short, {static_cast<uint8_t>(c.orientation), 0}};
    record.width = 16, record.height = 12;
    record.xmp = make<LXImageMetadata>(Tag::Children{regions, info, press});
    properties->set(kLXImagePropertyMetadata, record.xmp);
    const bool swapped = c.orientation >= 5;
    const LXDecodedPixels pixels(swapped ? 12 : 16, swapped ? 16 : 12, {});
    const auto again =
        savedAgain(kLXImageTypePNG, properties, pixels.image(LXColorSpaceCreateWithName(kLXColorSpaceSRGB)));
    EXPECT_EQ(textAt(again, "r:Regions.Area.x"), c.x);
    EXPECT_EQ(textAt(again, "r:Regions.Area.y"), c.y);
    EXPECT_EQ(textAt(again, "r:Regions.Area.w"), c.width);
    const double width = std::stod(c.width), left = std::stod(c.x) - width / 2;
    EXPECT_NEAR(std::stod("0" + textAt(again, "r:RegionInfo.Rectangle")), left, 1e-6);
    for (const char* unit : {"Shares", "Pixels"}) {
      const auto path = bwFormat("r:ImageRegion.%s.RegionBoundary.", unit);
      EXPECT_NEAR(std::stod("0" + textAt(again, path + "rbX")), left, 1e-6) << unit;
      EXPECT_NEAR(std::stod("0" + textAt(again, path + "rbW")), width, 1e-6) << unit;
    }
  }
}

// A program adds a name to those that the file had.
TEST(SavingAgain, NewFacesAreWhereTheProgramSawThemAndOldOnesGoAlong) {
  const auto tag = [](const char* name, Tag::Kind kind, const char* text, Tag::Children children = {}) {
    return make<Tag>(Tag::Content{"http://r/", "r", name, kind, text, std::move(children)});
  };
  const auto face = [&](const char* x, const char* y) {
    return tag("", Tag::Kind::Structure, "",
               {tag("Area", Tag::Kind::Structure, "", {tag("x", Tag::Kind::Text, x), tag("y", Tag::Kind::Text, y)})});
  };
  const auto listOf = [&](Tag::Children faces) {
    const auto size = tag("AppliedToDimensions", Tag::Kind::Structure, "",
                          {tag("w", Tag::Kind::Text, "16"), tag("h", Tag::Kind::Text, "12")});
    return make<LXImageMetadata>(Tag::Children{
        tag("Regions", Tag::Kind::Structure, "", {size, tag("RegionList", Tag::Kind::Bag, "", std::move(faces))})});
  };
  const auto old = face("0.25", "0.1"), added = face("0.3", "0.4");
  const auto properties = propertiesOfPhoto(false);
  auto& record = *as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
  record.tags.main[0x0112] = {LXTagType::Short, {6, 0}};
  record.width = 16, record.height = 12;
  record.xmp = listOf({old});
  const auto sizeOf = [](const auto& of) {
    return textAt(of, "r:Regions.AppliedToDimensions.w") + "x" + textAt(of, "r:Regions.AppliedToDimensions.h");
  };
  for (const auto& list : {record.xmp, listOf({old, added})}) {
    properties->set(kLXImagePropertyMetadata, list);
    properties->set(kLXImagePropertyTurn, 1);
    const LXDecodedPixels larger(32, 24, {}), upright(6, 8, {});
    const auto space = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
    EXPECT_EQ(sizeOf(savedAgain(kLXImageTypePNG, properties, larger.image(space))), "32x24");
    properties->set(kLXImagePropertyTurn, 6);
    EXPECT_EQ(sizeOf(savedAgain(kLXImageTypePNG, properties, upright.image(space))), "6x8");
    properties->set(kLXImagePropertyTurn, nullptr);
  }
  record.width = record.height = 16;
  const auto upright = savedAgain(kLXImageTypePNG, properties, picture());
  EXPECT_EQ(textAt(upright, "r:Regions.RegionList[0].Area.x"), "0.9");
  EXPECT_EQ(textAt(upright, "r:Regions.RegionList[1].Area.x"), "0.3");
  properties->set(kLXImagePropertyIsCropped, true);
  const auto part = savedAgain(kLXImageTypePNG, properties, picture());
  EXPECT_EQ(textAt(part, "r:Regions.RegionList[0].Area.x"), "0.3");
  EXPECT_EQ(textAt(part, "r:Regions.RegionList[1].Area.x"), "");
}

// Fax pages have twice as many pixels to an inch across as down.
TEST(SavingAgain, ResolutionsAreExchangedWhenAPageIsLaidOnItsSide) {
  for (const auto& [orientation, across] : {std::pair{3, 204}, {6, 98}})
    for (const char* type : kTypes) {
      const auto properties = propertiesOfPhoto(false);
      auto& record = *as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
      record.tags.main[0x0112] = {LXTagType::Short, {static_cast<uint8_t>(orientation), 0}};
      record.dotsPerInchX = 204, record.dotsPerInchY = 98;
      properties->set(kLXImagePropertyDPIWidth, 204);
      properties->set(kLXImagePropertyDPIHeight, 98);
      const auto again = savedAgain(type, properties, picture());
      EXPECT_NEAR((*again)[kLXImagePropertyDPIWidth]->doubleValue(), across, 0.1) << type << orientation;
      EXPECT_NEAR((*again)[kLXImagePropertyDPIHeight]->doubleValue(), 302 - across, 0.1) << type << orientation;
    }
}

// Maps have a few pixels to an inch, and microscopes a quarter of a million.
TEST(SavingAgain, AnyScaleIsKept) {
  std::vector<const char*> types(std::begin(kTypes), std::end(kTypes));
  types.push_back(kLXImageTypeOpenEXR);
  for (const double dots : {2.54, 101.6, 299.72, 300.0, 254'000.0})
    for (const char* type : types)
      for (const auto& told : {std::vector{kLXImagePropertyDPIWidth, kLXImagePropertyDPIHeight},
                               {kLXImagePropertyDPIWidth},
                               {kLXImagePropertyDPIHeight}}) {
        const auto properties = make<BWDictionary>();
        for (const char* key : told) properties->set(key, dots);
        const auto again = savedAgain(type, savedAgain(type, properties, picture()), picture());
        EXPECT_NEAR((*again)[kLXImagePropertyDPIWidth]->doubleValue(), dots, dots / 10'000) << type;
        EXPECT_NEAR((*again)[kLXImagePropertyDPIHeight]->doubleValue(), dots, dots / 10'000) << type;
      }
}

// It stands at the top of the properties, among the tags, and in most files beside these.
TEST(SavingAgain, AResolutionThatWasChangedIsTheSameInAllPlaces) {
  constexpr double kAtFirst = 300;
  for (const char* type : kTypes)
    for (const bool isPhoto : {true, false}) {
      const auto properties = isPhoto ? propertiesOfPhoto(false) : make<BWDictionary>();
      if (isPhoto) {
        auto& record = *as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
        record.dotsPerInchX = record.dotsPerInchY = kAtFirst;
        properties->set(kLXImagePropertyDPIWidth, kAtFirst);
        properties->set(kLXImagePropertyDPIHeight, kAtFirst);
      }
      const auto inTags =
          isPhoto ? as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary]->copy()) : make<BWDictionary>();
      inTags->set("XResolution", 100);
      inTags->set("YResolution", 50);
      inTags->set("ResolutionUnit", 3);
      properties->set(kLXImagePropertyTIFFDictionary, inTags);
      const auto again = savedAgain(type, properties, picture());
      EXPECT_NEAR((*again)[kLXImagePropertyDPIWidth]->doubleValue(), 254, 0.02) << type << isPhoto;
      EXPECT_NEAR((*again)[kLXImagePropertyDPIHeight]->doubleValue(), 127, 0.02) << type << isPhoto;
      // Other tags in place of all that were there leave it as it was.
      properties->set(kLXImagePropertyTIFFDictionary, BWDictionary::of({{"Artist", "Eve"}}));
      const auto other = savedAgain(type, properties, picture());
      EXPECT_NEAR((*other)[kLXImagePropertyDPIWidth]->doubleValue(), isPhoto ? kAtFirst : 0, 0.02) << type;
      // Whoever changes the one at the top means that.
      properties->set(kLXImagePropertyDPIWidth, 72);
      properties->set(kLXImagePropertyDPIHeight, 72);
      const auto third = savedAgain(type, properties, picture());
      EXPECT_NEAR((*third)[kLXImagePropertyDPIWidth]->doubleValue(), 72, 0.02) << type << isPhoto;
    }
}

TEST(SavingAgain, KeepsTextsForPeople) {
  const auto properties = propertiesOfPhoto(false);
  const LXFileTexts all{{"Comment", "caf\xE9"}, {"Title", "Überall"}, {"steps", "20"}, {"Comment", "!"}};
  LXFileTexts given = all;
  given.push_back({"exif:GPSLatitude", "52/1"});  // which the photo's own tags tell, or no longer do
  as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->texts = given;
  const auto png = savedAgain(kLXImageTypePNG, properties, picture());
  LXFileTexts expected = all;
  expected[0].text = "café";
  EXPECT_EQ(recordOf(png).texts, expected);
  EXPECT_FALSE((*png)[kLXImagePropertyMetadata]);
  const auto jpeg = savedAgain(kLXImageTypeJPEG, properties, picture());
  EXPECT_EQ(recordOf(jpeg).texts, (LXFileTexts{all[0], all[3]}));
  EXPECT_EQ(textAt(jpeg, "dc:title[0]"), "Überall");
  for (const char* type : {kLXImageTypeTIFF, kLXImageTypeHEIC}) {
    const auto again = savedAgain(type, properties, picture());
    EXPECT_EQ(textAt(again, "exif:UserComment[0]"), "café") << type;
    EXPECT_EQ(textAt(again, "dc:title[0]"), "Überall") << type;
  }
  // Beside a note in the tags, which XMP only repeats.
  properties->set(kLXImagePropertyExifDictionary, BWDictionary::of({{"UserComment", "Eve's birthday"}}));
  for (const char* type : {kLXImageTypeTIFF, kLXImageTypeHEIC})
    EXPECT_FALSE(LXImageMetadataCopyTagWithPath(
        as<LXImageMetadata>((*savedAgain(type, properties, picture()))[kLXImagePropertyMetadata]), "exif:UserComment"))
        << type;
}

TEST(SavingAgain, TextsThatXMPHasNoNameForGoThroughArchives) {
  const auto properties = propertiesOfPhoto(false);
  const LXFileText steps{"steps", "20"}, notes{"Notes", "caf\xE9"};
  as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->texts = {steps, {"Title", "Überall"}, notes};
  const auto restored = make<BWDictionary>();
  LXRestoreMetadata(*LXStoredMetadataOf(properties, 16, 16, nullptr), 16, 16, *restored);
  EXPECT_EQ(recordOf(restored).texts, (LXFileTexts{steps, notes}));
  EXPECT_EQ(textAt(restored, "dc:title[0]"), "Überall");
}

TEST(SavingAgain, OpenEXRFilesKeepTheirFrameAndWhatTheyTellOfTheScene) {
  const auto sceneOf = [](const auto& properties) {
    const auto& bytes = recordOf(properties).scene;
    return std::string(bytes.begin(), bytes.end());
  };
  const auto properties = savedAgain(kLXImageTypeOpenEXR, BWDictionary::of({}), picture());
  std::string scene = sceneOf(properties);
  const auto put = [&](const char* name, std::array<int32_t, 4> box) {
    scene.replace(scene.find(name) + std::string(name).size() + sizeof "box2i" + 5, sizeof box,
                  reinterpret_cast<const char*>(box.data()), sizeof box);
  };
  put("dataWindow", {0, 0, 30, 40});
  put("displayWindow", {-3, 5, 12, 20});
  const std::string time("timeCode\0timecode\0\10\0\0\0\1\2\3\4\5\6\7\10", 30),
      other("a name of more than thirty-one letters\0acme::light\0\2\0\0\0\7\7", 57);
  scene.insert(scene.size() - 1, time + other);
  scene[5] = 4;  // for the long name
  as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->scene.assign(scene.begin(), scene.end());
  const std::string again = sceneOf(savedAgain(kLXImageTypeOpenEXR, properties, picture()));
  const std::string smaller = sceneOf(savedAgain(kLXImageTypeOpenEXR, properties, picture(8)));
  constexpr const char* kFrame = "displayWindow";
  const std::string frame = scene.substr(scene.find(kFrame) + std::string(kFrame).size(), 27);
  for (const std::string& window : {kFrame + frame, "dataWindow" + frame}) {
    EXPECT_NE(again.find(window), again.npos) << window;
    EXPECT_EQ(smaller.find(window), smaller.npos) << window;
  }
  for (const std::string& attribute : {time, other}) {
    EXPECT_NE(again.find(attribute), again.npos) << attribute;
    EXPECT_NE(smaller.find(attribute), smaller.npos) << attribute;
  }
}

// Files hold sizes and sides; callers may have signed numbers, and degrees with a fraction.
TEST(SavingAgain, APlaceIsOnItsSideOfTheEarth) {
  const auto list = [](double a, double b, double c) { return BWArray::of(a, b, c); };
  const struct {
    Ref<BWDictionary> given, back;
  } cases[] = {
      {{{"Latitude", -33.85}, {"Longitude", -70.5}, {"Altitude", -12}},
       {{"LatitudeRef", "S"},
        {"Latitude", list(33, 51, 0)},
        {"LongitudeRef", "W"},
        {"Longitude", list(70, 30, 0)},
        {"AltitudeRef", 1},
        {"Altitude", 12.0}}},
      {{{"Latitude", list(-33, 51, 24)}, {"Longitude", BWArray::of(70, 30.5)}},
       {{"LatitudeRef", "S"}, {"Latitude", list(33, 51, 24)}, {"LongitudeRef", "E"}, {"Longitude", list(70, 30, 30)}}},
      {{{"Latitude", "33,51.4S"}, {"Longitude", "70.5"}},
       {{"LatitudeRef", "S"}, {"Latitude", list(33, 51, 24)}, {"LongitudeRef", "E"}, {"Longitude", list(70, 30, 0)}}},
      {{{"Latitude", -33.85}, {"LatitudeRef", "N"}}, {{"LatitudeRef", "N"}, {"Latitude", list(33, 51, 0)}}},
  };
  for (const auto& c : cases) {
    for (const char* type : kTypes) {
      const auto back = savedAgain(type, {{kLXImagePropertyGPSDictionary, c.given}}, picture());
      const auto place = (*back)[kLXImagePropertyGPSDictionary];
      EXPECT_TRUE(bwEqual(place.get(), c.back.get())) << type << place->description();
    }
    const auto exr = savedAgain(kLXImageTypeOpenEXR, {{kLXImagePropertyGPSDictionary, c.given}}, picture());
    for (const char* key : {"LatitudeRef", "Altitude", "AltitudeRef"})
      EXPECT_EQ((*as<BWDictionary>((*exr)[kLXImagePropertyGPSDictionary]))[key]->description(),
                (*c.back)[key]->description());
  }
  // The file's old place doesn't hold a new one on its side, unless that comes without any sign.
  const struct {
    const char *oldSides, *newSides;
    double latitude, longitude;
  } moves[] = {{"NE", "SE", -1, 2}, {"NW", "SE", -33.86, 151.21}, {"SE", "NW", 51.5, -0.12}, {"SW", "SW", 37.8, 70}};
  for (const auto& m : moves) {
    const auto sidesOf = [](const Ref<BWDictionary>& properties) {
      const auto place = as<BWDictionary>((*properties)[kLXImagePropertyGPSDictionary]);
      return (*place)["LatitudeRef"]->description() + (*place)["LongitudeRef"]->description();
    };
    const Ref<BWDictionary> old{{"Latitude", 10},
                                {"LatitudeRef", std::string(1, m.oldSides[0])},
                                {"Longitude", 20},
                                {"LongitudeRef", std::string(1, m.oldSides[1])}};
    const auto photo = savedAgain(kLXImageTypeJPEG, {{kLXImagePropertyGPSDictionary, old}}, picture());
    EXPECT_EQ(sidesOf(photo), m.oldSides);
    const auto place = as<BWDictionary>((*photo)[kLXImagePropertyGPSDictionary]);
    place->set("Latitude", m.latitude);
    place->set("Longitude", m.longitude);
    EXPECT_EQ(sidesOf(savedAgain(kLXImageTypeJPEG, photo, picture())), m.newSides);
  }
}

// Callers have them from forms, other programs and the printouts of this one.
TEST(SavingAgain, TextsBecomeWhatTheTagHolds) {
  const struct {
    const char *dictionary, *key, *text;
    Any held;
  } cases[] = {
      {kLXImagePropertyGPSDictionary, "TimeStamp", "12:34:56.5", BWArray::of(12.0, 34.0, 56.5)},
      {kLXImagePropertyGPSDictionary, "GPSVersion", "2.3.0.0", BWArray::of(2, 3, 0, 0)},
      {kLXImagePropertyGPSDictionary, "DateStamp", "2024:05:06", "2024:05:06"},
      {kLXImagePropertyExifDictionary, "ExposureTime", "1/200 s", 0.005},
      {kLXImagePropertyExifDictionary, "BrightnessValue", "-3/2", -1.5},
      {kLXImagePropertyExifDictionary, "FNumber", "f/2.8", 2.8},
      {kLXImagePropertyExifDictionary, "LensSpecification", "24-70 mm f/2.8 4", BWArray::of(24.0, 70.0, 2.8, 4.0)},
      {kLXImagePropertyExifDictionary, "SubjectArea", "(10, 20, 30)", BWArray::of(10, 20, 30)},
      {kLXImagePropertyExifDictionary, "FileSource", "3", BWData::withBytes("\3", 1)},
      {kLXImagePropertyExifDictionary, "ExifVersion", "0231", BWData::withBytes("0231", 4)},
      {kLXImagePropertyExifDictionary, "FocalLength", "unknown", nullptr},
  };
  for (const auto& c : cases) {
    const auto back = savedAgain(kLXImageTypeJPEG, {{c.dictionary, BWDictionary::of({{c.key, c.text}})}}, picture());
    const auto held = (*as<BWDictionary>((*back)[c.dictionary]))[c.key];
    EXPECT_TRUE(bwEqual(held.get(), Ref<BWObject>(c.held).get())) << c.key << held->description();
  }
}

TEST(SavingAgain, TagsAreKnownByTheStandardsNamesToo) {
  const auto properties =
      savedAgain(kLXImageTypeJPEG, {{kLXImagePropertyExifDictionary, BWDictionary::of({{"SubsecTimeOriginal", "12"}})}},
                 picture());
  const auto exif = as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary]);
  exif->set("SubSecTimeOriginal", "34");
  exif->set("FocalLengthIn35mmFilm", 75);
  const auto again = savedAgain(kLXImageTypeJPEG, properties, picture());
  const auto& told = *as<BWDictionary>((*again)[kLXImagePropertyExifDictionary]);
  EXPECT_EQ(told["SubsecTimeOriginal"]->description(), "34");
  EXPECT_EQ(told["FocalLenIn35mmFilm"]->intValue(), 75);
}

TEST(SavingAgain, WhatAFileSaysOfItsOwnPagesStaysBehind) {
  const auto again = [](const char* description) {
    const auto tiff = BWDictionary::of({{"ImageDescription", description}});
    const auto back =
        savedAgain(kLXImageTypeTIFF, BWDictionary::of({{kLXImagePropertyTIFFDictionary, tiff}}), picture());
    return (*as<BWDictionary>((*back)[kLXImagePropertyTIFFDictionary]))["ImageDescription"]->description();
  };
  EXPECT_EQ(again("A shape in the fog"), "A shape in the fog");
  for (const char* layout :
       {"{\"shape\": [40, 120]}", "ImageJ=1.54f\nimages=3", "<?xml version=\"1.0\"?><OME xmlns=\"\">"})
    EXPECT_EQ(again(layout), "");
}

// Some say how a file's own pixels lie. Under them the new file's couldn't be read.
TEST(SavingAgain, NoTagOfAnotherFileChangesThePixels) {
  const auto pixelsAfter = [](const Ref<BWDictionary>& properties) {
    const auto destination = LXImageDestinationCreate(kLXImageTypeTIFF);
    LXImageDestinationAddImage(destination, picture(), properties);
    const auto file = LXImageSourceCreateWithData(LXImageDestinationFinalize(destination));
    return LXDataProviderCopyData(LXImageGetDataProvider(LXImageSourceCreateImageAtIndex(file, 0)));
  };
  const auto expected = pixelsAfter(nullptr);
  constexpr uint32_t kAtOnce = 1000;
  for (uint32_t first = 0; first <= UINT16_MAX; first += kAtOnce) {
    LXTagBlock tags;
    for (uint32_t tag = first; tag < std::min<uint32_t>(first + kAtOnce, UINT16_MAX + 1); tag++)
      tags.main[static_cast<uint16_t>(tag)] = {LXTagType::Short, {5, 0}};
    const auto pixels = pixelsAfter(propertiesOfPhoto(tags));
    EXPECT_TRUE(pixels && pixels->isEqual(*expected)) << first;
  }
}

TEST(SavingAgain, KeepsCaptionsAndKeywords) {
  const auto first = propertiesOfPhoto(false);
  for (const char* type :
       {kLXImageTypeJPEG, kLXImageTypePNG, kLXImageTypeTIFF, kLXImageTypeHEIC, kLXImageTypeOpenEXR}) {
    const auto again = savedAgain(type, first, picture());
    if (type == std::string_view(kLXImageTypeHEIC) || type == std::string_view(kLXImageTypeOpenEXR)) {  // in XMP alone
      EXPECT_EQ(textAt(again, "dc:subject[0]"), "sea");
      EXPECT_EQ(textAt(again, "dc:description[0]"), "café");
      EXPECT_EQ(textAt(again, "photoshop:DateCreated"), "2026-12");
    } else {
      const auto record = [](const auto& properties) { return LXPressRecordOf(recordOf(properties).resources); };
      EXPECT_TRUE(std::ranges::equal(record(again), record(first))) << type;
      EXPECT_FALSE(record(again).empty()) << type;
    }
  }
}

// Programs for films read plain attributes, and write no others.
TEST(SavingAgain, OpenEXRFilesTellCaptionsAndKeywordsInPlainWordsToo) {
  std::string file(fileOf(kLXImageTypeOpenEXR, propertiesOfPhoto(false), picture())->text());
  const std::string xmp("xmp\0string", 10);
  ASSERT_NE(file.find(xmp), file.npos);
  file.replace(file.find(xmp), xmp.size(), std::string("abc\0string", 10));
  const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
  const auto properties = LXImageSourceCopyPropertiesAtIndex(source, 0);
  EXPECT_EQ(textAt(properties, "dc:subject[0]"), "sea");
  EXPECT_EQ((*as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary]))["ImageDescription"]->description(),
            "café");
}

// Some programs call the record numbers of 4 bytes, and write them with or without the order of the file's others.
TEST(SavingAgain, CaptionsOfTIFFFilesHaveNoByteOrder) {
  const Bytes record{0x1C, 2, 120, 0, 3, 's', 'e', 'a'}, reversed{0, 120, 2, 0x1C, 'a', 'e', 's', 3};
  for (const bool bigEndian : {false, true})
    for (const Bytes& bytes : {record, reversed}) {
      LXTagBlock tags;
      tags.bigEndian = bigEndian;
      constexpr std::pair<uint16_t, int> kNumbers[] = {{256, 1}, {257, 1}, {258, 8}, {259, 1}, {262, 1},
                                                       {273, 8}, {277, 1}, {278, 1}, {279, 1}};
      for (const auto& [tag, number] : kNumbers) tags.main[tag] = LXTagWithNumber(LXTagType::Short, number);
      tags.main[0x83BB] = {LXTagType::Long, bytes};
      const Bytes file = LXWriteTags(tags);
      const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
      const auto again = savedAgain(kLXImageTypeJPEG, LXImageSourceCopyPropertiesAtIndex(source, 0), picture());
      EXPECT_EQ(LXPressTextOf(LXPressRecordOf(recordOf(again).resources), 120), "sea") << bigEndian;
    }
}

// XMP may have keywords of its own, and tell in full what the record has room for the start of.
TEST(SavingAgain, HEICHasTheKeywordsOfBothLists) {
  const auto properties = propertiesOfPhoto(false);
  const std::string lighthouse = "the lighthouse at the end of the harbour";
  Bytes record;
  for (const std::string& keyword :
       {std::string("su"), lighthouse.substr(0, 32), std::string("sea"), std::string("sun"), std::string("sea")}) {
    record.insert(record.end(), {0x1C, 2, 25, 0, static_cast<uint8_t>(keyword.size())});
    record.insert(record.end(), keyword.begin(), keyword.end());
  }
  as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->resources = LXResourcesWithPressRecord(record);
  setXMP(properties, {{"subject[0]", lighthouse}, {"subject[1]", "sun"}});
  const auto again = savedAgain(kLXImageTypeHEIC, properties, picture());
  const std::string expected[] = {lighthouse, "sun", "su", "sea", ""};
  for (int i = 0; i < 5; i++) EXPECT_EQ(textAt(again, bwFormat("dc:subject[%d]", i)), expected[i]);
}

TEST(SavingAgain, WhoChangesACaptionChangesAllOfItsCopies) {
  static constexpr uint16_t kDescription = 0x010E;
  static constexpr uint8_t kPressDescription = 120, kPressKeywords = 25;
  const auto said = [](const char* type, const Ref<BWDictionary>& properties) {
    const auto again = savedAgain(type, properties, picture());
    const auto& tags = recordOf(again).tags.main;
    const auto tag = tags.find(kDescription);
    const auto press = LXPressRecordOf(recordOf(again).resources);
    return std::string(tag == tags.end() ? "" : reinterpret_cast<const char*>(tag->second.bytes.data())) + "|" +
           textAt(again, "dc:description") + textAt(again, "dc:description[0]") + "|" +
           LXPressTextOf(press, kPressDescription) + "|" + LXPressTextOf(press, kPressKeywords);
  };
  for (const char* type : {kLXImageTypeJPEG, kLXImageTypePNG, kLXImageTypeTIFF}) {
    const auto photo = [](const char* inTags) {
      const auto properties = propertiesOfPhoto(false);
      const auto record = as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
      const std::string_view text(inTags);
      record->tags.main[kDescription] = {LXTagType::Text, {text.begin(), text.end() + 1}};
      as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary])->set("ImageDescription", inTags);
      setXMP(properties, {{"description", "café"}});
      return properties;
    };
    const auto withTag = [](const Ref<BWDictionary>& properties, const char* text) {
      as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary])->set("ImageDescription", text);
      return properties;
    };
    const auto withXMP = [](const Ref<BWDictionary>& properties) {
      properties->set(kLXImagePropertyMetadata,
                      LXImageMetadataCreateWithValues(kDublinCore, "dc", {{"description", "tea"}}));
      return properties;
    };
    EXPECT_EQ(said(type, photo("café")), "café|café|café|sea") << type;
    EXPECT_EQ(said(type, withTag(photo("café"), "tea")), "tea|||sea") << type;
    EXPECT_EQ(said(type, withTag(photo("CAMERA 7"), nullptr)), "|café|café|sea") << type;
    EXPECT_EQ(said(type, withXMP(photo("café"))), "|tea||sea") << type;
    EXPECT_EQ(said(type, withXMP(photo("CAMERA 7"))), "CAMERA 7|tea||sea") << type;
    const auto withTagAlone = photo("café");
    setXMP(withTagAlone, {});
    EXPECT_EQ(said(type, withXMP(withTagAlone)), "|tea||sea") << type;
    const auto without = [](const Ref<BWDictionary>& properties, const char* part) {
      properties->set(part, nullptr);
      return properties;
    };
    EXPECT_EQ(said(type, without(photo("café"), kLXImagePropertyTIFFDictionary)), "|café|café|sea") << type;
    EXPECT_EQ(said(type, without(photo("café"), kLXImagePropertyMetadata)), "café||café|sea") << type;
  }
}

// Of an agency's caption in two languages, the file's other places have one.
TEST(SavingAgain, WhoChangesACaptionInSeveralLanguagesLeavesTheOldOneNowhere) {
  const auto caption = [](const char* inEnglish, const char* inGerman) {
    Tag::Content texts{kDublinCore, "dc", "description", Tag::Kind::Alternatives, "", {}, ""};
    for (const auto& [language, text] : {std::pair("de", inGerman), std::pair("x-default", inEnglish)})
      texts.children.push_back(make<Tag>(Tag::Content{kDublinCore, "dc", "", Tag::Kind::Text, text, {}, language}));
    return make<LXImageMetadata>(Tag::Children{make<Tag>(std::move(texts))});
  };
  constexpr struct {
    const char *inTags, *newInTags, *newInEnglish, *newInGerman, *left;
  } kCases[] = {{"sea", "sea", "lake", "See", "|lake|"},
                {"sea", "lake", "sea", "Meer", "lake||"},
                {"sea", "sea", "sea", "die See", "sea|sea|sea"},
                {"Meer", "Meer", "sea", "See", "|sea|sea"},
                {"Meer", "Meer", "lake", "Meer", "Meer|lake|"},
                {"CAMERA", "CAMERA", "lake", "See", "CAMERA|lake|"},
                {"sea", "sea", "sea", "Meer", "sea|sea|sea"},
                {"", "lake", "sea", "Meer", "lake||"},
                {"", "", "sea", "Meer", "|sea|sea"}};
  for (const auto& c : kCases) {
    auto tags = cameraTags(false);
    const std::string_view inTags(c.inTags);
    tags.main[0x010E] = {LXTagType::Text, {inTags.begin(), inTags.end() + 1}};
    const auto properties = propertiesOfPhoto(tags);
    const auto record = as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
    record->xmp = caption("sea", "Meer");
    record->resources = LXResourcesWithPressRecord(Bytes{0x1C, 2, 120, 0, 3, 's', 'e', 'a'});
    properties->set(kLXImagePropertyMetadata, caption(c.newInEnglish, c.newInGerman));
    as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary])->set("ImageDescription", c.newInTags);
    const auto again = savedAgain(kLXImageTypeJPEG, properties, picture());
    const auto tag = as<BWDictionary>((*again)[kLXImagePropertyTIFFDictionary])->valueForKey("ImageDescription");
    const std::string left = tag->description() + "|" + textAt(again, "dc:description[1]") + "|" +
                             LXPressTextOf(LXPressRecordOf(recordOf(again).resources), 120);
    EXPECT_EQ(left, c.left) << c.inTags << " " << c.newInTags << " " << c.newInEnglish << " " << c.newInGerman;
  }
}

// Catalogues look at their own list first, where the name of somebody who was taken out would still stand.
TEST(SavingAgain, KeywordsThatWereRemovedAreInNoAlbumEither) {
  const auto properties = propertiesOfPhoto(false);
  const auto xmp = [](const std::vector<std::pair<std::string, std::string>>& keywords) {
    auto tags = LXImageMetadataCreateWithValues(kDublinCore, "dc", keywords)->tags();
    const std::pair<const char*, const char*> kSpaces[] = {{"http://ns.adobe.com/lightroom/1.0/", "lr"},
                                                           {"http://www.digikam.org/ns/1.0/", "digiKam"}};
    tags.push_back(LXImageMetadataCreateWithValues(
                       kSpaces[0].first, kSpaces[0].second,
                       {{"hierarchicalSubject[0]", "Family|Eve"}, {"hierarchicalSubject[1]", "Places|Garden"}})
                       ->tags()[0]);
    tags.push_back(LXImageMetadataCreateWithValues(kSpaces[1].first, kSpaces[1].second, {{"TagsList[0]", "Family/Eve"}})
                       ->tags()[0]);
    return make<LXImageMetadata>(tags);
  };
  as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->xmp =
      xmp({{"subject[0]", "Eve"}, {"subject[1]", "Garden"}});
  const auto albums = [&](const std::vector<std::pair<std::string, std::string>>& keywords) {
    properties->set(kLXImagePropertyMetadata, xmp(keywords));
    const auto again = savedAgain(kLXImageTypeJPEG, properties, picture());
    return textAt(again, "lr:hierarchicalSubject[0]") + " " + textAt(again, "lr:hierarchicalSubject[1]") + " " +
           textAt(again, "digiKam:TagsList[0]");
  };
  EXPECT_EQ(albums({{"subject[0]", "Garden"}}), "Places|Garden  ");
  EXPECT_EQ(albums({{"subject[0]", "Garden"}, {"subject[1]", "Sun"}, {"subject[2]", "Eve"}}),
            "Family|Eve Places|Garden Family/Eve");
}

TEST(SavingAgain, WhoMovesAPictureToAnotherCityLeavesTheOldOneNowhere) {
  constexpr uint8_t kPressCity = 90;
  const Bytes record{0x1C, 2, kPressCity, 0, 4, 'O', 's', 'l', 'o'};
  const auto cityAfter = [&](const char* property, const char* text) {
    const auto properties = propertiesOfPhoto(false);
    as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->resources = LXResourcesWithPressRecord(record);
    properties->set(kLXImagePropertyMetadata, LXImageMetadataCreateWithValues("http://ns.adobe.com/photoshop/1.0/",
                                                                              "photoshop", {{property, text}}));
    const auto again = savedAgain(kLXImageTypeJPEG, properties, picture());
    return LXPressTextOf(LXPressRecordOf(recordOf(again).resources), kPressCity);
  };
  EXPECT_EQ(cityAfter("City", "Rome"), "");
  EXPECT_EQ(cityAfter("Headline", "Rome"), "Oslo");
}

// A traveller sets the clock right. What a copy says that the tag didn't say stays: the year of a print that was
// scanned.
TEST(SavingAgain, WhoChangesADateChangesAllOfItsCopies) {
  constexpr uint8_t kPressDay = 55;
  constexpr const char* kPhotoshop = "http://ns.adobe.com/photoshop/1.0/";
  const auto copies = [&](const char* inXMP, const char* inPress, const char* now,
                          const std::string& old = "2026:12:27 13:05:00") {
    const auto properties = propertiesOfPhoto(false);
    const auto record = as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
    record->tags.exif[0x9003] = {LXTagType::Text, {old.begin(), old.end()}};
    Bytes press{0x1C, 2, kPressDay, 0, 8};
    press.insert(press.end(), inPress, inPress + 8);
    record->resources = LXResourcesWithPressRecord(press);
    record->xmp = LXImageMetadataCreateWithValues(kPhotoshop, "photoshop", {{"DateCreated", inXMP}});
    properties->set(kLXImagePropertyMetadata, record->xmp);
    as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary])->set("DateTimeOriginal", now);
    const auto again = savedAgain(kLXImageTypeJPEG, properties, picture());
    return textAt(again, "photoshop:DateCreated") + "|" +
           LXPressTextOf(LXPressRecordOf(recordOf(again).resources), kPressDay);
  };
  constexpr const char *kSame = "2026-12-27T13:05:00.50-05:00", *kOther = "1954-06-01";
  EXPECT_EQ(copies(kSame, "20261227", "2026:12:27 13:05:00"), std::string(kSame) + "|20261227");
  EXPECT_EQ(copies(kSame, "20261227", "2026:12:27 19:05:00"), "|");
  EXPECT_EQ(copies(kSame, "20261227", nullptr), "|");
  EXPECT_EQ(copies(kOther, "19540601", "2026:12:27 19:05:00"), std::string(kOther) + "|19540601");
  // The first date of a scan takes the place of what only the copies told.
  EXPECT_EQ(copies(kOther, "19540601", "1957:08:04 12:00:00", ""), "|");
  EXPECT_EQ(copies(kOther, "19540601", "1954:06:01 12:00:00", ""), std::string(kOther) + "|19540601");
  EXPECT_EQ(copies(kOther, "19540601", nullptr, ""), std::string(kOther) + "|19540601");
}

// PNG files tell it as their writers please.
TEST(SavingAgain, DatesInTextsAreDatesForAllFiles) {
  const struct {
    const char *text, *date;
  } cases[] = {{"2026:05:04 10:11:12+02:00", "2026-05-04T10:11:12+02:00"},
               {"2026-05-04T10:11:12.25Z", "2026-05-04T10:11:12.25Z"},
               {"2026-05-04", "2026-05-04"},
               {"Mon, 4 May 2026 10:11:12 -0330", "2026-05-04T10:11:12-03:30"},
               {"Mon 04 May 2026 10:11:12 PM CEST", "2026-05-04T22:11:12"},
               {"Mon May  4 10:11:12 2026", "2026-05-04T10:11:12"},
               {"2026:13:04 10:11:12", ""},
               {"in May", ""}};
  for (const auto& c : cases) {
    const auto properties = propertiesOfPhoto(false);
    const auto record = as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
    record->resources.clear();
    record->texts = {{"Creation Time", c.text}};
    for (const char* type : {kLXImageTypeJPEG, kLXImageTypeHEIC})
      EXPECT_EQ(textAt(savedAgain(type, properties, picture()), "photoshop:DateCreated"), c.date) << c.text;
    EXPECT_EQ(recordOf(savedAgain(kLXImageTypePNG, properties, picture())).texts, record->texts);
    as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary])->set("DateTimeOriginal", "2025:01:02 03:04:05");
    EXPECT_TRUE(recordOf(savedAgain(kLXImageTypePNG, properties, picture())).texts.empty()) << c.text;
  }
}

// Programs for maps keep a list of their own, in which they repeat a photo's tags.
TEST(SavingAgain, NoListOfMapProgramsTellsAPlaceThatWasRemoved) {
  constexpr uint16_t kList = 0xA480;
  LXTagBlock tags = cameraTags(false);
  const std::string own = "<GDALMetadata><Item name=\"A\">1</Item>", end = "<Item name=\"B\">2</Item></GDALMetadata>",
                    place = "<Item name=\"EXIF_GPSLatitude\">(47)</Item>", all = own + place + place + end;
  tags.main[kList] = {LXTagType::Text, {all.begin(), all.end()}};
  const std::string left = own + end;
  const auto again = savedAgain(kLXImageTypeTIFF, propertiesOfPhoto(tags), picture());
  EXPECT_EQ(recordOf(again).tags.main.at(kList).bytes, Bytes(left.begin(), left.end()));
}

TEST(SavingAgain, WhoChangesTheTimeZoneChangesItInAllCopies) {
  constexpr uint8_t kDay = 55, kTime = 60;
  const auto copies = [&](const char* key, const char* now) {
    const std::string date = "2026:12:27 13:05:00", zone = "+01:00", fraction = "25";
    LXTagBlock tags = cameraTags(false);
    tags.exif[0x9003] = {LXTagType::Text, {date.begin(), date.end()}};
    tags.exif[0x9011] = {LXTagType::Text, {zone.begin(), zone.end()}};
    tags.exif[0x9291] = {LXTagType::Text, {fraction.begin(), fraction.end()}};
    const auto properties = propertiesOfPhoto(tags);
    const auto record = as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
    Bytes press{0x1C, 2, kDay, 0, 8};
    for (const char c : std::string_view("20261227\x1C\x02\x3C\0\x0B"
                                         "130500+0100",
                                         24))
      press.push_back(c);
    record->resources = LXResourcesWithPressRecord(press);
    const std::string whole = "2026-12-27T13:05:00.25+01:00";
    properties->set(kLXImagePropertyMetadata,
                    LXImageMetadataCreateWithValues(kLXExifSpace, "exif", {{"DateTimeOriginal", whole}}));
    as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary])->set(key, now);
    const auto again = savedAgain(kLXImageTypeJPEG, properties, picture());
    const auto kept = LXPressRecordOf(recordOf(again).resources);
    return textAt(again, "exif:DateTimeOriginal") + "|" + LXPressTextOf(kept, kDay) + "|" + LXPressTextOf(kept, kTime);
  };
  EXPECT_EQ(copies("LensModel", "50 mm"), "2026-12-27T13:05:00.25+01:00|20261227|130500+0100");
  EXPECT_EQ(copies("OffsetTimeOriginal", "-05:00"), "|20261227|");
  EXPECT_EQ(copies("SubsecTimeOriginal", "75"), "|20261227|130500+0100");
}

TEST(SavingAgain, WhoChangesANoteChangesAllOfItsCopies) {
  constexpr uint16_t kNote = 0x9286, kNoteInWindows = 0x9C9C;
  const auto copies = [&](bool bigEndian, const char* comment, const char* now) {
    LXTagBlock tags = cameraTags(bigEndian);
    const bool isJapanese = std::string_view(comment) == "\u65E5";
    tags.exif[kNote] = {LXTagType::Undefined, {'A', 'S', 'C', 'I', 'I', 0, 0, 0, 'o', 'l', 'd'}};
    tags.main[kNoteInWindows] = {LXTagType::Byte, {'o', 0, 'l', 0, 'd', 0, 0, 0}};
    if (isJapanese) {
      const uint8_t first = bigEndian ? 0x65 : 0xE5, second = bigEndian ? 0xE5 : 0x65;
      tags.exif[kNote].bytes = {'U', 'N', 'I', 'C', 'O', 'D', 'E', 0, first, second};
      tags.main[kNoteInWindows].bytes = {0xE5, 0x65, 0, 0};
    }
    const auto properties = propertiesOfPhoto(tags);
    as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->texts = {{"Comment", comment}};
    if (now) as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary])->set("UserComment", now);
    const auto again = savedAgain(kLXImageTypeJPEG, properties, picture());
    const LXFileRecord& record = recordOf(again);
    return bwFormat("%zu %zu", record.tags.main.count(kNoteInWindows), record.texts.size());
  };
  for (const bool bigEndian : {false, true}) {
    EXPECT_EQ(copies(bigEndian, "old", nullptr), "1 1");
    EXPECT_EQ(copies(bigEndian, "old", "new"), "0 0");
    EXPECT_EQ(copies(bigEndian, "made by a scanner", "new"), "0 1");
    EXPECT_EQ(copies(bigEndian, "\u65E5", nullptr), "1 1");
    EXPECT_EQ(copies(bigEndian, "\u65E5", "new"), "0 0");
  }
}

TEST(SavingAgain, WhoGivesAPhotoOtherStarsLeavesTheOldOnesNowhere) {
  constexpr uint16_t kStars = 0x4746, kHundredths = 0x4749;
  const char* space = nullptr;
  const auto xmp = [&](const char* stars, const char* hundredths) {
    const auto ours = LXImageMetadataCreateWithValues("http://ns.adobe.com/xap/1.0/", "xmp", {{"Rating", stars}});
    const auto theirs = LXImageMetadataCreateWithValues(space, "MicrosoftPhoto", {{"Rating", hundredths}});
    return LXImageMetadataCreateWithTag(ours, theirs->tags()[0]);
  };
  const auto ratings = [&](const char* stars, const char* hundredths) {
    LXTagBlock tags = cameraTags(false);
    tags.main[kStars] = {LXTagType::Short, {3, 0}};
    tags.main[kHundredths] = {LXTagType::Short, {50, 0}};
    const auto properties = propertiesOfPhoto(tags);
    as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->xmp = xmp("3", "50");
    properties->set(kLXImagePropertyMetadata, xmp(stars, hundredths));
    const auto again = savedAgain(kLXImageTypeJPEG, properties, picture());
    const auto& main = recordOf(again).tags.main;
    return bwFormat("%zu %zu ", main.count(kStars), main.count(kHundredths)) + textAt(again, "xmp:Rating") + "|" +
           textAt(again, "MicrosoftPhoto:Rating");
  };
  for (const char* each : {"http://ns.microsoft.com/photo/1.0/", "http://ns.microsoft.com/photo/1.0"}) {
    space = each;
    EXPECT_EQ(ratings("3", "50"), "1 1 3|50");
    EXPECT_EQ(ratings("5", "50"), "0 0 5|");
    EXPECT_EQ(ratings("5", "99"), "0 0 5|99");
  }
}

TEST(SavingAgain, APropertyThatCannotStandInXMPCostsNoOther) {
  const Ref<BWDictionary> properties = {
      {kLXImagePropertyMetadata, LXImageMetadataCreateWithValues(
                                     kDublinCore, "dc", {{"title", "a\x01"}, {"two words", "b"}, {"rights", "mine"}})}};
  for (const char* type : kTypes) EXPECT_EQ(textAt(savedAgain(type, properties, picture()), "dc:rights"), "mine");
}

TEST(SavingAgain, KeepsXMPThatRepeatsTagsAsLongAsTheyHold) {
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
  const auto names = [&](const Ref<LXImage>& image) {
    std::string all;
    const auto again = savedAgain(kLXImageTypePNG, properties, image);
    for (auto& t : as<LXImageMetadata>((*again)[kLXImagePropertyMetadata])->tags()) all += t->name() + " ";
    return all;
  };
  EXPECT_EQ(names(picture()), "ExposureTime GPSLatitude LensFreeText Make LensModel ImageWidth ");
  as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary])->set("ExposureTime", 2);
  as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary])->set("LensModel", "35 mm");
  EXPECT_EQ(names(picture(8)), "GPSLatitude LensFreeText Make ");
  as<BWDictionary>((*properties)[kLXImagePropertyGPSDictionary])->set("LatitudeRef", "S");
  EXPECT_EQ(names(picture(8)), "LensFreeText Make ");
}

// Of a photo for print that goes to the web.
TEST(SavingAgain, XMPTellsOfTheColorsThatTheFileHas) {
  const auto told = [](const char* space, const char* mode, const char* profile) {
    const auto xmp = LXImageMetadataCreateWithValues("http://ns.adobe.com/photoshop/1.0/", "photoshop",
                                                     {{"ColorMode", mode}, {"ICCProfile", profile}, {"City", "Ulm"}});
    const auto again = savedAgain(kLXImageTypeJPEG, {{kLXImagePropertyMetadata, xmp}}, picture(16, space));
    std::string all;
    for (auto& t : as<LXImageMetadata>((*again)[kLXImagePropertyMetadata])->tags()) all += t->name() + " ";
    return all;
  };
  EXPECT_EQ(told(kLXColorSpaceAdobeRGB1998, "3", "Adobe RGB (1998)"), "ColorMode ICCProfile City ");
  EXPECT_EQ(told(kLXColorSpaceSRGB, "3", "Adobe RGB (1998)"), "ColorMode City ");
  EXPECT_EQ(told(kLXColorSpaceSRGB, "4", "Coated FOGRA39"), "City ");
}

// Some programs turn a picture by its XMP where no tag tells how it lies.
TEST(SavingAgain, NoXMPTurnsThePictureAgainstItsTags) {
  const auto orientation =
      make<Tag>(Tag::Content{std::string(kLXTIFFSpace), "tiff", "Orientation", Tag::Kind::Text, "6"});
  for (const int told : {0, 1, 6}) {
    const Ref<BWDictionary> properties = {
        {kLXImagePropertyMetadata, make<LXImageMetadata>(Tag::Children{orientation})}};
    if (told) properties->set(kLXImagePropertyOrientation, told);
    for (const char* type : {kLXImageTypeJPEG, kLXImageTypePNG, kLXImageTypeTIFF}) {
      const auto again = savedAgain(type, properties, picture());
      EXPECT_EQ(static_cast<bool>((*again)[kLXImagePropertyMetadata]), told == 6) << type << told;
    }
  }
}

TEST(SavingAgain, LongXMPIsContinuedInFurtherSegments) {
  Tag::Children tags;
  for (int i = 0; i < 300; i++)
    tags.push_back(make<Tag>(Tag::Content{"http://h/", "h", bwFormat("Part%d", i), Tag::Kind::Text,
                                          std::string(i == 7 ? 150'000 : 400, 'x')}));
  const Ref<BWDictionary> properties = {{kLXImagePropertyMetadata, make<LXImageMetadata>(tags)}};
  const auto again = savedAgain(kLXImageTypeJPEG, properties, picture());
  EXPECT_EQ(as<LXImageMetadata>((*again)[kLXImagePropertyMetadata])->tags().size(), tags.size());
  EXPECT_EQ(textAt(again, "h:Part7").size(), 150'000u);
}

TEST(SavingAgain, XMPThatCannotBeReadGoesAlongUntilThePhotoIsChanged) {
  const auto added = LXImageMetadataCreateWithValues(kDublinCore, "dc", {{"title", "new"}});
  for (const size_t length : {200, 200'000})
    for (const char* type : kTypes) {
      const auto record = make<LXFileRecord>();
      record->xmp = make<LXImageMetadata>();
      record->width = record->height = 16;
      const std::string_view start = "<x:xmpmeta><dc:title>Cut off";
      record->unreadXMP.assign(start.begin(), start.end());
      record->unreadXMP.resize(length, '!');
      const Ref<BWDictionary> properties = {{kLXImagePropertyFileRecord, record},
                                            {kLXImagePropertyMetadata, record->xmp}};
      const auto again = savedAgain(type, savedAgain(type, properties, picture()), picture());
      EXPECT_EQ(recordOf(again).unreadXMP, record->unreadXMP) << type << length;
      const auto isKept = [&](const Ref<BWDictionary>& now, size_t side) {
        const auto saved = as<LXFileRecord>((*savedAgain(type, now, picture(side)))[kLXImagePropertyFileRecord]);
        return saved && !saved->unreadXMP.empty();
      };
      EXPECT_FALSE(isKept(again, 12)) << type;
      again->set(kLXImagePropertyMetadata, added);
      EXPECT_EQ(textAt(savedAgain(type, again, picture()), "dc:title"), "new") << type;
      again->set(kLXImagePropertyMetadata, nullptr);
      EXPECT_FALSE(isKept(again, 16)) << type;
    }
}
