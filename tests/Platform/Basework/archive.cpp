/*
 * Archives objects to data and reads them back, checking what survives, what is refused and how
 * shared objects are stored. Two classes made for these tests, Point and Large, count how often
 * they are decoded, which shows whether a refusal came before or after an object was made. Plain
 * archives keep their object under "root", while archives with shared objects use "$root" and a
 * "$shared" list that references point into by number. Some tests write such property lists by
 * hand to get input that the archiver wouldn't produce.
 */
#include <gtest/gtest.h>

#include "Basework/Basework.h"
#include "Basework/PropertyList.h"

namespace {

struct Point : BWObject {
  BW_CLASS(Point)
  Point() = default;
  // Counts calls of initWithCoder, not of the constructor. It is shared by the tests, so a test
  // sets it to 0 before it counts.
  static inline int made = 0;
  double x = 0;
  Ref<BWObject> name;
  void encodeWithCoder(BWCoder& coder) const override {
    coder.encodeDouble(x, "x");
    coder.encodeObject(name, "name");
  }
  bool initWithCoder(BWCoder& coder) override {
    made++;
    x = coder.decodeDouble("x");
    // Accepts a text alone. A name of another class leaves this field empty without failing the
    // object.
    name = coder.decode<BWString>("name");
    // Returning false makes the whole decoding fail, so "x" is the one field a Point can't lack.
    return coder.containsValueForKey("x");
  }
};
BW_CLASS_IMPLEMENT(Point, BWObject)

// Stored only once in an archive, however many objects refer to it. Images are stored like this.
struct Large : BWObject {
  BW_CLASS(Large)
  Large() = default;
  static inline int made = 0;
  Ref<BWObject> content;
  void encodeWithCoder(BWCoder& coder) const override {
    // Encoding and decoding both call this before they touch the content.
    coder.shareObject();
    coder.encodeObject(content, "content");
  }
  bool initWithCoder(BWCoder& coder) override {
    made++;
    coder.shareObject();
    content = coder.decodeObject({&BWObject::class_}, "content");
    // An object without content is refused, so a broken reference inside it fails the archive.
    return static_cast<bool>(content);
  }
};
BW_CLASS_IMPLEMENT(Large, BWObject)

const BWClassSet plain = {&BWDictionary::class_, &BWArray::class_, &BWNumber::class_, &BWString::class_};

}  // namespace

TEST(Archive, KeepsAllKinds) {
  struct {
    double a = 1, b = 2, c = 3, d = 4, tx = 5, ty = 6;
  } transform;
  // The last dictionary has a "$class" key of its own, which must come back as data and not be
  // taken for an archived object. The text holds control characters and a "\r\n" that must survive
  // unchanged.
  const Ref<BWArray> all =
      BWArray::of(BWAffineTransform::box(transform), BWURL::fileURLWithPath("/a b"), BWValue::of(7.5, "d"),
                  BWNull::null(), nullptr, true, BWData::withBytes("xyz", 3), "a word\vprocessor's\r\nline breaks",
                  BWDictionary::of({{"$class", "BWError"}, {"nested", BWArray::of(1, 2.5, "three")}}));
  const auto archive = bwArchivedData(all);
  const auto read = bwUnarchivedObject({&BWObject::class_}, *archive);
  EXPECT_TRUE(bwEqual(read.get(), all.get())) << read->description();
  // Equal objects must give the same bytes, so the output can't depend on which instance was
  // archived.
  EXPECT_TRUE(bwArchivedData(all->copy())->isEqual(*archive));
}

TEST(Archive, MakesOnlyWhatIsAllowed) {
  auto point = make<Point>();
  point->x = 3;
  // Encoding accepts this URL. It is refused later, on decoding, where a text is expected.
  point->name = BWURL::fileURLWithPath("/not/a/text");
  const auto archive = bwArchivedData(BWArray::of(point));
  Point::made = 0;
  Ref<BWError> error;
  EXPECT_FALSE(bwUnarchivedObject(plain, *archive, &error));
  EXPECT_EQ(error->localizedDescription(), "\"Point\" is not expected here");
  // The class is checked before the object is decoded, so initWithCoder hasn't run.
  EXPECT_EQ(Point::made, 0);
  const Ref<BWDictionary> ofAPlugIn{{"root", BWDictionary::of({{"$class", "Nonesuch"}})}};
  EXPECT_FALSE(bwUnarchivedObject({&BWObject::class_}, *bwDataFromPropertyList(ofAPlugIn), &error));
  EXPECT_EQ(error->localizedDescription(), "this program has no class \"Nonesuch\"");
  const auto read = as<BWArray>(bwUnarchivedObject({&BWArray::class_, &Point::class_}, *archive));
  const auto back = as<Point>((*read)[0]);
  EXPECT_EQ(back->x, 3) << "a refused field leaves the others";
  EXPECT_FALSE(back->name);
}

TEST(Archive, FailsWithAnError) {
  // An array that contains itself would be followed forever, so archiving has to notice this and
  // give an error.
  Ref<BWArray> endless = BWArray::of();
  endless->push_back(endless);
  for (const Ref<BWObject>& o : {Ref<BWObject>(make<BWError>()), Ref<BWObject>(endless)}) {
    Ref<BWError> error;
    EXPECT_FALSE(bwArchivedData(o, &error));
    EXPECT_TRUE(error);
  }
  // Breaks the cycle. Otherwise the array would hold a reference to itself and stay in memory.
  endless->set(0, nullptr);
  // In order: no root at all, an unknown class, the base class, a Point without "x", and a BWValue
  // without its fields. The first entry is null and is replaced by an empty dictionary below.
  for (const Ref<BWDictionary>& d :
       std::initializer_list<Ref<BWDictionary>>{{},
                                                {{"root", BWDictionary::of({{"$class", "Nonesuch"}})}},
                                                {{"root", BWDictionary::of({{"$class", "BWObject"}})}},
                                                {{"root", BWDictionary::of({{"$class", "Point"}})}},
                                                {{"root", BWDictionary::of({{"$class", "BWValue"}})}}}) {
    Ref<BWError> error;
    const auto data = bwDataFromPropertyList(d ? d : make<BWDictionary>());
    EXPECT_FALSE(bwUnarchivedObject({&BWObject::class_}, *data, &error)) << data->text();
    EXPECT_TRUE(error);
  }
}

TEST(Archive, HoldsALargeObjectOnce) {
  const auto large = make<Large>(), other = make<Large>();
  large->content = make<BWString>(std::string(10000, 'x'));
  other->content = BWArray::of(large, 1);
  const auto one = bwArchivedData(BWArray::of(large)), three = bwArchivedData(BWArray::of(large, large, large));
  // Two more references add less than 1000 bytes, far below the 10000 of the text, so it is stored
  // once.
  EXPECT_LT(three->length(), one->length() + 1000);
  Large::made = 0;
  const auto read = as<BWArray>(bwUnarchivedObject({&BWArray::class_, &Large::class_}, *three));
  EXPECT_EQ(Large::made, 1);
  EXPECT_EQ(as<Large>((*read)[0])->content->description(), large->content->description());
  // Decoding restores the identity too: the entries are one object, not equal copies.
  EXPECT_EQ((*read)[0], (*read)[2]);
  // Being shared doesn't get an object past the check of allowed classes.
  EXPECT_FALSE(bwUnarchivedObject({&BWArray::class_, &Point::class_}, *three))
      << "a class that isn't allowed is refused";
  EXPECT_FALSE((*as<BWDictionary>(bwPropertyListFromData(*three)))["root"]) << "older versions must find no object";

  // Here a shared object contains another one, which is also used outside it.
  const auto nested = bwArchivedData(BWArray::of(other, large, other, large));
  const auto again = as<BWArray>(bwUnarchivedObject({&BWObject::class_}, *nested));
  EXPECT_EQ((*again)[1], (*again)[3]);
  const auto inner = as<BWArray>(as<Large>((*again)[2])->content);
  EXPECT_EQ(as<Large>((*inner)[0])->content->description(), large->content->description());
}

TEST(Archive, RefusesReferencesThatItNeverWrites) {
  // The number is an index into the "$shared" list and starts at 0.
  const auto reference = [](int number) { return BWDictionary::of({{"$class", "$shared"}, {"$number", number}}); };
  const auto large = [](const Any& content) { return BWDictionary::of({{"$class", "Large"}, {"content", content}}); };
  // An object in the list may refer to earlier entries, as the nested archive above needs. A
  // reference to itself or to a later entry is refused, which rules out cycles.
  const struct {
    const char* what;
    Ref<BWArray> shared;
  } rows[] = {{"to nothing", BWArray::of()},
              {"to itself", BWArray::of(large(reference(0)))},
              {"to a later object", BWArray::of(large(reference(1)), large("x"))},
              {"to an object that isn't shared", BWArray::of(BWDictionary::of({{"$class", "Point"}, {"x", 1}}))},
              {"to a text", BWArray::of("x")}};
  for (const auto& row : rows) {
    // The root refers to entry 0 twice, so that a failed entry gets a chance to be tried again.
    const auto data = bwDataFromPropertyList(
        BWDictionary::of({{"$shared", row.shared}, {"$root", BWArray::of(reference(0), reference(0))}}));
    Ref<BWError> error;
    Large::made = 0;
    EXPECT_FALSE(bwUnarchivedObject({&BWObject::class_}, *data, &error)) << row.what;
    EXPECT_TRUE(error) << row.what;
    // At most one Large is begun: the failure ends the reading, without a second try or endless
    // recursion.
    EXPECT_LE(Large::made, 1) << row.what;
  }
}
