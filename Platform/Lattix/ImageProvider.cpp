/*
 * Creates providers that generate pixels on demand, and passes requests on to their callbacks. A
 * request for blocks is first rounded out and clipped, so the callback gets a rectangle of whole
 * pixels inside the image; an absent optional callback gives nil. A part of a provider is a
 * provider too: its block callback moves the request into the coordinates of the whole, fetches
 * blocks there, then trims them and moves them back.
 */
#include "Lattix/ImageProvider.h"

#include <cmath>

#include "Lattix/Image.h"
#include "Plexa/Plexa.h"

BW_CLASS_IMPLEMENT(LXImageBlock, BWObject)
BW_CLASS_IMPLEMENT(LXImageBlockSet, BWObject)
BW_CLASS_IMPLEMENT(LXImageProvider, BWObject)

LXImageProvider::LXImageProvider() = default;
LXImageProvider::~LXImageProvider() = default;

size_t LXImageProvider::bitsPerComponent() const {
  switch (type_) {
    case LXImageComponentType::Integer8: return 8;
    case LXImageComponentType::Packed10: return 10;
    case LXImageComponentType::Float32: return 32;
    default: return 16;
  }
}

static LXImageAlphaInfo alphaInfo(const Ref<BWDictionary>& options, bool packed) {
  // The first option that is set wins, in this order. Packed pixels have 2 bits left beside three
  // 10-bit components, so without alpha these are marked as skipped.
  if ((*options)[kLXImageProviderAlphaIsPremultiplied]->boolValue())
    return packed ? kLXImageAlphaPremultipliedFirst : kLXImageAlphaPremultipliedLast;
  if ((*options)[kLXImageProviderAlphaIsNotPremultiplied]->boolValue())
    return packed ? kLXImageAlphaFirst : kLXImageAlphaLast;
  if (packed) return kLXImageAlphaNoneSkipFirst;
  return (*options)[kLXImageProviderAlphaIsOne]->boolValue() ? kLXImageAlphaNoneSkipLast : kLXImageAlphaNone;
}

static LXBitmapInfo layoutOf(LXImageComponentType type) {
  switch (type) {
    case LXImageComponentType::Integer16: return kLXBitmapByteOrder16Little;
    case LXImageComponentType::Float16: return kLXBitmapByteOrder16Little | kLXBitmapFloatComponents;
    case LXImageComponentType::Float32: return kLXBitmapByteOrder32Little | kLXBitmapFloatComponents;
    case LXImageComponentType::Packed10: return kLXBitmapByteOrder32Little | kLXBitmapPixelFormatRGB101010;
    default: return 0;
  }
}

Ref<LXImageProvider> LXImageProviderCreate(LXSize size, LXImageComponentType type, const Ref<LXColorSpace>& space,
                                           LXImageProviderCallbacks callbacks, const Ref<BWDictionary>& options) {
  constexpr double kLargestSide = 1 << 30;
  // The comparisons fail for NaN, so it is refused along with fractions.
  const auto whole = [](double v) { return v >= 1 && v <= kLargestSide && v == std::floor(v); };
  const auto model = LXColorSpaceGetModel(space);
  const bool packed = type == LXImageComponentType::Packed10;
  if (!whole(size.width) || !whole(size.height) || !callbacks.copyImageBlockSet) return nullptr;
  if (model != kLXColorSpaceModelRGB && (model != kLXColorSpaceModelMonochrome || packed)) return nullptr;
  auto p = make<LXImageProvider>();
  p->size_ = size;
  p->type_ = type;
  p->space_ = space;
  p->callbacks_ = std::move(callbacks);
  const LXImageAlphaInfo alpha = alphaInfo(options, packed);
  p->info_ = alpha | layoutOf(type);
  // A skipped alpha takes up space too: RGB as Float16 with kLXImageProviderAlphaIsOne has 4
  // components, so a pixel has 4 * 16 / 8 = 8 bytes. bitsPerComponent reads type_, which must be
  // set by now.
  const size_t components = LXColorSpaceGetNumberOfComponents(space) + (alpha != kLXImageAlphaNone);
  p->pixelSize_ = packed ? 4 : components * p->bitsPerComponent() / 8;
  return p;
}

Ref<BWObject> LXImageProvider::property(std::string_view key) const { return properties_.get(key); }
void LXImageProvider::setProperty(std::string_view key, Any value) { properties_.set(key, std::move(value)); }

Ref<LXImageBlockSet> LXImageProviderCopyImageBlockSet(const Ref<LXImageProvider>& p, const LXRect& rect) {
  return LXImageProviderCopyImageBlockSetWithOptions(p, rect, nullptr);
}

Ref<LXImageBlockSet> LXImageProviderCopyImageBlockSetWithOptions(const Ref<LXImageProvider>& p, const LXRect& rect,
                                                                 const Ref<BWDictionary>& options) {
  const LXRect clipped = LXRectIntersection(LXRectIntegral(rect), {0, 0, p->size().width, p->size().height});
  return LXRectIsEmpty(clipped) ? nullptr : p->callbacks().copyImageBlockSet(*p, clipped, options);
}

Ref<LXImageBlock> LXImageBlockSetGetImageBlock(const Ref<LXImageBlockSet>& set, size_t index) { return (*set)[index]; }

Ref<Plexa> LXImageProviderCopyPlexa(const Ref<LXImageProvider>& p, const Ref<BWDictionary>& options) {
  return p && p->callbacks().copyPlexa ? p->callbacks().copyPlexa(*p, options) : nullptr;
}

Ref<LXImage> LXImageProviderCopySmaller(const Ref<LXImageProvider>& p, const LXImageSquares& squares) {
  return p && p->callbacks().copySmaller ? p->callbacks().copySmaller(*p, squares) : nullptr;
}

Ref<BWError> LXImageProviderGetError(const Ref<LXImageProvider>& p) {
  return p && p->callbacks().error ? p->callbacks().error() : nullptr;
}

namespace {

// Provides a rectangle of another provider's image.
struct Part {
  // Keeps the whole provider alive as long as the part can be asked for blocks.
  Ref<LXImageProvider> whole;
  LXRect rect;

  Ref<LXImageBlockSet> operator()(LXImageProvider&, const LXRect& wanted, const Ref<BWDictionary>& options) const {
    // For a part at (100, 50), a request at (10, 0) becomes (110, 50) in the whole image.
    const LXRect there = LXRectOffset(wanted, rect.x, rect.y);
    const auto set = LXImageProviderCopyImageBlockSetWithOptions(whole, there, options);
    if (!set) return nullptr;
    std::vector<Ref<LXImageBlock>> blocks;
    for (size_t i = 0; i < set->count(); i++) {
      const auto block = (*set)[i];
      // Blocks may reach beyond the request, so each is cut down to it.
      const LXRect kept = LXRectIntersection(block->rect(), there);
      if (LXRectIsEmpty(kept)) continue;
      // Skips what was cut off at the top and left. If a block at (96, 48) with 1024 bytes per row
      // and 4-byte pixels is kept from (110, 50), that is 2 * 1024 + 14 * 4 = 2104 bytes. The
      // distance between rows stays the same.
      const size_t offset = static_cast<size_t>(kept.y - block->rect().y) * block->bytesPerRow() +
                            static_cast<size_t>(kept.x - block->rect().x) * whole->pixelSize();
      // Keeps the original block, which owns the memory.
      blocks.push_back(make<LXImageBlock>(LXRectOffset(kept, -rect.x, -rect.y),
                                          block->data() ? block->data() + offset : nullptr, block->bytesPerRow(),
                                          [set] {}));
    }
    const LXRect covered = LXRectOffset(LXRectIntersection(set->rect(), there), -rect.x, -rect.y);
    return make<LXImageBlockSet>(covered, std::move(blocks));
  }
};

}  // namespace

// The rectangle isn't checked here: it must be whole, not empty and inside the image, as
// LXImageCreateWithImageInRect ensures. The callbacks for surfaces and smaller images are left out
// because they deal with the whole image, so a part answers nil to those requests.
Ref<LXImageProvider> LXImageProvider::part(const LXRect& rect) const {
  auto p = make<LXImageProvider>();
  p->size_ = {rect.width, rect.height};
  p->pixelSize_ = pixelSize_;
  p->type_ = type_;
  p->info_ = info_;
  p->space_ = space_;
  p->callbacks_.copyImageBlockSet = Part{const_cast<LXImageProvider*>(this), rect};
  // These may use things that the whole provider owns, which the block callback above keeps alive.
  p->callbacks_.headroom = callbacks_.headroom;
  p->callbacks_.error = callbacks_.error;
  return p;
}
