// Rendering an image into its own memory must give the same pixels as rendering it into other memory.
#pragma once
#include "Velorin/VLFilterBuiltins.h"
#include "support/formats.h"

namespace own_memory {

using formats::Kind;
using formats::Memory;

// Renders the same recipe twice, once from an image into the memory that it reads and once into
// separate memory, and expects equal pixels. The recipes cover pixels that stay in place, that
// move, and that depend on their neighbours, since those could read what was already overwritten.
// Each runs on images made in two ways over the memory itself. This helper transforms an image and
// crops it to its former extent, so that moved pixels stay within the destination.
inline Ref<VLImage> turned(const Ref<VLImage>& i, const LXAffineTransform& m) {
  return i->imageByApplyingTransform(m)->imageByCroppingToRect(i->extent());
}
// The names select recipes in expectSameInPlace and appear in its failure messages.
inline const struct {
  const char* name;
  Ref<VLImage> (*of)(const Ref<VLImage>&);
} kRecipes[] = {
    {"as it is", [](const Ref<VLImage>& i) { return i; }},
    {"inverted", [](const Ref<VLImage>& i) { return i->imageByApplyingFilter("VLColorInvert"); }},
    {"inverted with a longer edge",
     [](const Ref<VLImage>& i) {
       // This rectangle spans x from 6 to 15 and y from 5 to 13.
       return i->imageByApplyingFilter("VLColorInvert")
           ->imageByClampingToRect({6, 5, 9, 8})
           ->imageByCroppingToRect(i->extent());
     }},
    {"mirrored", [](const Ref<VLImage>& i) { return turned(i, {-1, 0, 0, 1, i->extent().width, 0}); }},
    {"upside down", [](const Ref<VLImage>& i) { return turned(i, {1, 0, 0, -1, 0, i->extent().height}); }},
    {"moved", [](const Ref<VLImage>& i) { return turned(i, {1, 0, 0, 1, 5, -3}); }},
    {"a part moved",
     [](const Ref<VLImage>& i) {
       // The part moves to x from 6 to 22 and y from 4 to 16, so it overlaps its old place between
       // (6, 4) and (16, 12).
       return i->imageByCroppingToRect({0, 0, 16, 12})->imageByApplyingTransform({1, 0, 0, 1, 6, 4});
     }},
    {"twirled",
     [](const Ref<VLImage>& i) {
       // For an image 64 wide, the radius is 32 and the centre (32, 16). The circle then reaches
       // down to y = -16, outside the image, hence the crop.
       const double radius = i->extent().width / 2;
       return i
           ->imageByApplyingFilter("VLTwirlDistortion", {{"inputCenter", VLVector::vectorWithX(radius, radius / 2)},
                                                         {"inputRadius", radius}})
           ->imageByCroppingToRect(i->extent());
     }},
    {"blurred",
     [](const Ref<VLImage>& i) {
       // Clamping comes first, so that the blur finds colours beyond the edges. The crop then
       // restores the extent.
       return i->imageByClampingToExtent()
           ->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", 4}})
           ->imageByCroppingToRect(i->extent());
     }},
    {"sharpened",
     [](const Ref<VLImage>& i) {
       return i->imageByApplyingFilter("VLUnsharpMask", {{"inputRadius", 3}})->imageByCroppingToRect(i->extent());
     }},
};

// Returns an image over the memory itself, not over a copy. For a bitmap, it can be a part that begins at any byte.
struct Part {
  // The offset counts bytes from the start of the plane, not pixels.
  size_t width, height, first = 0;
};
// The memory must outlive the image, which doesn't copy it. The part only matters for bitmaps;
// other kinds show the whole memory.
inline Ref<VLImage> imageOver(const Memory& m, Kind kind, VL::PixelFormat format, const Part& part) {
  if (kind != Kind::Bitmap || m.planes.empty()) return m.image();
  const formats::Plane& p = m.planes[0];
  // The length shrinks by the offset, so the data still ends with the plane: 48 rows of 256 bytes
  // from byte 260 leave 12028. Rows remain 256 bytes apart.
  return VLImage::imageWithBitmapData(BWData::withBytesNoCopy(p.base + part.first, p.rowBytes * p.height - part.first),
                                      p.rowBytes, {double(part.width), double(part.height)}, format);
}
// Like `over`, but returns the image of an LXImage, which locks the memory while it is read.
inline Ref<VLImage> drawingOver(const Memory& m, Kind kind, VL::PixelFormat format, const Part& part) {
  if (m.planes.empty()) return nullptr;
  if (kind != Kind::Bitmap) return VLImage::imageWithLXImage(LXImageCreateFromPlexa(m.surface()));
  const formats::Plane& p = m.planes[0];
  // This bitmap only supplies the details of a matching image. The pixels come from the provider
  // below, which begins at the part's first byte.
  const auto pixels = make<VL::Bitmap>(p.base, part.width, part.height, p.rowBytes, format, nullptr);
  const auto like = pixels->create_LXImage();
  if (!like) return nullptr;
  const uint8_t* first = p.base + part.first;
  return VLImage::imageWithLXImage(LXImageCreate(
      like->details(),
      LXDataProviderCreateDirect(p.rowBytes * p.height - part.first, {.getBytePointer = [first] { return first; }})));
}
inline constexpr std::pair<const char*, Ref<VLImage> (*)(const Memory&, Kind, VL::PixelFormat, const Part&)>
    kSources[] = {{"itself", imageOver}, {"a drawing", drawingOver}};

using Names = std::vector<std::string_view>;

// Tests all recipes, or only the named ones.
inline bool expectSameInPlace(const Ref<VLContext>& context, Kind kind, VL::PixelFormat format, size_t width,
                              size_t height, const Names& names = {}, std::optional<Part> part = {}) {
  int count = 0;
  for (const auto& [sourceName, over] : kSources)
    for (const auto& recipe : kRecipes) {
      // A name that matches no recipe is ignored. If none match, nothing runs and the result is
      // false.
      if (!names.empty() && std::find(names.begin(), names.end(), recipe.name) == names.end()) continue;
      SCOPED_TRACE(bwFormat("%d x %d as %s, %s", width, height, sourceName, recipe.name));
      // The image under test reads and writes the first memory. The expected pixels go from the
      // second to the third, so the comparison relies on the first two starting out equal.
      Memory own(kind, format, width, height), source(kind, format, width, height), other(kind, format, width, height);
      const Part shown = part.value_or(Part{width, height});
      const auto image = over(own, kind, format, shown), apart = over(source, kind, format, shown);
      // Combinations that have no image or no destination are skipped and not counted.
      if (!image || !own.destination()) continue;
      EXPECT_EQ(formats::render(context, recipe.of(apart), other.destination()), "");
      EXPECT_EQ(formats::render(context, recipe.of(image), own.destination()), "");
      // Y'CbCr planes are written in another way if the image is read from them, so rounding differs.
      formats::Samples{format}.expectSame(own.planes, other.planes, VL::format_is_ycc(format) ? 1 : 0);
      ++count;
    }
  // False means that nothing was compared, not that pixels differed. Differences are reported as
  // test failures.
  return count > 0;
}

}  // namespace own_memory
