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

// Between two surfaces of one layout. The rectangle counts from the bottom.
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

// The pixels. All functions but the constructor, waitUntilIdle() and whenIdle() run on the queue.
struct VLImageAccumulator::Store {
  LXRect extent;
  VL::PixelFormat format = VL::kVLFormatNil;
  Ref<LXColorSpace> colorSpace;
  Ref<VLContext> context;
  Ref<VLBlendKernel> blendKernel;
  const std::shared_ptr<work::Queue> queue = work::Queue::create("VLImageAccumulator");

  struct Older {
    Ref<Plexa> surface;
    LXRect dirty;  // where it differs from the current one, counted from their bottom left corner
  };
  Ref<Plexa> current;
  std::vector<Older> older;  // at most two: one that a frame shows while another is drawn into
  bool cleared = true;
  bool hasColors = false;  // or only numbers, such as masks, that are the same in every working space
  Ref<VLImage> before;     // during an update, for code of the client's that runs in it, on any thread

  // Of the stored colours. Where none is asked for, floats hold what the context works with, and bytes sRGB; without
  // colour matching, both hold numbers as they are.
  Ref<LXColorSpace> storedSpace() const {
    if (colorSpace || !context->workingColorSpace()) return colorSpace;
    return VL::format_is_float(format) ? context->workingColorSpace() : LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  }

  LXRect whole() const { return {0, 0, std::floor(extent.width), std::floor(extent.height)}; }

  Ref<Plexa> makeSurface() const {
    return CreateSurface(static_cast<uint64_t>(extent.width), static_cast<uint64_t>(extent.height), 32,
                         VL::PixelFormatType_from_format(format), false);
  }

  // Images show their surface in place, and an update may fail, so each goes into another surface than the last; one
  // that an image holds is never drawn into again. What is about to be replaced, counted from the bottom left corner,
  // needn't go along.
  Ref<Plexa> nextSurface(const LXRect& replaced) {
    const auto free = std::ranges::find_if(older, [](const Older& o) { return bwRetainCount(o.surface.get()) == 1; });
    Older next = free == older.end() ? Older{makeSurface(), whole()} : *free;
    if (free != older.end()) older.erase(free);
    if (next.surface && !cleared && !LXRectContainsRect(replaced, next.dirty))
      copyPixels(current, next.surface, next.dirty);
    return next.surface;
  }

  uint64_t id() const { return reinterpret_cast<uint64_t>(this); }
  // For all updates so far, unless one of them waits for the caller.
  void waitUntilIdle() {
    if (const VL::TurnWait wait(id()); wait) queue->sync([] {});
  }
  // The picture after all updates so far, or the one before an update that waits for the caller.
  Ref<VLImage> whenIdle() {
    const VL::TurnWait wait(id());
    return wait ? queue->sync([this] { return image(); }) : before;
  }
  void update(const Ref<VLImage>& given) {
    const VL::HeldTurn own(id());
    before = image();
    draw(given);
    before = nullptr;  // or its surface would not be free
  }

  void draw(const Ref<VLImage>& given) {
    // The blend reads the surface that the picture leaves.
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
      // Black and white paint, which is the same in them too, counts as colours unless it lands on a mask, or colours
      // aren't matched.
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

  // Nobody waits for an update who could catch what a client's code throws in it.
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
    // What was drawn without colour matching are the codes of sRGB, unless it is numbers alone.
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

// The stored format for the one asked for; Nil when there is none.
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
  // Strokes are mixed by their stored values then, as painting programs do.
  if (!(*given)[kColorSpace]) own->set(kVLContextWorkingColorSpace, LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  own->addEntriesFrom(*given);
  own->set(kVLContextEnableBlending, false);  // updates replace what is there
  // Colours can't be stored in a space without being matched to it.
  if ((*given)[kColorSpace] && (*given)[kVLContextWorkingColorSpace]->isKindOf<BWNull>())
    own->set(kVLContextWorkingColorSpace, nullptr);
  return own;
}

// Between pixels a picture would be mixed anew by each update.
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
  // Such as that of a gray photo, which colours are painted on.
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

// The whole pixels inside a rectangle.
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
  // Where the image has no pixels, such a blend changes nothing.
  if (store_->blendKernel->isBackIfForeIsClear()) r = LXRectIntersection(r, image->extent());
  if (LXRectIsEmpty(r)) return;
  // What the image leaves open becomes clear.
  const auto update = LXRectContainsRect(image->extent(), r) ? image->imageByCroppingToRect(r) : amidClear(image, r);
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
