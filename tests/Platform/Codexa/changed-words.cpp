// Files store captions, dates and ratings several times: in Exif, XMP and IPTC. If an application changes one copy, the
// others must not keep the old value.
#include "Codexa/Metadata/PressProperties.h"
#include "saved-again.h"

TEST(SavingAgain, AChangedCaptionLeavesNoOldCopies) {
  static constexpr uint16_t kDescription = 0x010E;
  static constexpr uint8_t kPressDescription = 120, kPressKeywords = 25;
  // Saves the properties as this type and joins what the new file says with bars: the
  // ImageDescription tag, the XMP caption, the IPTC caption and the IPTC keyword. The XMP caption
  // is looked up both as a plain text and as the first item of a list, so it counts in either
  // form. A place without the caption gives an empty text.
  const auto said = [](const char* type, const Ref<BWDictionary>& properties) {
    const auto again = savedAgain(type, properties, picture());
    const auto& tags = recordOf(again).tags.main;
    const auto tag = tags.find(kDescription);
    const auto press = LXPressRecordOf(recordOf(again).resources);
    // The tag's bytes are read as a C string, so they must end with a zero byte.
    return std::string(tag == tags.end() ? "" : reinterpret_cast<const char*>(tag->second.bytes.data())) + "|" +
           textAt(again, "dc:description") + textAt(again, "dc:description[0]") + "|" +
           LXPressTextOf(press, kPressDescription) + "|" + LXPressTextOf(press, kPressKeywords);
  };
  for (const char* type : {kLXImageTypeJPEG, kLXImageTypePNG, kLXImageTypeTIFF}) {
    // The tag's text goes into the file's record and, equally, into the properties, so that the
    // tag counts as unchanged until withTag sets another text. With "CAMERA 7", the tag differs
    // from the "café" in the other places.
    const auto photo = [](const char* inTags) {
      const auto properties = propertiesOfPhoto(false);
      const auto record = as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
      const std::string_view text(inTags);
      // end() + 1 takes in the zero byte after the text. That is valid only because the view
      // covers a whole C string. "café" is 5 bytes in UTF-8, so the tag gets 6.
      record->tags.main[kDescription] = {LXTagType::Text, {text.begin(), text.end() + 1}};
      as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary])->set("ImageDescription", inTags);
      setXMP(properties, {{"description", "café"}});
      return properties;
    };
    // Changes the property but not the file's record, which keeps the old text to compare with.
    // Null removes the caption.
    const auto withTag = [](const Ref<BWDictionary>& properties, const char* text) {
      as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary])->set("ImageDescription", text);
      return properties;
    };
    const auto withXMP = [](const Ref<BWDictionary>& properties) {
      properties->set(kLXImagePropertyMetadata,
                      LXImageMetadataCreateWithValues(kDublinCore, "dc", {{"description", "tea"}}));
      return properties;
    };
    // Nothing was changed, so all copies stay.
    EXPECT_EQ(said(type, photo("café")), "café|café|café|sea") << type;
    // The copies that had the old text are removed, not rewritten: only the tag says "tea". The
    // keyword "sea" stays, as in all the cases here.
    EXPECT_EQ(said(type, withTag(photo("café"), "tea")), "tea|||sea") << type;
    // The removed tag had a text of its own, so the other places have no copy of it and keep
    // "café".
    EXPECT_EQ(said(type, withTag(photo("CAMERA 7"), nullptr)), "|café|café|sea") << type;
    // A change in XMP works in the other direction too: the tag and IPTC lose their "café".
    EXPECT_EQ(said(type, withXMP(photo("café"))), "|tea||sea") << type;
    // The tag's text was not a copy of the caption in XMP, so it survives the change there, while
    // the one in IPTC goes.
    EXPECT_EQ(said(type, withXMP(photo("CAMERA 7"))), "CAMERA 7|tea||sea") << type;
    // Here the XMP is emptied before "tea" is set, so the new caption replaces none in XMP. The
    // "café" in the tag and in IPTC must go all the same.
    const auto withTagAlone = photo("café");
    setXMP(withTagAlone, {});
    EXPECT_EQ(said(type, withXMP(withTagAlone)), "|tea||sea") << type;
    const auto without = [](const Ref<BWDictionary>& properties, const char* part) {
      properties->set(part, nullptr);
      return properties;
    };
    // Leaving out a whole dictionary is not the same as changing its text. The part that is
    // missing loses its caption, but the others keep theirs, unlike after withTag with "tea".
    EXPECT_EQ(said(type, without(photo("café"), kLXImagePropertyTIFFDictionary)), "|café|café|sea") << type;
    EXPECT_EQ(said(type, without(photo("café"), kLXImagePropertyMetadata)), "café||café|sea") << type;
  }
}

// XMP has the caption in two languages. Exif and IPTC have it in one of them, or have another program's text.
TEST(SavingAgain, AChangedCaptionInSeveralLanguagesLeavesNoOldCopies) {
  // German is put first and x-default second, so English is at index 1, which is the one that the
  // test reads back.
  const auto caption = [](const char* inEnglish, const char* inGerman) {
    Tag::Content texts{kDublinCore, "dc", "description", Tag::Kind::Alternatives, "", {}, ""};
    for (const auto& [language, text] : {std::pair("de", inGerman), std::pair("x-default", inEnglish)})
      texts.children.push_back(make<Tag>(Tag::Content{kDublinCore, "dc", "", Tag::Kind::Text, text, {}, language}));
    return make<LXImageMetadata>(Tag::Children{make<Tag>(std::move(texts))});
  };
  // Each case has the tag's text in the file, then the new texts of the tag, of the English and of
  // the German caption in XMP. `left` is the expected tag, English caption and IPTC caption after
  // saving. `inPress` is the IPTC caption in the file and must have exactly three characters. The
  // XMP in the file is the same for all cases: "sea" and "Meer".
  constexpr struct {
    const char *inTags, *newInTags, *newInEnglish, *newInGerman, *left, *inPress = "sea";
  } kCases[] = {{"sea", "sea", "lake", "See", "|lake|"},
                {"sea", "sea", "lake", "See", "|lake|", "fog"},
                {"sea", "lake", "sea", "Meer", "lake||"},
                {"sea", "sea", "sea", "die See", "sea|sea|sea"},
                {"Meer", "Meer", "sea", "See", "|sea|sea"},
                {"Meer", "Meer", "lake", "Meer", "Meer|lake|"},
                {"CAMERA", "CAMERA", "lake", "See", "CAMERA|lake|"},
                {"sea", "sea", "sea", "Meer", "sea|sea|sea"},
                {"", "lake", "sea", "Meer", "lake||"},
                {"", "", "sea", "Meer", "|sea|sea"}};
  // What counts is whether the language that a copy repeats was changed. A tag with "Meer" goes if
  // the German becomes "See", but stays if only the English becomes "lake". IPTC with "sea" stays
  // if only the German changes. A tag with "CAMERA" matches neither language and stays, but "fog"
  // in IPTC goes along with the old caption. A new text in the tag removes the XMP and IPTC
  // captions, even if the tag was empty before.
  for (const auto& c : kCases) {
    auto tags = cameraTags(false);
    const std::string_view inTags(c.inTags);
    // An empty text still makes a tag, with the zero byte alone.
    tags.main[0x010E] = {LXTagType::Text, {inTags.begin(), inTags.end() + 1}};
    const auto properties = propertiesOfPhoto(tags);
    const auto record = as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
    record->xmp = caption("sea", "Meer");
    // An IPTC entry starts with 0x1C, the record's number, the entry's number and the length in
    // two bytes, the high one first. Here this is record 2, entry 120 and 3 bytes of text.
    Bytes press{0x1C, 2, 120, 0, 3};
    press.insert(press.end(), c.inPress, c.inPress + 3);
    record->resources = LXResourcesWithPressRecord(press);
    // The record still has "sea" and "Meer", so a difference between the two captions is what
    // counts as the change.
    properties->set(kLXImagePropertyMetadata, caption(c.newInEnglish, c.newInGerman));
    as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary])->set("ImageDescription", c.newInTags);
    const auto again = savedAgain(kLXImageTypeJPEG, properties, picture());
    const auto tag = as<BWDictionary>((*again)[kLXImagePropertyTIFFDictionary])->valueForKey("ImageDescription");
    const std::string left = tag->description() + "|" + textAt(again, "dc:description[1]") + "|" +
                             LXPressTextOf(LXPressRecordOf(recordOf(again).resources), 120);
    EXPECT_EQ(left, c.left) << c.inTags << " " << c.newInTags << " " << c.newInEnglish << " " << c.newInGerman;
  }
}

// Photo catalogues prefer their own lists of keywords in XMP. If a keyword is removed, these lists are removed too,
// because they may still have it. Adding a keyword doesn't change them.
TEST(SavingAgain, RemovedKeywordsAreNotInTheListsOfCataloguesEither) {
  const auto properties = propertiesOfPhoto(false);
  // Builds XMP with the given keywords and with both catalogues' lists, which are the same in each
  // call. The items of a list belong to one tag, so tags()[0] takes the whole list.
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
  // The old keywords are set once, outside `albums`, which replaces only the XMP in the
  // properties.
  as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->xmp =
      xmp({{"subject[0]", "Eve"}, {"subject[1]", "Garden"}});
  const auto albums = [&](const std::vector<std::pair<std::string, std::string>>& keywords) {
    properties->set(kLXImagePropertyMetadata, xmp(keywords));
    const auto again = savedAgain(kLXImageTypeJPEG, properties, picture());
    return textAt(again, "lr:hierarchicalSubject[0]") + " " + textAt(again, "lr:hierarchicalSubject[1]") + " " +
           textAt(again, "digiKam:TagsList[0]");
  };
  // Without "Eve", both lists go as a whole, even the entry for "Garden", which is still a
  // keyword. The two spaces are what is left between three empty texts.
  EXPECT_EQ(albums({{"subject[0]", "Garden"}}), "  ");
  // "Sun" is new and "Eve" has moved to the end. No keyword is missing, so the lists stay: the
  // order doesn't matter.
  EXPECT_EQ(albums({{"subject[0]", "Garden"}, {"subject[1]", "Sun"}, {"subject[2]", "Eve"}}),
            "Family|Eve Places|Garden Family/Eve");
}

TEST(SavingAgain, AChangedCityLeavesNoOldCopy) {
  constexpr uint8_t kPressCity = 90;
  const Bytes record{0x1C, 2, kPressCity, 0, 4, 'O', 's', 'l', 'o'};
  // Gives the file "Oslo" in IPTC and new XMP with this single property, and returns the city that
  // IPTC has after saving.
  const auto cityAfter = [&](const char* property, const char* text) {
    const auto properties = propertiesOfPhoto(false);
    as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->resources = LXResourcesWithPressRecord(record);
    properties->set(kLXImagePropertyMetadata, LXImageMetadataCreateWithValues("http://ns.adobe.com/photoshop/1.0/",
                                                                              "photoshop", {{property, text}}));
    const auto again = savedAgain(kLXImageTypeJPEG, properties, picture());
    return LXPressTextOf(LXPressRecordOf(recordOf(again).resources), kPressCity);
  };
  EXPECT_EQ(cityAfter("City", "Rome"), "");
  // XMP that has only a headline doesn't change the city, so IPTC keeps it.
  EXPECT_EQ(cityAfter("Headline", "Rome"), "Oslo");
}

// For example, a traveller corrects the time. Copies that already differed from the tag are kept, such as the date of a
// print that was scanned.
TEST(SavingAgain, AChangedDateLeavesNoOldCopies) {
  constexpr uint8_t kPressDay = 55;
  constexpr const char* kPhotoshop = "http://ns.adobe.com/photoshop/1.0/";
  // The first two parameters are the copies in the file, `now` is the new value of the tag, or
  // null to remove it, and `old` is the tag's value in the file. The result has the dates of XMP
  // and IPTC after saving.
  const auto copies = [&](const char* inXMP, const char* inPress, const char* now,
                          const std::string& old = "2026:12:27 13:05:00") {
    const auto properties = propertiesOfPhoto(false);
    const auto record = as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
    record->tags.exif[0x9003] = {LXTagType::Text, {old.begin(), old.end()}};
    Bytes press{0x1C, 2, kPressDay, 0, 8};
    // The length in the header is 8, so the date must be eight digits, as in 20261227.
    press.insert(press.end(), inPress, inPress + 8);
    record->resources = LXResourcesWithPressRecord(press);
    record->xmp = LXImageMetadataCreateWithValues(kPhotoshop, "photoshop", {{"DateCreated", inXMP}});
    // The properties get the same XMP as the file, so the tag is the only thing that changes.
    properties->set(kLXImagePropertyMetadata, record->xmp);
    as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary])->set("DateTimeOriginal", now);
    const auto again = savedAgain(kLXImageTypeJPEG, properties, picture());
    return textAt(again, "photoshop:DateCreated") + "|" +
           LXPressTextOf(LXPressRecordOf(recordOf(again).resources), kPressDay);
  };
  // kSame has a fraction of a second and a time zone that the tag doesn't have, but still counts
  // as a copy of 2026:12:27 13:05:00.
  constexpr const char *kSame = "2026-12-27T13:05:00.50-05:00", *kOther = "1954-06-01";
  EXPECT_EQ(copies(kSame, "20261227", "2026:12:27 13:05:00"), std::string(kSame) + "|20261227");
  EXPECT_EQ(copies(kSame, "20261227", "2026:12:27 19:05:00"),
            "|20261227");  // IPTC has only the day, which is still right
  // Now the day is another one, so the date in IPTC is wrong too.
  EXPECT_EQ(copies(kSame, "20261227", "2026:12:28 19:05:00"), "|");
  EXPECT_EQ(copies(kSame, "20261227", nullptr), "|");
  // The copies differed from the old tag, so a correction of the tag doesn't concern them.
  EXPECT_EQ(copies(kOther, "19540601", "2026:12:27 19:05:00"), std::string(kOther) + "|19540601");
  // If the tag had no date, a new one replaces the copies.
  EXPECT_EQ(copies(kOther, "19540601", "1957:08:04 12:00:00", ""), "|");
  // The new date is on the same day as the copies, so they don't contradict it and stay.
  EXPECT_EQ(copies(kOther, "19540601", "1954:06:01 12:00:00", ""), std::string(kOther) + "|19540601");
  EXPECT_EQ(copies(kOther, "19540601", nullptr, ""), std::string(kOther) + "|19540601");
}

// Map software repeats a photo's tags in a tag of its own.
TEST(SavingAgain, ARemovedPositionIsNotInTheTagsOfMapSoftwareEither) {
  constexpr uint16_t kList = 0xA480;
  LXTagBlock tags = cameraTags(false);
  // The item with the position comes twice in a row, and both must go. The items before and after
  // it must stay byte for byte.
  const std::string own = "<GDALMetadata><Item name=\"A\">1</Item>", end = "<Item name=\"B\">2</Item></GDALMetadata>",
                    place = "<Item name=\"EXIF_GPSLatitude\">(47)</Item>", all = own + place + place + end;
  tags.main[kList] = {LXTagType::Text, {all.begin(), all.end()}};
  const std::string left = own + end;
  const auto again = savedAgain(kLXImageTypeTIFF, propertiesOfPhoto(tags), picture());
  EXPECT_EQ(recordOf(again).tags.main.at(kList).bytes, Bytes(left.begin(), left.end()));
}

TEST(SavingAgain, AChangedTimeZoneLeavesNoOldCopies) {
  constexpr uint8_t kDay = 55, kTime = 60;
  // Sets one Exif property and returns the time in XMP, the day in IPTC and the time in IPTC after
  // saving. The file has the date, the zone and the fraction in three tags, XMP has them in one
  // text, and IPTC has the day and the time with the zone in two entries.
  const auto copies = [&](const char* key, const char* now) {
    const std::string date = "2026:12:27 13:05:00", zone = "+01:00", fraction = "25";
    LXTagBlock tags = cameraTags(false);
    tags.exif[0x9003] = {LXTagType::Text, {date.begin(), date.end()}};
    tags.exif[0x9011] = {LXTagType::Text, {zone.begin(), zone.end()}};
    tags.exif[0x9291] = {LXTagType::Text, {fraction.begin(), fraction.end()}};
    const auto properties = propertiesOfPhoto(tags);
    const auto record = as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
    Bytes press{0x1C, 2, kDay, 0, 8};
    // The day's 8 characters are followed by the second entry: 5 bytes of header with number 60
    // (0x3C) and length 11, then 11 characters, so 24 in all. The length is given because the text
    // has a zero byte in it. The literal is split because the digits after \x0B would otherwise
    // belong to the escape.
    for (const char c : std::string_view("20261227\x1C\x02\x3C\0\x0B"
                                         "130500+0100",
                                         24))
      press.push_back(c);
    record->resources = LXResourcesWithPressRecord(press);
    const std::string whole = "2026-12-27T13:05:00.25+01:00";
    record->xmp = LXImageMetadataCreateWithValues(kLXExifSpace, "exif", {{"DateTimeOriginal", whole}});
    properties->set(kLXImagePropertyMetadata, record->xmp);
    as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary])->set(key, now);
    const auto again = savedAgain(kLXImageTypeJPEG, properties, picture());
    const auto kept = LXPressRecordOf(recordOf(again).resources);
    return textAt(again, "exif:DateTimeOriginal") + "|" + LXPressTextOf(kept, kDay) + "|" + LXPressTextOf(kept, kTime);
  };
  // A property that has nothing to do with time leaves all copies alone.
  EXPECT_EQ(copies("LensModel", "50 mm"), "2026-12-27T13:05:00.25+01:00|20261227|130500+0100");
  // The local day and time are the same, but both copies that include the zone are wrong now. The
  // day in IPTC has no zone and stays.
  EXPECT_EQ(copies("OffsetTimeOriginal", "-05:00"), "|20261227|");
}

TEST(SavingAgain, AChangedCommentLeavesNoOldCopies) {
  constexpr uint16_t kNote = 0x9286, kNoteInWindows = 0x9C9C;
  // Returns how many copies are left of the comment for Windows and of the file's own text
  // comment. Here a null `now` means that the comment isn't changed, not that it is removed.
  const auto copies = [&](bool bigEndian, const char* comment, const char* now) {
    LXTagBlock tags = cameraTags(bigEndian);
    const bool isJapanese = std::string_view(comment) == "\u65E5";
    // The first eight bytes of this tag name the encoding of the text after them.
    tags.exif[kNote] = {LXTagType::Undefined, {'A', 'S', 'C', 'I', 'I', 0, 0, 0, 'o', 'l', 'd'}};
    tags.main[kNoteInWindows] = {LXTagType::Byte, {'o', 0, 'l', 0, 'd', 0, 0, 0}};
    if (isJapanese) {
      // U+65E5 follows the byte order of the block in the Exif comment, but is little-endian in
      // the tag for Windows in both cases. Comparing the copies must allow for that.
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
    // The text comment was not a copy of "old", so it stays. The one for Windows was, and goes.
    EXPECT_EQ(copies(bigEndian, "made by a scanner", "new"), "0 1");
    EXPECT_EQ(copies(bigEndian, "\u65E5", nullptr), "1 1");
    EXPECT_EQ(copies(bigEndian, "\u65E5", "new"), "0 0");
  }
}

TEST(SavingAgain, AChangedRatingLeavesNoOldCopies) {
  constexpr uint16_t kStars = 0x4746, kHundredths = 0x4749;
  // `xmp` reads this when it is called, so the loop below must set it before it calls `ratings`.
  const char* space = nullptr;
  // Both properties are called Rating, and only their namespaces tell them apart.
  const auto xmp = [&](const char* stars, const char* hundredths) {
    const auto ours = LXImageMetadataCreateWithValues("http://ns.adobe.com/xap/1.0/", "xmp", {{"Rating", stars}});
    const auto theirs = LXImageMetadataCreateWithValues(space, "MicrosoftPhoto", {{"Rating", hundredths}});
    return LXImageMetadataCreateWithTag(ours, theirs->tags()[0]);
  };
  // The file has 3 stars and 50 in both its tags and its XMP. The parameters are the new values in
  // XMP. The result counts the two tags that are left, then has both ratings in XMP.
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
  // The namespace occurs with and without the slash at the end, and both must be recognised.
  for (const char* each : {"http://ns.microsoft.com/photo/1.0/", "http://ns.microsoft.com/photo/1.0"}) {
    space = each;
    EXPECT_EQ(ratings("3", "50"), "1 1 3|50");
    // Only the stars were changed, so the 50 is an old copy and goes, together with both tags.
    EXPECT_EQ(ratings("5", "50"), "0 0 5|");
    // The 99 is new as well, so it is no old copy and stays.
    EXPECT_EQ(ratings("5", "99"), "0 0 5|99");
  }
}
