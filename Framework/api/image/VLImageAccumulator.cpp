#include "Velorin/VLImageAccumulator.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "Basework/Null.h"
#include "Plexa/Plexa.h"
#include "Plexa/SurfaceLock.h"
#include "Velorin/VLBlendKernel.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "Velorin/image/own-kernels.h"
#include "Work/Queue.h"
#include "color/color-space.h"
#include "core/held-turns.h"
#include "core/log.h"
#include "core/thrown.h"
#include "format/pixel-format-type.h"
#include "surface/planes.h"
#include "surface/surface.h"

BW_CLASS_IMPLEMENT(VLImageAccumulator, BWObject)

static constexpr const char* kMethod = "-[VLImageAccumulator initWithExtent:format:options:]";
static constexpr const char *kColorSpace = "color_space", *kBlendKernel = "blend_kernel";

// Copies pixels between two surfaces of the same layout. The rectangle counts rows from the bottom.
static void copyPixels(const Ref<Plexa>& from, const Ref<Plexa>& to, const LXRect& r) {
  if (LXRectIsEmpty(r)) return;
  const size_t pixel = PlexaGetBytesPerElement(from), rowBytes = PlexaGetBytesPerRow(from);
  const size_t end = PlexaGetHeight(from) - static_cast<size_t>(r.y);
  const SurfaceLock reading(from, kPlexaLockReadOnly), writing(to, 0);
  const auto* in = static_cast<const uint8_t*>(PlexaGetBaseAddress(from));
  auto* out = static_cast<uint8_t*>(PlexaGetBaseAddress(to));
  for (size_t row = end - static_cast<size_t>(r.height); row < end; ++row) {
    const size_t at = row * rowBytes + static_cast<size_t>(r.x) * pixel;
    std::memcpy(out + at, in + at, static_cast<size_t>(r.width) * pixel);
  }
}

// The painted pixels. All functions but the constructor, waitUntilIdle() and whenIdle() run on the queue.
struct VLImageAccumulator::Store {
  LXRect extent;
  VL::PixelFormat format = VL::kVLFormatNil;
  Ref<LXColorSpace> colorSpace;
  Ref<VLContext> context;
  Ref<VLBlendKernel> blendKernel;
  const std::shared_ptr<work::Queue> queue = work::Queue::create("VLImageAccumulator");

  struct Older {
    Ref<Plexa> surface;
    LXRect dirty;  // where the surface differs from `current`, counted from the bottom left corner
  };
  Ref<Plexa> current;
  std::vector<Older> older;  // at most two: an image may show one of them while another is drawn into
  bool cleared = true;
  // False if only numbers were painted, such as masks, which are the same in every working space.
  bool hasColors = false;
  Ref<VLImage> before;  // the image before the current update, for application code that the update calls on any thread

  // The colour space of the stored pixels. Without the option, floats are stored in the working space and bytes in
  // sRGB; without colour matching, both are stored unconverted.
  Ref<LXColorSpace> storedSpace() const {
    if (colorSpace || !context->workingColorSpace()) return colorSpace;
    return VL::format_is_float(format) ? context->workingColorSpace() : LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  }

  LXRect whole() const { return {0, 0, std::floor(extent.width), std::floor(extent.height)}; }

  Ref<Plexa> makeSurface() const {
    return CreateSurface(static_cast<uint64_t>(extent.width), static_cast<uint64_t>(extent.height), 32,
                         VL::PixelFormatType_from_format(format), false);
  }

  // Returns the surface for the next update. That is never the current one, since images read it in place and the
  // update may fail; nor one that an image still holds. Only pixels outside `replaced`, which counts from the bottom
  // left corner, are copied to it.
  Ref<Plexa> nextSurface(const LXRect& replaced) {
    const auto free = std::ranges::find_if(older, [](const Older& o) { return bwRetainCount(o.surface.get()) == 1; });
    Older next = free == older.end() ? Older{makeSurface(), whole()} : *free;
    if (free != older.end()) older.erase(free);
    if (next.surface && !cleared && !LXRectContainsRect(replaced, next.dirty))
      copyPixels(current, next.surface, next.dirty);
    return next.surface;
  }

  uint64_t id() const { return reinterpret_cast<uint64_t>(this); }
  // Waits for all updates so far. Returns at once inside an update, which can't wait for itself.
  void waitUntilIdle() {
    if (const VL::TurnWait wait(id()); wait) queue->sync([] {});
  }
  // Returns the image after all updates so far; inside an update, the image before that.
  Ref<VLImage> whenIdle() {
    const VL::TurnWait wait(id());
    return wait ? queue->sync([this] { return image(); }) : before;
  }
  void update(const Ref<VLImage>& given) {
    const VL::HeldTurn own(id());
    before = image();
    draw(given);
    before = nullptr;  // otherwise the surface of `before` would stay in use
  }

  void draw(const Ref<VLImage>& given) {
    // The blend reads the current surface, and writes to another.
    const auto update =
        blendKernel ? blendKernel->applyWithForeground(given, before)->imageByCroppingToRect(given->extent()) : given;
    const LXRect r = update->extent(), place = LXRectOffset(r, -extent.x, -extent.y);
    Ref<Plexa> next = update ? nextSurface(blendKernel ? LXRectNull : place) : nullptr;
    if (!next) return;
    if (cleared) ClearSurface(next);
    const auto destination = VLRenderDestination::withPlexa(next);
    destination->setColorSpace(storedSpace());
    const bool done = isRendered(update, r, destination, {place.x, place.y});
    const LXRect drawn = cleared ? whole() : LXRectIntersection(LXRectIntegral(place), whole());
    if (done) {
      // Paint without sources, such as plain black, has the same values in every working space. On a cleared
      // accumulator it counts as colours, if colours are matched; otherwise it counts as what it is painted on.
      const VL::Image& recipe = *given->_internalRepresentation();
      const bool isPaint = !recipe.source_count() && storedSpace();
      hasColors = recipe.follows_working_space() || (cleared ? isPaint : hasColors);
      cleared = false;
      std::swap(current, next);
      for (Older& o : older) o.dirty = LXRectUnion(o.dirty, drawn);
    }
    older.push_back({std::move(next), drawn});
    if (older.size() > 2) older.erase(older.begin());
  }

  // Catches what application code throws, since an update runs on a queue, where nobody else would.
  bool isRendered(const Ref<VLImage>& update, const LXRect& r, const Ref<VLRenderDestination>& to, LXPoint at) const {
    try {
      return static_cast<bool>(context->startTaskToRender(update, r, to, at)->waitUntilCompleted());
    } catch (...) {
      vl_logger_api().log(BWLog::Error, "VLImageAccumulator: an update threw an exception: %s", VL::thrown());
      return false;
    }
  }

  Ref<VLImage> image() const {
    if (cleared) return clearImage(extent);
    // Without colour matching, stored colours are sRGB values, but masks and the like are plain numbers.
    const Ref<LXColorSpace> space = storedSpace();
    const Ref<BWObject> read = space || hasColors ? Ref<BWObject>(space) : Ref<BWObject>(BWNull::null());
    auto image = VLImage::imageWithPlexa(current, {{kVLImageColorSpace, read}});
    if (!hasColors && space)
      image = image->imageByColorMatchingWorkingSpaceToColorSpace(context->workingColorSpace())
                  ->imageByTaggingWithColorSpace(nullptr);
    return image->imageByApplyingTransform({1, 0, 0, 1, extent.x, extent.y});
  }
};

VLImageAccumulator::VLImageAccumulator() = default;
VLImageAccumulator::VLImageAccumulator(std::shared_ptr<Store> s) : store_(std::move(s)) {}
VLImageAccumulator::~VLImageAccumulator() { commitUpdates(); }

// Returns the format in which pixels of the requested one are stored; Nil if that isn't supported.
static VL::PixelFormat storedFormat(VLFormat f) {
  switch (f) {
    case VL::kVLFormatRGBA8:
    case VL::kVLFormatARGB8:
    case VL::kVLFormatABGR8:
    case VL::kVLFormatBGRA8: return VL::kVLFormatBGRA8;
    case VL::kVLFormatRGBA16:
    case VL::kVLFormatRGBA14:
    case VL::kVLFormatRGBAh: return VL::kVLFormatRGBAh;
    case VL::kVLFormatRGBAf: return VL::kVLFormatRGBAf;
    default: return VL::kVLFormatNil;
  }
}

static Ref<BWDictionary> contextOptions(const Ref<BWDictionary>& given) {
  auto own = BWDictionary::of({{kVLContextName, "VLImageAccumulator"}});
  // Without a colour space, strokes are mixed in sRGB, as painting programs do.
  if (!(*given)[kColorSpace]) own->set(kVLContextWorkingColorSpace, LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  own->addEntriesFrom(*given);
  own->set(kVLContextEnableBlending, false);  // updates replace the old pixels
  // To be stored in a colour space, colours must be matched.
  if ((*given)[kColorSpace] && (*given)[kVLContextWorkingColorSpace]->isKindOf<BWNull>())
    own->set(kVLContextWorkingColorSpace, nullptr);
  return own;
}

// Rounds the extent to whole pixels. If it lay between pixels, each update would resample the image again.
static LXRect roundedDown(const LXRect& rect) {
  const LXRect r = LXRectStandardize(rect);
  const bool isFinite = std::isfinite(r.x + r.y + r.width + r.height);
  return isFinite ? LXRect{std::floor(r.x), std::floor(r.y), std::floor(r.width), std::floor(r.height)} : LXRectNull;
}

Ref<VLImageAccumulator> VLImageAccumulator::imageAccumulatorWithExtent(const LXRect& given, VLFormat format,
                                                                       const Ref<BWDictionary>& options) {
  const auto refuse = [](const char* why, const auto&... a) -> Ref<VLImageAccumulator> {
    if (*why) vl_logger_api().log(BWLog::Error, why, kMethod, a...);
    vl_logger_api().log(BWLog::Error, "%{public}s failed.\n", kMethod);
    return nullptr;
  };
  const LXRect extent = roundedDown(given);
  if (LXRectIsEmpty(extent)) return refuse("%{public}s failed because the extent is empty.\n");
  if (std::max(extent.width, extent.height) > kPlexaMaximumWidth)
    return refuse("%{public}s failed because the extent is too large: %g x %g pixels, where a side can have %g.\n",
                  extent.width, extent.height, double{kPlexaMaximumWidth});
  auto store = std::make_shared<Store>();
  store->format = storedFormat(format);
  if (!store->format)
    return refuse("%{public}s failed because the format '%{public}s' is not supported.\n",
                  VL::name_for_format(static_cast<VL::PixelFormat>(format)));
  store->extent = extent;
  store->colorSpace = VL::given_ColorSpace((*options)[kColorSpace], kColorSpace);
  // A gray space, for example, can't hold the colours that are painted on a gray photo.
  if (store->colorSpace && !VLRenderDestination::_canHoldColorSpace(store->format, store->colorSpace)) {
    vl_logger_api().log(BWLog::Error, "%{public}s colorSpace ignored (it can't hold the stored colours).\n", kMethod);
    store->colorSpace = nullptr;
  }
  const auto blend = (*options)[kBlendKernel];
  if (blend && &blend->isa() == &VLBlendKernel::class_)
    store->blendKernel = as<VLBlendKernel>(blend);
  else if (blend)
    vl_logger_api().log(BWLog::Error, "%{public}s blendKernel ignored (invalid value of type '%{public}s').\n", kMethod,
                        blend->isa().name);
  store->context = VLContext::contextWithOptions(contextOptions(options));
  if (!store->context || !(store->current = store->makeSurface())) return refuse("");
  return make<VLImageAccumulator>(std::move(store));
}

Ref<VLImageAccumulator> VLImageAccumulator::imageAccumulatorWithExtent(const LXRect& extent, VLFormat format,
                                                                       const Ref<LXColorSpace>& space) {
  return imageAccumulatorWithExtent(extent, format, BWDictionary::of({{kColorSpace, space}}));
}

LXRect VLImageAccumulator::extent() const { return store_ ? store_->extent : LXRect{}; }
VLFormat VLImageAccumulator::format() const { return store_ ? store_->format : 0; }
Ref<LXColorSpace> VLImageAccumulator::colorSpace() const { return store_ ? store_->colorSpace : nullptr; }

Ref<VLImage> VLImageAccumulator::image() const { return store_ ? store_->whenIdle() : nullptr; }

// Returns the whole pixels inside a rectangle.
static LXRect wholePixelsInside(const LXRect& rect) {
  if (LXRectIsInfinite(rect) || LXRectIsEmpty(rect)) return rect;
  const LXRect r = LXRectStandardize(rect);
  const double x0 = std::ceil(r.x), y0 = std::ceil(r.y), x1 = std::floor(r.x + r.width),
               y1 = std::floor(r.y + r.height);
  return x1 > x0 && y1 > y0 ? LXRect{x0, y0, x1 - x0, y1 - y0} : LXRectNull;
}

void VLImageAccumulator::setImage(const Ref<VLImage>& image, const LXRect& dirtyRect) {
  if (!store_) return;
  if (!image) return clear();
  LXRect r = LXRectIntersection(wholePixelsInside(dirtyRect), store_->extent);
  // If the blend keeps the background where the foreground is transparent, nothing changes outside the image.
  if (store_->blendKernel->isBackIfForeIsClear()) r = LXRectIntersection(r, image->extent());
  if (LXRectIsEmpty(r)) return;
  // Pixels that the image doesn't cover become transparent.
  const auto update = LXRectContainsRect(image->extent(), r) ? image->imageByCroppingToRect(r) : paddedTo(image, r);
  store_->queue->async([store = store_, update] { store->update(update); });
}

void VLImageAccumulator::clear() {
  if (store_) store_->queue->async([store = store_] { store->cleared = true; });
}
void VLImageAccumulator::commitUpdates() {
  if (store_) store_->waitUntilIdle();
}

std::string VLImageAccumulator::description() const {
  const LXRect e = extent();
  return bwFormat("<VLImageAccumulator: %p extent [%g %g %g %g] format %s>", this, e.x, e.y, e.width, e.height,
                  VL::name_for_format(store_ ? store_->format : VL::kVLFormatNil));
}
