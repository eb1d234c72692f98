// Metadata is kept when an image is read, and saved in a file of any format.
#include "saved-again.h"

TEST(SavingAgain, KeepsUnknownTagsAndTheOffsetOfTheMakerNote) {
  for (const bool bigEndian : {false, true})
    for (const char* type : kTypes) {
      SCOPED_TRACE(type);
      const auto first = propertiesOfPhoto(bigEndian), again = savedAgain(type, first, picture());
      const LXTagBlock &before = recordOf(first).tags, &after = recordOf(again).tags;
      // A tag that got lost fails too, since at() throws if there is none.
      for (const uint16_t tag : {kExposure, kFocalPlane, kUnknown, kLXMakerNoteTag})
        EXPECT_EQ(after.exif.at(tag), before.exif.at(tag)) << tag;
      for (const uint16_t tag : {kTitle, kPersonsName}) EXPECT_EQ(after.main.at(tag), before.main.at(tag)) << tag;
      EXPECT_EQ(after.gps, before.gps);
      EXPECT_EQ(after.interoperability, before.interoperability);
      // Maker notes often contain offsets that count from where the note was in the camera's file.
      // Without the old place, nobody could follow them after the note has moved.
      EXPECT_EQ(after.notePlace, kNotePlace);
      // Unknown tags and maker notes may contain numbers that can't be swapped without knowing
      // their layout, so the new file needs the byte order of the old one.
      EXPECT_EQ(after.bigEndian, bigEndian);
    }
}

// Cameras write no profile for Adobe RGB, only an interoperability tag.
TEST(SavingAgain, AdobeRGBNeedsOnlyATag) {
  // The second value is the interoperability rule that the new file should have. It's empty for
  // Generic RGB, which must not have one.
  for (const auto& [space, rule] : {std::pair{kLXColorSpaceAdobeRGB1998, "R03"}, {kLXColorSpaceGenericRGB, ""}})
    for (const char* type : {kLXImageTypeJPEG, kLXImageTypeTIFF, kLXImageTypeHEIC}) {
      SCOPED_TRACE(bwFormat("%s %s", space, type));
      const auto properties = propertiesOfPhoto(false);
      // The photo claims to be Adobe RGB in both cases, so for Generic RGB the old claim has to be
      // dropped.
      as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->tags.interoperability[1].bytes = {'R', '0', '3', 0};
      const auto destination = LXImageDestinationCreate(type);
      LXImageDestinationAddImage(destination, picture(16, space), properties);
      std::string file(LXImageDestinationFinalize(destination)->text());
      // Each ICC profile has this signature in its header. Without a usable profile, the tag is
      // what tells the reader that the colors are Adobe RGB.
      file[file.find("acsp")] = 'X';  // makes the profile invalid
      const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
      // The first letter of an empty rule is 0. Without profile and rule, the colors are taken for
      // sRGB.
      EXPECT_EQ(LXColorSpaceGetName(LXImageSourceCreateImageAtIndex(source, 0)->colorSpace()),
                *rule ? kLXColorSpaceAdobeRGB1998 : kLXColorSpaceSRGB);
      const auto tags = recordOf(LXImageSourceCopyPropertiesAtIndex(source, 0)).tags.interoperability;
      EXPECT_EQ(!tags.empty(), *rule != 0);
    }
}

// Many programs write their own profiles for sRGB and Adobe RGB.
TEST(SavingAgain, ColorSpaceTagsDependOnTheColorsNotOnTheProfilesName) {
  // The values are the color space, the expected number in the tag, and whether there should be an
  // interoperability rule. Display P3 has the same number as Adobe RGB, but it must not get the
  // rule.
  for (const auto& [space, told, rule] : {std::tuple{kLXColorSpaceSRGB, 1, false},
                                          {kLXColorSpaceAdobeRGB1998, 65535, true},
                                          {kLXColorSpaceDisplayP3, 65535, false}}) {
    SCOPED_TRACE(space);
    std::string profile(LXColorSpaceCopyICCData(LXColorSpaceCreateWithName(space))->text());
    // The creator is a field in the header of the profile that has no influence on the colors.
    // Changing it makes a profile like those of other programs.
    constexpr size_t kCreator = 80;
    profile[kCreator] = 'X';
    const auto own = LXColorSpaceCreateWithICCData(BWData::withBytes(profile.data(), profile.size()));
    // Makes sure that the profile is no longer known by name. Otherwise the rest of the test would
    // prove nothing about the colors.
    EXPECT_EQ(LXColorSpaceGetName(own), "");
    const auto properties = propertiesOfPhoto(false);
    // An old rule that is right only for Adobe RGB. For the other two color spaces it has to
    // disappear.
    as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->tags.interoperability[1].bytes = {'R', '0', '3', 0};
    const auto tags = recordOf(savedAgain(kLXImageTypeJPEG, properties, LXDecodedPixels(16, 16, {}).image(own))).tags;
    EXPECT_EQ(tags.exif.at(0xA001).number(), told);
    EXPECT_EQ(!tags.interoperability.empty(), rule);
  }
}

TEST(SavingAgain, WritesChangedTagsAndOmitsRemovedOnes) {
  const auto properties = propertiesOfPhoto(true);
  // The changes are made in a copy that then replaces the dictionary, as an application may do it.
  // Other tests change the dictionary in place.
  const auto exif = as<BWDictionary>(as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary])->copy());
  exif->set("ExposureTime", 0.5);
  exif->set("UserComment", "Grüße");
  // Setting null removes a single tag, and below, the whole GPS dictionary.
  exif->set("MakerNote", nullptr);
  properties->set(kLXImagePropertyExifDictionary, exif);
  properties->set(kLXImagePropertyGPSDictionary, nullptr);
  const auto again = savedAgain(kLXImageTypeJPEG, properties, picture(8));
  const LXTagBlock& tags = recordOf(again).tags;
  EXPECT_EQ(tags.exif.at(kExposure).number(), 0.5);
  // This tag wasn't changed, so it stays, even though the picture has another size now.
  EXPECT_TRUE(tags.exif.contains(kUnknown));
  EXPECT_FALSE(tags.exif.contains(kLXMakerNoteTag));
  EXPECT_TRUE(tags.gps.empty());
  // The name of the encoding is padded to eight bytes. The text follows as UTF-16 in the byte
  // order of the photo, which is big-endian here: ü is 00 FC and ß is 00 DF. There is neither a
  // byte order mark nor a zero at the end.
  const Bytes comment{'U', 'N', 'I', 'C', 'O', 'D', 'E', 0, 0, 'G', 0, 'r', 0, 0xFC, 0, 0xDF, 0, 'e'};
  EXPECT_EQ(tags.exif.at(0x9286).bytes, comment);
}

// The properties have the orientation twice. Applications that rotate the pixels remove the one at the top level.
TEST(SavingAgain, WritesTheOrientationThatWasChanged) {
  // The photo itself says 6, so another number in the cases below is a change made by the
  // application.
  LXTagBlock tags = cameraTags(false);
  tags.main[0x0112] = LXTagWithNumber(LXTagType::Short, 6);
  struct Case {
    int top, inTIFF, expected;
  };
  // 0 means that the entry was removed. If the top level was changed, it wins: 8 and 3 give 8. If
  // it still says 6, a change in the TIFF tags counts: 6 and 3 give 3. Removing only the TIFF
  // entry changes nothing, but removing the one at the top means upright, so 0 and 6 give 1.
  for (const auto& [top, inTIFF, expected] :
       {Case{6, 6, 6}, {6, 3, 3}, {6, 1, 1}, {6, 0, 6}, {8, 6, 8}, {8, 3, 8}, {1, 6, 1}, {0, 6, 1}})
    for (const char* type :
         {kLXImageTypeJPEG, kLXImageTypePNG, kLXImageTypeTIFF, kLXImageTypeHEIC, kLXImageTypeOpenEXR}) {
      const auto properties = propertiesOfPhoto(tags);
      // Both branches need the same type, hence the Any around null. Setting null removes the
      // entry.
      properties->set(kLXImagePropertyOrientation, top ? Any(top) : Any(nullptr));
      as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary])
          ->set(kLXImagePropertyOrientation, inTIFF ? Any(inTIFF) : Any(nullptr));
      const auto again = savedAgain(type, properties, picture());
      // A file without an orientation gives 0, which means the same as 1.
      EXPECT_EQ(std::max((*again)[kLXImagePropertyOrientation]->intValue(), 1), expected) << type << top << inTIFF;
    }
}

// Maps have a few pixels per inch, and images of microscopes a quarter of a million.
TEST(SavingAgain, KeepsAnyResolution) {
  std::vector<const char*> types(std::begin(kTypes), std::end(kTypes));
  types.push_back(kLXImageTypeOpenEXR);
  // Formats count in different units. PNG has whole pixels per meter, so 300 per inch is stored as
  // 11811, which is 299.9994. 254,000 per inch is too much for the 16 bits in the JFIF header of a
  // JPEG file. Hence a tolerance of one in ten thousand.
  for (const double dots : {2.54, 101.6, 299.72, 300.0, 254'000.0})
    for (const char* type : types)
      for (const auto& told : {std::vector{kLXImagePropertyDPIWidth, kLXImagePropertyDPIHeight},
                               {kLXImagePropertyDPIWidth},
                               {kLXImagePropertyDPIHeight}}) {
        const auto properties = make<BWDictionary>();
        // If only one direction is given, the other one is expected to be the same.
        for (const char* key : told) properties->set(key, dots);
        // Saved twice, because a number rounded for the first file must not drift further in the
        // second one.
        const auto again = savedAgain(type, savedAgain(type, properties, picture()), picture());
        EXPECT_NEAR((*again)[kLXImagePropertyDPIWidth]->doubleValue(), dots, dots / 10'000) << type;
        EXPECT_NEAR((*again)[kLXImagePropertyDPIHeight]->doubleValue(), dots, dots / 10'000) << type;
      }
}

// The resolution is at the top level of the properties and in the TIFF tags. Most formats also have it outside of the
// tags.
TEST(SavingAgain, AChangedResolutionIsTheSameInAllCopies) {
  constexpr double kAtFirst = 300;
  for (const char* type : kTypes)
    for (const bool isPhoto : {true, false}) {
      const auto properties = isPhoto ? propertiesOfPhoto(false) : make<BWDictionary>();
      if (isPhoto) {
        // The record and the top level agree, as they do after reading a file. This way the tags
        // set below are the only change.
        auto& record = *as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
        record.dotsPerInchX = record.dotsPerInchY = kAtFirst;
        properties->set(kLXImagePropertyDPIWidth, kAtFirst);
        properties->set(kLXImagePropertyDPIHeight, kAtFirst);
      }
      const auto inTags =
          isPhoto ? as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary]->copy()) : make<BWDictionary>();
      inTags->set("XResolution", 100);
      inTags->set("YResolution", 50);
      // 3 means centimeters, so 100 and 50 become 100 × 2.54 = 254 and 50 × 2.54 = 127 per inch.
      // The two directions differ to show that they aren't mixed up.
      inTags->set("ResolutionUnit", 3);
      properties->set(kLXImagePropertyTIFFDictionary, inTags);
      const auto again = savedAgain(type, properties, picture());
      EXPECT_NEAR((*again)[kLXImagePropertyDPIWidth]->doubleValue(), 254, 0.02) << type << isPhoto;
      EXPECT_NEAR((*again)[kLXImagePropertyDPIHeight]->doubleValue(), 127, 0.02) << type << isPhoto;
      // Replacing all tags by others doesn't change the resolution.
      properties->set(kLXImagePropertyTIFFDictionary, BWDictionary::of({{"Artist", "Eve"}}));
      // The tags have no resolution anymore. A photo falls back to the 300 of its record, and
      // without a photo there is none, which reads as 0.
      const auto other = savedAgain(type, properties, picture());
      EXPECT_NEAR((*other)[kLXImagePropertyDPIWidth]->doubleValue(), isPhoto ? kAtFirst : 0, 0.02) << type;
      // A change at the top level takes precedence.
      properties->set(kLXImagePropertyDPIWidth, 72);
      properties->set(kLXImagePropertyDPIHeight, 72);
      const auto third = savedAgain(type, properties, picture());
      EXPECT_NEAR((*third)[kLXImagePropertyDPIWidth]->doubleValue(), 72, 0.02) << type << isPhoto;
    }
}

// Files store positive coordinates with a direction such as S. Applications may give signed numbers and decimal
// degrees.
TEST(SavingAgain, GPSPositionsAreInTheRightHemisphere) {
  // Degrees, minutes and seconds, as the tags hold them.
  const auto list = [](double a, double b, double c) { return BWArray::of(a, b, c); };
  // What the application gives and what the new file should have. 33.85 degrees are 33° and 0.85 ×
  // 60 = 51 minutes, and 30.5 minutes are 30' 30". A minus sign becomes S, W or an AltitudeRef of
  // 1, and the number itself is stored without it. In the last case the application names the
  // direction itself, so N stays despite the sign.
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
      const auto place = as<BWDictionary>((*back)[kLXImagePropertyGPSDictionary]);
      // The version is added when the file is written and isn't listed in the cases, so it must go
      // before the whole dictionaries are compared.
      place->set("GPSVersion", nullptr);
      EXPECT_TRUE(bwEqual(place.get(), c.back.get())) << type << place->description();
    }
    // For OpenEXR, only the texts of three entries are compared and not the whole dictionary.
    const auto exr = savedAgain(kLXImageTypeOpenEXR, {{kLXImagePropertyGPSDictionary, c.given}}, picture());
    for (const char* key : {"LatitudeRef", "Altitude", "AltitudeRef"})
      EXPECT_EQ((*as<BWDictionary>((*exr)[kLXImagePropertyGPSDictionary]))[key]->description(),
                (*c.back)[key]->description());
  }
  // An application sets new coordinates, but leaves the old directions. If one of the new numbers is negative, their
  // signs replace the directions.
  const struct {
    // In the second case, 151.21 is positive, but W still becomes E because the latitude is
    // negative: the application evidently uses signs. In the last case both numbers are positive,
    // which tells nothing, so S and W stay.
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
    // The photo is saved and read first, so that its record has the old directions and it can be
    // seen that only the numbers were changed.
    const auto photo = savedAgain(kLXImageTypeJPEG, {{kLXImagePropertyGPSDictionary, old}}, picture());
    EXPECT_EQ(sidesOf(photo), m.oldSides);
    // This is the dictionary inside the photo's properties, so setting the numbers changes what is
    // saved below.
    const auto place = as<BWDictionary>((*photo)[kLXImagePropertyGPSDictionary]);
    place->set("Latitude", m.latitude);
    place->set("Longitude", m.longitude);
    EXPECT_EQ(sidesOf(savedAgain(kLXImageTypeJPEG, photo, picture())), m.newSides);
  }
}

// Applications get such texts from forms, from other programs, and by printing the properties.
TEST(SavingAgain, TextsAreConvertedToTheTypeOfTheTag) {
  // The held value is what the tag should contain, and null means that no tag is written. The same
  // sign can have different meanings: the slash divides in "1/200 s" but not in "f/2.8", and the
  // minus belongs to the number in "-3/2" but separates two in "24-70". The text "3" becomes a
  // byte with the value 3, while "0231" stays four characters.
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
    // For the text "unknown" both sides are null, which has to count as equal.
    EXPECT_TRUE(bwEqual(held.get(), Ref<BWObject>(c.held).get())) << c.key << held->description();
  }
}

// Some readers refuse tags without a version, and applications don't know that they should set it.
TEST(SavingAgain, TagsHaveTheVersionsThatTheStandardDemands) {
  const auto exif = BWDictionary::of({{"FNumber", 2.8}}), place = BWDictionary::of({{"Latitude", 33.85}});
  const auto again = savedAgain(
      kLXImageTypeJPEG, {{kLXImagePropertyExifDictionary, exif}, {kLXImagePropertyGPSDictionary, place}}, picture());
  const LXTagBlock& tags = recordOf(again).tags;
  // The versions are four characters without a zero at the end, so the text is made from the exact
  // range of bytes.
  const auto textOf = [&](uint16_t tag) {
    const Bytes& bytes = tags.exif.at(tag).bytes;
    return std::string(bytes.begin(), bytes.end());
  };
  // The application gave only an aperture and a latitude. All tags checked here were added when
  // the file was written.
  EXPECT_EQ(textOf(0x9000), "0232");
  EXPECT_EQ(textOf(0xA000), "0100");
  EXPECT_EQ(tags.exif.at(0x9101).bytes, (Bytes{1, 2, 3, 0}));
  EXPECT_EQ(tags.gps.at(0).bytes, (Bytes{2, 3, 0, 0}));
  // A version that the application sets itself is kept and not raised to 0232.
  exif->set("ExifVersion", "0220");
  const auto older = savedAgain(kLXImageTypeJPEG, {{kLXImagePropertyExifDictionary, exif}}, picture());
  EXPECT_EQ(recordOf(older).tags.exif.at(0x9000).bytes, (Bytes{'0', '2', '2', '0'}));
}

TEST(SavingAgain, TagsAreKnownByTheStandardsNamesToo) {
  // Saved once, so that the properties come from a file and already have the entry under the
  // spelling used here.
  const auto properties =
      savedAgain(kLXImageTypeJPEG, {{kLXImagePropertyExifDictionary, BWDictionary::of({{"SubsecTimeOriginal", "12"}})}},
                 picture());
  const auto exif = as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary]);
  // Now the dictionary has both spellings, the old one still with "12". The entry that the
  // application added must win over the one it didn't touch.
  exif->set("SubSecTimeOriginal", "34");
  exif->set("FocalLengthIn35mmFilm", 75);
  const auto again = savedAgain(kLXImageTypeJPEG, properties, picture());
  const auto& told = *as<BWDictionary>((*again)[kLXImagePropertyExifDictionary]);
  EXPECT_EQ(told["SubsecTimeOriginal"]->description(), "34");
  // The number was set under the other name, but is read under the name that this library uses.
  EXPECT_EQ(told["FocalLenIn35mmFilm"]->intValue(), 75);
}

// Some tags describe how the old file stores its pixels. With these, the new file couldn't be read.
TEST(SavingAgain, NoTagOfAnotherFileChangesThePixels) {
  // Saves the picture as TIFF with these properties, reads the file and returns its decoded
  // pixels. In TIFF, the layout of the pixels is described by the same kind of tags that are
  // copied here.
  const auto pixelsAfter = [](const Ref<BWDictionary>& properties) {
    const auto destination = LXImageDestinationCreate(kLXImageTypeTIFF);
    LXImageDestinationAddImage(destination, picture(), properties);
    const auto file = LXImageSourceCreateWithData(LXImageDestinationFinalize(destination));
    return LXDataProviderCopyData(LXImageGetDataProvider(LXImageSourceCreateImageAtIndex(file, 0)));
  };
  // The pixels of a file without foreign tags, to compare with.
  const auto expected = pixelsAfter(nullptr);
  // Trying a thousand tags per file covers all 65,536 numbers with 66 files. If it fails, the
  // message has the first number of the thousand to search.
  constexpr uint32_t kAtOnce = 1000;
  // The counters have 32 bits, since one of 16 bits would start again at 0 and never pass the end.
  for (uint32_t first = 0; first <= UINT16_MAX; first += kAtOnce) {
    LXTagBlock tags;
    for (uint32_t tag = first; tag < std::min<uint32_t>(first + kAtOnce, UINT16_MAX + 1); tag++)
      tags.main[static_cast<uint16_t>(tag)] = {LXTagType::Short, {5, 0}};
    const auto pixels = pixelsAfter(propertiesOfPhoto(tags));
    // If the file can't be read, there may be no pixels at all, so this is checked first.
    EXPECT_TRUE(pixels && pixels->isEqual(*expected)) << first;
  }
}

TEST(SavingAgain, OpenEXRFilesKeepTheirWindowsAndOtherAttributes) {
  // The attributes as raw bytes, in a string because that can be searched.
  const auto sceneOf = [](const auto& properties) {
    const auto& bytes = recordOf(properties).scene;
    return std::string(bytes.begin(), bytes.end());
  };
  // Saving without properties gives a real list of attributes, which is then edited to look like
  // that of another program.
  const auto properties = savedAgain(kLXImageTypeOpenEXR, BWDictionary::of({}), picture());
  std::string scene = sceneOf(properties);
  // Overwrites the box of an attribute in place. After the name come a zero, the type "box2i" with
  // its own zero and a size of four bytes, so the box begins 1 + 6 + 4 = 11 bytes after the name.
  // The size stays 16, so nothing else moves. OpenEXR is little-endian, and the numbers are copied
  // as they are in memory.
  const auto put = [&](const char* name, std::array<int32_t, 4> box) {
    scene.replace(scene.find(name) + std::string(name).size() + sizeof "box2i" + 5, sizeof box,
                  reinterpret_cast<const char*>(box.data()), sizeof box);
  };
  // Both ends are inclusive. The data window is 31 × 41 pixels, unlike the picture, but the
  // display window has 12 + 3 + 1 = 16 columns and 20 - 5 + 1 = 16 rows, just like it.
  put("dataWindow", {0, 0, 30, 40});
  put("displayWindow", {-3, 5, 12, 20});
  // Each has a name, a type, a size of four bytes and the value. The second one has a type that
  // isn't part of OpenEXR, and the given lengths include the zeros.
  const std::string time("timeCode\0timecode\0\10\0\0\0\1\2\3\4\5\6\7\10", 30),
      other("a name of more than thirty-one letters\0acme::light\0\2\0\0\0\7\7", 57);
  // The last byte is the zero that ends the list, so the new attributes have to come before it.
  scene.insert(scene.size() - 1, time + other);
  // Names longer than 31 bytes are allowed only with this flag, which is in the second byte of the
  // version field after the four bytes of the magic number.
  scene[5] = 4;  // the flag for long names
  as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->scene.assign(scene.begin(), scene.end());
  const std::string again = sceneOf(savedAgain(kLXImageTypeOpenEXR, properties, picture()));
  const std::string smaller = sceneOf(savedAgain(kLXImageTypeOpenEXR, properties, picture(8)));
  constexpr const char* kFrame = "displayWindow";
  // All that follows the name: 1 + 6 + 4 bytes up to the box and 16 for the box itself.
  const std::string frame = scene.substr(scene.find(kFrame) + std::string(kFrame).size(), 27);
  // The picture fills the display window exactly, so the new data window is the same box and not
  // the old one of 31 × 41. The smaller picture fits neither, and the old box must not be in its
  // file.
  for (const std::string& window : {kFrame + frame, "dataWindow" + frame}) {
    EXPECT_NE(again.find(window), again.npos) << window;
    EXPECT_EQ(smaller.find(window), smaller.npos) << window;
  }
  // These say nothing about the size, so they are kept for both pictures.
  for (const std::string& attribute : {time, other}) {
    EXPECT_NE(again.find(attribute), again.npos) << attribute;
    EXPECT_NE(smaller.find(attribute), smaller.npos) << attribute;
  }
}
