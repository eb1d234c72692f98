// Pictures that are rendered into the memory from which they are read give what they give elsewhere.
#pragma once
#include "Velorin/VLFilterBuiltins.h"
#include "support/formats.h"

namespace own_memory {

using formats::Kind;
using formats::Memory;

inline Ref<VLImage> turned(const Ref<VLImage>& i, const LXAffineTransform& m) {
  return i->imageByApplyingTransform(m)->imageByCroppingToRect(i->extent());
}
inline const struct {
  const char* name;
  Ref<VLImage> (*of)(const Ref<VLImage>&);
} kRecipes[] = {
    {"as it is", [](const Ref<VLImage>& i) { return i; }},
    {"inverted", [](const Ref<VLImage>& i) { return i->imageByApplyingFilter("VLColorInvert"); }},
    {"mirrored", [](const Ref<VLImage>& i) { return turned(i, {-1, 0, 0, 1, i->extent().width, 0}); }},
    {"upside down", [](const Ref<VLImage>& i) { return turned(i, {1, 0, 0, -1, 0, i->extent().height}); }},
    {"moved", [](const Ref<VLImage>& i) { return turned(i, {1, 0, 0, 1, 5, -3}); }},
    {"a part moved",
     [](const Ref<VLImage>& i) {
       return i->imageByCroppingToRect({0, 0, 16, 12})->imageByApplyingTransform({1, 0, 0, 1, 6, 4});
     }},
    {"twirled",
     [](const Ref<VLImage>& i) {
       const double radius = i->extent().width / 2;
       return i
           ->imageByApplyingFilter("VLTwirlDistortion", {{"inputCenter", VLVector::vectorWithX(radius, radius / 2)},
                                                         {"inputRadius", radius}})
           ->imageByCroppingToRect(i->extent());
     }},
    {"blurred",
     [](const Ref<VLImage>& i) {
       return i->imageByClampingToExtent()
           ->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", 4}})
           ->imageByCroppingToRect(i->extent());
     }},
    {"sharpened",
     [](const Ref<VLImage>& i) {
       return i->imageByApplyingFilter("VLUnsharpMask", {{"inputRadius", 3}})->imageByCroppingToRect(i->extent());
     }},
};

inline Ref<VLImage> imageOver(const Memory& m, Kind kind, VL::PixelFormat format, size_t width) {
  if (kind != Kind::Bitmap || m.planes.empty()) return m.image();
  const formats::Plane& p = m.planes[0];
  return VLImage::imageWithBitmapData(BWData::withBytesNoCopy(p.base, p.rowBytes * p.height), p.rowBytes,
                                      {double(width), double(p.height)}, format);
}

using Names = std::vector<std::string_view>;

// Of all recipes, unless some are named.
inline bool expectSameInPlace(const Ref<VLContext>& context, Kind kind, VL::PixelFormat format, size_t width,
                              size_t height, const Names& names = {}) {
  for (const auto& recipe : kRecipes) {
    if (!names.empty() && std::find(names.begin(), names.end(), recipe.name) == names.end()) continue;
    SCOPED_TRACE(bwFormat("%d x %d, %s", width, height, recipe.name));
    Memory own(kind, format, width, height), source(kind, format, width, height), other(kind, format, width, height);
    const auto image = imageOver(own, kind, format, width), apart = imageOver(source, kind, format, width);
    if (!image || !own.destination()) return false;
    EXPECT_EQ(formats::render(context, recipe.of(apart), other.destination()), "");
    EXPECT_EQ(formats::render(context, recipe.of(image), own.destination()), "");
    // A picture in planes is stored in another way when it is read from them.
    formats::Samples{format}.expectSame(own.planes, other.planes, VL::format_is_ycc(format) ? 1 : 0);
  }
  return true;
}

}  // namespace own_memory
