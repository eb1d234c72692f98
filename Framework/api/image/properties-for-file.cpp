#include "Velorin/image/properties-for-file.h"

#include <cmath>
#include <unordered_map>

#include "Basework/Array.h"
#include "Codexa/ImageProperties.h"
#include "image/geometric-images.h"
#include "image/raster-image.h"

namespace {

// How an image was changed since it got a property.
struct Place {
  bool isCropped = false;  // also true if the image was composited onto a larger one, or warped
  int turn = 0;            // the orientation that was applied; 0 if only the tags in the file can tell
};

bool coversMostOf(const LXRect& part, const LXRect& whole) {
  constexpr double kMost = 0.99;
  const LXRect common = LXRectIntersection(part, whole);
  return common.width >= kMost * whole.width && common.height >= kMost * whole.height;
}

bool isRightAngled(const VL::Affine& t) {
  constexpr double kNear = 0.2;  // with such small deviations, faces still match their marks
  const auto isNone = [&](double a, double b) { return std::hypot(a, b) < kNear * std::hypot(t.a, t.b); };
  return isNone(t.b, t.c) || isNone(t.a, t.d);
}

int orientationOf(const VL::Affine& t) {
  if (std::fabs(t.a) > std::fabs(t.b)) return t.a > 0 ? (t.d > 0 ? 1 : 4) : (t.d > 0 ? 2 : 3);
  return t.b > 0 ? (t.c > 0 ? 7 : 8) : (t.c > 0 ? 6 : 5);
}

// Whether the orientation in which a source lies is known. Rendered images, for instance, may have been turned before.
bool liesAsInItsFile(const VL::Image& source) {
  if (!is_raster_TypeImage(source.type())) return false;
  return static_cast<const VL::RasterImage&>(source).is_turned_upright() ||
         (*Ref<BWDictionary>(source.properties()))[kLXImagePropertyOrientation]->integerValue() > 1;
}

// Follows a recipe down to the source that has the property. An image that was composited onto a photo may have got it
// afterwards.
class Recipe {
 public:
  Recipe(const VLImage& image, const char* property)
      : property_(property), value_(valueOf(*image._internalRepresentation())) {}

  // Returns the index of a child, or -1.
  int32_t next(const VL::Image& image) {
    int32_t found = -1;
    for (int32_t i = 0; i < image.child_count(); i++) {
      const VL::Image* child = image.child(i);
      if (child && hasIt(*child) && (found < 0 || coversMostOf(child->extent(), image.extent()))) found = i;
    }
    return found;
  }

 private:
  Ref<BWObject> valueOf(const VL::Image& i) const { return (*Ref<BWDictionary>(i.properties()))[property_]; }
  bool hasIt(const VL::Image& image) {
    const auto [place, isNew] = known_.try_emplace(&image, false);
    if (isNew) known_[&image] = valueOf(image) == value_ || next(image) >= 0;
    return known_[&image];
  }

  const char* const property_;
  const Ref<BWObject> value_;
  std::unordered_map<const VL::Image*, bool> known_;
};

// Returns the part of a child that a part of the image shows. A kernel that scales the child reads each corner
// elsewhere. The margin that kernels read around a pixel doesn't count, as it is the same on all sides.
LXRect shownOfChild(const VL::Image& image, int32_t child, const LXRect& shown) {
  const auto readAt = [&](double x, double y) {
    const LXRect r = image.roi_of_child({x - 1, y - 1, 2, 2}, child);
    return LXPoint{LXRectGetMidX(r), LXRectGetMidY(r)};
  };
  const LXPoint from = readAt(LXRectGetMinX(shown), LXRectGetMinY(shown));
  const LXPoint to = readAt(LXRectGetMaxX(shown), LXRectGetMaxY(shown));
  const bool readsAll = !(from.x < to.x && from.y < to.y);  // for each pixel, and so tells no position
  return readsAll ? shown : LXRectIntegral({from.x, from.y, to.x - from.x, to.y - from.y});
}

// Multiplies the transforms between the photo and the image, and compares the visible part of the photo with all of it.
Place placeSince(const VLImage& whole, const char* property) {
  Recipe recipe(whole, property);
  const VL::Image* image = whole._internalRepresentation();
  Place place;
  VL::Affine turn;
  LXRect shown = image->extent();
  for (int32_t i; (i = recipe.next(*image)) >= 0; image = image->child(i)) {
    if (const auto* affine = VL::object_cast<VL::AffineImage>(image)) {
      turn = affine->transform() * turn;
      shown = affine->transform().inverse().applyToRect(shown);
      place.isCropped |= !isRightAngled(affine->transform());
    } else {
      shown = shownOfChild(*image, i, LXRectIntersection(shown, image->extent()));
      place.isCropped |= (image->is_warp() && image->type() != VL::Type::ClampImage) ||
                         (image->child_count() > 1 && !coversMostOf(image->child(i)->extent(), shown));
    }
  }
  place.isCropped |= !coversMostOf(shown, image->extent());
  if (!image->child(0)) turn = VL::Affine(1, 0, 0, -1, 0, 0) * turn;  // sources have their top row first
  const int orientation = orientationOf(turn);
  if (!place.isCropped && (orientation > 1 || liesAsInItsFile(*image))) place.turn = orientation;
  return place;
}

}  // namespace

Ref<BWDictionary> propertiesForFile(const VLImage& image) {
  auto properties = make<BWDictionary>();
  properties->addEntriesFrom(*image.properties());
  const Place file = placeSince(image, kLXImagePropertyFileRecord), told = placeSince(image, kLXImagePropertyMetadata);
  if (file.isCropped) properties->set(kLXImagePropertyIsCropped, true);
  if (file.turn) properties->set(kLXImagePropertyTurn, file.turn);
  if (told.isCropped || told.turn > 1) properties->set(kLXImagePropertyIsMovedSinceMetadata, true);
  return properties;
}
