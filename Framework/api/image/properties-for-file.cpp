#include "Velorin/image/properties-for-file.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <unordered_map>

#include "Basework/Array.h"
#include "Codexa/ImageProperties.h"
#include "image/raster-image.h"

namespace {

// How a picture lies over what it was when a property was given to it.
struct Place {
  bool isCropped;                     // or lies within a larger one
  int turn;                           // as an orientation that was applied; 0 when it is none of them, or nobody knows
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
  const bool isAround = LXRectContainsRect(read, shown) &&
                        std::fabs(LXRectGetMidX(read) - LXRectGetMidX(shown)) < 0.5 &&
                        std::fabs(LXRectGetMidY(read) - LXRectGetMidY(shown)) < 0.5;
  return isAround ? shown : read;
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

// What an image shows of one that it is made from: as a whole, and at each of its sides.
class View {
 public:
  explicit View(const VL::Image* image) : image_(image), shown_(image->extent()), size_{shown_.width, shown_.height} {
    const LXRect& e = shown_;
    const double width = e.width / 4, height = e.height / 4;
    parts_ = {e,
              LXRect{e.x, e.y, width, e.height},
              {e.x + e.width - width, e.y, width, e.height},
              {e.x, e.y + e.height - height, e.width, height},
              {e.x, e.y, e.width, height}};
  }

  const VL::Image& image() const { return *image_; }
  bool isFilledBy(int32_t child) const { return fills(*image_, child, shown_); }

  void goDown(int32_t child) {
    isPartOfAnother_ |= !isFilledBy(child);
    shown_ = LXRectIntersection(shownOfChild(*image_, child, shown_), image_->child(child)->extent());
    for (LXRect& part : parts_) part = image_->region_of_child(LXRectIntersection(part, image_->extent()), child);
    image_ = image_->child(child);
  }

  Place place() const {
    const bool isCropped = isPartOfAnother_ || !isNearlyAll(seen(Whole), image_->extent());
    const int turn = this->turn();
    return {isCropped, turn == 1 && !liesAsInItsFile(*image_) ? 0 : turn,
            isCropped && turn == 1 ? firstPixel() : std::nullopt};
  }

 private:
  enum Part { Whole, Left, Right, Top, Bottom, Count };
  LXRect seen(Part part) const { return LXRectIntersection(parts_[part], image_->extent()); }

  // From one side to the other, as a share of the whole. The top row of a source comes first.
  LXPoint way(Part from, Part to) const {
    const LXRect whole = seen(Whole), a = seen(from), b = seen(to);
    const double x = b.x + b.width / 2 - a.x - a.width / 2, y = b.y + b.height / 2 - a.y - a.height / 2;
    return {x / whole.width, (image_->child(0) ? -y : y) / whole.height};
  }
  int turn() const {
    const LXPoint across = way(Left, Right), down = way(Top, Bottom);
    const auto isAlong = [](double way, double other) { return std::fabs(way) > 0.5 && std::fabs(other) < 0.25; };
    if (isAlong(across.x, across.y) && isAlong(down.y, down.x))
      return across.x > 0 ? (down.y > 0 ? 1 : 4) : (down.y > 0 ? 2 : 3);
    if (isAlong(across.y, across.x) && isAlong(down.x, down.y))
      return across.y > 0 ? (down.x > 0 ? 5 : 8) : (down.x > 0 ? 6 : 7);
    return 0;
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
  LXRect shown_;
  const LXSize size_;
  std::array<LXRect, Count> parts_;
  bool isPartOfAnother_ = false;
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
