/*
 * Checks the growing arrays for values, object pointers and texts, and the digests of basic
 * values. The object array owns one reference for each object it holds, which the test reads off
 * the object's count, and the text array finds entries by content.
 */
#include "core/serial-array.h"

#include <gtest/gtest.h>

#include "Basework/Data.h"
#include "Basework/Number.h"
#include "Basework/String.h"
#include "core/hash.h"

TEST(SerialArray, GrowsBehindItsInlineElements) {
  VL::SerialValArray<int32_t> a(4);
  for (int i = 0; i < 23; i++) a.append(i * i);
  EXPECT_EQ(a.capacity(), 26);
  const VL::SerialValArray<int32_t> copy(a);
  int i = 0;
  for (int32_t value : copy) {
    EXPECT_EQ(value, i * i);
    i++;
  }
  EXPECT_EQ(i, 23);
  EXPECT_EQ(VL::SerialValArray<int32_t>(12).capacity(), 12);
}

TEST(SerialArray, HoldsOneReferenceForEachObject) {
  struct Thing : VL::Object {
    VL::Type type() const override { return VL::Type::Unknown; }
    void print(FILE*, int) const override {}
  };
  const auto thing = make<Thing>();
  {
    VL::SerialObjectPtrArray a(thing.get(), nullptr);
    while (a.count() < 12) a.append(thing.get());
    // The null takes a slot, so the 12 entries hold 11 references and `thing` is the twelfth. The
    // copy adds 11 more, which makes 23.
    EXPECT_EQ(thing->refCount(), 12u);
    const VL::SerialObjectPtrArray copy(a);
    EXPECT_EQ(thing->refCount(), 23u);
    // Putting an object in its own place must not change its count; the null at 11 then drops one.
    a.replace(thing.get(), 0);
    a.replace(nullptr, 11);
    EXPECT_EQ(thing->refCount(), 22u);
  }
  EXPECT_EQ(thing->refCount(), 1u);
}

TEST(SerialArray, KeepsTextsApart) {
  VL::SerialStringArray a(1, 2);
  EXPECT_EQ(a.firstIndexOfString(""), -1);
  for (const char* s : {"source", "", "a longer one", "source"}) a.append(s);
  EXPECT_STREQ(a[0], "source");
  EXPECT_EQ(a.firstIndexOfString("source"), 0);
  EXPECT_EQ(a.firstIndexOfString("a longer one"), 2);
  // Whole texts are compared, so the start of "a longer one" doesn't match.
  EXPECT_EQ(a.firstIndexOfString("a"), -1);
}

TEST(Hash, TellsNothingFromEmptyAndWholeFromFraction) {
  const auto digest = [](auto value) {
    VL::XXHashHelper hash;
    hash.add(value.get());
    return hash.digest();
  };
  EXPECT_NE(digest(Ref<BWString>()), digest(BWString::box("")));
  EXPECT_NE(digest(BWNumber::box(1)), digest(BWNumber::box(1.0)));
  EXPECT_EQ(digest(BWNumber::box(1.5f)), digest(BWNumber::box(1.5)));
  // Data and a string with the same bytes share a digest, so it doesn't tell these two types
  // apart.
  EXPECT_EQ(digest(BWData::withBytes("abc", 3)), digest(BWString::box("abc")));
  EXPECT_NE(digest(BWString::box(std::string(3000, 'a'))), digest(BWString::box(std::string(3001, 'a'))));
  VL::XXHashHelper hash;
  hash.addstr("a");
  EXPECT_EQ(hash.digest(), 0xd24ec4f1a98c6e5bull) << "the known answer with seed 0";
}
