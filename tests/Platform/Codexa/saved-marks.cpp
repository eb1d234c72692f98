// Metadata with positions in the image, such as face regions and clipping paths. It is adapted or removed if the image
// is cropped, rotated or scaled.
#include "Codexa/Metadata/PressProperties.h"
#include "saved-again.h"

// A cropped image must not contain a preview of the whole one, or face regions in the wrong position.
TEST(SavingAgain, OldPreviewsAndWrongRegionsAreRemoved) {
  const auto properties = propertiesOfPhoto(false);
  // A reference into the record, so the change below counts as content of the old file.
  auto& tags = as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->tags;
  constexpr uint16_t kSubjectArea = 0x9214;
  tags.exif[kSubjectArea] = {LXTagType::Short, {4, 0, 5, 0}};
  const auto exif = as<BWDictionary>(as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary])->copy());
  // The dictionary gets the same numbers as the tag, so the two sources don't contradict each
  // other.
  exif->set("SubjectArea", BWArray::of(4, 5));
  properties->set(kLXImagePropertyExifDictionary, exif);
  const auto tag = [](const char* space, const char* prefix, const char* name) {
    return make<Tag>(Tag::Content{space, prefix, name, Tag::Kind::Text, "old"});
  };
  // A mixture of previews, positions relative to the image, and one setting without a position,
  // which must survive every change.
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
  const double focalPlane =
      tags.exif.at(kFocalPlane).number();  // the number of pixels per unit of length on the sensor
  // The photo has 16 × 16 pixels. At half the size, relative positions remain right, the subject
  // area in pixels must go, and the sensor's resolution is halved, from about 73.3 to 36.6. At 16
  // × 12, the changed proportions reveal a crop even without the flag. In the last row, only the
  // flag does. A scale of 0 means that the resolution must be missing.
  for (const auto& [width, height, isCropped, marks, area, scale] :
       {std::tuple{16, 16, false, "old", true, 1.0},
        {8, 8, false, "old", false, 0.5},
        {16, 12, false, "", false, 0.0},
        {16, 16, true, "", false, 0.0}}) {  // cropped, and enlarged to the old size
    SCOPED_TRACE(bwFormat("%d %d", height, isCropped));
    properties->set(kLXImagePropertyIsCropped, isCropped);
    const LXDecodedPixels pixels(width, height, {});
    const auto again =
        savedAgain(kLXImageTypePNG, properties, pixels.image(LXColorSpaceCreateWithName(kLXColorSpaceSRGB)));
    // Previews are dropped even if the image is unchanged, since they aren't made anew.
    for (const char* small : {"xmp:Thumbnails", "xmp:PageInfo", "xmpMM:Pantry"}) EXPECT_EQ(textAt(again, small), "");
    EXPECT_EQ(textAt(again, "GImage:Data"), "");
    EXPECT_EQ(textAt(again, "mwg-rs:Regions"), marks);
    EXPECT_EQ(textAt(again, "GPano:ProjectionType"), marks);
    EXPECT_EQ(textAt(again, "crs:CropTop"), marks);
    // The exposure applies to the picture as a whole, so cropping doesn't matter.
    EXPECT_EQ(textAt(again, "crs:Exposure2012"), "old");
    EXPECT_EQ(recordOf(again).tags.exif.contains(kSubjectArea), area);
    EXPECT_EQ(recordOf(again).tags.exif.contains(kFocalPlane), scale > 0);
    if (scale > 0) EXPECT_NEAR(recordOf(again).tags.exif.at(kFocalPlane).number(), focalPlane * scale, 1e-6);
  }
}

// Shops cut out products by clipping paths, in photos of all sizes.
TEST(SavingAgain, SmallerCopiesOfTheWholeImageKeepTheClippingPath) {
  const auto properties = propertiesOfPhoto(false);
  // Two image resources with an empty name and two bytes of data. Their numbers are 0x0408 for the
  // guides and 0x07D0 for the path.
  constexpr uint8_t kGuides[] = {'8', 'B', 'I', 'M', 4, 8, 0, 0, 0, 0, 0, 2, 7, 7},
                    kPath[] = {'8', 'B', 'I', 'M', 7, 0xD0, 0, 0, 0, 0, 0, 2, 7, 7};
  Bytes& old = as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->resources;
  // Replaces the caption that the photo came with, so the comparison covers just these two
  // resources.
  old.assign(std::begin(kGuides), std::end(kGuides));
  old.insert(old.end(), std::begin(kPath), std::end(kPath));
  // Copies, because `old` is a reference to the record that the saving functions get to see.
  const Bytes all = old, path(std::begin(kPath), std::end(kPath)), none;
  // At the full size, both resources are kept. At half the size, the guides are dropped, but the
  // path stays. Turning, mirroring or cropping removes both, even at the old size, as the row with
  // turn 2 shows.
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

// Cameras write previews into maker notes, press software into the IPTC record, and other programs into their own tags.
TEST(SavingAgain, PreviewsAreErasedWithoutTheDataAroundThem) {
  const auto destination = LXImageDestinationCreate(kLXImageTypeJPEG);
  LXImageDestinationAddImage(destination, picture(), nullptr);
  // A real JPEG file serves as the preview, so its segments have the structure that a search for
  // previews has to follow.
  const std::string jpeg(LXImageDestinationFinalize(destination)->text());
  // The head ends with three bytes that look like the start of a JPEG file, directly before the
  // real preview. They must be left alone. The keyword is an ordinary dataset, 2:25.
  const std::string head("Nikon\0\2\xFF\xD8\xFF", 10), keyword("\x1C\2\x19\0\3sky", 8);
  const struct {
    char first;  // the preview's first byte, which some cameras change
    size_t missing;
    // The data after the preview contain another end marker, so erasing up to the last one would
    // take too much. In the last case, the preview lacks its own end marker and one more byte, and
    // goes on to the end of the note.
    std::string tail;
  } cases[] = {{'\xFF', 0, "\7\xFF\xD9"}, {'\2', 0, "\7\xFF\xD9"}, {'\xFF', 3, ""}};
  for (const auto& c : cases) {
    const std::string small = c.first + jpeg.substr(1, jpeg.size() - c.missing - 1), note = head + small + c.tail;
    const auto properties = propertiesOfPhoto(false);
    // The note is changed only in the dictionary. The record still has the one of the camera, so
    // the test also shows that the new note is the one written.
    as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary])
        ->set("MakerNote", BWData::withBytes(note.data(), note.size()));
    // Datasets of more than 32767 bytes need this form: the highest bit is set, and the remaining
    // bits say that a length of four bytes follows. The upper two are 0 here, so the preview must
    // be smaller than 65536 bytes.
    const std::string longLength{
        '\x80', 4, 0, 0, static_cast<char>(small.size() >> 8), static_cast<char>(small.size())};
    // The preview lies between two keywords, so damage on either side would be noticed.
    const std::string press = keyword + "\x1C\2\xCA" + longLength + small + keyword;
    const auto record = as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
    record->resources = LXResourcesWithPressRecord(Bytes(press.begin(), press.end()));
    constexpr uint16_t kOwnPreview = 0x501B;
    record->tags.main[kOwnPreview] = {LXTagType::Undefined, Bytes(small.begin(), small.end())};
    for (const char* type : kTypes) {
      SCOPED_TRACE(bwFormat("%s %d %zu", type, c.first, c.missing));
      const auto again = savedAgain(type, properties, picture(8));
      const auto& main = recordOf(again).tags.main;
      // The tag may be gone. If it is still there, it must have as many zeros as the preview had
      // bytes.
      if (const auto preview = main.find(kOwnPreview); preview != main.end())
        EXPECT_EQ(std::ranges::count(preview->second.bytes, 0), small.size());
      const Bytes& kept = recordOf(again).tags.exif.at(kLXMakerNoteTag).bytes;
      // In the maker note, the preview is overwritten with zeros instead of being cut out. The
      // length stays the same, and so do the places of the data behind it. The comparison is in
      // EXPECT_TRUE so that a failure doesn't print binary data.
      EXPECT_TRUE(std::string(kept.begin(), kept.end()) == head + std::string(small.size(), '\0') + c.tail);
      const auto captions = LXPressRecordOf(recordOf(again).resources);
      // In the IPTC record, datasets follow each other without offsets, so the preview is taken
      // out entirely and the keywords become neighbours. HEIC is exempt from this check.
      if (type != std::string_view(kLXImageTypeHEIC))
        EXPECT_TRUE(std::string(captions.begin(), captions.end()) == keyword + keyword);
    }
  }
}

TEST(SavingAgain, FaceRegionsAreRotatedWithTheImage) {
  // The region has its centre at 0.25, 0.1 and is 0.2 wide and 0.05 high. For orientation 6, a
  // quarter turn clockwise, the new x is 1 - 0.1 = 0.9, the new y is 0.25, and the old height
  // becomes the width. The results are compared as text, so rounding errors such as 0.9000001
  // would fail.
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
  // Other standards give the corner of a region: relative to the image, or in pixels of an image of 16 × 12.
  const auto info = tag("RegionInfo", Tag::Kind::Structure, "", {field("Rectangle", "0.15, 0.075, 0.2, 0.05")});
  const auto boundary = [&](const char* x, const char* y, const char* width, const char* height, const char* unit) {
    return tag("RegionBoundary", Tag::Kind::Structure, "",
               {field("rbUnit", unit), field("rbX", x), field("rbY", y), field("rbW", width), field("rbH", height)});
  };
  // Again the same region, in both units: 0.15 * 16 = 2.4 and 0.075 * 12 = 0.9 pixels.
  const auto press =
      tag("ImageRegion", Tag::Kind::Structure, "",
          {tag("Shares", Tag::Kind::Structure, "", {boundary("0.15", "0.075", "0.2", "0.05", "relative")}),
           tag("Pixels", Tag::Kind::Structure, "", {boundary("2.4", "0.9", "3.2", "0.6", "pixel")})});
  for (const auto& c : cases) {
    SCOPED_TRACE(c.orientation);
    const auto properties = propertiesOfPhoto(false);
    auto& record = *as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
    record.tags.main[0x0112] = {LXTagType::Short, {static_cast<uint8_t>(c.orientation), 0}};
    // The size before the rotation. It replaces the 16 × 16 of the photo, since a square couldn't
    // show whether the sides are swapped.
    record.width = 16, record.height = 12;
    record.xmp = make<LXImageMetadata>(Tag::Children{regions, info, press});
    properties->set(kLXImagePropertyMetadata, record.xmp);
    // Orientations from 5 on exchange width and height, so the upright image has 12 × 16 pixels.
    // With any other size it would have the wrong proportions and look cropped.
    const bool swapped = c.orientation >= 5;
    const LXDecodedPixels pixels(swapped ? 12 : 16, swapped ? 16 : 12, {});
    const auto again =
        savedAgain(kLXImageTypePNG, properties, pixels.image(LXColorSpaceCreateWithName(kLXColorSpaceSRGB)));
    EXPECT_EQ(textAt(again, "r:Regions.Area.x"), c.x);
    EXPECT_EQ(textAt(again, "r:Regions.Area.y"), c.y);
    EXPECT_EQ(textAt(again, "r:Regions.Area.w"), c.width);
    // The other two standards store the left edge rather than the centre. For orientation 6, it is
    // 0.9 - 0.025 = 0.875.
    const double width = std::stod(c.width), left = std::stod(c.x) - width / 2;
    // std::stod throws if there is no number, so the leading zero turns a missing tag into 0,
    // which none of the cases expects. Reading stops at the first comma and gives the left edge.
    EXPECT_NEAR(std::stod("0" + textAt(again, "r:RegionInfo.Rectangle")), left, 1e-6);
    // The region in pixels is expected as shares of the image too, hence the same numbers for
    // both.
    for (const char* unit : {"Shares", "Pixels"}) {
      const auto path = bwFormat("r:ImageRegion.%s.RegionBoundary.", unit);
      EXPECT_NEAR(std::stod("0" + textAt(again, path + "rbX")), left, 1e-6) << unit;
      EXPECT_NEAR(std::stod("0" + textAt(again, path + "rbW")), width, 1e-6) << unit;
    }
  }
}

// If an application adds a face to those of the file, it has found this face in the changed image.
TEST(SavingAgain, OnlyOldFaceRegionsAreRotatedWithTheImage) {
  const auto tag = [](const char* name, Tag::Kind kind, const char* text, Tag::Children children = {}) {
    return make<Tag>(Tag::Content{"http://r/", "r", name, kind, text, std::move(children)});
  };
  const auto face = [&](const char* x, const char* y) {
    return tag("", Tag::Kind::Structure, "",
               {tag("Area", Tag::Kind::Structure, "", {tag("x", Tag::Kind::Text, x), tag("y", Tag::Kind::Text, y)})});
  };
  // Wraps faces in a list along with the size of the image in which they were found, 16 × 12.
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
  // Only the first face belongs to the file. A face in the properties that isn't in this list
  // counts as added later.
  record.xmp = listOf({old});
  const auto sizeOf = [](const auto& of) {
    return textAt(of, "r:Regions.AppliedToDimensions.w") + "x" + textAt(of, "r:Regions.AppliedToDimensions.h");
  };
  // The size must be adapted whether or not the application has added a face.
  for (const auto& list : {record.xmp, listOf({old, added})}) {
    properties->set(kLXImagePropertyMetadata, list);
    properties->set(kLXImagePropertyTurn, 1);
    // Both sizes keep the proportions of 16 × 12, the second one after a quarter turn, so neither
    // looks cropped.
    const LXDecodedPixels larger(32, 24, {}), upright(6, 8, {});
    const auto space = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
    EXPECT_EQ(sizeOf(savedAgain(kLXImageTypePNG, properties, larger.image(space))), "32x24");
    properties->set(kLXImagePropertyTurn, 6);
    EXPECT_EQ(sizeOf(savedAgain(kLXImageTypePNG, properties, upright.image(space))), "6x8");
    // Without a turn in the properties, the orientation in the record decides, as in the checks
    // after the loop.
    properties->set(kLXImagePropertyTurn, nullptr);
  }
  // A square has the same proportions before and after the turn, so the default picture fits. The
  // properties still have the list with both faces.
  record.width = record.height = 16;
  const auto upright = savedAgain(kLXImageTypePNG, properties, picture());
  // The old face moves from y = 0.1 to x = 1 - 0.1 = 0.9. The added one keeps its 0.3, as it was
  // found in the upright image.
  EXPECT_EQ(textAt(upright, "r:Regions.RegionList[0].Area.x"), "0.9");
  EXPECT_EQ(textAt(upright, "r:Regions.RegionList[1].Area.x"), "0.3");
  properties->set(kLXImagePropertyIsCropped, true);
  const auto part = savedAgain(kLXImageTypePNG, properties, picture());
  // After a crop, the old face is removed because its position is unknown. The added one moves up
  // to the first place, and nothing is left in the second.
  EXPECT_EQ(textAt(part, "r:Regions.RegionList[0].Area.x"), "0.3");
  EXPECT_EQ(textAt(part, "r:Regions.RegionList[1].Area.x"), "");
}

// Faxes have about twice as many pixels per inch horizontally as vertically.
TEST(SavingAgain, ResolutionsAreSwappedWhenAPageIsRotated) {
  // Orientation 3 is half a turn, which leaves the resolutions as they are. Orientation 6 is a
  // quarter turn and exchanges them.
  for (const auto& [orientation, across] : {std::pair{3, 204}, {6, 98}})
    for (const char* type : kTypes) {
      const auto properties = propertiesOfPhoto(false);
      auto& record = *as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
      record.tags.main[0x0112] = {LXTagType::Short, {static_cast<uint8_t>(orientation), 0}};
      record.dotsPerInchX = 204, record.dotsPerInchY = 98;
      // The properties repeat the values of the record, so the resolution doesn't look like one
      // chosen by the application.
      properties->set(kLXImagePropertyDPIWidth, 204);
      properties->set(kLXImagePropertyDPIHeight, 98);
      const auto again = savedAgain(type, properties, picture());
      // Formats round differently. PNG stores whole pixels per metre, so 204 becomes 8031 and is
      // read as 203.99.
      EXPECT_NEAR((*again)[kLXImagePropertyDPIWidth]->doubleValue(), across, 0.1) << type << orientation;
      // The sum of both resolutions is 302, so this is the other one of the two.
      EXPECT_NEAR((*again)[kLXImagePropertyDPIHeight]->doubleValue(), 302 - across, 0.1) << type << orientation;
    }
}
