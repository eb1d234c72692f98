/*
 * Writes object trees as XML property lists, parses the text back and compares. Text goes through
 * a helper that wraps it in data for the reader, while trees go to the writer directly. Both
 * directions report a failure by an empty result and an error.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "Basework/Array.h"
#include "Basework/PropertyList.h"

static Ref<BWObject> parsed(std::string_view text, Ref<BWError>* error = nullptr) {
  return bwPropertyListFromData(*BWData::withBytes(text.data(), text.size()), error);
}

TEST(PropertyList, ReadsBackWhatItWrote) {
  // These values are hard ones for a round trip. XML readers turn a raw \r\n into \n, so the
  // carriage return has to be escaped. UINT64_MAX doesn't fit a signed integer, and 1.0 / 3 comes
  // back equal only with enough digits.
  const Ref<BWDictionary> tree = {{"text", "a <b> & \r\n ünï"},
                                  {"true", true},
                                  {"one", 1},
                                  {"third", 1.0 / 3},
                                  {"infinite", -HUGE_VAL},
                                  {"large", UINT64_MAX},
                                  {"least", INT64_MIN},
                                  {"data", BWData::withBytes("\0\1\2\3", 4)},
                                  {"empty", ""},
                                  {"list", BWArray::of(1, "two", BWArray::of(), BWDictionary::of({{"<key>", 0.5f}}))}};
  const auto written = bwDataFromPropertyList(tree);
  const auto read = as<BWDictionary>(parsed(written->text()));
  EXPECT_TRUE(read->isEqual(*tree)) << read->description();
  EXPECT_EQ((*read)["true"], Ref<BWObject>(BWNumber::yes()));
  const Ref<BWDictionary> turned = {{"b", 1}, {"a", 2}}, straight = {{"a", 2}, {"b", 1}};
  EXPECT_TRUE(bwDataFromPropertyList(turned)->isEqual(*bwDataFromPropertyList(straight)));
}

TEST(PropertyList, KeepsDataOfAnyLength) {
  const auto list = make<BWArray>();
  // Base64 turns 3 bytes into 4 characters, so the lengths cover each remainder of 3, both for
  // tiny data and around 3072 bytes, which give 4096 characters.
  for (const size_t length : {0, 1, 2, 3, 3071, 3072, 3073, 3074, 100'000}) {
    std::string bytes(length, ' ');
    // The first bytes are 00 9E 3C: i = 1 gives 0x9E3779B1, whose top byte is 9E. Lengths of 1, 2
    // and 3 therefore encode as AA==, AJ4= and AJ48.
    for (size_t i = 0; i < length; i++) bytes[i] = static_cast<char>(i * 2654435761u >> 24);
    list->push_back(BWData::withBytes(bytes.data(), length));
  }
  const auto written = bwDataFromPropertyList(list);
  EXPECT_NE(written->text().find("<data></data>\n\t<data>AA==</data>\n\t<data>AJ4=</data>\n\t<data>AJ48</data>"),
            std::string::npos);
  EXPECT_TRUE(parsed(written->text())->isEqual(*list));
}

TEST(PropertyList, AcceptsFilesOfOtherPrograms) {
  const auto d = as<BWDictionary>(parsed(R"(<?xml version="1.0"?>
      <!DOCTYPE plist PUBLIC "-//X//DTD PLIST 1.0//EN" "http://localhost/none.dtd">
      <plist version="1.0"><!-- note --><dict><key>n</key><integer> +7 </integer><key>d</key><data>
        QUJ
        D</data></dict></plist>)"));
  EXPECT_EQ((*d)["n"]->intValue(), 7);
  EXPECT_EQ(as<BWData>((*d)["d"])->text(), "ABC");
  EXPECT_EQ(as<BWArray>(parsed("<array><true/></array>"))->count(), 1u);
}

TEST(PropertyList, RefusesDamagedFilesWithAnError) {
  std::string deep;
  // A parser that recursed without a limit would run out of stack here.
  for (int i = 0; i < 100000; i++) deep += "<array>";
  const std::string cases[] = {"",
                               "<plist/>",
                               "<dict><key>a</key></dict>",
                               "<dict><true/></dict>",
                               "<dict><key>a</key>",
                               "<array><key>a</key></array>",
                               "<integer>1x</integer>",
                               "<integer>99999999999999999999</integer>",
                               "<real/>",
                               "<string><b/></string>",
                               "<bogus/>",
                               "<plist><true/><true/></plist>",
                               "<string>\xff</string>",
                               "bplist00",
                               "<!DOCTYPE plist [<!ATTLIST true a CDATA \"aaaa\">]><true/>",
                               deep};
  for (auto& text : cases) {
    // The error is new for each text, so that one left from the case before can't pass the check.
    Ref<BWError> error;
    EXPECT_FALSE(parsed(text, &error)) << text.substr(0, 80);
    EXPECT_TRUE(error) << text.substr(0, 80);
  }
  Ref<BWArray> nested;
  // The first round has no array yet and wraps an empty one, so 600 rounds give 601 levels.
  for (int i = 0; i < 600; i++) nested = BWArray::of(nested ? nested : BWArray::of());
  // XML 1.0 forbids the character 1, C0 80 is an overlong form of zero, and a BWError can't be
  // expressed in a property list.
  for (const Ref<BWObject>& tree : std::initializer_list<Ref<BWObject>>{
           nested, BWString::box("\x01"), BWString::box("\xc0\x80"), make<BWError>(), Ref<BWObject>()}) {
    Ref<BWError> error;
    EXPECT_FALSE(bwDataFromPropertyList(tree, &error));
    EXPECT_TRUE(error);
  }
}
