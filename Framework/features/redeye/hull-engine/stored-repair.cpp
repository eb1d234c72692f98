/*
 * Turns a HullRepair into the dictionary stored with a photo and back, and moves one into a file's
 * orientation. Writing turns pixels into fractions of the image; reading scales them to the size
 * asked for, which may differ from the stored one. forEachNumber and forEachSetting list keys for
 * both directions, while arrays, face and hull have separate writers and readers whose key names
 * must match. Reading goes from plain numbers and sizes to the face and then the hull, as each
 * stage relies on what the previous one checked. One Reader collects the errors, and readRepair
 * asks it between stages.
 */
#include "redeye/hull-engine/stored-repair.h"

#include "Basework/Array.h"
#include "Velorin/image/orientation.h"

namespace VL::RedEye::HullEngine {
namespace {

// Three points are the fewest that enclose an area; the upper limit bounds the work that a stored
// count can ask for.
constexpr size_t kLeastHullPoints = 3, kMostHullPoints = 4096;
// In the order of face.eyes, which settings.side indexes, so side 0 is the left eye. The names are
// prefixes of stored keys and can't change without losing existing dictionaries.
constexpr const char* kSides[] = {"left", "right"};

// Visits the plain numbers of a repair's dictionary, for writing and for reading. Those of "settings" follow below.
void forEachNumber(auto& repair, auto&& visit) {
  // Writing passes a const repair and a visitor that takes values; reading passes one whose fields
  // the visitor assigns. A field added here is stored and read at once, and keeps its default if a
  // dictionary lacks its key.
  visit("ioffx", repair.ioffx);
  visit("ioffy", repair.ioffy);
  visit("skinval", repair.statistics.skinval);
  visit("avgLuminance", repair.statistics.avgLuminance);
  visit("minLuminance", repair.statistics.minLuminance);
  visit("maxLuminance", repair.statistics.maxLuminance);
  visit("darkPercent", repair.statistics.darkPercent);
  visit("clipPercent", repair.statistics.clipPercent);
  visit("variance", repair.statistics.focus.variance);
  visit("nNonZero", repair.statistics.focus.nNonZero);
  visit("xPosition", repair.pupil.facts.xPosition);
  visit("hue", repair.pupil.facts.hue);
  visit("saturation", repair.pupil.facts.saturation);
  visit("luminance", repair.pupil.facts.luminance);
}
// Works in both directions like forEachNumber. The transform isn't visited here, because it is an
// array that repairDictionary and readRepair handle themselves.
void forEachSetting(auto& settings, auto&& visit) {
  forEachOption(settings, visit);
  visit("faceIndex", settings.faceIndex);
  visit("side", settings.side);
  visit("scale", settings.scale);
  visit("IOD", settings.IOD);
  visit("height", settings.height);
}

// Functions that write a repair's dictionary.

LXPoint fractionsOf(LXPoint p, LXSize size) { return {p.x / size.width, (size.height - p.y) / size.height}; }

// In an image of 200 × 100 pixels, the point (50, 25) becomes 0.25 and (100 - 25) / 100 = 0.75.
// Reader::point undoes this.
Ref<BWArray> arrayOf(LXPoint pixels, LXSize size) {
  const LXPoint p = fractionsOf(pixels, size);
  return BWArray::of(float(p.x), float(p.y));
}

// Stores x, y, width and height in the order in which Reader::fractions takes them.
Ref<BWArray> arrayOf(const BitmapRect& pixels, LXSize size) {
  const LXRect r = imageRectWithBitmapRect(pixels, size);
  return BWArray::of(float(r.x / size.width), float(r.y / size.height), float(r.width / size.width),
                     float(r.height / size.height));
}

// Composes the keys of an eye from its side, such as leftEye, leftPoly0, leftRect and
// leftDistMatrix. readFace composes the same names.
Ref<BWDictionary> contextDictionary(const FaceContext& face, LXSize size) {
  const Ref<BWDictionary> context{{"faceRect", arrayOf(face.FR, size)}};
  for (size_t side = 0; side < face.eyes.size(); side++) {
    const std::string name = kSides[side];
    // This binds in the order in which Eye declares its members, so reordering them there would
    // store values under the wrong keys.
    const auto& [rect, point, polygon, m] = face.eyes[side];
    context->set(name + "Eye", arrayOf(point, size));
    for (size_t i = 0; i < polygon.size(); i++)
      context->set(name + "Poly" + std::to_string(i), arrayOf(polygon[i], size));
    context->set(name + "Rect", arrayOf(rect, size));
    // Unlike the positions, the matrix isn't divided by the image's size, and readFace takes it
    // over unscaled too.
    context->set(name + "DistMatrix", BWArray::of(m[0], m[1], m[2], m[3]));
  }
  return context;
}

// For 5 points the room is first 32 and then raised to 64; 65 points give 96. readHull rejects a
// count that exceeds the room.
Ref<BWDictionary> hullDictionary(const ConvexHull& hull, LXSize size) {
  const auto body = make<BWArray>();
  for (const LXPoint& p : hull) body->push_back(arrayOf(p, size));
  // "maxPoints" is how many points readers should have room for: 64, and then in steps of 32.
  const int count = int(hull.size()), room = std::max((count + 31) / 32 * 32, 64);
  // The flag is written without a look at the points, so the hull must be wound clockwise by then.
  // readHull and undoOrientation leave it that way.
  return {{"counterClockwise", false}, {"nPoints", count}, {"maxPoints", room}, {"hullBody", body}};
}

// Functions that read a repair's dictionary.

// Continues with zeros after an error, so that callers check for errors only once at the end.
class Reader {
 public:
  explicit operator bool() const { return sound_; }
  // An error sticks: once a condition has failed, no later one can make the reader sound again.
  void require(bool condition) { sound_ &= condition; }

  template <class T>
  Ref<T> object(const Ref<BWObject>& o) {
    require(bool(as<T>(o)));
    return as<T>(o);
  }
  // The default limit is the largest float, so that a result can be narrowed to float without
  // overflow.
  double number(const Ref<BWObject>& o, double limit = std::numeric_limits<float>::max()) {
    const double v = object<BWNumber>(o)->doubleValue();
    // NaN fails this comparison as well, so it is rejected together with infinity.
    require(std::abs(v) <= limit);
    // Zero also keeps the casts in numbersOf defined, since converting an out-of-range double to
    // an integer is not.
    return sound_ ? v : 0;
  }
  template <size_t N>
  std::array<double, N> numbers(const Ref<BWObject>& o) {
    // Elements beyond the first N are not looked at, so a longer array passes.
    const Ref<BWArray> array = object<BWArray>(o);
    std::array<double, N> values;
    for (size_t i = 0; i < N; i++) values[i] = number((*array)[i]);
    return values;
  }
  // A visitor of (key, number) that leaves the numbers of missing keys as they are.
  auto numbersOf(Ref<BWDictionary> dictionary) {
    // The visitor holds its own reference to the dictionary but only a pointer to the reader,
    // which it must not outlive.
    return [this, dictionary]<class Number>(const char* key, Number& n) {
      // The limit follows from the field's type: for an int32_t such as ioffx, 2147483647 passes
      // and 2147483648 fails.
      if (const Ref<BWObject> o = (*dictionary)[key]) n = Number(number(o, std::numeric_limits<Number>::max()));
    };
  }

  LXRect fractions(const Ref<BWObject>& o) {
    const auto [x, y, width, height] = numbers<4>(o);
    require(width >= 0 && height >= 0);
    return {x, y, width, height};
  }
  // Reverses fractionsOf for any target size: a y of 0.75 at a height of 100 gives row 100 - 75 =
  // 25, and at a height of 200 row 50.
  LXPoint point(const Ref<BWObject>& o, LXSize size) {
    const auto [x, y] = numbers<2>(o);
    return {x * size.width, size.height - y * size.height};
  }

 private:
  bool sound_ = true;
};

// A side of at least 1 matters because readRepair and readFace divide by the stored size. After an
// error the reader yields 0, which fails here too.
bool isPictureSize(LXSize size) {
  return size.width >= 1 && size.height >= 1 && size.width <= kFarthestPixel && size.height <= kFarthestPixel;
}

BitmapRect pixelsOf(const LXRect& r, LXSize size) {
  return bitmapRectWithImageSubRectangle(
      {r.x * size.width, r.y * size.height, r.width * size.width, r.height * size.height}, size);
}

// Needs sizes that isPictureSize has accepted. The rects are checked as fractions, and then
// converted to pixels of `size`.
FaceContext readFace(Reader& in, const BWDictionary& context, LXSize storedSize, LXSize size) {
  const LXRect faceRect = in.fractions(context["faceRect"]);
  // A face may stick out of the image, but must overlap it: x = -0.2 with a width of 0.5 passes, x
  // = 1.2 doesn't.
  in.require(!LXRectIsEmpty(LXRectIntersection(faceRect, {0, 0, 1, 1})) && faceRect.width <= 2 && faceRect.height <= 2);
  // The negative inset widens the face by about one stored pixel on each side, 0.00101 at a width
  // of 1000, because rounding may have put an eye's rect slightly outside.
  const LXRect withRounding = LXRectInset(faceRect, -1.01 / storedSize.width, -1.01 / storedSize.height);

  FaceContext face{pixelsOf(faceRect, size)};
  for (size_t side = 0; side < face.eyes.size(); side++) {
    const std::string name = kSides[side];
    Eye& eye = face.eyes[side];
    const LXRect rect = in.fractions(context[name + "Rect"]);
    in.require(LXRectContainsRect(withRounding, rect));
    // Cuts off what the tolerance let through, so that the eye's rect lies within the face's.
    eye.rect = intersectBitmapRects(pixelsOf(rect, size), face.FR);
    eye.point = in.point(context[name + "Eye"], size);
    for (size_t i = 0; i < eye.polygon.size(); i++)
      eye.polygon[i] = in.point(context[name + "Poly" + std::to_string(i)], size);
    std::ranges::copy(in.numbers<4>(context[name + "DistMatrix"]), eye.distMatrix.begin());
  }
  return face;
}

// Needs the eye's rect in pixels of `size`, as it limits where the hull may lie.
ConvexHull readHull(Reader& in, const Ref<BWDictionary>& stored, const BitmapRect& eye, LXSize size) {
  int32_t count = 0, room = 0, counterClockwise = 0;
  const auto read = in.numbersOf(stored);
  read("nPoints", count);
  read("maxPoints", room);
  read("counterClockwise", counterClockwise);  // ignored, as the points themselves tell it
  const Ref<BWArray> body = in.object<BWArray>((*stored)["hullBody"]);
  // A negative count becomes a huge size_t and fails here. Surplus elements of the body are
  // ignored.
  in.require(count <= room && size_t(count) <= std::min(body->count(), kMostHullPoints));

  // Reaches one eye's width and height beyond the eye on each side: columns 100 to 120 become 80
  // to 140.
  const BitmapRect reach = insetBitmapRect(eye, -eye.width(), -eye.height());
  Points points;
  // Testing the reader first means that a rejected count never starts the loop, and that the first
  // bad point ends it.
  for (size_t i = 0; in && i < size_t(count); i++) {
    const LXPoint p = points.emplace_back(in.point((*body)[i], size));
    in.require(p.x >= reach.mincol && p.x <= reach.maxcol && p.y >= reach.minrow && p.y <= reach.maxrow);
  }
  // Between points that only rounding tells apart, an edge could point anywhere.
  ConvexHull hull = withoutRedundantPoints(points, 0.01);
  windClockwise(hull);
  // Points are counted after near duplicates have gone. As the hull is already wound clockwise,
  // the area test rules out points that all lie on one line.
  in.require(hull.size() >= kLeastHullPoints && clockwiseArea(hull) > 0);
  return hull;
}

std::optional<HullRepair> readRepair(const Any& stored, std::optional<LXSize> imageSize) {
  Reader in;
  const Ref<BWDictionary> top = in.object<BWDictionary>(stored), settings = in.object<BWDictionary>((*top)["settings"]);
  HullRepair repair;
  forEachNumber(repair, in.numbersOf(top));
  forEachSetting(repair.settings, in.numbersOf(settings));
  // These values follow from the hull, and are only checked. They must be valid, because the metadata are written from
  // them.
  float centroid = 0;
  for (const char* key : {"px", "py", "pointX", "pointY"}) in.numbersOf(top)(key, centroid);
  const auto [a, b, c, d, tx, ty] = in.numbers<6>((*settings)["transform"]);
  repair.settings.transform = {a, b, c, d, tx, ty};

  const LXSize storedSize{in.number((*top)["xf"]), in.number((*top)["yf"])}, size = imageSize.value_or(storedSize);
  in.require(isPictureSize(storedSize) && isPictureSize(size));
  // eye() uses the side as an index into face.eyes, so it must be valid before that call below.
  in.require(repair.settings.side == 0 || repair.settings.side == 1);
  // Tested against the stored size, in whose pixels it was saved; it is scaled only further down.
  in.require(repair.settings.IOD >= 1 && repair.settings.IOD <= std::hypot(storedSize.width, storedSize.height));
  // The divisions by the stored size below must not be reached with a size that failed.
  if (!in) return std::nullopt;

  const double enlargement = size.width / storedSize.width;
  // From 1000 × 750, a size of 2000 × 1520 is off by 1.3 % and passes; 2000 × 1600 is off by 6.7 %
  // and fails.
  in.require(std::abs(size.height / storedSize.height / enlargement - 1) <= 0.02);
  repair.imageSize = size;
  // A reduced image keeps an edge of one pixel.
  repair.edge = std::max(enlargement, 1.0);
  repair.settings.IOD *= float(enlargement);
  repair.face = readFace(in, *in.object<BWDictionary>((*top)["context"]), storedSize, size);
  const BitmapRect& eye = repair.eye().rect;
  // Scaling down or clipping to the face may have left too little of the eye.
  in.require(std::min(eye.width(), eye.height()) >= kLeastEyePixels);
  if (!in) return std::nullopt;

  repair.pupil.hull = readHull(in, in.object<BWDictionary>((*top)["convexHull"]), eye, size);
  return in ? std::optional(std::move(repair)) : std::nullopt;
}

}  // namespace

// Writes what readRepair reads. The centroid is computed from the hull each time, and stored under
// two pairs of keys.
Ref<BWDictionary> repairDictionary(const HullRepair& repair) {
  const LXSize size = repair.imageSize;
  const LXAffineTransform& t = repair.settings.transform;
  const Ref<BWDictionary> settings{{"transform", BWArray::of(t.a, t.b, t.c, t.d, t.tx, t.ty)}};
  forEachSetting(repair.settings, [&](const char* key, auto number) { settings->set(key, number); });

  const LXPoint centroid = fractionsOf(centroidOf(repair.pupil.hull), size);
  const Ref<BWDictionary> top{{"context", contextDictionary(repair.face, size)},
                              {"convexHull", hullDictionary(repair.pupil.hull, size)},
                              {"settings", settings},
                              {"xf", float(size.width)},
                              {"yf", float(size.height)},
                              {"px", float(centroid.x)},
                              {"py", float(centroid.y)},
                              {"pointX", float(centroid.x)},
                              {"pointY", float(centroid.y)}};
  forEachNumber(repair, [&](const char* key, auto number) { top->set(key, number); });
  return top;
}

// Without a size the stored one is used, so the enlargement is 1 and the edge stays one pixel
// wide.
std::optional<HullRepair> checkedRepair(const Any& dictionary) { return readRepair(dictionary, std::nullopt); }
std::optional<HullRepair> checkedRepair(const Any& dictionary, LXSize size) { return readRepair(dictionary, size); }

// Moves the face, the eyes and the hull. ioffx and ioffy stay, as they refer to the upright
// picture.
void undoOrientation(HullRepair& repair, int orientation) {
  const LXSize upright = repair.imageSize;
  // Orientations 5 to 8 swap the axes: an upright 300 × 400 image is stored as 400 × 300.
  const LXSize stored = orientation >= 5 && orientation <= 8 ? LXSize{upright.height, upright.width} : upright;
  const LXAffineTransform back =
      LXAffineTransformInvert(orientationTransform(orientation, {0, 0, stored.width, stored.height}));
  // The transform works with y upward but points count rows from the top, so y is flipped by the
  // upright height before it and by the stored height after it.
  const auto move = [&](LXPoint& p) {
    p = LXPointApplyAffineTransform({p.x, upright.height - p.y}, back);
    p.y = stored.height - p.y;
  };
  const auto moved = [&](const BitmapRect& r) {
    return bitmapRectWithImageSubRectangle(LXRectApplyAffineTransform(imageRectWithBitmapRect(r, upright), back),
                                           stored);
  };

  repair.imageSize = stored;
  repair.face.FR = moved(repair.face.FR);
  for (Eye& eye : repair.face.eyes) {
    eye.rect = moved(eye.rect);
    move(eye.point);
    std::ranges::for_each(eye.polygon, move);
  }
  std::ranges::for_each(repair.pupil.hull, move);
  // Mirroring orientations reverse the order of the points, so the winding has to be restored.
  windClockwise(repair.pupil.hull);
}

}  // namespace VL::RedEye::HullEngine
