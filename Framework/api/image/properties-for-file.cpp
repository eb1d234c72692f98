#include "Velorin/image/properties-for-file.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_map>

#include "Basework/Array.h"
#include "Codexa/ImageProperties.h"
#include "image/geometric-images.h"
#include "image/raster-image.h"

namespace {

// How a picture lies over what it was when a property was given to it.
struct Place {
  bool isCropped;                     // or lies within a larger one, or was bent
  int turn;                           // as an orientation that was applied; 0 when the file's own orientations tell
  std::optional<LXPoint> firstPixel;  // of a part of the file's whole picture that kept its size
};

// The children that lead down to the first source that is wanted; none where there is no such source.
template <class Wanted>
std::vector<int32_t> wayToSource(const VL::Image* root, Wanted wanted) {
  struct Step {
    const VL::Image* parent;
    int32_t index;
  };
  std::unordered_map<const VL::Image*, Step> steps;
  const VL::Image* source = nullptr;
  VL::GraphObject::traverse_preorder_stoppable(
      root, [&](const VL::Image* image, const VL::Image* parent, int32_t, int32_t index) {
        if (source || !steps.insert({image, {parent, index}}).second) return true;
        if (!image->child_count() && wanted(*image)) source = image;
        return false;
      });
  std::vector<int32_t> way;
  for (; source && source != root; source = steps.at(source).parent) way.push_back(steps.at(source).index);
  std::ranges::reverse(way);
  return way;
}

constexpr double kNearlyAll = 0.99;
bool isNearlyAll(const LXRect& part, const LXRect& whole) {
  return part.width >= kNearlyAll * whole.width && part.height >= kNearlyAll * whole.height;
}

// The part of a child that a part of the image shows, without what is only read around it, as blurs do.
LXRect shownOfChild(const VL::Image& image, int32_t i, const LXRect& shown) {
  if (LXRectIsEmpty(shown)) return LXRectNull;
  const LXRect read = image.roi_of_child(shown, i);
  const bool isAround = !image.is_warp() && LXRectContainsRect(read, shown) &&
                        std::fabs(LXRectGetMidX(read) - LXRectGetMidX(shown)) < 0.5 &&
                        std::fabs(LXRectGetMidY(read) - LXRectGetMidY(shown)) < 0.5;
  return isAround ? shown : read;
}

// How a child lies turned under what is shown of an image: where a step to the right and one up lead in it. None for
// what is bent or turned by other angles, and for kernels that read so much for each pixel that nobody knows.
std::optional<VL::Affine> turnOfChild(const VL::Image& image, int32_t i, const LXRect& shown) {
  const auto* affine = VL::object_cast<VL::AffineImage>(&image);  // which tells it without the pixels that are mixed
  const auto read = [&](const LXRect& r) {
    return affine ? affine->transform().inverse().applyToRect(r) : image.roi_of_child(r, i);
  };
  const LXSize size{std::min(1.0, shown.width / 16), std::min(1.0, shown.height / 16)};
  const auto spotAt = [&](double x, double y) {
    return read({shown.x + x * shown.width - size.width / 2, shown.y + y * shown.height - size.height / 2, size.width,
                 size.height});
  };
  const LXRect whole = read(shown);
  const LXRect spots[] = {spotAt(0.25, 0.5), spotAt(0.75, 0.5), spotAt(0.5, 0.25), spotAt(0.5, 0.75)};
  const auto step = [&](const LXRect& from, const LXRect& to) {
    return LXPoint{2 * (LXRectGetMidX(to) - LXRectGetMidX(from)) / whole.width,
                   2 * (LXRectGetMidY(to) - LXRectGetMidY(from)) / whole.height};
  };
  const LXPoint right = step(spots[0], spots[1]), up = step(spots[2], spots[3]);
  const VL::Affine turn(std::round(right.x), std::round(right.y), std::round(up.x), std::round(up.y), 0, 0);
  constexpr double kNear = 0.2;  // a face is still under its name
  const bool isKnown = std::ranges::all_of(spots, [&](const LXRect& spot) {
    return spot.width < kNear * whole.width && spot.height < kNear * whole.height;
  });
  const bool isNear =
      std::hypot(right.x - turn.a, right.y - turn.b) < kNear && std::hypot(up.x - turn.c, up.y - turn.d) < kNear;
  return isKnown && isNear && turn.isOrientationWithIntegralTranslation() ? std::optional(turn) : std::nullopt;
}

// False for a picture that ends within what is shown with it: a photo on a page, or a patch on a photo.
bool fills(const VL::Image& image, int32_t i, const LXRect& shown) {
  const bool liesInPlace = LXRectEqualToRect(shownOfChild(image, i, shown), shown);
  return !liesInPlace || isNearlyAll(LXRectIntersection(shown, image.child(i)->extent()), shown);
}

// Others may have been turned upright before they came here, as those that were rendered in between.
bool liesAsInItsFile(const VL::Image& source) {
  if (!is_raster_TypeImage(source.type())) return false;
  return static_cast<const VL::RasterImage&>(source).is_turned_upright() ||
         (*Ref<BWDictionary>(source.properties()))[kLXImagePropertyOrientation]->integerValue() > 1;
}

// What an image shows of one that it is made from, and how that lies turned under it.
class View {
 public:
  explicit View(const VL::Image* image)
      : image_(image), shown_(image->extent()), read_(shown_), size_{shown_.width, shown_.height} {}

  const VL::Image& image() const { return *image_; }
  bool isFilledBy(int32_t child) const { return fills(*image_, child, shown_); }

  void goDown(int32_t child) {
    isPartOfAnother_ |= !isFilledBy(child);
    const auto turn = turnOfChild(*image_, child, shown_);
    if (turn) turn_ = turn_ * *turn;
    // Other kernels only read around each pixel, and a clamp moves nothing.
    isBent_ |= !turn && image_->is_warp() && image_->type() != VL::Type::ClampImage;
    shown_ = LXRectIntersection(shownOfChild(*image_, child, shown_), image_->child(child)->extent());
    read_ = LXRectIntersection(image_->region_of_child(read_, child), image_->child(child)->extent());
    image_ = image_->child(child);
  }

  Place place() const {
    if (isBent_) return {.isCropped = true, .turn = 0, .firstPixel = std::nullopt};
    const bool isCropped = isPartOfAnother_ || !isNearlyAll(read_, image_->extent());
    const int turn = this->turn();
    return {isCropped, turn == 1 && !liesAsInItsFile(*image_) ? 0 : turn,
            isCropped && turn == 1 ? firstPixel() : std::nullopt};
  }

 private:
  // The top row of a source comes first.
  int turn() const {
    const double up = image_->child(0) ? 1 : -1;
    const LXPoint across{turn_.a, -up * turn_.b}, down{-turn_.c, up * turn_.d};
    if (across.x != 0) return across.x > 0 ? (down.y > 0 ? 1 : 4) : (down.y > 0 ? 2 : 3);
    return across.y > 0 ? (down.x > 0 ? 5 : 8) : (down.x > 0 ? 6 : 7);
  }

  std::optional<LXPoint> firstPixel() const {
    const Ref<BWDictionary> properties(image_->properties());
    const LXRect whole = image_->extent();
    const LXSize ofFile{(*properties)[kLXImagePropertyPixelWidth]->doubleValue(),
                        (*properties)[kLXImagePropertyPixelHeight]->doubleValue()};
    const bool isWhole = LXSize{whole.width, whole.height} == ofFile,
               keptSize = LXSize{shown_.width, shown_.height} == size_;
    if (image_->child(0) || isPartOfAnother_ || !isWhole || !keptSize) return std::nullopt;
    return LXPoint{shown_.x - whole.x, shown_.y - whole.y};
  }

  const VL::Image* image_;
  LXRect shown_, read_;  // without and with what is only read around it
  const LXSize size_;
  VL::Affine turn_;
  bool isPartOfAnother_ = false, isBent_ = false;
};

// Follows a recipe down as long as the property is the same, and from there to the source that has it: what was laid
// over a photo, such as a watermark, was given the photo's property afterwards.
Place placeSince(const VLImage& image, const char* property) {
  const auto valueOf = [&](const VL::Image& i) { return (*Ref<BWDictionary>(i.properties()))[property]; };
  View view(image._internalRepresentation());
  const auto value = valueOf(view.image());
  if (!value) return view.place();
  const auto next = [&] {  // the photo rather than a patch of it
    std::optional<int32_t> first;
    for (int32_t i = 0; i < view.image().child_count(); i++) {
      const VL::Image* child = view.image().child(i);
      if (!child || valueOf(*child) != value) continue;
      if (view.isFilledBy(i)) return std::optional(i);
      if (!first) first = i;
    }
    return first;
  };
  while (const auto i = next()) view.goDown(*i);
  if (view.image().child(0))
    for (const int32_t i :
         wayToSource(&view.image(), [&](const VL::Image& source) { return valueOf(source) == value; }))
      view.goDown(i);
  return view.place();
}

}  // namespace

Ref<BWDictionary> propertiesForFile(const VLImage& image) {
  auto properties = make<BWDictionary>();
  properties->addEntriesFrom(*image.properties());
  const Place file = placeSince(image, kLXImagePropertyFileRecord), told = placeSince(image, kLXImagePropertyMetadata);
  if (file.isCropped) properties->set(kLXImagePropertyIsCropped, true);
  if (file.firstPixel) properties->set(kLXImagePropertyFirstPixel, BWArray::of(file.firstPixel->x, file.firstPixel->y));
  if (file.turn) properties->set(kLXImagePropertyTurn, file.turn);
  if (told.isCropped || told.turn > 1) properties->set(kLXImagePropertyIsMovedSinceMetadata, true);
  return properties;
}
