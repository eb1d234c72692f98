/*
 * Makes an image whose data provider hands out a surface's own memory. The surface's pixel format
 * is looked up in a table, whose entry supplies the sizes and bitmap info for the image
 * description; size, row length, opacity and colour space come from the surface. The provider's
 * two callbacks each hold a reference to the surface, and the surface stays locked from the moment
 * a pointer is given out until it is released.
 */
#include "Lattix/Image.h"
#include "Plexa/Plexa.h"

namespace {

// The code has a fifth char for the terminator of its literal; the comparison uses the first four.
struct View {
  char code[5];
  uint8_t bitsPerComponent, bitsPerPixel;
  bool gray;
  uint32_t info;  // the LXBitmapInfo, unless the surface is marked as opaque
};
constexpr uint32_t k16 = kLXBitmapByteOrder16Little, k32 = kLXBitmapByteOrder32Little,
                   kFloat = kLXBitmapFloatComponents;
// Every format with alpha is listed as premultiplied, so withoutAlpha() has just those two cases
// to handle.
constexpr View kViews[] = {
    {"\0\0\0\x18", 8, 24, false, 0},
    {"\0\0\0\x20", 8, 32, false, kLXImageAlphaPremultipliedFirst},
    {"BGRA", 8, 32, false, k32 | kLXImageAlphaPremultipliedFirst},
    {"RGBA", 8, 32, false, kLXImageAlphaPremultipliedLast},
    {"ABGR", 8, 32, false, k32 | kLXImageAlphaPremultipliedLast},
    {"RGhA", 16, 64, false, k16 | kFloat | kLXImageAlphaPremultipliedLast},
    {"RGfA", 32, 128, false, k32 | kFloat | kLXImageAlphaPremultipliedLast},
    {"l64r", 16, 64, false, k16 | kLXImageAlphaPremultipliedLast},
    {"c64r", 16, 64, false, k16 | kLXImageAlphaPremultipliedFirst},
    {"l48r", 16, 48, false, k16},
    {"vl3h", 16, 48, false, k16 | kFloat},
    {"vl3f", 32, 96, false, k32 | kFloat},
    {"L008", 8, 8, true, 0},
    {"L010", 16, 16, true, k16},
    {"L012", 16, 16, true, k16},
    {"L016", 16, 16, true, k16},
    {"L00h", 16, 16, true, k16 | kFloat},
    {"L00f", 32, 32, true, k32 | kFloat},
    {"LA08", 8, 16, true, kLXImageAlphaPremultipliedLast},
    {"LA16", 16, 32, true, k16 | kLXImageAlphaPremultipliedLast},
    {"LA0h", 16, 32, true, k16 | kFloat | kLXImageAlphaPremultipliedLast},
    {"LA0f", 32, 64, true, k32 | kFloat | kLXImageAlphaPremultipliedLast},
};

const View* viewFor(uint32_t format) {
  for (auto& view : kViews) {
    uint32_t code = 0;
    // The first char ends up in the highest byte: "BGRA" becomes 0x42475241. The cast keeps a
    // negative char from setting the bits above its own.
    for (int i = 0; i < 4; i++) code = code << 8 | static_cast<uint8_t>(view.code[i]);
    if (code == format) return &view;
  }
  return nullptr;
}

// Marks alpha as unused but keeps its position, byte order and float flag, so the colours are
// still found at the same offsets.
uint32_t withoutAlpha(uint32_t info) {
  switch (info & kLXBitmapAlphaInfoMask) {
    case kLXImageAlphaPremultipliedLast: return (info & ~kLXBitmapAlphaInfoMask) | kLXImageAlphaNoneSkipLast;
    case kLXImageAlphaPremultipliedFirst: return (info & ~kLXBitmapAlphaInfoMask) | kLXImageAlphaNoneSkipFirst;
    default: return info;
  }
}

}  // namespace

Ref<LXImage> LXImageCreateFromPlexa(const Ref<Plexa>& surface) {
  const View* view = viewFor(PlexaGetPixelFormat(surface));
  // The description has one base address and one row length, which can't express several planes.
  if (!view || PlexaGetPlaneCount(surface) > 1) return nullptr;
  LXImageDescription d;
  d.width = PlexaGetWidth(surface);
  d.height = PlexaGetHeight(surface);
  d.bitsPerComponent = view->bitsPerComponent;
  d.bitsPerPixel = view->bitsPerPixel;
  d.bytesPerRow = PlexaGetBytesPerRow(surface);
  d.bitmapInfo = PlexaCopyValue(surface, kPlexaAlphaIsOpaque)->boolValue() ? withoutAlpha(view->info) : view->info;
  d.colorSpace = LXColorSpaceCreateWithPropertyList(PlexaCopyValue(surface, kPlexaColorSpace));
  const auto model = view->gray ? kLXColorSpaceModelMonochrome : kLXColorSpaceModelRGB;
  // A colour space of another model would have the wrong number of components for these pixels, so
  // a device space of the right model replaces it.
  if (LXColorSpaceGetModel(d.colorSpace) != model)
    d.colorSpace = view->gray ? LXColorSpaceCreateDeviceGray() : LXColorSpaceCreateDeviceRGB();
  const auto bytes = LXDataProviderCreateDirect(
      d.height * d.bytesPerRow,
      {.getBytePointer = [surface]() -> const void* {
         if (PlexaLock(surface, kPlexaLockReadOnly) != kPlexaSuccess) return nullptr;
         const void* base = PlexaGetBaseAddress(surface);
         // No pointer is given out in this case, so the lock is ended here and not left to
         // releaseBytePointer.
         if (!base) PlexaUnlock(surface, kPlexaLockReadOnly);
         return base;
       },
       .releaseBytePointer = [surface](const void*) { PlexaUnlock(surface, kPlexaLockReadOnly); }});
  return LXImageCreate(d, bytes);
}
