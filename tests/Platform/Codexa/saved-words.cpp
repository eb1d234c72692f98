// Captions, keywords and comments are kept when an image is saved in another format.
#include "Codexa/Metadata/PressProperties.h"
#include "saved-again.h"

// Old cameras and scanners write Latin-1 instead of UTF-8.
TEST(SavingAgain, Latin1TextsAreReadAndKeptUnchanged) {
  // The tag that is read back below as ImageDescription.
  constexpr uint16_t kDescription = 0x010E;
  LXTagBlock tags = cameraTags(false);
  // 0xE9 is é in Latin-1. In UTF-8 it would begin a sequence of three bytes, but the zero that
  // ends the text follows, so these bytes can't be read as UTF-8.
  tags.main[kDescription] = {LXTagType::Text, {'c', 'a', 'f', 0xE9, 0}};
  const auto properties = propertiesOfPhoto(tags);
  const auto tiff = as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary]);
  EXPECT_EQ((*tiff)["ImageDescription"]->description(), "café");
  for (const char* type : kTypes) {
    const auto again = savedAgain(type, properties, picture());
    // This compares the stored tag, not the decoded text. A file that held é as the two bytes of
    // UTF-8 would show the same caption, but fail here.
    EXPECT_EQ(recordOf(again).tags.main.at(kDescription), tags.main[kDescription]) << type;
  }
}

// A comment begins with the name of its encoding. UTF-16 has the byte order of the file.
TEST(SavingAgain, CommentsAreReadInTheirEncoding) {
  constexpr uint16_t kNote = 0x9286;
  for (const bool bigEndian : {false, true}) {
    // The last note has a character beyond U+FFFF, which takes two units in UTF-16, so both byte
    // orders are tried with a surrogate pair too.
    for (const char* note : {"", "plain", "Grüße aus 東京 🗼"}) {
      const auto properties = propertiesOfPhoto(cameraTags(bigEndian));
      // The note is set as a property, not as bytes, so the encoding is chosen when the file is
      // written. The photo is made anew for each note because this changes its dictionary.
      as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary])->set("UserComment", note);
      for (const char* type : kTypes) {
        const auto again = savedAgain(type, properties, picture());
        EXPECT_EQ((*as<BWDictionary>((*again)[kLXImagePropertyExifDictionary]))["UserComment"]->description(), note)
            << type << bigEndian;
      }
    }
    // Puts the bytes into a photo as its raw comment tag, checks that a JPEG file keeps them
    // unchanged, and returns what applications see. Texts are returned in quotes, which tells an
    // empty text from a comment that stays data.
    const auto noteOf = [&](std::string_view bytes) {
      LXTagBlock tags = cameraTags(bigEndian);
      tags.exif[kNote] = {LXTagType::Undefined, {bytes.begin(), bytes.end()}};
      const auto properties = propertiesOfPhoto(tags);
      EXPECT_EQ(recordOf(savedAgain(kLXImageTypeJPEG, properties, picture())).tags.exif.at(kNote), tags.exif[kNote]);
      const auto note = (*as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary]))["UserComment"];
      return note->isKindOf<BWString>() ? "\"" + note->description() + "\"" : "data";
    };
    // The first eight bytes name the encoding. The lengths are given because a text made from the
    // literal alone would end at its first zero.
    EXPECT_EQ(noteOf({"ASCII\0\0\0      ", 14}), "\"\"");  // cameras write an empty comment like this
    // Eight zeros name no encoding. The rest is readable as Latin-1, so it becomes a text, without
    // the zeros at its end.
    EXPECT_EQ(noteOf({"\0\0\0\0\0\0\0\0caf\xE9\0\0", 14}), "\"café\"");
    // Here the bytes after the eight zeros are control characters, so they aren't taken for a
    // text.
    EXPECT_EQ(noteOf({"\0\0\0\0\0\0\0\0\1\2\3", 11}), "data");
    // The two bytes after the name are printable, but they must not be shown as if they were
    // ASCII.
    EXPECT_EQ(noteOf({"JIS\0\0\0\0\0F|", 10}), "data");
    // Five bytes are too few for the name of an encoding.
    EXPECT_EQ(noteOf("short"), "data");
  }
}

TEST(SavingAgain, ListsInATextAreJoined) {
  // These tags hold a single text, but are given a list, an empty list and a number.
  const Ref<BWDictionary> properties = {
      {kLXImagePropertyTIFFDictionary,
       BWDictionary::of({{"Copyright", BWArray::of("Ann", "Bo")}, {"Make", BWArray::of()}, {"Model", 3}})}};
  for (const char* type : {kLXImageTypeJPEG, kLXImageTypeOpenEXR}) {
    const auto again = savedAgain(type, properties, picture());
    const auto& tiff = *as<BWDictionary>((*again)[kLXImagePropertyTIFFDictionary]);
    EXPECT_EQ(tiff["Copyright"]->description(), "Ann; Bo") << type;
    EXPECT_EQ(tiff["Model"]->description(), "3") << type;
    // An empty list leaves the tag out, rather than writing an empty text.
    EXPECT_FALSE(tiff["Make"]);
  }
}

TEST(SavingAgain, KeepsTextChunksAndComments) {
  const auto properties = propertiesOfPhoto(false);
  // Two entries have the same key, and one is in Latin-1. This shows that neither the order nor
  // repeated keys get lost.
  const LXFileTexts all{{"Comment", "caf\xE9"}, {"Title", "Überall"}, {"steps", "20"}, {"Comment", "!"}};
  LXFileTexts given = all;
  given.push_back({"exif:GPSLatitude", "52/1"});  // a copy of a tag, which may have been removed since
  as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->texts = given;
  const auto png = savedAgain(kLXImageTypePNG, properties, picture());
  LXFileTexts expected = all;
  // PNG gives back the Latin-1 comment as UTF-8. Apart from that, the texts are the same, and the
  // copy of the GPS tag is gone.
  expected[0].text = "café";
  EXPECT_EQ(recordOf(png).texts, expected);
  // PNG has room for all of these texts, so none of them is repeated in XMP.
  EXPECT_FALSE((*png)[kLXImagePropertyMetadata]);
  const auto jpeg = savedAgain(kLXImageTypeJPEG, properties, picture());
  // JPEG has a place for comments only. Both are kept there, the first with its Latin-1 byte, and
  // the title moves to XMP.
  EXPECT_EQ(recordOf(jpeg).texts, (LXFileTexts{all[0], all[3]}));
  EXPECT_EQ(textAt(jpeg, "dc:title[0]"), "Überall");
  // In these formats, both the comment and the title are found in XMP.
  for (const char* type : {kLXImageTypeTIFF, kLXImageTypeHEIC}) {
    const auto again = savedAgain(type, properties, picture());
    EXPECT_EQ(textAt(again, "exif:UserComment[0]"), "café") << type;
    EXPECT_EQ(textAt(again, "dc:title[0]"), "Überall") << type;
  }
  // If the tags have a comment, the text isn't added to XMP, which would only repeat the tag.
  properties->set(kLXImagePropertyExifDictionary, BWDictionary::of({{"UserComment", "Eve's birthday"}}));
  for (const char* type : {kLXImageTypeTIFF, kLXImageTypeHEIC})
    EXPECT_FALSE(LXImageMetadataCopyTagWithPath(
        as<LXImageMetadata>((*savedAgain(type, properties, picture()))[kLXImagePropertyMetadata]), "exif:UserComment"))
        << type;
}

TEST(SavingAgain, KeepsCaptionsAndKeywords) {
  const auto first = propertiesOfPhoto(false);
  for (const char* type :
       {kLXImageTypeJPEG, kLXImageTypePNG, kLXImageTypeTIFF, kLXImageTypeHEIC, kLXImageTypeOpenEXR}) {
    const auto again = savedAgain(type, first, picture());
    // The conversion to string_view makes this compare the characters. Two plain pointers would be
    // compared by address.
    if (type == std::string_view(kLXImageTypeHEIC) || type == std::string_view(kLXImageTypeOpenEXR)) {  // only in XMP
      EXPECT_EQ(textAt(again, "dc:subject[0]"), "sea");
      EXPECT_EQ(textAt(again, "dc:description[0]"), "café");
      EXPECT_EQ(textAt(again, "photoshop:DateCreated"), "2026-12");
    } else {
      const auto record = [](const auto& properties) { return LXPressRecordOf(recordOf(properties).resources); };
      EXPECT_TRUE(std::ranges::equal(record(again), record(first))) << type;
      // Two empty records would be equal as well, so the comparison above needs this check.
      EXPECT_FALSE(record(again).empty()) << type;
    }
  }
}

// Software for visual effects reads and writes only plain attributes, not XMP.
TEST(SavingAgain, OpenEXRFilesHaveCaptionsAndKeywordsInPlainAttributesToo) {
  std::string file(fileOf(kLXImageTypeOpenEXR, propertiesOfPhoto(false), picture())->text());
  // The length includes the zero between the name of the attribute and its type: 3 + 1 + 6 = 10.
  const std::string xmp("xmp\0string", 10);
  ASSERT_NE(file.find(xmp), file.npos);
  // Renames the XMP attribute, so that the captions below have to come from other attributes. The
  // new name is as long as the old one, since the file has offsets that would be wrong if anything
  // moved.
  file.replace(file.find(xmp), xmp.size(), std::string("abc\0string", 10));
  const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
  const auto properties = LXImageSourceCopyPropertiesAtIndex(source, 0);
  EXPECT_EQ(textAt(properties, "dc:subject[0]"), "sea");
  EXPECT_EQ((*as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary]))["ImageDescription"]->description(),
            "café");
}

// Some programs store the IPTC record as LONG, with or without swapping its bytes.
TEST(SavingAgain, IPTCRecordsOfTIFFFilesMayHaveEitherByteOrder) {
  // The record has a marker, the numbers 2 and 120, a length of two bytes and the text. In the
  // second form, each group of four bytes is reversed: 1C 02 78 00 becomes 00 78 02 1C.
  const Bytes record{0x1C, 2, 120, 0, 3, 's', 'e', 'a'}, reversed{0, 120, 2, 0x1C, 'a', 'e', 's', 3};
  for (const bool bigEndian : {false, true})
    for (const Bytes& bytes : {record, reversed}) {
      LXTagBlock tags;
      tags.bigEndian = bigEndian;
      // The least that a TIFF image of one pixel needs. Its pixel is the byte at offset 8, just
      // after the file header. Any value will do, as the pixels aren't compared.
      constexpr std::pair<uint16_t, int> kNumbers[] = {{256, 1}, {257, 1}, {258, 8}, {259, 1}, {262, 1},
                                                       {273, 8}, {277, 1}, {278, 1}, {279, 1}};
      for (const auto& [tag, number] : kNumbers) tags.main[tag] = LXTagWithNumber(LXTagType::Short, number);
      tags.main[0x83BB] = {LXTagType::Long, bytes};
      const Bytes file = LXWriteTags(tags);
      const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
      const auto again = savedAgain(kLXImageTypeJPEG, LXImageSourceCopyPropertiesAtIndex(source, 0), picture());
      // 120 is the number of the text in the record above. The order of the record's bytes is
      // independent of the file's, so all four combinations must give the same text.
      EXPECT_EQ(LXPressTextOf(LXPressRecordOf(recordOf(again).resources), 120), "sea") << bigEndian;
    }
}

// XMP may have other keywords than the IPTC record. It also has long ones in full, which the record truncates.
TEST(SavingAgain, HEICHasTheKeywordsOfBothLists) {
  const auto properties = propertiesOfPhoto(false);
  const std::string lighthouse = "the lighthouse at the end of the harbour";
  Bytes record;
  // The record has the first 32 of the 40 letters of the long keyword, "sea" twice, and "su",
  // which is also the beginning of "sun".
  for (const std::string& keyword :
       {std::string("su"), lighthouse.substr(0, 32), std::string("sea"), std::string("sun"), std::string("sea")}) {
    // The length takes two bytes. The upper one is always 0 here, so a keyword must be shorter
    // than 256 bytes.
    record.insert(record.end(), {0x1C, 2, 25, 0, static_cast<uint8_t>(keyword.size())});
    record.insert(record.end(), keyword.begin(), keyword.end());
  }
  as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->resources = LXResourcesWithPressRecord(record);
  setXMP(properties, {{"subject[0]", lighthouse}, {"subject[1]", "sun"}});
  const auto again = savedAgain(kLXImageTypeHEIC, properties, picture());
  // The keywords of XMP come first, then those that only the record has. The cut keyword is
  // recognized as the beginning of the long one, but "su" is a keyword of its own. The empty text
  // at the end shows that "sea" isn't repeated.
  const std::string expected[] = {lighthouse, "sun", "su", "sea", ""};
  for (int i = 0; i < 5; i++) EXPECT_EQ(textAt(again, bwFormat("dc:subject[%d]", i)), expected[i]);
}

// Programs write the creation time of PNG files in various formats.
TEST(SavingAgain, CreationTimesOfPNGFilesBecomeDatesInOtherFormats) {
  // Expected are fractions and numeric offsets as they were, 10 PM as 22 hours, and no offset for
  // a named zone such as CEST. A month 13 or mere words give no date.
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
    // Without the photo's own press record, the date has to come from the text.
    record->resources.clear();
    record->texts = {{"Creation Time", c.text}};
    for (const char* type : {kLXImageTypeJPEG, kLXImageTypeHEIC})
      EXPECT_EQ(textAt(savedAgain(type, properties, picture()), "photoshop:DateCreated"), c.date) << c.text;
    // PNG keeps the text as it was written, even if no date can be read from it.
    EXPECT_EQ(recordOf(savedAgain(kLXImageTypePNG, properties, picture())).texts, record->texts);
    // From here on the tags have a date of their own. The old text could contradict it, so it is
    // omitted, whether it was readable or not.
    as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary])->set("DateTimeOriginal", "2025:01:02 03:04:05");
    EXPECT_TRUE(recordOf(savedAgain(kLXImageTypePNG, properties, picture())).texts.empty()) << c.text;
  }
}
