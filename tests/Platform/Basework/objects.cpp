/*
 * Exercises boxed objects, nil references, dictionaries, class lookup and the functions that
 * format, parse and compare text. The tests about text switch the locale of the whole process and
 * put "C" back at their end, because later tests may run in the same process. If a locale isn't
 * installed, setlocale changes nothing and the checks run in the former one.
 */
#include <gtest/gtest.h>

#include <clocale>
#include <cmath>
#include <limits>

#include "Basework/Basework.h"
#include "Basework/Formats/IgnoringCase.h"
#include "support/log-capture.h"

TEST(Nil, ReadsAsEmptyAndLogsLostValues) {
  const LogCapture log;
  Ref<BWDictionary> none;
  none->set("a", nullptr);
  EXPECT_EQ(log.text(), "");
  none->set("a", 1);
  EXPECT_TRUE(log.has("'a' is lost"));
  Ref<BWArray>()->push_back(1);
  EXPECT_TRUE(log.has("An item is lost"));
  EXPECT_EQ(none->count(), 0u);
  EXPECT_FALSE(none->copy());
  EXPECT_EQ((*none)["a"]->doubleValue(), 0);
  EXPECT_EQ((*none)["a"]->description(), "");
  Ref<BWObject> stored(none.operator->());
  EXPECT_FALSE(stored) << "a reference must not hold the placeholder of nil";
}

TEST(Boxing, KeepsKindAndIdentity) {
  // Five entries give a count of 4, because a null value stores no key.
  Ref<BWDictionary> d = {{"flag", true}, {"count", 8}, {"gone", nullptr}, {"radius", 2.5f}, {"name", "blur"}};
  EXPECT_EQ(d->count(), 4u);
  EXPECT_EQ((*d)["flag"], Ref<BWObject>(BWNumber::yes()));
  EXPECT_EQ(as<BWNumber>((*d)["radius"])->kind(), BWNumber::Float);
  EXPECT_EQ((*d)["name"]->intValue(), 0);
  EXPECT_FALSE(as<BWString>((*d)["count"]));
  EXPECT_TRUE(bwEqual(d->copy().get(), d.get()));
  // NaN has no integer and gives 0, and 1e300 stops at the largest int64_t, where a plain cast
  // would be undefined.
  EXPECT_EQ(BWNumber::box(std::nan(""))->integerValue(), 0);
  EXPECT_EQ(BWNumber::box(1e300)->integerValue(), std::numeric_limits<int64_t>::max());
}

TEST(Format, SpeaksPrintfInEveryLocale) {
  std::setlocale(LC_ALL, "de_DE.UTF-8");
  // C would promote the int8_t to int and print ffffffff, but here %x keeps the width of the
  // argument. 1.005 is stored slightly below its decimal value, so it rounds to 1.00. A conversion
  // without an argument prints nothing.
  const struct {
    std::string got, expected;
  } cases[] = {
      {bwFormat("%d %5d|%-5d|%05d", -3, 42, 42, -42), "-3    42|42   |-0042"},
      {bwFormat("%zu %llu %016llX", size_t{7}, ~0ull, 0xabcull), "7 18446744073709551615 0000000000000ABC"},
      {bwFormat("%x %#x", static_cast<int8_t>(-1), 255), "ff 0xff"},
      {bwFormat("%g %g %g %g", 0.1f, 1e-7, 1234567.0, -0.0), "0.1 1e-07 1.23457e+06 -0"},
      {bwFormat("%.2f %8.3f %e", 1.005, 3.14159, 12345.678), "1.00    3.142 1.234568e+04"},
      {bwFormat("%g %f", HUGE_VAL, -HUGE_VAL), "inf -inf"},
      {bwFormat("%{public}s: %@ %@", "f", BWNumber::box(3), Ref<BWObject>()), "f: 3 (null)"},
      {bwFormat("%.3s|%*d|%c%%", "abcdef", 4, 7, 'x'), "abc|   7|x%"},
      {bwFormat("%s %d", "too few"), "too few "},
      {bwTextFromDouble(0.5), "0.5"},
  };
  for (auto& c : cases) EXPECT_EQ(c.got, c.expected);
  EXPECT_EQ(bwDoubleFromText("  +1.5e3x"), 1500);
  EXPECT_EQ(bwDoubleFromText("-1e999"), -HUGE_VAL);
  EXPECT_EQ(bwDoubleFromText("none"), 0);
  std::setlocale(LC_ALL, "C");
}

// In a Turkish locale, the lower case of "I" isn't "i".
TEST(Text, IsComparedWithoutCaseInEveryLocale) {
  std::setlocale(LC_ALL, "tr_TR.UTF-8");
  EXPECT_TRUE(bwEqualIgnoringCase("Tile.PLUGIN", "tile.plugin"));
  EXPECT_FALSE(bwEqualIgnoringCase("tile", "tiles"));
  // With case folded, c sorts before i, though the byte of I (0x49) is below that of c (0x63).
  EXPECT_TRUE(bwLessIgnoringCase("VLclamp", "VLInvert"));
  EXPECT_FALSE(bwLessIgnoringCase("VLINVERT", "VLinvert"));
  // This letter begins with 0xC3, which is above z (0x7A) only if bytes are compared as unsigned.
  EXPECT_TRUE(bwLessIgnoringCase("z", "\u00e9")) << "as bytes";
  std::setlocale(LC_ALL, "C");
}

TEST(Classes, AreFoundByName) {
  EXPECT_EQ(BWClass::named("BWNumber"), &BWNumber::class_);
  EXPECT_EQ(BWClass::named("Nothing"), nullptr);
  // Modules that were linked with one static library may both register its classes.
  for (BWClass* again : {&BWString::class_, &BWNumber::class_}) BWRegistrar{*again};
  EXPECT_EQ(BWClass::named("Nothing"), nullptr);
  EXPECT_THROW(make<BWNumber>()->valueForKey("x"), BWException);
}
// Large dictionaries find their keys too, and keep them in the order of insertion.
TEST(Dictionary, HoldsManyKeys) {
  constexpr int kCount = 1000;
  const auto key = [](int i) { return "key " + std::to_string(i); };
  const auto many = make<BWDictionary>();
  for (int i = 0; i < kCount; i++) many->set(key(i), i);
  // Of 1000 keys, 334 are multiples of 3, which leaves 666. Key 0 then comes back as number 667 at
  // the end, while a changed value keeps the place of its key, so key 1 is first.
  for (int i = 0; i < kCount; i += 3) many->set(key(i), nullptr);
  for (int i = 1; i < kCount; i += 3) many->set(key(i), -i);
  many->set(key(0), 7);
  // The list is built before the body runs, so the copy is taken before the body empties the
  // original.
  for (const auto& d : {many, as<BWDictionary>(many->copy())}) {
    ASSERT_EQ(d->count(), 667u);
    EXPECT_EQ(d->begin()->first, key(1));
    EXPECT_EQ((d->end() - 1)->first, key(0));
    for (int i = 1; i < kCount; i++) EXPECT_EQ((*d)[key(i)]->intValue(), i % 3 == 1 ? -i : i % 3 ? i : 0) << i;
    EXPECT_FALSE((*d)[key(3)]);
    for (int i = 0; i < kCount; i++) d->set(key(i), nullptr);
    EXPECT_EQ(d->count(), 0u);
    d->set("one", 1);
    EXPECT_EQ((*d)["one"]->intValue(), 1);
  }
}
