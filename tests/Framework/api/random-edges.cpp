// Rules for images whose edges lie between pixels. Random recipes rotate, resize, crop, clamp and composite them. There
// is no reference for what these look like, but the rules hold for all.
#include <gtest/gtest.h>

#include <map>
#include <set>

#include "Velorin/Velorin.h"
#include "core/settings.h"
#include "support/dice.h"
#include "support/pixels.h"
#include "support/renderers.h"
#include "support/scene-around.h"

namespace {

// Turns seeds into random images and checks relations between two renders of them, since no
// expected picture exists. Cook rolls one sequence of dice to choose a source, then steps that
// change it, and returns a Recipe with the image, a matching background, its finite content and a
// description for failures. Tests pass images through shown(), which gives 8-bit sRGB pixels, and
// compare them with expectSame(), often a whole region against parts of it. The recipe must be
// drawn before the region and its parts, because they continue the same dice and depend on its
// content. Later tests build fixed scenes by hand, each with a rule about one kind of edge.
Ref<LXColorSpace> sRGB() { return LXColorSpaceCreateWithName(kLXColorSpaceSRGB); }

// Cook::step() changes a copy of this, and Cook::recipe() keeps the copy only if it is still
// usable. Filters that change colours must be applied to image and background alike, which both()
// does, or the two no longer match.
struct Recipe {
  Ref<VLImage> image;
  Ref<VLImage> background;  // infinite, with the image's colours
  std::string description;
  // For a finite image this equals its extent. For an infinite one it follows the last finite part
  // through transforms, so that region() has something to aim at.
  LXRect content;  // the part of the image that isn't repeated edge pixels
};

// How a source image is stored. The result doesn't depend on it.
struct Storage {
  VLFormat format = kVLFormatRGBA8;
  // `straight` stores colours that aren't multiplied by alpha. `saysOpaque` has an effect only if
  // the pixels are in fact opaque, see stored().
  bool straight = false, saysOpaque = false, fromProvider = false, intermediate = false;
};

class Cook {
 public:
  // With `flat`, a source has a single visible colour, so its infinite background matches it
  // wherever it is moved or resized. Without it, most sources get gradients or patterns, which
  // reveal pixels that are read from the wrong place.
  explicit Cook(uint32_t seed, bool flat = true) : dice_(seed), flat_(flat) {}

  // Chooses a format with all four channels.
  Storage storage() {
    // These formats keep all of red, green, blue and alpha, so swapping one for another changes
    // neither the colours nor the shapes that picture() can choose.
    static constexpr VLFormat kFormats[] = {kVLFormatRGBA8, kVLFormatBGRA8, kVLFormatRGBA16, kVLFormatRGBAf};
    return {kFormats[dice_.between(0, 3)], dice_.oneIn(2), dice_.oneIn(2), dice_.oneIn(4), dice_.oneIn(4)};
  }
  Storage anyStorage() {
    static constexpr VLFormat kFewer[] = {kVLFormatL8, kVLFormatLA8, kVLFormatR8, kVLFormatRG8, kVLFormatLh};
    // The complete storage is drawn first and only its format is replaced. One in four gets a
    // format that lacks some of the channels.
    Storage all = storage();
    if (dice_.oneIn(4)) all.format = kFewer[dice_.between(0, 4)];
    return all;
  }

  Recipe recipe(const Storage& storage, int steps) {
    Recipe r = source(storage);
    // A step that finds nothing to do, or whose result is thrown away, still counts. A recipe may
    // therefore have fewer visible steps than were asked for.
    for (; steps > 0; --steps) {
      Recipe next = r;
      step(next);
      // A crop or a strong reduction can leave nothing to look at. `continue` drops the copy, and
      // the next step starts again from the last usable recipe.
      if (!next.image || LXRectIsEmpty(next.image->extent())) continue;
      // The real extent replaces the estimate that transform() made. An infinite image keeps the
      // estimate, because its extent says nothing about where the content is.
      if (!LXRectIsInfinite(next.image->extent())) next.content = next.image->extent();
      // Skips images far from the origin, where floats are less precise than a thousandth of a pixel. This would show
      // in downscaling and nearest sampling.
      if (std::max(std::fabs(next.content.x), std::fabs(next.content.y)) > 16000) continue;
      r = std::move(next);
    }
    return r;
  }
  Recipe recipe() {
    // Drawn in a statement of its own, since the order in which function arguments are evaluated
    // isn't fixed. Otherwise a seed could mean different recipes with different compilers.
    const Storage chosen = anyStorage();
    return recipe(chosen, dice_.between(1, 5));
  }

  // Returns the region to render: the image with a margin, or one end of a large image.
  LXRect region(const LXRect& content) {
    // Returns the start and length of one side, at most 120 pixels. Content from 10 with size 40
    // shows 48 pixels. If `around` is 3, they begin either at 10 - 3 = 7 or at 10 + 40 + 3 - 48 =
    // 5. With a size of 1000, the two choices show opposite ends.
    const auto side = [&](double from, double size) {
      const double shown = std::min(size + 8, 120.0), around = dice_.between(0, 4);
      return std::pair(dice_.oneIn(2) ? from - around : from + size + around - shown, shown);
    };
    const auto [x, width] = side(content.x, content.width);
    const auto [y, height] = side(content.y, content.height);
    return {x, y, width, height};
  }
  LXRect part(const LXRect& whole) {
    // A third of the widths are a single pixel. The offset is whole and at most the remaining
    // width, so the part stays inside `whole` and its pixels coincide with pixels of the whole
    // render.
    const int width = dice_.oneIn(3) ? 1 : dice_.between(1, int(whole.width));
    const int height = dice_.oneIn(3) ? 1 : dice_.between(1, int(whole.height));
    return {whole.x + dice_.between(0, int(whole.width) - width),
            whole.y + dice_.between(0, int(whole.height) - height), double(width), double(height)};
  }

 private:
  // The order matters: picture() picks a shape by masking the bits of its number.
  enum class Shape { Full, Disc, Cut };

  // Draws whole hundredths: number(-3, 3) rolls an integer from -300 to 300 and divides it by 100.
  double number(int least, int most) { return dice_.between(least * 100, most * 100) / 100.0; }

  // One side in six is a single pixel, where both edges fall into the same column or row.
  int side() { return dice_.oneIn(6) ? 1 : dice_.between(2, 40); }

  Recipe source(const Storage& storage) {
    // One source in six comes from a generator and ignores the storage.
    Recipe r = dice_.oneIn(6) ? generated() : picture(storage);
    r.content = r.image->extent();
    return r;
  }

  // Returns a bitmap image. Its transparent pixels, and those outside its crop, have another colour, which must never
  // show.
  Recipe picture(const Storage& storage) {
    const bool hasAlpha = VL::format_has_alpha(static_cast<VL::PixelFormat>(storage.format));
    const int width = side(), height = side();
    // Without alpha the mask is 2, which turns Disc (1) into Full (0) and leaves Full and Cut (2)
    // as they are. A disc needs transparent pixels around it, which such a format can't store.
    const auto shape = Shape(dice_.between(0, 2) & (hasAlpha ? 3 : 2));
    // A cut picture is stored with one more pixel on each side. They have the foreign colour, and
    // the crop below has to hide them.
    const int rim = shape == Shape::Cut;  // removed by the crop
    const auto make = [&](Shape s) {
      const auto color = [&](size_t x, size_t y) {
        // The centre of the pixel, measured from the corner of the visible picture. With a rim,
        // column 0 is at -0.5 and therefore outside, and column 1 is at 0.5.
        const double px = double(x) + 0.5 - rim, py = double(y) + 0.5 - rim;
        // The lower limit of 0.6 keeps tiny discs from vanishing. In a picture of 1 by 2 pixels,
        // both centres are 0.5 away from the middle, while 1 / 2.3 is only 0.43.
        const bool disc =
            std::hypot(px - width / 2.0, py - height / 2.0) < std::max(std::min(width, height) / 2.3, 0.6);
        // Tells whether a pixel shows the picture's own colour. Full pictures have it in the rim
        // as well, which suits the background.
        const bool own = s == Shape::Full || (s == Shape::Disc ? disc : px > 0 && px < width && py > 0 && py < height);
        const double slope = flat_ ? 0 : 20 * (x % 3) + px;  // steep, so that light and sRGB interpolate differently
        // The foreign colour is transparent around a disc but opaque around a cut picture, where
        // only the crop keeps it out of sight. The slope stays below 81, so red and green remain
        // between 0 and 255.
        return own ? RGBA{200 - slope, 120 + slope, 60, 255.0} : RGBA{10, 250, 5, s == Shape::Disc ? 0 : 255.0};
      };
      return stored(size_t(width + 2 * rim), size_t(height + 2 * rim), storage, s != Shape::Disc, color);
    };
    static constexpr const char* kShapes[] = {"full", "disc", "cut"};
    Ref<VLImage> image = make(shape);
    if (storage.intermediate) image = image->imageByInsertingIntermediate();
    // The crop starts at (1, 1), just inside the rim. The background is made with the same rim and
    // without the crop, so its gradient has the same colours at the same coordinates.
    return {shape == Shape::Cut ? image->imageByCroppingToRect({1, 1, double(width), double(height)}) : image,
            make(Shape::Full)->imageByClampingToExtent(),
            bwFormat("%s(%d %d %s%s%s%s%s)", kShapes[int(shape)], width, height,
                     VL::name_for_format(static_cast<VL::PixelFormat>(storage.format)),
                     storage.straight ? " straight" : "", storage.saysOpaque ? " opaque" : "",
                     storage.fromProvider ? " provided" : "", storage.intermediate ? " kept" : "")};
  }

  // Returns a part of a generator's image, whose edges lie between pixels.
  Recipe generated() {
    // When flat, both colours of a gradient or checkerboard are equal, and the uncropped output
    // serves as a background of one colour.
    const auto color = VLColor::colorWithRed(0.8, 0.5, 0.2),
               other = flat_ ? color : VLColor::colorWithRed(0.3, 0.6, 0.1);
    const LXRect piece{number(-3, 3), number(-3, 3), number(1, 40), number(1, 40)};
    static constexpr const char* kNames[] = {"VLCheckerboardGenerator", "VLLinearGradient",
                                             "VLRoundedRectangleGenerator"};
    const char* name = kNames[dice_.between(0, 2)];
    const Ref<BWDictionary> inputs = {{"inputColor0", color}, {"inputColor1", other}};
    // Comparing pointers is enough here, because `name` was taken from this very array.
    if (name == kNames[0]) {
      inputs->set("inputWidth", number(3, 20));
      inputs->set("inputSharpness", 0.5);
    } else if (name == kNames[1]) {
      inputs->set("inputPoint1", VLVector::vectorWithX(number(5, 40), number(0, 40)));
    } else {
      // This generator draws a finite shape by itself, so there is no larger output to use as the
      // background. The shape has one colour, and a plain image of that colour takes its place.
      return {VLFilter::filterWithName(name, {{"inputExtent", VLVector::vectorWithLXRect(piece)},
                                              {"inputRadius", number(0, 9)},
                                              {"inputColor", color}})
                  ->outputImage(),
              VLImage::imageWithColor(color),
              bwFormat("%s(%g %g %g %g)", name, piece.x, piece.y, piece.width, piece.height)};
    }
    const auto all = VLFilter::filterWithName(name, inputs)->outputImage();
    return {all->imageByCroppingToRect(piece), all,
            bwFormat("%s(%g %g %g %g)", name, piece.x, piece.y, piece.width, piece.height)};
  }

  static Ref<VLImage> stored(size_t width, size_t height, const Storage& how, bool opaque,
                             const std::function<RGBA(size_t, size_t)>& color) {
    // For each stored channel, the index of its value in RGBA. BGRA8 begins with blue, which is
    // index 2, and LA8 stores red and alpha. Formats that aren't listed store the four values in
    // their usual order.
    static const std::map<VLFormat, std::vector<size_t>> kChannels = {{kVLFormatBGRA8, {2, 1, 0, 3}},
                                                                      {kVLFormatL8, {0}},
                                                                      {kVLFormatLA8, {0, 3}},
                                                                      {kVLFormatR8, {0}},
                                                                      {kVLFormatLh, {0}},
                                                                      {kVLFormatRG8, {0, 1}}};
    const auto known = kChannels.find(how.format);
    const std::vector<size_t> channels = known == kChannels.end() ? std::vector<size_t>{0, 1, 2, 3} : known->second;
    Pixels p(width, height, how.format);
    for (size_t y = 0; y < height; ++y)
      for (size_t x = 0; x < width; ++x) {
        // Rows in memory begin at the top, while `color` counts from the bottom. With a height of
        // 4, row 0 asks for y = 3.
        const RGBA c = color(x, height - 1 - y);
        for (size_t i = 0; i < channels.size(); ++i) {
          // Alpha is either 0 or 255 here, so premultiplying only means clearing transparent
          // pixels. Straight storage keeps their foreign colour: green stays 250 / 255 with alpha
          // 0, and must not leak into neighbours when it is interpolated.
          const double v = (c[3] > 0 || how.straight ? c[channels[i]] : 0) / 255;
          // Counts channels, not bytes. In LA8, the alpha of column 5 is at 2 * 5 + 1 = 11.
          const size_t at = channels.size() * x + i;
          if (how.format == kVLFormatRGBAf)
            p.row<float>(y)[at] = float(v);
          else if (how.format == kVLFormatLh)
            p.row<_Float16>(y)[at] = _Float16(v);
          else if (how.format == kVLFormatRGBA16)
            p.row<uint16_t>(y)[at] = uint16_t(std::lround(v * 65535));
          else
            p.row<uint8_t>(y)[at] = uint8_t(std::lround(v * 255));
        }
      }
    // The promise of full alpha is made only for pixels that keep it. On a disc it would be a lie,
    // and the result could then depend on the storage.
    const Ref<BWDictionary> options = {{kVLImageAlphaOne, opaque && how.saysOpaque},
                                       {kVLImagePremultiplied, !how.straight}};
    if (!how.fromProvider) {
      options->set(kVLImageColorSpace, sRGB());
      return p.image(options);
    }
    options->set(kVLImageProviderTileSize, 16);
    // The closure holds its own copy of the pixels, because the image may ask for them after this
    // function has returned. The length of a row with one pixel gives the bytes per pixel.
    const auto provide = [p, bytes = VL::format_bytes_per_row(static_cast<VL::PixelFormat>(how.format), 1)](
                             void* memory, size_t rowBytes, size_t x, size_t y, size_t w, size_t h) {
      // Copies row by row, because the requested tile and the stored picture have different row
      // lengths. The tile may begin at any column and row.
      for (size_t row = 0; row < h; ++row)
        std::memcpy(static_cast<uint8_t*>(memory) + row * rowBytes, p.bytes.data() + (y + row) * p.rowBytes + x * bytes,
                    w * bytes);
    };
    return VLImage::withImageProvider(provide, width, height, how.format, sRGB(), options);
  }

  void step(Recipe& r) {
    // Describes the image before the step. Cases that need a finite size return early for infinite
    // images and leave the recipe unchanged.
    const LXRect e = r.image->extent();
    const bool endless = LXRectIsInfinite(e);
    switch (dice_.between(0, 21)) {
      case 0: return transform(r, LXAffineTransformMakeRotation(number(-3, 3)));
      case 1: {
        // Enlarges up to 8 times or reduces down to a sixth. In half of the cases the height gets
        // up to twice the scale of the width.
        const double s = dice_.oneIn(2) ? number(1, 8) : 1 / number(1, 6);
        return transform(r, {s, 0, 0, dice_.oneIn(2) ? s : s * number(1, 2), number(-3, 3), number(-3, 3)});
      }
      case 2: return transform(r, {1, 0, 0, 1, number(-3, 3), number(-3, 3)});
      case 3: return transform(r, {number(0, 2) + 0.1, number(-1, 1), number(-1, 1), number(0, 2) + 0.1, 0, 0});
      case 4:
      case 5:
        // One in three times, crops three times in a row, so that several edges can fall into the
        // same pixel.
        for (int n = dice_.oneIn(3) ? 3 : 1; n > 0 && r.image; --n) crop(r);
        return;
      case 6:
        if (endless) return;
        r.image = r.image->imageByClampingToExtent();
        r.description += ".clamp";
        return;
      case 7:
        r.image = r.image->imageByInsertingIntermediate();
        r.description += ".store";
        return;
      case 8: return both(r, "VLExposureAdjust", "inputEV", number(-1, 0));
      case 9: return both(r, "VLVibrance", "inputAmount", number(-1, 1));
      case 10: return both(r, "VLPhotoEffectFade", nullptr, 0);
      case 11: {
        if (endless) return;
        const double s = number(0, 2) + 0.2;
        const char* name = dice_.oneIn(2) ? "VLLanczosScaleTransform" : "VLBicubicScaleTransform";
        r.image = r.image->imageByApplyingFilter(name, {{"inputScale", s}});
        r.description += bwFormat(".%s(%g)", name, s);
        return;
      }
      case 12: {  // two halves, side by side
        if (endless) return;
        // The seam is at a whole column, so both crops end exactly between pixels and must join
        // without a line. An image from 0.5 to 9.5 is divided at 5: the left crop runs from -1.5
        // to 5, the right one from 5 to 18. Their outer edges lie beyond the image and cut
        // nothing.
        const double at = std::floor(e.x + e.width / 2);
        const LXRect left{e.x - 2, e.y - 2, at - e.x + 2, e.height + 4}, right{at, e.y - 2, e.width + 4, e.height + 4};
        r.image =
            r.image->imageByCroppingToRect(left)->imageByCompositingOverImage(r.image->imageByCroppingToRect(right));
        r.description += bwFormat(".stitch(%g)", at);
        return;
      }
      case 13: {  // mirrored, or turned by a quarter
        // The last of these swaps x and y. Such transforms keep edges parallel to the axes, and
        // the random shift moves them between pixels.
        static constexpr std::array<int, 4> kWays[] = {{-1, 0, 0, 1}, {1, 0, 0, -1}, {0, 1, -1, 0}, {0, 1, 1, 0}};
        const auto [a, b, c, d] = kWays[dice_.between(0, 3)];
        return transform(r, {double(a), double(b), double(c), double(d), number(-3, 3), number(-3, 3)});
      }
      case 14:
        // Moves up to about 15000 pixels away. recipe() keeps one such move from near the origin,
        // but drops a second one in the same direction because it passes 16000.
        return transform(r, {1, 0, 0, 1, 1000 * number(-15, 15) + number(0, 1), dice_.between(-15, 15) * 1000.0});
      case 15: {  // clamped to a rectangle between pixels
        if (endless || std::min(e.width, e.height) < 3) return;
        // The rectangle stays inside the image, since it starts at most 1 later and is at least 1
        // shorter. As the sides are 3 or longer, at least 1 pixel remains.
        const LXRect to{e.x + number(0, 1), e.y + number(0, 1), e.width - number(1, 2), e.height - number(1, 2)};
        r.image = r.image->imageByClampingToRect(to);
        r.description += bwFormat(".clamp(%g %g %g %g)", to.x, to.y, to.width, to.height);
        return;
      }
      case 16: {
        r.image = r.image->imageBySamplingNearest();
        r.description += ".nearest";
        return;
      }
      case 17: {  // composited with a resized copy of itself
        const double s = number(0, 2) + 0.2, x = number(-9, 9), y = number(-9, 9);
        // The terms with 1 - s keep the corner of the content in place while resizing, so that the
        // copies overlap. With s = 2 and a corner at 10, the result is 20 - 10 = 10. Then x and y
        // shift the copy by up to 9 pixels.
        const auto other =
            r.image->imageByApplyingTransform({s, 0, 0, s, x + r.content.x * (1 - s), y + r.content.y * (1 - s)});
        const bool above = dice_.oneIn(2);
        if (endless && above) return;
        r.image = above ? r.image->imageByCompositingOverImage(other) : other->imageByCompositingOverImage(r.image);
        r.description += bwFormat(".%s(%g %g %g)", above ? "over" : "under", s, x, y);
        return;
      }
      case 18: {  // blended with a moved copy, through a resized copy as the mask
        if (endless) return;
        const double s = number(0, 3) + 0.2, x = number(-5, 5);
        const auto moved = r.image->imageByApplyingTransform({1, 0, 0, 1, x, 0.5});
        // Resized around the image's lower left corner. Below a scale of 1 the mask ends within
        // the image, and above it extends past it.
        const auto mask = r.image->imageByApplyingTransform({s, 0, 0, s, e.x * (1 - s), e.y * (1 - s)});
        r.image = r.image->imageByApplyingFilter("VLBlendWithAlphaMask",
                                                 {{"inputBackgroundImage", moved}, {"inputMaskImage", mask}});
        r.description += bwFormat(".mask(%g %g)", s, x);
        return;
      }
      case 19:
      case 20: {
        if (endless) return;
        // Moves a corner right and up by as much as a quarter of the size. Left corners stay left
        // of the right ones and lower corners below the upper ones, so the shape can't fold over.
        const auto corner = [&](double x, double y) {
          return VLVector::vectorWithX(x + e.width * number(0, 1) / 4, y + e.height * number(0, 1) / 4);
        };
        r.description += bwFormat(".perspective(%g %g)", e.width, e.height);
        r.image = r.image->imageByApplyingFilter("VLPerspectiveTransform",
                                                 {{"inputBottomLeft", corner(e.x, e.y)},
                                                  {"inputBottomRight", corner(LXRectGetMaxX(e), e.y)},
                                                  {"inputTopLeft", corner(e.x, LXRectGetMaxY(e))},
                                                  {"inputTopRight", corner(LXRectGetMaxX(e), LXRectGetMaxY(e))}});
        return;
      }
      default: {
        if (endless) return;
        const auto center = VLVector::vectorWithX(e.x + e.width / 2, e.y + e.height / 2);
        r.image = r.image->imageByApplyingFilter(
            "VLTwirlDistortion", {{"inputCenter", center}, {"inputRadius", e.width}, {"inputAngle", number(0, 2)}});
        r.description += ".twirl";
      }
    }
  }

  void crop(Recipe& r) {
    // An infinite image has no edges to measure from, so the crop is placed relative to its
    // content and makes the image finite again.
    const LXRect e = r.image->extent(), from = LXRectIsInfinite(e) ? r.content : e;
    // A third of the sides lie up to 3 pixels outside, where the crop cuts nothing. Two ninths lie
    // exactly on the edge, and the others cut off up to 2 pixels.
    const auto side = [&] { return dice_.oneIn(3) ? -number(0, 3) : dice_.oneIn(3) ? 0 : number(0, 2); };
    const double left = side(), right = side(), low = side(), high = side();
    LXRect to{from.x + left, from.y + low, from.width - left - right, from.height - low - high};
    // Half of the crops are rounded to whole pixels, so that both sharp and partly covered edges
    // occur.
    if (dice_.oneIn(2)) to = LXRectIntegral(to);
    // Small images may have nothing left. The recipe then stays as it was, without an entry in the
    // description.
    if (to.width <= 0 || to.height <= 0) return;
    r.image = r.image->imageByCroppingToRect(to);
    r.description += bwFormat(".crop(%g %g %g %g)", to.x, to.y, to.width, to.height);
  }
  static void transform(Recipe& r, const LXAffineTransform& m) {
    r.image = r.image->imageByApplyingTransform(m);
    // recipe() overwrites this with the extent if the image is finite. For infinite images, this
    // is the only place where a move or resize reaches the content.
    r.content = LXRectIntegral(LXRectApplyAffineTransform(r.content, m));
    r.description += bwFormat(".transform(%g %g %g %g %g %g)", m.a, m.b, m.c, m.d, m.tx, m.ty);
  }
  static void both(Recipe& r, const char* filter, const char* key, double value) {
    // Without a key the filter gets no dictionary and uses its default values.
    const Ref<BWDictionary> inputs = key ? BWDictionary::of({{key, value}}) : nullptr;
    r.image = r.image->imageByApplyingFilter(filter, inputs);
    r.background = r.background->imageByApplyingFilter(filter, inputs);
    r.description += key ? bwFormat(".%s(%g)", filter, value) : bwFormat(".%s", filter);
  }

  // Each choice advances the same sequence. Adding, removing or reordering a roll changes the
  // recipes of existing seeds.
  Dice dice_;
  const bool flat_;
};

Pixels shown(const Ref<VLContext>& context, const Ref<VLImage>& image, const LXRect& rect) {
  // The conversion drops fractions, so a width of 18.5 gives 18 columns. The position of the
  // rectangle is passed on unrounded.
  Pixels p(size_t(rect.width), size_t(rect.height), kVLFormatRGBA8);
  std::ranges::fill(p.bytes, 0);  // renders needn't write outside the image's extent
  return p.render(context, image, {rect.x, rect.y}, sRGB());
}

// Expects `got` to equal the part of `want` that begins at this column and row. Channels may differ by `steps` of 255.
void expectSame(const Pixels& got, const Pixels& want, size_t column, size_t row, int steps, const std::string& what) {
  // `most` starts at the tolerance, so `worst` describes only a pixel that exceeds it, and in the
  // end the one that is furthest off.
  int count = 0, most = steps;
  std::string worst;
  for (size_t y = 0; y < got.height; ++y)
    for (size_t x = 0; x < got.width; ++x) {
      // The size of `got` sets the loops, so `want` must cover that size from the given column and
      // row on. Rows count from the top.
      const uint8_t *p = got.at<uint8_t>(x, y), *q = want.at<uint8_t>(x + column, y + row);
      int apart = 0;
      for (size_t c = 0; c < 4; ++c) apart = std::max(apart, std::abs(p[c] - q[c]));
      count += apart > steps;
      if (apart <= most) continue;
      most = apart;
      worst = bwFormat("column %d, row %d is %d %d %d %d, not %d %d %d %d", x, y, p[0], p[1], p[2], p[3], q[0], q[1],
                       q[2], q[3]);
    }
  // Reports once for each comparison, with the number of wrong pixels and the worst of them,
  // instead of once for each pixel.
  EXPECT_EQ(count, 0) << what << ": " << worst;
}

// The device gets few, because it compiles a program for nearly each recipe.
auto recipes(bool software, uint32_t many = 400) { return seeds(software ? many : 6); }

using RandomEdges = OnBothRenderers;
VL_ON_BOTH_RENDERERS(RandomEdges);

// An image over an infinite background of its own colours must look like the background alone.
// Edges that are too dark, or that let the foreign colour of hidden pixels through, would show as
// lines. This needs a flat Cook, because a gradient would no longer match after a resize.
TEST_P(RandomEdges, AreInvisibleOnABackgroundOfTheirColor) {
  for (const char* setting : {"", "VL_DISABLE_MERGING", "VL_GRAPH_FORCE_CROP"}) {
    // The override needs the name of a setting even in the plain run, which therefore sets
    // VL_DISABLE_MERGING to "0". It is created before the context and lasts through the renders.
    const VL::SettingOverride changed(*setting ? setting : "VL_DISABLE_MERGING", *setting ? "1" : "0");
    // Contexts cache intermediates. A shared one could return pixels that were made under the
    // previous setting.
    const auto own = newContext();
    for (const uint32_t seed : recipes(GetParam(), *setting ? 200 : 400)) {
      Cook cook(seed);
      const Recipe r = cook.recipe();
      const LXRect rect = cook.region(r.content);
      expectSame(shown(own, r.image->imageByCompositingOverImage(r.background), rect), shown(own, r.background, rect),
                 0, 0, 1, bwFormat("seed %d: %s %s", seed, r.description, setting));
    }
  }
}

void expectSameInParts(const Ref<VLContext>& context, uint32_t seed, Cook& cook, const Recipe& r) {
  const LXRect rect = cook.region(r.content);
  const Pixels whole = shown(context, r.image, rect);
  for (int n = 0; n < 4; ++n) {
    const LXRect part = cook.part(rect);
    // Rectangles count from the bottom but rows from the top, so the row is the distance between
    // the upper edges. In a region from 0 to 48, a part from 10 to 15 begins at row 48 - 15 = 33.
    expectSame(shown(context, r.image, part), whole, size_t(part.x - rect.x),
               size_t(LXRectGetMaxY(rect) - LXRectGetMaxY(part)), 1,
               bwFormat("seed %d: %s [%g %g %g %g]", seed, r.description, part.x, part.y, part.width, part.height));
  }
}

void expectSameInParts(const Ref<VLContext>& context, uint32_t seed) {
  // Gradients are needed here. In a flat picture, a part that reads its pixels from a slightly
  // wrong position would look the same.
  Cook cook(seed, false);
  const Recipe r = cook.recipe();
  expectSameInParts(context, seed, cook, r);
}

TEST_P(RandomEdges, LookTheSameWhenRenderedInParts) {
  for (const uint32_t seed : recipes(GetParam())) expectSameInParts(context, seed);
  // Rare cases that only long searches found: a layer beside a crop, clamps that end between pixels or were cropped
  // before two transforms, crops of crops, and parts that show only one of two images.
  for (const uint32_t seed : {753052, 502135, 600300, 37203, 86714, 42922}) expectSameInParts(context, seed);
}

// Where only one layer shows, the conversions to the blend's colour space and back cancel out. The pixels must still be
// resampled as part of the blend.
TEST_P(RandomEdges, OfBlendsInAColorSpaceLookTheSameInParts) {
  const auto turn = LXAffineTransformMakeRotation(0.5);
  for (const uint32_t seed : recipes(GetParam(), 200)) {
    // The inverted seed gives the second image a sequence of its own. Only `cook` goes on to
    // choose the region and the parts.
    Cook cook(seed, false), another(~seed, false);
    const Recipe fore = cook.recipe(), back = another.recipe();
    const auto both = VLBlendKernel::sourceOver()->applyWithForeground(fore.image, back.image, sRGB());
    const LXRect content = LXRectApplyAffineTransform(LXRectUnion(fore.content, back.content), turn);
    // The background is null because expectSameInParts() doesn't use it. The content is the box
    // around both turned images, as the blend can show either of them.
    expectSameInParts(context, seed, cook,
                      {both->imageByApplyingTransform(turn), nullptr, fore.description + " over " + back.description,
                       LXRectIntegral(content)});
  }
}

// The clamp covers nearly the whole enlarged image, but must not be skipped, because it makes the image infinite.
TEST_P(RandomEdges, DontReappearWhenAClampedImageIsTransformed) {
  Pixels white(12, 8, kVLFormatRGBA8);
  std::ranges::fill(white.bytes, 255);
  // After enlarging, the crop reaches from 19.55 to 57.97 across and from 12.14 to 26.41 upwards.
  // The clamp's rectangle differs from this by less than a pixel on each side, which makes it look
  // superfluous.
  const auto endless = white.image({{kVLImageColorSpace, sRGB()}})
                           ->imageByCroppingToRect({2.85, 1.77, 5.6, 2.08})
                           ->imageByApplyingTransform({6.86, 0, 0, 6.86, 0, 0})
                           ->imageByClampingToRect({19.6, 12.8, 38.1, 13.9});
  const auto twice = endless->imageByApplyingTransform({0.62, 0, 0, 0.62, 1.48, 2.91})
                         ->imageByApplyingTransform({1, 0, 0, 1, 1.78, -0.54});
  // White edge pixels that repeat forever look alike after a resize and a move. The transformed
  // image can therefore be compared with the original in the same place.
  expectSame(shown(context, twice, {-20, -20, 80, 60}), shown(context, endless, {-20, -20, 80, 60}), 0, 0, 1, "");
}

// Rotations that cancel out return the original image. Only its extent grows.
TEST_P(RandomEdges, AreRestoredWhenRotationsCancelOut) {
  for (const uint32_t seed : recipes(GetParam(), 200)) {
    Cook cook(seed, false);
    const Recipe r = cook.recipe();
    auto back = r.image;
    // The angles add up to 0, but each rotation alone would soften the pixels. A match within one
    // step shows that the image is resampled with the combined transform.
    for (const double angle : {0.2, -0.5, 0.3})
      back = back->imageByApplyingTransform(LXAffineTransformMakeRotation(angle));
    // Each rotation encloses the previous extent in a larger box. The crop removes what was added.
    back = back->imageByCroppingToRect(LXRectIntegral(r.image->extent()));
    const std::string what = bwFormat("seed %d: %s", seed, r.description);
    const LXRect rect = cook.region(r.content);
    expectSame(shown(context, back, rect), shown(context, r.image, rect), 0, 0, 1, what);
  }
}

// A part may show both images or only one. In either case the blend is resampled, not each image.
TEST_P(RandomEdges, OfBlendsLookTheSameInParts) {
  for (const uint32_t seed : recipes(GetParam(), 100)) {
    Dice dice(seed);
    // No steps are taken, so these are bare sources. Default storage and separate seeds keep the
    // two layers independent.
    const Recipe over = Cook(seed, false).recipe({}, 0), under = Cook(seed + 1000000, false).recipe({}, 0);
    const char* mode = dice.oneIn(2) ? "VLSoftLightBlendMode" : "VLLinearDodgeBlendMode";
    const auto blend = over.image->imageByApplyingFilter(mode, {{"inputBackgroundImage", under.image}});
    const double scale = dice.between(60, 200) / 100.0, shift = dice.between(1, 99) / 100.0;
    // Turns slightly, scales by 0.6 to 2 and shifts by a fraction of a pixel, so that pixels of
    // the blend must be interpolated.
    const auto image = blend->imageByApplyingTransform({scale, 0.1, -0.1, scale, shift, 0});
    Cook cook(seed);
    const LXRect rect = cook.region(image->extent());
    const Pixels whole = shown(context, image, rect);
    for (int n = 0; n < 4; ++n) {
      const LXRect part = cook.part(rect);
      expectSame(shown(context, image, part), whole, size_t(part.x - rect.x),
                 size_t(LXRectGetMaxY(rect) - LXRectGetMaxY(part)), 1,
                 bwFormat("seed %d: %s over %s, %s", seed, over.description, under.description, mode));
    }
  }
}

// Pixels at the edge may be covered partly, and still lose no more than the crop takes.
TEST_P(RandomEdges, HardlyChangeWhenCroppedByAFractionOfAPixel) {
  for (const uint32_t seed : recipes(GetParam(), 200)) {
    Cook cook(seed);
    const Recipe r = cook.recipe();
    const LXRect e = r.image->extent(), rect = cook.region(r.content);
    // An infinite image has no edge to cut.
    if (LXRectIsInfinite(e)) continue;
    // Each side takes 0.4% of a pixel, which is about 1 step of 255. A pixel that contains all
    // four edges of a tiny image loses about 4, which still fits the tolerance of 5.
    const auto cut = r.image->imageByCroppingToRect(LXRectInset(e, 0.004, 0.004));
    expectSame(shown(context, cut, rect), shown(context, r.image, rect), 0, 0, 5,
               bwFormat("seed %d: %s", seed, r.description));
  }
}

// A colour filter or an intermediate between a crop and a transform doesn't change the edge.
TEST_P(RandomEdges, OfCropsDontDependOnStepsBeforeATransform) {
  Pixels stripes(14, 12, kVLFormatRGBA8);  // some translucent
  for (size_t y = 0; y < 12; ++y)
    for (size_t x = 0; x < 14; ++x) {
      // Every third diagonal is translucent. Colours are multiplied by alpha here, as the image
      // expects: red 250 with alpha 90 is stored as 250 * 90 / 255 = 88.
      const int alpha = (x + y) % 3 ? 255 : 90, red = (x + y) % 2 ? 250 : 20;
      const std::array<int, 4> color{red * alpha / 255, 40 * alpha / 255, 90 * alpha / 255, alpha};
      std::ranges::copy(color, stripes.row<uint8_t>(y) + 4 * x);
    }
  const auto picture = stripes.image({{kVLImageColorSpace, sRGB()}});
  for (const LXRect& to : {LXRect{1.5, 0, 10, 11.2}, {0.3, 2.7, 12.1, 8.6}}) {
    const auto cropped = picture->imageByCroppingToRect(to);
    for (const LXAffineTransform& t : {LXAffineTransform{1, 0, 0, 1, 0.4, -0.29}, {3, 0.5, -0.5, 3, 10, 0}}) {
      const Pixels want = shown(context, cropped->imageByApplyingTransform(t), {-1, -1, 50, 50});
      // An exposure of -0.01 multiplies light by 0.993, which changes a stored value by less than
      // one step. What differs beyond the tolerance must come from the edge.
      for (const auto& same : {cropped->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", -0.01}}),
                               cropped->imageByInsertingIntermediate()})
        expectSame(shown(context, same->imageByApplyingTransform(t), {-1, -1, 50, 50}), want, 0, 0, 2,
                   bwFormat("%g %g, %g", to.x, to.y, t.a));
    }
  }
}

// Two crops within the same pixel must not add up to more than the image's alpha.
TEST_P(RandomEdges, AreNoMoreOpaqueThanTheImage) {
  // Alpha is 0.5, or 127.5 of 255, so the limit of 129 below leaves room only for rounding.
  const auto half =
      VLImage::imageWithColor(VLColor::colorWithRed(0.4, 0.3, 0.2, 0.5))->imageByCroppingToRect({0, 0, 40, 30});
  const auto picture = half->imageByInsertingIntermediate();
  for (const char* step : {"VLExposureAdjust", "VLColorInvert", "VLVibrance"})
    for (const auto& [first, second] : {std::pair{3.25, 3.75}, {3.5, 3.75}, {3.75, 3.8}, {3.5, 3.5}}) {
      // The size is the same for both crops, so the second also ends further right and higher up
      // than the first, by the same fraction.
      const auto cut = [&](const Ref<VLImage>& i, double at) { return i->imageByCroppingToRect({at, at, 20, 20}); };
      const auto twice = cut(cut(picture, first)->imageByApplyingFilter(step), second);
      // Enlarging by 4 spreads pixel 3 over positions 12 to 16. The view begins at 10 and shows
      // the faded edge in detail.
      const Pixels p = shown(context, twice->imageByApplyingTransform({4, 0, 0, 4, 0, 0}), {10, 10, 90, 90});
      for (size_t y = 0; y < 90; ++y)
        for (size_t x = 0; x < 90; ++x) ASSERT_LE(p.at<uint8_t>(x, y)[3], 129) << step << first << " " << x << " " << y;
    }
}

// A translucent card is moved and resized between pixels, with filters and intermediates in between. It keeps its
// colour, and the area between its corners.
TEST_P(RandomEdges, FadeOnlyOnceInAChainOfTransforms) {
  // Premultiplied, with an alpha of 102 / 255 = 0.4.
  constexpr std::array<uint8_t, 4> kColor{80, 60, 40, 102};
  for (const uint32_t seed : recipes(GetParam(), 200)) {
    Dice dice(seed);
    const auto number = [&](int least, int most) { return dice.between(least * 100, most * 100) / 100.0; };
    Pixels card(size_t(dice.between(1, 20)), size_t(dice.between(1, 20)), kVLFormatRGBA8);
    for (size_t i = 0; i < card.bytes.size(); ++i) card.bytes[i] = kColor[i % 4];
    auto image = card.image({{kVLImageColorSpace, sRGB()}});
    LXRect corners = image->extent();
    for (int step = 0; step < 5; ++step) {
      if (step % 2 == 0) {
        // Scales lie between 0.5 and 2.5. Steps 0, 2 and 4 transform, while 1 and 3 put something
        // between the transforms.
        const LXAffineTransform m{number(1, 3) - 0.5, 0, 0, number(1, 3) - 0.5, number(-2, 2), number(-2, 2)};
        image = image->imageByApplyingTransform(m);
        // Follows the exact corners without rounding. The image's own extent may be larger,
        // because it has to include partly covered pixels.
        corners = LXRectApplyAffineTransform(corners, m);
      } else {
        // Such a small amount hardly changes the colour, but still puts a filter between two
        // transforms.
        image = dice.oneIn(2) ? image->imageByInsertingIntermediate()
                              : image->imageByApplyingFilter("VLVibrance", {{"inputAmount", 0.0001}});
      }
    }
    // Two more pixels on each side catch an edge that fades too far. Without them, its alpha would
    // be missing from the sum.
    const Pixels p = shown(context, image, LXRectInset(LXRectIntegral(corners), -2, -2));
    double area = 0;
    for (size_t i = 0; i < p.width * p.height; ++i) {
      const uint8_t* c = p.at<uint8_t>(i % p.width, i / p.width);
      // Adds up how much of each pixel the card covers. A pixel with alpha 51 counts as half.
      area += c[3] / double(kColor[3]);
      // Compares the ratio of red to alpha without dividing, since alpha is 0 outside the card.
      // The tolerance of 510 allows red to be 5 steps off.
      ASSERT_NEAR(c[0] * kColor[3], c[3] * kColor[0], 2 * 255) << "seed " << seed;
    }
    const double whole = corners.width * corners.height;
    // The constant term is for tiny cards. One pixel that is halved three times is 0.125 wide, and
    // 3% of its area would be less than rounding.
    EXPECT_NEAR(area, whole, 0.03 * whole + 0.2) << "seed " << seed;
  }
}

// An image is resampled equally often, whether or not another layer uses it as well.
TEST_P(RandomEdges, DontDependOnOtherLayersThatUseTheImage) {
  for (const uint32_t seed : recipes(GetParam(), 200)) {
    Cook cook(seed, false);
    const Recipe r = cook.recipe();
    const LXRect rect = cook.region(r.content), beside{LXRectGetMaxX(rect), rect.y, 20, rect.height};
    const auto large = r.image->imageByApplyingTransform({1.3, 0.2, -0.2, 1.3, 0.4, 0.3});
    // The second layer shows the same image without the resize, only moved, in a strip of 20
    // pixels to the right of the region. It never touches the compared pixels.
    const auto other = r.image->imageByApplyingTransform({1, 0, 0, 1, rect.width, 0})->imageByCroppingToRect(beside);
    const auto both = large->imageByCroppingToRect(rect)->imageByCompositingOverImage(other);
    // The union starts at the same corner as `rect`, so the wider render is compared from column 0
    // and row 0.
    expectSame(shown(context, large, rect), shown(context, both, LXRectUnion(rect, beside)), 0, 0, 1,
               bwFormat("seed %d: %s", seed, r.description));
  }
}

// Returns a composite of two to five recipes. Some are masked, filtered, or transformed together.
Recipe layered(uint32_t seed) {
  Dice dice(seed);
  Cook cook(seed, false);
  // Drawn once and then shared by the layers, so that several branches of the scene read the same
  // image.
  const Recipe mask = cook.recipe();
  Recipe all = cook.recipe();
  const auto number = [&](int least, int most) { return dice.between(least * 100, most * 100) / 100.0; };
  for (int layers = dice.between(1, 4); layers > 0; --layers) {
    const Recipe next = cook.recipe();
    const LXPoint to{number(-9, 9), number(-9, 9)};
    auto image = next.image;
    if (dice.oneIn(2)) image = image->imageByApplyingTransform({1, 0, 0, 1, to.x, to.y});
    // Three of four layers show only where the shared mask is opaque. The mask stays in place even
    // if the layer was moved.
    if (!dice.oneIn(4))
      image = image->imageByApplyingFilter("VLSourceInCompositing", {{"inputBackgroundImage", mask.image}});
    for (int steps = dice.between(0, 4); steps > 0; --steps)
      image = dice.oneIn(2) ? image->imageByApplyingFilter("VLHueAdjust", {{"inputAngle", number(-1, 1)}})
                            : image->imageByApplyingFilter("VLVibrance", {{"inputAmount", number(-1, 1)}});
    const char* mode = dice.oneIn(2) ? "VLSourceOverCompositing" : "VLMultiplyBlendMode";
    const bool above = dice.oneIn(2);
    // Either the new layer or everything so far is the foreground. This makes the tree of images
    // grow on both sides.
    all.image =
        (above ? image : all.image)->imageByApplyingFilter(mode, {{"inputBackgroundImage", above ? all.image : image}});
    all.description += bwFormat(" %s %s(%s at %g %g)", above ? "below" : "above", mode, next.description, to.x, to.y);
    // One time in four, everything so far is resized and turned, and later layers go on top of or
    // below the result.
    if (dice.oneIn(4)) {
      const double s = number(0, 2) + 0.2;
      all.image = all.image->imageByApplyingTransform({s, 0.1, -0.1, s, to.y, to.x});
      all.description += bwFormat(" times %g", s);
    }
  }
  all.description += " masked by " + mask.description;
  return all;
}

// OpenCL's compiler is slow, so scenes are split into several programs. A split must not separate a sprite's transform
// from its nearest sampling.
TEST(RandomEdgesOfLayers, KeepSpritesSharpInOpenCL) {
  const auto context = VLContext::contextWithOptions({{kVLContextUseSoftwareRenderer, true}});
  Pixels board(4, 4, kVLFormatRGBA8);
  // Colours are only 0 or 255, and alpha is 255. In this loop x counts bytes, four to a pixel.
  for (size_t y = 0; y < 4; ++y)
    for (size_t x = 0; x < 16; ++x) board.row<uint8_t>(y)[x] = x % 4 == 3 || (x / 4 + y) % 2 ? 255 : 0;
  const auto sprite = board.image({{kVLImageColorSpace, sRGB()}})->imageBySamplingNearest();
  Ref<VLImage> scene = VLImage::blackImage()->imageByCroppingToRect({0, 0, 200, 20});
  for (int count = 1; count <= 10; ++count) {
    // Each sprite is 16 pixels wide, and they are 20 apart, so the tenth ends at 196, inside the
    // black strip.
    scene = sprite->imageByApplyingTransform({4, 0, 0, 4, 20.0 * (count - 1), 2})->imageByCompositingOverImage(scene);
    // Scenes with 8, 9 and 10 sprites are rendered, because the place of a split may move with the
    // number of layers.
    if (count < 8) continue;
    const Pixels p = shown(context, scene, {0, 0, 200, 20});
    // The scene has only black and white, so a value from 2 to 253 must be a mixture, which
    // nearest sampling can't produce.
    EXPECT_TRUE(std::ranges::all_of(p.bytes, [](uint8_t c) { return c < 2 || c > 253; })) << count;
  }
}

// These limits decide where a recipe is split into programs, which must not show.
TEST(RandomEdgesOfLayers, DontDependOnTheSizeOfPrograms) {
  const Ref<BWDictionary> openCL = {{kVLContextUseSoftwareRenderer, true}},
                          openGL = {{kVLContextUseQuarnRenderer, false}};
  const struct {
    const char* name;
    // A function rather than a context, because the loops below need a new one for each limit and
    // size.
    std::function<Ref<VLContext>()> context;
    uint32_t recipes;  // drivers take seconds for each
  } backends[] = {{"software", [] { return softwareContext(); }, 300},
                  {"device", [] { return VLContext::context(); }, 4},
                  {"OpenGL", [&] { return VLContext::contextWithOptions(openGL); }, 4},
                  {"OpenCL", [&] { return VLContext::contextWithOptions(openCL); }, 2}};
  constexpr std::array kSizes{"2", "5", "10", "20", "45"};
  for (const auto& backend : backends) {
    // One context for each limit. They cache intermediates, so a shared one would hide differences.
    const auto unlimited = backend.context();
    std::map<std::pair<std::string, std::string>, Ref<VLContext>> limited;
    for (const uint32_t seed : seeds(backend.recipes)) {
      const Recipe r = layered(seed);
      const LXRect rect = Cook(seed).region(r.content);
      // The reference is rendered under a complexity limit so high that it shouldn't cause a
      // split. The override ends with this function, before the limits are tried.
      const Pixels whole = [&] {
        const VL::SettingOverride none("VL_MAX_CL_COMPLEXITY", "100000");
        return shown(unlimited, r.image, rect);
      }();
      // These dice only pick the sizes. layered() has its own with the same seed, so rolls added
      // here don't change the scene.
      Dice dice(seed);
      for (const char* limit : {"VL_MAX_PROGRAM_DEPTH", "VL_MAX_CL_COMPLEXITY", "VL_MAX_PROGRAM_INPUT_TEXTURES"}) {
        const char* size = kSizes[size_t(dice.between(0, kSizes.size() - 1))];
        const VL::SettingOverride changed(limit, size);
        // Seeds that use the same limit and size share a context, which saves compiling again. It
        // is first created while the override is active.
        Ref<VLContext>& context = limited[{limit, size}];
        if (!context) context = backend.context();
        expectSame(shown(context, r.image, rect), whole, 0, 0, 2,
                   bwFormat("%s, %s %s, seed %d: %s", backend.name, limit, size, seed, r.description));
      }
    }
  }
}

// The same seed is cooked from different kinds of storage. The storage changes no roll of the
// dice, so shape, size and steps are the same, and so must be the pixels.
TEST_P(RandomEdges, LookTheSameFromEveryKindOfSource) {
  for (const uint32_t seed : recipes(GetParam())) {
    const Recipe usual = Cook(seed, false).recipe({}, 3);
    // A second sequence chooses the region and the storages. It takes them from storage(), since
    // formats with fewer channels would change the colours.
    Cook cook(seed + 1000000);
    const LXRect rect = cook.region(usual.content);
    const Pixels want = shown(context, usual.image, rect);
    for (int n = 0; n < 2; ++n) {
      const Recipe r = Cook(seed, false).recipe(cook.storage(), 3);
      // In steep gradients, rounding to half floats can add a second step.
      expectSame(shown(context, r.image, rect), want, 0, 0, 2, bwFormat("seed %d: %s", seed, r.description));
    }
  }
}

// Cook has no blur, for which the renderers differ more, so a single step is enough here.
TEST(RandomEdgesOfBothRenderers, AreTheSame) {
  const auto software = softwareOrDefault(true), device = softwareOrDefault(false);
  for (const uint32_t seed : seeds(12)) {
    Cook cook(seed, false);
    const Recipe r = cook.recipe();
    const LXRect rect = cook.region(r.content);
    expectSame(shown(device, r.image, rect), shown(software, r.image, rect), 0, 0, 1,
               bwFormat("seed %d: %s", seed, r.description));
  }
}

// Such as a large map, of which a window shows a few hundred pixels. Rounding shows most in dark pixels.
TEST_P(RandomEdges, AreAsPreciseFarFromTheOrigin) {
  // The reference is the same scene at the origin, where floats are most precise.
  const Pixels near = shown(context, sceneAround({}), kSceneAroundOrigin);
  for (const LXPoint at : {LXPoint{20000, 70000}, {-50000, 30001}}) {
    const auto far = sceneAround(at);
    const std::string what = bwFormat("around %g %g", at.x, at.y);
    expectSame(shown(context, far, LXRectOffset(kSceneAroundOrigin, at.x, at.y)), near, 0, 0, 8, what);
    // The moves cancel out. The result must not keep errors from the large coordinates in between.
    const auto back = far->imageByApplyingTransform({1, 0, 0, 1, -at.x, -at.y});
    expectSame(shown(context, back, kSceneAroundOrigin), near, 0, 0, 8, what + ", brought back");
    const LXAffineTransform turn{0.8, 0.6, -0.6, 0.8, 0, 0};
    // Moves the scene back to the origin and turns it there, in one matrix. For (20000, 70000) the
    // shift is 42000 - 16000 = 26000 and -12000 - 56000 = -68000, so large numbers must cancel out
    // for each pixel.
    const LXAffineTransform here{0.8, 0.6, -0.6, 0.8, 0.6 * at.y - 0.8 * at.x, -0.6 * at.x - 0.8 * at.y};
    expectSame(shown(context, far->imageByApplyingTransform(here), kSceneAroundOrigin),
               shown(context, sceneAround({})->imageByApplyingTransform(turn), kSceneAroundOrigin), 0, 0, 8,
               what + ", turned");
  }
}

// The corners of this generated shape lie between pixels. Later steps must know that it covers these pixels partly.
TEST_P(RandomEdges, OfEnlargedShapesEndWithTheirExtent) {
  const auto shape = VLFilter::filterWithName("VLRoundedRectangleGenerator");
  shape->setValue(VLVector::vectorWithLXRect({10.4, 8.6, 9.3, 7.8}), "inputExtent");
  shape->setValue(2, "inputRadius");
  const auto sky = VLImage::blueImage();
  for (const LXAffineTransform& t : {LXAffineTransform{3, 0, 0, 3, 0, 0}, {0, 3, -3, 0, 70, 0}, {2, 1, -1, 2, 30, 0}}) {
    // The gray mask has no background to go with it, so the shape becomes translucent and the sky
    // shows through. An edge that is faded twice, or not at all, then differs from the reference.
    const auto large = shape->outputImage()->imageByApplyingTransform(t)->imageByApplyingFilter(
        "VLBlendWithMask", {{"inputMaskImage", VLImage::grayImage()}});
    const Pixels merged = shown(context, large->imageByCompositingOverImage(sky), {0, 0, 80, 80});
    // The same scene, but with the shape's pixels stored before they are drawn over the sky.
    const auto stored = large->imageByInsertingIntermediate()->imageByCompositingOverImage(sky);
    expectSame(shown(context, stored, {0, 0, 80, 80}), merged, 0, 0, 1, bwFormat("%g %g", t.a, t.b));
    // A single column sees only a bit of the shape, and many see none of it. The decision about
    // its edges must not depend on that.
    for (size_t x = 0; x < 80; ++x)
      expectSame(shown(context, large->imageByCompositingOverImage(sky), {double(x), 0, 1, 80}), merged, x, 0, 1,
                 bwFormat("%g %g, column %d", t.a, t.b, x));
  }
}

// The generator already antialiases the shape. Where a crop between pixels cuts one side, the others must not fade
// again.
TEST_P(RandomEdges, OfShapesDontFadeAgainBesideACrop) {
  const auto shape = VLFilter::filterWithName("VLRoundedRectangleGenerator");
  shape->setValue(VLVector::vectorWithLXRect({10.4, 8.6, 9.3, 7.8}), "inputExtent");
  const auto whole = shape->outputImage(), cut = whole->imageByCroppingToRect({0, 0, 17.5, 40});
  const auto larger = [&](const Ref<VLImage>& i) {
    // The crop's edge at 17.5 is enlarged to 52.5, outside this view of 45 columns. The view shows
    // the shape's left, lower and upper edges, which the crop doesn't touch.
    return shown(context, i->imageByApplyingTransform({3, 0, 0, 3, 0, 0}), {0, 0, 45, 80});
  };
  expectSame(larger(cut), larger(whole), 0, 0, 1, "beside the crop");
}

// Kernels and generators compute each position, so enlarging them repeats no edge pixels. The result equals an infinite
// drawing that is cropped after enlarging.
TEST_P(RandomEdges, OfEnlargedDrawingsRepeatNoPixels) {
  // The colour depends on the position alone, and blue jumps at a fifth of each pixel. Stored and
  // enlarged pixels would show blocks instead of this line.
  const auto ramp = VLColorKernel::kernelWithString(
      "kernel vec4 ramp() { return vec4(0.4 + 0.2 * destCoord(), step(0.2, fract(destCoord().x)), 1.0); }");
  const auto endless = ramp->applyWithExtent(LXRectInfinite, {});
  const auto gradient =
      VLFilter::filterWithName("VLLinearGradient", {{"inputPoint1", VLVector::vectorWithX(3, 1)}})->outputImage();
  const auto darker = [](const Ref<VLImage>& i) {
    return i->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", -0.5}});
  };
  // The first frame has whole pixels. The second begins and ends between them.
  for (const LXRect& frame : {LXRect{0, 0, 3, 2}, {-1, 0.25, 16 / 9.0, 1.5}}) {
    // `moved` is moved back below, so the two shifts should leave no trace.
    const auto own = ramp->applyWithExtent(frame, {}), moved = own->imageByApplyingTransform({1, 0, 0, 1, 5, -2});
    for (const auto& [what, drawn, whole] : {std::tuple{"own", own, endless},
                                             {"cropped", endless->imageByCroppingToRect(frame), endless},
                                             {"gradient", gradient->imageByCroppingToRect(frame), gradient},
                                             {"darker", darker(own), darker(endless)},
                                             {"moved", moved->imageByApplyingTransform({1, 0, 0, 1, -5, 2}), endless}})
      for (const LXAffineTransform& t : {LXAffineTransform{36, 0, 0, 36, 40, 0}, {0, 36, -36, 0, 80, 40}}) {
        const LXRect end = LXRectApplyAffineTransform(frame, t);
        const auto large = drawn->imageByApplyingTransform(t);
        // The reference is enlarged without edges and cropped afterwards. The crop can't influence
        // how the drawing is computed.
        const Pixels want =
            shown(context, whole->imageByApplyingTransform(t)->imageByCroppingToRect(end), {0, 0, 160, 160});
        expectSame(shown(context, large, {0, 0, 160, 160}), want, 0, 0, 1, bwFormat("%s %g", what, t.a));
        expectSame(shown(context, large, {40, 0, 13, 160}), want, 40, 0, 1, bwFormat("%s %g, in part", what, t.a));
        // The second copy is at 170, outside the view of 160 columns. It makes two layers use the
        // drawing, which must not cause it to be stored as pixels first.
        const auto twice = large->imageByCompositingOverImage(drawn->imageByApplyingTransform({1, 0, 0, 1, 170, 0}));
        expectSame(shown(context, twice, {0, 0, 160, 160}), want, 0, 0, 1, bwFormat("%s %g, twice", what, t.a));
        // The remaining checks are only for a frame of whole pixels.
        if (frame != LXRectIntegral(frame)) continue;
        const auto beside = large->imageByCompositingOverImage(whole->imageByCroppingToRect({170, 0, 9, 9}));
        expectSame(shown(context, beside, {0, 0, 160, 160}), want, 0, 0, 1, bwFormat("%s %g, shared", what, t.a));
        // Clamping repeats pixels only outside the frame, and the crop removes that area again, so
        // the inside must still be computed for each position.
        const auto clamped = drawn->imageByClampingToExtent()->imageByApplyingTransform(t)->imageByCroppingToRect(end);
        expectSame(shown(context, clamped, {0, 0, 160, 160}), want, 0, 0, 1, bwFormat("%s %g, clamped", what, t.a));
      }
  }
}

// The gap between two layers is a part of their composite, even where a region shows only one of them.
TEST_P(RandomEdges, OfOpaqueCompositesIncludeTheGapsBetweenTheirLayers) {
  const auto card = VLImage::redImage()->imageByCroppingToRect({0, 0, 30, 20});
  const auto both = card->imageByCompositingOverImage(card->imageByApplyingTransform({1, 0, 0, 1, 70, 50}));
  // The composite of 100 by 70 pixels shrinks to 70 by 49. The cards then cover 0 to 21 and 49 to
  // 70 across, with the gap between them made opaque.
  const auto smaller =
      both->imageBySettingAlphaOneInExtent(both->extent())->imageByApplyingTransform({0.7, 0, 0, 0.7, 0, 0});
  const Pixels whole = shown(context, smaller, {0, 0, 70, 49});
  // The first part shows only the lower card, the second neither of them and the third only the
  // upper one. No difference is allowed.
  for (const LXRect& part : {LXRect{0, 0, 35, 49}, {25, 0, 20, 49}, {35, 0, 35, 49}})
    expectSame(shown(context, smaller, part), whole, size_t(part.x), 0, 0, bwFormat("from %g", part.x));
}

// While the edge of a crop or a sticker is dragged, the rest of a reduced image stays still.
TEST_P(RandomEdges, LeaveTheRestOfAReducedImageAlone) {
  Pixels lines(200, 101, kVLFormatRGBA8);
  for (size_t i = 0; i < lines.bytes.size(); ++i) lines.bytes[i] = i % 4 == 3 || i / 4 % 3 == 0 ? 255 : 0;
  const auto text = lines.image({{kVLImageColorSpace, sRGB()}});
  const auto sticker = VLImage::redImage()->imageByCroppingToRect({0, 0, 20, 20});
  const auto small = [&](const Ref<VLImage>& i) {
    // This view shows columns 67 to 166 and rows 17 to 83 of the original. The edges of the crops
    // and the sticker, which lie below 21, stay outside it.
    return shown(context, i->imageByApplyingTransform({0.3, 0, 0, 0.3, 0, 0}), {20, 5, 30, 20});
  };
  const Pixels cropped = small(text->imageByCroppingToRect({2, 2, 198, 99})),
               under = small(sticker->imageByCompositingOverImage(text));
  // These positions are odd, while the reference crop begins at 2. If reduction paired columns
  // from the crop's edge, the pairs would shift by one, and the thin lines would change.
  for (const double at : {1.0, 3.0, 5.0}) {
    expectSame(small(text->imageByCroppingToRect({at, at, 200 - at, 101 - at})), cropped, 0, 0, 1, "cropped");
    const auto moved = sticker->imageByApplyingTransform({1, 0, 0, 1, -at, -at});
    expectSame(small(moved->imageByCompositingOverImage(text)), under, 0, 0, 1, "under a sticker");
  }
}

// Downscaling reads more than the neighbouring pixels. The edges of rotated and skewed images fade furthest at the
// corners.
TEST_P(RandomEdges, LookTheSameColumnByColumn) {
  Pixels white(16, 36, kVLFormatRGBA8);
  std::ranges::fill(white.bytes, 255);
  const auto stored = white.image({{kVLImageColorSpace, sRGB()}});
  // The two crops meet at column 5 and together show the whole image, so the seam must stay
  // invisible in the reduced versions.
  const auto stitched = stored->imageByCroppingToRect({0, 0, 5, 36})
                            ->imageByCompositingOverImage(stored->imageByCroppingToRect({5, 0, 11, 36}));
  const LXAffineTransform turn{0.435682, -0.9001, 0.9001, 0.435682, 0, 0};
  // Only some columns show the card. The others show the strip, which begins at an odd position, and must be halved in
  // the same pairs.
  const auto strip = stored->imageByApplyingTransform({1, 0, 0, 1, -15, 0});
  const auto card = stored->imageByApplyingTransform(turn)->imageByApplyingTransform({1, 0, 0, 1, 100, 60});
  const auto sheet = VLImage::blueImage()->imageByCroppingToRect({0, 0, 160, 120});
  const auto layers = card->imageByCompositingOverImage(strip->imageByCompositingOverImage(sheet));
  // The first whole pixel inside a crop is repeated up to the crop's edge. Here it belongs to the upper layer.
  const auto beside = stored->imageByApplyingTransform({1, 0, 0, 1, 2, 0})
                          ->imageByCompositingOverImage(sheet)
                          ->imageByCroppingToRect({1.05, 0, 9, 9});
  // Here the centres of pixels fall on the edge.
  const LXAffineTransform skew{1.9, 0.38, -0.21, 0.78, 0, 0};
  // Returns exactly the region that the kernels read, without a margin for faded edges.
  const auto back = [](int, const LXRect& r) { return LXRect{r.x / 9, r.y / 9, r.width / 9, r.height / 9}; };
  // The same enlargement by 9 is written as a warp and as a kernel with a sampler, because each
  // reads its input in its own way.
  const auto warp = as<VLWarpKernel>(VLKernel::kernelWithString("kernel vec2 larger() { return destCoord() / 9.0; }"));
  const auto sampler = VLKernel::kernelWithString(
      "kernel vec4 large(sampler s) { return sample(s, samplerTransform(s, destCoord() / 9.0)); }");
  // Divided by 9, this is the area from -1 to 17 and from -1 to 37, one pixel more than the image
  // on each side.
  const LXRect large{-9, -9, 162, 342};
  // These two transforms are merged into one. Only some columns show its corners.
  const auto twice = stored->imageByApplyingTransform({0.92, -0.66, -0.33, 0.84, 0, 0})
                         ->imageByApplyingTransform({1.8, -0.31, 0.32, 0.46, 0, 0});
  const auto tilted =
      VLFilter::filterWithName("VLPerspectiveTransform", {{"inputImage", twice},
                                                          {"inputTopLeft", VLVector::vectorWithX(3, 9)},
                                                          {"inputTopRight", VLVector::vectorWithX(46, 12)},
                                                          {"inputBottomLeft", VLVector::vectorWithX(1, -19)},
                                                          {"inputBottomRight", VLVector::vectorWithX(41, -21)}});
  for (const auto& image :
       {warp->applyWithExtent(large, back, stored, {}), warp->applyWithExtent(large, back, beside, {}),
        beside->imageByApplyingTransform({8, 0, 0, 8, 0, 0}), sampler->applyWithExtent(large, back, {stored}),
        tilted->outputImage(), stitched->imageByApplyingTransform({0.198807, 0, 0, 0.200795, -0.37, 0.57}),
        stored->imageByApplyingTransform(turn)->imageByApplyingTransform({0.12, -0.54, 0.65, 1.77, 0, 0}),
        stored->imageByApplyingTransform(turn), stitched->imageBySamplingNearest()->imageByApplyingTransform(skew),
        stored->imageByApplyingTransform(turn)
            ->imageByApplyingTransform({1, 0, 0, -1, 0, 0})
            ->imageByApplyingTransform({1.3, 0, 0, 1.3, 0, 0}),
        layers->imageByCroppingToRect({0, 0, 160, 120})->imageByApplyingTransform({0.1, 0, 0, 0.1, 0, 0}, true)}) {
    const Pixels whole = shown(context, image, {-10, -60, 60, 120});
    // Each column is rendered alone, so the renderer sees a different part of the input each time.
    // It must come to the same pixels as for the whole view.
    for (size_t x = 0; x < 60; ++x)
      expectSame(shown(context, image, {double(x) - 10, -60, 1, 120}), whole, x, 0, 1, bwFormat("column %d", x));
  }
}

// Downscaling halves columns and rows in the same pairs, whether or not a part shows the card, which overlaps the
// photo's edge.
TEST_P(RandomEdges, OfCardsDontChangeHowAnInfiniteSheetIsReduced) {
  Pixels stripes(160, 120, kVLFormatRGBA8);
  for (size_t y = 0; y < 120; ++y)
    for (size_t x = 0; x < 160 * 4; ++x)
      stripes.row<uint8_t>(y)[x] = x % 4 == 3 || x / 4 % 8 > 1 || y % 8 > 5 ? 255 : 0;
  const auto photo = stripes.image({{kVLImageColorSpace, sRGB()}});
  // Reaches from -21 to 29 and from -17 to 23, so it covers the photo's lower left corner and the
  // repeated pixels around it.
  const auto card = VLImage::blueImage()->imageByCroppingToRect({-21, -17, 50, 40});
  const auto sheet = card->imageByCompositingOverImage(photo->imageByClampingToExtent());
  for (const LXAffineTransform& t : {LXAffineTransform{0.4, 0, 0, 0.4, 0, 0},
                                     {-0.25, 0, 0, 0.2, 41, 0.3},
                                     {0, 0.3, -0.3, 0, 40, 0},
                                     {0.24, 0.18, -0.18, 0.24, 20, 0}}) {
    const auto image = sheet->imageByApplyingTransform(t, true);
    const Pixels whole = shown(context, image, {-10, -10, 70, 60});
    // Strips of 6 columns begin at every eighth position. Some show the card, others only the
    // photo or its repeated edge.
    for (size_t x = 0; x < 64; x += 8)
      expectSame(shown(context, image, {double(x) - 10, -10, 6, 60}), whole, x, 0, 1,
                 bwFormat("%g %g, from column %d", t.a, t.b, x));
  }
}

// An intermediate of an infinite image stores only the part with content. Beyond it, edge pixels are repeated, which
// must not show the card.
TEST_P(RandomEdges, OfCardsDrawNoLinesOnAnInfiniteSheet) {
  const auto white = VLImage::whiteImage()->imageByCroppingToRect({0, 0, 20, 20});
  const auto gray = Pixels(4, 4, kVLFormatRGBX8).image({{kVLImageColorSpace, sRGB()}})->imageByClampingToExtent();
  // The card's edges leave a narrow, a middle and a wide share of the pixel uncovered. A little of
  // its white in the outermost stored pixels would be repeated endlessly.
  for (const double at : {0.05, 0.45, 0.95})
    for (const LXAffineTransform& t : {LXAffineTransform{1, 0, 0, 1, 0, 0},
                                       {1, 0, 0, 1, 0.5, 0.5},
                                       {1, 0, 0, 1, 0.84, 0.16},
                                       {1.3, 0, 0, 1.7, 0.2, 0.6},
                                       {-0.8, 0, 0, 0.3, 0.2, 0.6}}) {
      const auto sheet = white->imageByApplyingTransform({1, 0, 0, 1, at, at})
                             ->imageByCompositingOverImage(gray)
                             ->imageByApplyingTransform(t)
                             ->imageByInsertingIntermediate();
      // Four strips on the four sides, far beyond the card. Only the gray sheet may appear there.
      for (const LXRect& far : {LXRect{100, -10, 9, 60}, {-100, -10, 9, 60}, {-30, 100, 70, 9}, {-30, -100, 70, 9}})
        expectSame(shown(context, sheet, far), shown(context, gray, far), 0, 0, 1,
                   bwFormat("card at %g, moved by %g, times %g, seen at %g %g", at, t.tx, t.a, far.x, far.y));
    }
}

// Applications may provide only the region of interest, and get the same result.
TEST_P(RandomEdges, NeedNoMoreThanTheRegionOfInterest) {
  Pixels white(100, 80, kVLFormatRGBA8);
  std::ranges::fill(white.bytes, 255);
  const auto stored = white.image({{kVLImageColorSpace, sRGB()}});
  // Enlarges by 4. The extent is fixed at 100 by 80, so a cropped input keeps its place instead of
  // being stretched to the four corners.
  const auto larger = [](const Ref<VLImage>& i) {
    return i->imageByApplyingFilter("VLPerspectiveTransformWithExtent",
                                    {{"inputExtent", VLVector::vectorWithX(0, 0, 100, 80)},
                                     {"inputBottomLeft", VLVector::vectorWithX(0, 0)},
                                     {"inputBottomRight", VLVector::vectorWithX(400, 0)},
                                     {"inputTopLeft", VLVector::vectorWithX(0, 320)},
                                     {"inputTopRight", VLVector::vectorWithX(400, 320)}});
  };
  constexpr LXRect kPiece{200, 160, 8, 8};
  const LXRect needed = larger(stored)->regionOfInterestForImage(stored, kPiece);
  // The piece of 8 by 8 comes from 2 by 2 pixels of the original. Below 5 there is room for
  // neighbours to interpolate with, but not for the whole image.
  EXPECT_LT(needed.width, 5);
  expectSame(shown(context, larger(stored->imageByCroppingToRect(needed)), kPiece),
             shown(context, larger(stored), kPiece), 0, 0, 1, "cropped");
}

// Black and white stripes are moved by half a pixel, while another layer reads the same image as sRGB values.
TEST_P(RandomEdges, InterpolateLinearLightThoughAnotherLayerReadsSRGB) {
  for (const VLFormat format : {kVLFormatRGBX8, kVLFormatRGBA8}) {
    Pixels stripes(8, 4, format);
    for (size_t y = 0; y < 4; ++y)
      for (size_t x = 0; x < 32; ++x) stripes.row<uint8_t>(y)[x] = x % 4 == 3 || x / 4 % 2 ? 255 : 0;
    const auto image = stripes.image({{kVLImageColorSpace, sRGB()}});
    const auto moved = image->imageByApplyingTransform({1, 0, 0, 1, 0.5, 0});
    // The second layer reads the sRGB values as they are. It is moved up by 4 rows, so it doesn't
    // cover the first.
    const auto codes =
        image->imageByColorMatchingWorkingSpaceToColorSpace(sRGB())->imageByApplyingTransform({1, 0, 0, 1, 0, 4});
    const Pixels both = shown(context, moved->imageByCompositingOverImage(codes), {0, 0, 8, 8});
    // Each pixel is half black and half white. Half of the light is 188 in sRGB, while averaging
    // the stored values would give 128. Row 6 belongs to the moved image, and column 0 is left out
    // because it is only half covered.
    for (size_t x = 1; x < 8; ++x) EXPECT_NEAR(both.at<uint8_t>(x, 6)[0], 188, 1) << x;
  }
}

// A transform after a nonlinear filter interpolates filtered pixels, whether or not an intermediate stores them.
TEST_P(RandomEdges, InterpolateFilteredPixels) {
  const auto row = [](double r, double a) { return VLVector::vectorWithValues({r, 0, 0, a}); };
  const struct {
    const char* filter;
    Ref<BWDictionary> inputs;
  } steps[] = {{"VLGammaAdjust", {{"inputPower", 3}}},
               {"VLSRGBToneCurveToLinear", nullptr},
               {"VLColorPosterize", nullptr},
               {"VLPremultiply", nullptr},
               {"VLUnpremultiply", nullptr},
               {"VLColorMatrix", {{"inputAVector", row(1, 0)}}},  // alpha = red
               {"VLColorMatrix", {{"inputRVector", row(1, 0.3)}}},
               {"VLColorMatrix", {{"inputBiasVector", row(0, 0.2)}}}};
  const struct {
    VLFormat format;
    uint8_t alpha;
    Any space;
  } pictures[] = {{kVLFormatRGBX8, 255, sRGB()}, {kVLFormatRGBA8, 120, sRGB()}, {kVLFormatRGBA8, 120, BWNull::null()}};
  for (const auto& [format, alpha, space] : pictures) {
    Pixels stripes(12, 8, format);
    // Odd columns are white, and even ones dark with the picture's alpha. The dark value of 60
    // stays below the alpha of 120, as premultiplied colours must.
    for (size_t y = 0; y < 8; ++y)
      for (size_t x = 0; x < 48; ++x) stripes.row<uint8_t>(y)[x] = x / 4 % 2 ? 255 : x % 4 == 3 ? alpha : 60;
    const auto image = stripes.image({{kVLImageColorSpace, space}});
    for (const auto& c : steps) {
      const auto finished = image->imageByApplyingFilter(c.filter, c.inputs);
      const auto turned = [&](const Ref<VLImage>& i) {
        return shown(context, i->imageByApplyingTransform({0.8, 0.6, -0.6, 0.8, 5, 0}), {0, 0, 14, 14});
      };
      // The order matters for these filters. Halfway between 0 and 1, a power of 3 gives 0.5 if
      // the pixels are filtered first, but 0.125 if they are interpolated first. The intermediate
      // forces the first order.
      expectSame(turned(finished->imageByInsertingIntermediate()), turned(finished), 0, 0, 1, c.filter);
    }
  }
}

// The uniform opaque white makes errors at edges visible: what is darker or more transparent
// inside the image can only come from how its edges were handled.
Ref<VLImage> card(size_t width, size_t height) {
  Pixels white(width, height, kVLFormatRGBA8);
  std::ranges::fill(white.bytes, 255);
  return white.image({{kVLImageColorSpace, sRGB()}});
}

// Only the outermost rows and columns show such a small angle.
TEST_P(RandomEdges, KeepASmallAngleThroughFiltersAndEnlargement) {
  // At this angle the edge of 60 pixels rises by only 1.4 pixels, and the edge of 40 shifts by
  // 0.9.
  const auto turned = card(60, 40)->imageByApplyingTransform(LXAffineTransformMakeRotation(0.023));
  const auto brighter = turned->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 0.001}});
  for (const auto& image : {turned, brighter, brighter->imageByApplyingTransform({1, 0, 0, 1, 0, 0}),
                            turned->imageByApplyingFilter("VLGammaAdjust", {{"inputPower", 1.1}}),
                            turned->imageByInsertingIntermediate()}) {
    // Floats keep the faint edge pixels from being rounded away. The view covers -2 to 61 and -1
    // to 43 of the original pixels, which includes the turned corners.
    Pixels p(504, 352, kVLFormatRGBAf);
    std::ranges::fill(p.bytes, 0);
    p.render(context, image->imageByApplyingTransform({8, 0, 0, 8, 0, 0}), {-16, -8}, sRGB());
    double area = 0, above = 0;
    for (size_t y = 0; y < p.height; ++y)
      for (size_t x = 0; x < p.width; ++x) {
        const double alpha = p.at<float>(x, y)[3];
        area += alpha;
        // Weighs each pixel by the height of its centre. The view's upper edge is at 352 - 8 =
        // 344, so the centre of row 0 is at 343.5.
        above += alpha * (343.5 - double(y));
      }
    // Divided by 8 * 8, the area must be that of the card, 60 * 40.
    EXPECT_NEAR(area / 64, 2400, 16);
    // The turned card's centre is at a height of 30 * sin(0.023) + 20 * cos(0.023) = 20.68, or
    // 165.5 after enlarging. If the angle were lost, it would be 160.
    EXPECT_NEAR(above / area, 165.5, 0.3);
  }
}

// These filters repeat edge pixels internally. They must still end with the image, and not mix in transparent pixels as
// black.
TEST_P(RandomEdges, OfFilteredImagesKeepTheirAlpha) {
  const auto white = card(20, 16);
  const auto moved = white->imageByApplyingTransform({1, 0, 0, 1, 0.4, 0.3});
  const auto turned = white->imageByApplyingTransform(LXAffineTransformMakeRotation(0.4));
  for (const char* name : {"VLSharpenLuminance", "VLNoiseReduction", "VLMedianFilter", "VLCheapBilateral",
                           "VLPseudoMedian", "VLEdges", "VLProSharpenEdges", "VLUnsharpMask", "VLFalseColor"}) {
    const Pixels p = shown(context, moved->imageByApplyingFilter(name), {0, 0, 21, 17});
    // The image was moved by 0.4 and 0.3. It covers 0.6 of the first column and 0.4 of the last,
    // 0.3 of the top row and 0.7 of the bottom one. The alpha must show just these shares.
    EXPECT_NEAR(p.at<uint8_t>(0, 8)[3], 0.6 * 255, 1) << name;
    EXPECT_NEAR(p.at<uint8_t>(20, 8)[3], 0.4 * 255, 1) << name;
    EXPECT_NEAR(p.at<uint8_t>(10, 0)[3], 0.3 * 255, 1) << name;
    EXPECT_NEAR(p.at<uint8_t>(10, 16)[3], 0.7 * 255, 1) << name;
    if (std::set<std::string_view>{"VLEdges", "VLFalseColor"}.contains(name)) continue;  // no longer white
    const Pixels q = shown(context, turned->imageByApplyingFilter(name), {-8, -1, 30, 26});
    for (size_t i = 0; i < q.width * q.height; ++i) {
      const uint8_t* c = q.at<uint8_t>(i % q.width, i / q.width);
      // White has equal red and alpha when premultiplied, even where it fades. Black mixed in from
      // outside would lower red alone.
      ASSERT_NEAR(c[0], c[3], 2) << name << " " << i;
    }
  }
}

// After these edits, a clamp and a blur find no transparent pixels at the photo's edge.
TEST_P(RandomEdges, OfEditedPhotosAreWhereTheyWere) {
  // The reduced photo reaches from 0.4 to 30.7 and up to 24.24, so three of its sides cover their
  // pixels only partly.
  const auto photo = card(100, 80)->imageByApplyingTransform({0.303, 0, 0, 0.303, 0.4, 0});
  // Saturation doesn't change white, so the edited photo must still match a white image.
  const auto edited = photo->imageByApplyingFilter("VLColorControls", {{"inputSaturation", 0.5}});
  const auto ramp = VLFilter::filterWithName("VLLinearGradient", {{"inputPoint1", LXPoint{30, 0}}})->outputImage();
  const Pixels white = shown(context, VLImage::whiteImage(), photo->extent());
  for (const auto& [name, inputs] : std::map<const char*, Ref<BWDictionary>>{
           {"VLSourceOverCompositing", {{"inputBackgroundImage", photo}}},
           {"VLSoftLightBlendMode", {{"inputBackgroundImage", photo}}},
           {"VLDissolveTransition", {{"inputTargetImage", photo}, {"inputTime", 0.5}}},
           {"VLSourceInCompositing", {{"inputBackgroundImage", VLImage::whiteImage()}}},
           {"VLMultiplyCompositing", {{"inputBackgroundImage", VLImage::whiteImage()}}},
           {"VLTwirlDistortion", {{"inputCenter", LXPoint{15, 12}}, {"inputRadius", 9}}},
           {"VLBlendWithMask", {{"inputBackgroundImage", photo}, {"inputMaskImage", ramp}}}}) {
    // The clamp repeats the outermost pixels, and the blur spreads them inwards. If an edit left
    // them partly transparent, a broad dark rim would appear.
    const auto whole = edited->imageByApplyingFilter(name, inputs)->imageByClampingToExtent();
    const auto soft = whole->imageByApplyingGaussianBlurWithSigma(3);
    expectSame(shown(context, soft, photo->extent()), white, 0, 0, 1, name);
  }
}

// Layers on a photo don't move its edge either, whether they are translucent, masked, or opaque but smaller.
TEST_P(RandomEdges, OfPhotosAreWhereTheyWereUnderLogosAndShades) {
  const auto photo = card(100, 80)->imageByApplyingTransform({0.303, 0, 0, 0.303, 0.4, 0});
  const LXRect all = photo->extent();
  const auto piece = [](const LXRect& r) { return VLImage::whiteImage()->imageByCroppingToRect(r); };
  const auto shade = VLFilter::filterWithName("VLLinearGradient", {{"inputPoint1", LXPoint{0, 16}},
                                                                   {"inputColor0", VLColor::colorWithRed(1, 1, 1, 0.6)},
                                                                   {"inputColor1", VLColor::clearColor()}})
                         ->outputImage()
                         ->imageByCroppingToRect(all);
  const auto softened = [&](const Ref<VLImage>& image) {
    return image->imageByClampingToExtent()->imageByApplyingGaussianBlurWithSigma(3)->imageByCroppingToRect(all);
  };
  // Uses the blurred photo within a square of 6 by 6 and the original elsewhere, like a retouched
  // spot.
  const auto spot = softened(photo)->imageByApplyingFilter(
      "VLBlendWithMask", {{"inputBackgroundImage", photo}, {"inputMaskImage", piece({9, 9, 6, 6})}});
  const auto onPhoto = [&](const Ref<VLImage>& layer) { return layer->imageByCompositingOverImage(photo); };
  const Pixels white = shown(context, VLImage::whiteImage(), all);
  // The logo in the corner and the bar extend past the photo's partly covered edge, and the first
  // logo lies inside. As photo and layers are white, none of them may show after the blur.
  for (const auto& [what, image] : std::map<const char*, Ref<VLImage>>{
           {"logo", onPhoto(piece({9, 9, 6, 6}))},
           {"logo in a corner", onPhoto(piece({25, 19, 6, 6}))},
           {"bar", onPhoto(piece({0, 0, 31, 5}))},
           {"shade", onPhoto(shade)},
           {"larger", onPhoto(shade)->imageByApplyingTransform({3, 0, 0, 3, -30, -30})},
           {"spot", spot},
           {"shape", piece(all)->imageByApplyingFilter("VLSourceInCompositing", {{"inputBackgroundImage", photo}})},
           {"nearest", photo->imageBySamplingNearest()}})
    expectSame(shown(context, softened(image), all), white, 0, 0, 1, what);

  // Backgrounds and neighbours keep all of their own pixels at the photo's edge.
  const auto large = [&](const Ref<VLImage>& image, const LXRect& r) {
    return shown(context, image->imageByApplyingTransform({4, 0, 0, 4, 0, 0}), r);
  };
  const LXRect whole{0, 0, 4 * all.width, 4 * all.height}, right{whole.width + 4, 0, 32, whole.height};
  // One background is generated and the other has stored pixels. White on white must leave no line
  // where the photo's edge covers its pixels partly.
  for (const auto& background : {piece(all), card(31, 25)})
    expectSame(large(photo->imageByCompositingOverImage(background), whole),
               shown(context, VLImage::whiteImage(), whole), 0, 0, 1, "ground");
  expectSame(large(onPhoto(card(10, 25)->imageByApplyingTransform({1, 0, 0, 1, 31, 0})), right),
             shown(context, VLImage::whiteImage(), right), 0, 0, 1, "neighbour");
}

// Rounding in a blur may leave slightly negative alpha around an image.
TEST_P(RandomEdges, OfBlurredImagesHaveNoHolesAfterAFilter) {
  for (const double radius : {4.77, 10.25, 12.0}) {
    const auto soft = card(90, 70)->imageByApplyingFilter("VLDiscBlur", {{"inputRadius", radius}});
    const auto turned = soft->imageByApplyingTransform(LXAffineTransformMakeRotation(-0.15));
    for (const char* name : {"VLNoiseReduction", "VLMedianFilter"}) {
      // White over white stays white, however much the blurred image covers. Only alpha outside
      // its valid range, or colour that doesn't match it, leaves a visible mark.
      const auto sheet = turned->imageByApplyingFilter(name)->imageByCompositingOverImage(VLImage::whiteImage());
      expectSame(shown(context, sheet, turned->extent()), shown(context, VLImage::whiteImage(), turned->extent()), 0, 0,
                 2, bwFormat("%s %g", name, radius));
    }
  }
}

// Pixel art: nearest sampling returns only colours that the image has.
TEST_P(RandomEdges, KeepTheirColorsWithNearestSampling) {
  Pixels board(12, 8, kVLFormatRGBA8);
  for (size_t y = 0; y < 8; ++y)
    for (size_t x = 0; x < 48; ++x) board.row<uint8_t>(y)[x] = x % 4 == 3 || (x / 4 + y) % 2 ? 255 : 0;
  const auto stored = board.image({{kVLImageColorSpace, sRGB()}});
  const auto brighter = [](const Ref<VLImage>& i) {
    return i->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 0.001}});
  };
  // Black and white have no saturation to lose, so this filter adds a step but no new colours.
  const auto duller = [](const Ref<VLImage>& i) {
    return i->imageByApplyingFilter("VLVibrance", {{"inputAmount", -0.5}});
  };
  for (const auto& source : {stored, stored->imageByInsertingIntermediate(), brighter(stored)})
    for (const LXAffineTransform& t :
         {LXAffineTransform{3, 0, 0, 3, 0, 0}, {1.7, 0, 0, 0.6, 0, 0}, {2, 1, -1, 2, 0, 0}})
      for (const auto& nearest :
           {source->imageBySamplingNearest(), brighter(source->imageBySamplingNearest()),
            duller(source->imageBySamplingNearest()),
            duller(source->imageBySamplingNearest())->imageByInsertingIntermediate(),
            duller(source->imageBySamplingNearest())->imageByClampingToRect({1.3, 1.6, 8.5, 4.2})})
        for (const LXRect& asked : {LXRect{0, 0, 30, 30}, {5, 3, 2, 1}}) {
          // The second region is only 2 by 1 pixels, for which the renderer needs little of the
          // source. Nearest sampling has to hold there as well.
          const Pixels p = shown(context, nearest->imageByApplyingTransform(t), asked);
          int mixed = 0;
          for (size_t i = 0; i < p.width * p.height; ++i) {
            const uint8_t* c = p.at<uint8_t>(i % p.width, i / p.width);
            // Counts opaque grays. Partly transparent pixels are left out, because the edge of the
            // enlarged image may fade.
            mixed += c[3] == 255 && c[0] > 1 && c[0] < 254;
          }
          EXPECT_EQ(mixed, 0) << t.a << " " << t.b << " " << asked.width;
        }
}

// The order of nearest sampling and filters doesn't change if another layer uses the image before or after the filter.
TEST_P(RandomEdges, OfNearestSampledImagesDontDependOnOtherLayers) {
  const auto code = VLFilter::filterWithName("VLQRCodeGenerator");
  code->setValue("others", "inputMessage");
  const auto picture = code->outputImage();
  const auto filtered = [&](const char* name) { return picture->imageByApplyingFilter(name); };
  for (const auto& source : {picture, filtered("VLColorInvert"), filtered("VLPhotoEffectNoir"),
                             filtered("VLColorInvert")->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", -1}})})
    for (const LXAffineTransform& t : {LXAffineTransform{2.3, 0.2, -0.2, 2.3, 10.3, 5.2}, {2, 0, 0, 2, 0.5, 0.5}}) {
      const auto large = source->imageByApplyingTransform(t);
      const Pixels alone = shown(context, large, {0, 0, 100, 100});
      for (const auto& other : {picture, source}) {
        // The other layer begins at column 150, outside the first view, so there it can only
        // influence how the image is prepared.
        const auto both = large->imageByCompositingOverImage(other->imageByApplyingTransform({1, 0, 0, 1, 150, 80}));
        const std::string what = bwFormat("%g %g", t.a, t.b);
        expectSame(alone, shown(context, both, {0, 0, 100, 100}), 0, 0, 1, what + " beside the view");
        // This view ends at 120 instead of 100, so the compared area begins 20 rows lower.
        expectSame(alone, shown(context, both, {0, 0, 200, 120}), 0, 20, 1, what);
      }
    }
}

// Many small images are filtered in separate programs. This stores intermediates, which other layers read between
// pixels.
TEST_P(RandomEdges, OfLayersDontDependOnTheNumberOfLayers) {
  Pixels board(18, 9, kVLFormatRGBA8);
  for (size_t y = 0; y < 9; ++y)
    for (size_t x = 0; x < 72; ++x) board.row<uint8_t>(y)[x] = (x / 4 + y) % 3 ? 255 : 0;
  const auto art = board.image({{kVLImageColorSpace, sRGB()}})
                       ->imageBySamplingNearest()
                       ->imageByApplyingTransform({3, 0, 0, 3, 0, 0});
  // Moved by fractions of a pixel and blurred, so the shadow reads the sharp art between its
  // pixels. It shares this art with the layer above it.
  const auto shadow = art->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", -3}})
                          ->imageByApplyingTransform({1, 0, 0, 1, -0.45, 0.3})
                          ->imageByApplyingGaussianBlurWithSigma(1.4);
  auto sheet = art->imageByCompositingOverImage(shadow);
  const Pixels alone = shown(context, sheet, {-6, -6, 66, 40});
  for (int i = 0; i < 12; ++i) {
    // Odd cards are inverted, cards 0 and 6 get the vibrance filter, and the others turn to black
    // and white.
    const char* edit = i % 2 ? "VLColorInvert" : i % 3 ? "VLPhotoEffectNoir" : "VLVibrance";
    sheet = card(5, 5)
                ->imageByApplyingFilter(edit)
                ->imageByApplyingTransform({1, 0, 0, 1, 10.0 * i, 60})
                ->imageByCompositingOverImage(sheet);
  }
  // A new context, because the first one may still have intermediates of `alone`.
  expectSame(alone, shown(newContext(), sheet, {-6, -6, 140, 80}), 0, 40, 1, "among others");
}

// A page crops photos, and a filter lifts their blacks. In a part that shows only one photo, the transparent area
// beside it must not get brighter.
TEST_P(RandomEdges, OfPagesLookTheSameInTilesThatShowOnePhoto) {
  Pixels white(20, 16, kVLFormatRGBX8);
  std::ranges::fill(white.bytes, 255);
  const auto photo = white.image({{kVLImageColorSpace, sRGB()}});
  const auto photos = photo->imageByApplyingTransform({1, 0, 0, 1, -5, -3})
                          ->imageByCompositingOverImage(photo->imageByApplyingTransform({1, 0, 0, 1, 34, 14}));
  const LXRect page{0, 0, 60, 40};
  // Red becomes 0.3 + 0.7 * red, so the filter turns black into a visible red. Applied to empty
  // pixels, it could add colour where there is no image.
  const auto faded = photos->imageByCroppingToRect(page)->imageByApplyingFilter(
      "VLColorPolynomial", {{"inputRedCoefficients", VLVector::vectorWithX(0.3, 0.7, 0, 0)}});
  const auto sheet = faded->imageByCompositingOverImage(VLImage::grayImage()->imageByCroppingToRect(page));
  const Pixels whole = shown(context, sheet, page);
  // The part from 8 to 24 shows the first photo, which ends at 15, and the empty area beside it.
  // The second photo begins at 34. The page's top is at 40 and the part's at 20, which gives row
  // 20.
  expectSame(shown(context, sheet, {8, 4, 16, 16}), whole, 8, 20, 1, "beside the photo");
}

// A resized clip overlaps the edge of a cropped one. Tiles that don't show the upper clip must still crop the lower
// one.
TEST_P(RandomEdges, OfCropsHideTheRestInTilesBesideAnInset) {
  Pixels white(50, 40, kVLFormatRGBA16);
  std::ranges::fill(white.bytes, 255);
  const auto clip = white.image({{kVLImageColorSpace, sRGB()}});
  // The inset reaches from 12.3 to 32.3 and up to 16.6, so it overlaps the lower clip, which
  // begins at 14.
  const auto inset = clip->imageByApplyingTransform({0.4, 0, 0, 0.4, 12.3, 0.6});
  const auto both = inset->imageByCompositingOverImage(clip->imageByCroppingToRect({5, 14, 20, 24}));
  const LXRect screen{0, 0, 60, 60};
  for (const LXAffineTransform& fit : {LXAffineTransform{1, 0, 0, 1, 0.5, 0}, {1.3, 0, 0, 1.3, 2, 1}}) {
    const auto image = both->imageByApplyingTransform(fit);
    // The part begins at 30, above the enlarged inset, which ends below 23. The lower clip was
    // cropped at column 25 but has pixels up to 50, and these would appear here if the crop were
    // skipped.
    expectSame(shown(context, image, {20, 30, 40, 20}), shown(context, image, screen), 20, 10, 1, "above the inset");
  }
}

// The cosine of π/2 isn't exactly 0 in floating point.
TEST_P(RandomEdges, LookTheSameInPartsAfterAQuarterTurn) {
  Pixels stripes(22, 11, kVLFormatRGBX8);
  for (size_t i = 0; i < 4 * 22 * 11; ++i) stripes.bytes[i] = i / 4 % 2 ? 250 : 20;
  const auto image = stripes.image({{kVLImageColorSpace, sRGB()}})
                         ->imageByApplyingTransform({1, 0, 0, 1, 0.16, 0.7})
                         ->imageByCroppingToRect({1.7, 0, 19, 10.7})
                         ->imageByApplyingTransform(LXAffineTransformMakeRotation(M_PI_2));
  const Pixels whole = shown(context, image, {-12, 0, 14, 24});
  for (size_t x = 0; x < 14; ++x)
    expectSame(shown(context, image, {double(x) - 12, 0, 1, 24}), whole, x, 0, 1, bwFormat("column %d", x));
}

// Applications compute sizes and crops with rounding errors.
TEST_P(RandomEdges, SnapToWholePixelsThatTheyNearlyReach) {
  Pixels pixels(30, 20, kVLFormatRGBX8);
  std::ranges::fill(pixels.bytes, 255);
  const auto white = pixels.image({{kVLImageColorSpace, sRGB()}});
  // The sheet is 40 + `longer` high, and the crop ends at 40 + `beyond`. Depending on which is
  // larger, the crop misses the edge or cuts off a sliver.
  const auto blurredSheet = [&](double longer, double beyond) {
    const auto sheet = white->imageByApplyingTransform({2, 0, 0, 2 + longer / 20, 0, 0})
                           ->imageByCroppingToRect({3, 3, 54, 37 + beyond});
    return shown(context, sheet->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", 3}}), {-10, -10, 80, 70});
  };
  const Pixels blurred = blurredSheet(0, 0);
  // The differences are at most about a thousandth of a pixel. If they added a nearly empty row,
  // the blur would have a different edge to work with.
  for (const auto& [longer, beyond] : {std::pair(1e-9, 1e-6), {1e-4, 5e-4}, {5e-4, 1e-4}, {0.0011, 5e-4}})
    expectSame(blurredSheet(longer, beyond), blurred, 0, 0, 1, bwFormat("%g longer, %g beyond", longer, beyond));

  // Turns by three quarters and enlarges by 3. The computed cosine is about 1e-16 instead of 0,
  // and must not cause a faint additional row, which the clamp would then repeat.
  const auto sharpSheet = [&](double cosine) {
    const auto turned = white->imageByApplyingTransform({3 * cosine, -3, 3, 3 * cosine, 0, 3.75});
    return shown(context, turned->imageByApplyingFilter("VLUnsharpMask")->imageByClampingToExtent(),
                 {-5, -95, 70, 105});
  };
  expectSame(sharpSheet(std::cos(3 * M_PI_2)), sharpSheet(0), 0, 0, 1, "turned by an angle");
}

// A slider that was moved back to its middle often leaves such a transform.
TEST_P(RandomEdges, IgnoreTransformsThatAreNearlyTheIdentity) {
  Pixels stripes(30, 20, kVLFormatRGBX8);
  for (size_t i = 0; i < 4 * 30 * 20; ++i) stripes.bytes[i] = i / 4 % 2 ? 230 : 30;
  const auto duller =
      stripes.image({{kVLImageColorSpace, sRGB()}})->imageByApplyingFilter("VLVibrance", {{"inputAmount", -0.3}});
  // Half a pixel in both directions mixes neighbouring stripes equally, so the result reacts
  // strongly to pixels that were already softened.
  const LXAffineTransform half{1, 0, 0, 1, 0.5, 0.5};
  const LXRect inside{2, 2, 20, 15};
  const Pixels want = shown(context, duller->imageByApplyingTransform(half), inside);
  // The largest value moves the last of 30 columns by only 0.0015 of a pixel, which can't be seen
  // in 8 bits.
  for (const double noise : {1e-9, 5e-7, 5e-6, 5e-5})
    for (const LXAffineTransform& t : {LXAffineTransform{1 + noise, 0, 0, 1 + noise, 0, 0}, {1, 0, 0, 1, noise, 0}})
      expectSame(shown(context, duller->imageByApplyingTransform(t)->imageByApplyingTransform(half), inside), want, 0,
                 0, 2, bwFormat("%g", noise));
}

// Only some columns show the far corners. These must not decide whether the image is resampled once or twice.
TEST_P(RandomEdges, OfCropsAfterTwoRotationsLookTheSameInParts) {
  Pixels board(70, 50, kVLFormatRGBA8);
  // The squares are 2 by 2 pixels, fine enough that resampling twice makes them visibly softer
  // than resampling once.
  for (size_t y = 0; y < 50; ++y)
    for (size_t x = 0; x < 280; ++x) board.row<uint8_t>(y)[x] = x % 4 == 3 || (x / 8 + y / 2) % 2 ? 255 : 60;
  const auto turned = board.image({{kVLImageColorSpace, sRGB()}})
                          ->imageByApplyingTransform(LXAffineTransformMakeRotation(0.172))
                          ->imageByApplyingTransform(LXAffineTransformMakeRotation(-1.825));
  for (const auto& way : {turned, turned->imageByApplyingOrientation(8)})
    for (const double scale : {0.6, 1.2}) {
      const LXRect e = way->extent();
      // Cuts unequal amounts from the four sides of the box around the turned image, which removes
      // some of its corners.
      const auto image = way->imageByCroppingToRect({e.x + 2.5, e.y + 14.5, e.width - 6, e.height - 20})
                             ->imageByApplyingTransform({scale, 0, 0, scale, 0, 0});
      const LXRect all = image->extent();
      const Pixels whole = shown(context, image, all);
      // Renders every fourth column on its own and leaves out 10 rows at the top and at the
      // bottom, so the compared area begins at row 10.
      for (size_t x = 0; x < whole.width; x += 4)
        expectSame(shown(context, image, {all.x + double(x), all.y + 10, 1, all.height - 20}), whole, x, 10, 1,
                   bwFormat("%g, column %d", scale, x));
    }
}

// The clamped rectangle extends beyond the left edge of the warped image. The compared columns don't show this edge,
// unlike the whole image.
TEST_P(RandomEdges, OfClampsAroundAWarpLookTheSameInParts) {
  static const auto kernel = VLWarpKernel::kernelWithString(
      "kernel vec2 wave() { return destCoord() + vec2(0.0, 1.5 * sin(0.7 * destCoord().x)); }");
  Pixels board(40, 30, kVLFormatRGBA8);
  for (size_t y = 0; y < 30; ++y)
    for (size_t x = 0; x < 160; ++x) board.row<uint8_t>(y)[x] = x % 4 == 3 || (x / 4 + y) % 2 ? 255 : 60;
  // The wave reads up to 1.5 pixels above or below a position. Two more rows on each side cover
  // this.
  const auto region = [](int, const LXRect& r) { return LXRectInset(r, 0, -2); };
  const auto waves = kernel->applyWithExtent({0, -2, 40, 34}, region, board.image({{kVLImageColorSpace, sRGB()}}), {});
  // The rectangle begins at -10, but the warped image at 0. The 10 columns between them have no
  // pixels of their own.
  const auto image = waves->imageByClampingToRect({-10, 5, 40, 12})->imageByApplyingTransform({1.4, 0, 0, 1, 0, 0.5});
  const LXRect all{-20, 0, 60, 20};
  const Pixels whole = shown(context, image, all);
  // All of these lie right of 0, where the warped image begins. The view starts at -20, so x = 14
  // is its column 34.
  for (const double x : {14, 15, 26, 37})
    expectSame(shown(context, image, {x, 0, 1, 20}), whole, size_t(x + 20), 0, 1, bwFormat("column %g", x));
}

}  // namespace
