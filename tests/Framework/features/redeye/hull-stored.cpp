// The dictionaries in which the hull engine stores repairs: their contents, and what happens to damaged ones.
#include "hull-engine.h"

namespace VL::RedEye::hulls {
namespace {
using namespace HullEngine;

// Takes the engine's first repair of a drawn face as a good dictionary, alters it or a rebuilt
// copy, and checks whether checkedRepair refuses it and what replay does to the pixels. The Ref is
// const but the dictionary behind it is not, so some tests change good in place; that is fine
// because each test gets a fixture of its own. face must stay declared before good, whose
// initializer reads it.
struct HullStored : testing::Test {
  const RedEyedFace face{70};
  const Ref<BWDictionary> good = as<BWDictionary>((*repairsOf(face.photo, {face.record}))[0]);
};

Ref<BWDictionary> part(const Ref<BWDictionary>& repair, const char* key) {
  return key ? as<BWDictionary>((*repair)[key]) : repair;
}

// Calls visit() for each number in the object, with a function that replaces this number.
using Setter = std::function<void(const Any&)>;
void forEachNumber(const Ref<BWObject>& object, const Setter& set, const std::function<void(const Setter&)>& visit) {
  if (const auto dictionary = as<BWDictionary>(object)) {
    // Walks over a copy of the entries, because the setter writes to the dictionary during the
    // walk.
    for (const auto& entry : std::vector(dictionary->begin(), dictionary->end()))
      forEachNumber(entry.second, [&](const Any& v) { dictionary->set(entry.first, v); }, visit);
  } else if (const auto array = as<BWArray>(object)) {
    for (size_t i = 0; i < array->count(); i++)
      forEachNumber((*array)[i], [&](const Any& v) { array->set(i, v); }, visit);
  } else {
    // The visitor may leave any value behind; the line after it puts the original back, so just
    // one value is changed at a time.
    visit(set);
    set(object);
  }
}

TEST_F(HullStored, HasAllKeysAndPositionsAsFractionsWithYUpward) {
  const std::pair<const char*, size_t> counts[] = {{nullptr, 23}, {"context", 23}, {"convexHull", 4}, {"settings", 16}};
  for (const auto& [key, count] : counts) EXPECT_EQ(part(good, key)->count(), count);
  const auto [width, height] = sizeOf(face.photo);
  EXPECT_NEAR((*good)["px"]->doubleValue() * width, face.record.leftEye.center.x, 0.5);
  // The stored y counts from the bottom as a fraction of the height, while the landmarks count
  // pixels from the top.
  EXPECT_NEAR((1 - (*good)["py"]->doubleValue()) * height, face.record.leftEye.center.y, 0.5);
  EXPECT_NEAR((*good)["hue"]->doubleValue(), 1 / 3.0, 0.03);

  EXPECT_EQ(VLRedEyeRepair3::supportRectangleWithRepair(good, {width, height}),
            VLRedEyeRepair3::supportRectangleWithFaceArray({face.record}, optionsFor(face.photo)));
  // Reading a repair and writing it again must not lose or round anything, down to the nested
  // dictionaries.
  const auto again = repairDictionary(checkedRepair(good).value());
  for (const char* key : {"context", "convexHull", "settings", "avgLuminance", "variance", "ioffy"})
    EXPECT_TRUE((*again)[key]->isEqual(*(*good)[key])) << key;
}

TEST_F(HullStored, RefusesValuesThatNoFaceHas) {
  // A matrix of four rows with a single number each instead of four.
  const auto fourTimes = [](const Ref<BWArray>& p) { return BWArray::of(p, p, p, p); };
  const auto body = as<BWArray>((*part(good, "convexHull"))["hullBody"]);
  const auto farBody = make<BWArray>(), onePoint = make<BWArray>();
  for (const auto& p : *body) {
    // farBody puts all points at x 0.9 and keeps their y; onePoint repeats the first point, so its
    // hull has the right count but no area.
    farBody->push_back(BWArray::of(0.9, (*as<BWArray>(p))[1]));
    onePoint->push_back((*body)[0]);
  }
  const auto eyeRect = as<BWArray>((*part(good, "context"))["leftRect"]);
  const struct {
    const char *part, *key;
    Any value;
  } cases[] = {
      {nullptr, "xf", nullptr},
      {nullptr, "context", BWArray::of(1)},
      {nullptr, "nNonZero", 3e9},
      {"context", "rightPoly7", nullptr},
      {"context", "leftEye", BWArray::of(0.5)},
      {"context", "leftDistMatrix", fourTimes(BWArray::of(1))},
      {"context", "faceRect", BWArray::of(-1, -1, 2.1, 2)},
      {"context", "faceRect", BWArray::of(1.2, 0, 0.5, 1)},
      {"context", "rightRect", BWArray::of(0, 0, 0.1, 0.1)},
      {"context", "leftRect", BWArray::of((*eyeRect)[0], (*eyeRect)[1], (*eyeRect)[2], 2.0 / face.photo.height)},
      {"convexHull", "nPoints", 2},
      {"convexHull", "nPoints", body->count() + 1},
      {"convexHull", "maxPoints", 3},
      {"convexHull", "hullBody", farBody},
      {"convexHull", "hullBody", onePoint},
      {"settings", "transform", nullptr},
      {"settings", "side", 2},
      {"settings", "IOD", 0.5},
      {"settings", "IOD", 400}};
  for (const auto& c : cases) {
    // Each case starts from a freshly rebuilt dictionary, so a refusal can only come from the one
    // value set here.
    const auto damaged = repairDictionary(checkedRepair(good).value());
    part(damaged, c.part)->set(c.key, c.value);
    EXPECT_FALSE(checkedRepair(damaged)) << c.key << " " << c.value->description();
  }
}

TEST_F(HullStored, TakesRepeatedPointsEitherWindingAndMissingSettings) {
  Photo expected = face.photo, got = face.photo;
  // This has to run before the changes below, which alter good itself.
  ASSERT_EQ(replay(expected, good), Failure::None);

  const auto hull = part(good, "convexHull");
  const auto body = as<BWArray>((*hull)["hullBody"]), backward = make<BWArray>();
  // Walks backward and takes each point twice: for three points the indices are 2, 2, 1, 1, 0, 0.
  // nPoints has to be raised along with it.
  for (size_t i = 2 * body->count(); i > 0; i--) backward->push_back((*body)[(i - 1) / 2]);
  hull->addEntriesFrom(*BWDictionary::of({{"hullBody", backward}, {"nPoints", backward->count()}, {"maxPoints", 2e9}}));
  for (const char* key : {"height", "gradientChannel", "side"}) part(good, "settings")->set(key, nullptr);
  EXPECT_EQ(replay(got, good), Failure::None);
  // Equal bytes mean that repeats, winding and the three absent settings have no influence on the
  // result.
  EXPECT_EQ(got.bytes, expected.bytes);
}

TEST_F(HullStored, RepairsNothingOutsideTheLids) {
  HullRepair repair = checkedRepair(good).value();
  // Only the lid polygon moves, by 8 in y; the hull stays where it was and no longer has an
  // opening to work in.
  for (LXPoint& p : repair.face.eyes[0].polygon) p.y += 8;
  Photo photo = face.photo;
  // replay itself expects success as soon as a byte changes, so this result also shows that the
  // photo was left alone.
  EXPECT_EQ(replay(photo, repairDictionary(repair)), Failure::NoRepair);
}

TEST_F(HullStored, LeavesACropWithTheSameProportionsAlone) {
  // Stored positions are fractions, so a crop with equal proportions accepts the repair but puts
  // it beside the eye. With a crop of 0.92 from the left edge of a photo 1000 wide, a pupil at 400
  // is looked for at 0.4 * 920 = 368.
  for (const RGB color : {RGB{200, 30, 40}, RGB{130, 35, 40}, RGB{250, 90, 80}, RGB{215, 120, 85}, RGB{190, 60, 35}}) {
    const RedEyedFace large(160, {0.09, color});
    const auto repairs = repairsOf(large.photo, {large.record});
    ASSERT_EQ(repairs->count(), 2u);
    const double width = large.photo.width, height = large.photo.height;
    for (const double share : {0.5, 0.7, 0.85, 0.92})
      for (const double place : {0.0, 0.5, 1.0}) {
        SCOPED_TRACE(testing::Message() << color[0] << " " << share << " " << place);
        // place slides the crop along the diagonal from one corner to the other. Whole pixels keep
        // the shift from resampling the picture.
        const LXRect r{std::floor((1 - share) * place * width), std::floor((1 - share) * place * height),
                       std::floor(share * width), std::floor(share * height)};
        const Photo crop =
            rendered(large.photo.image()->imageByApplyingTransform(LXAffineTransformMakeTranslation(-r.x, -r.y)),
                     {0, 0, r.width, r.height});
        Photo after = crop;
        // The result is ignored on purpose: a replay may fail in different ways here, and only
        // unchanged pixels count.
        for (const auto& repair : *repairs) replay(after, repair);
        EXPECT_EQ(after.bytes, crop.bytes);
      }
  }
}

TEST_F(HullStored, SurvivesAnyValueOfEveryNumber) {
  const LXRect whole{0, 0, double(face.photo.width), double(face.photo.height)};
  const Photo before = rendered(face.photo.image(), whole, ::kVLFormatBGRA8, displayP3());
  int replayed = 0;
  forEachNumber(good, nullptr, [&](const Setter& set) {
    // Values that are not numbers must be refused in every position.
    for (const Any& value : {Any(NAN), Any("text")}) {
      set(value);
      EXPECT_FALSE(checkedRepair(good)) << good->description();
    }
    // These may be accepted or refused, depending on the field. Either way the engine runs to its
    // end, and whatever it changes must lie within the support rectangle of the altered repair.
    for (const double value : {-1.0, 0.0, 1e9}) {
      set(value);
      Photo after = before;
      // The buffer covers the whole photo rather than the support rectangle, so that writes beyond
      // this rectangle show up in the comparison.
      VLRedEyeRepair3 engine(after.bytes.data(), whole, after.rowBytes(), optionsFor(after));
      replayed += engine.executeRepair(good) == Failure::None;
      engine.repairExternalBuffer();
      if (after.bytes == before.bytes) continue;
      const auto view = [](const Photo& p) {
        return constructBitmap(const_cast<uint8_t*>(p.bytes.data()), p.width, p.height, 4, 1, p.rowBytes());
      };
      const BitmapRect changed = bitmapToBitmapDifferenceBitmapRect(view(before), view(after));
      EXPECT_TRUE(LXRectContainsRect(VLRedEyeRepair3::supportRectangleWithRepair(good, sizeOf(after)),
                                     imageRectWithBitmapRect(changed, sizeOf(after))));
    }
  });
  // Without this count the test would also pass if every altered repair were refused and no pixel
  // ever changed.
  EXPECT_GT(replayed, 100);
}

}  // namespace
}  // namespace VL::RedEye::hulls
