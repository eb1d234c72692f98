// Images of text, drawn when they are rendered.
#include <cmath>
#include <cstring>

#include "Glyphon/Text.h"
#include "Velorin/image/leaf-options.h"
#include "color/color-space.h"

static constexpr const char* kMethod = "-[VLImage(TextImage) initWithAttributedString:format:options:]";

// The 1 x 1 probe and the drawing block both describe their bitmap here, so a format that passes
// the probe is described in the same way when it is drawn.
static LXImageDescription bitmapOf(VL::PixelFormat format, const Ref<LXColorSpace>& space, size_t width, size_t height,
                                   size_t rowBytes) {
  return {.width = width,
          .height = height,
          .bitsPerComponent = static_cast<size_t>(VL::format_bits_per_component(format)),
          .bitsPerPixel = static_cast<size_t>(VL::format_bits_per_pixel(format)),
          .bytesPerRow = rowBytes,
          .colorSpace = space,
          .bitmapInfo = VL::format_LXBitmapInfo(format, true)};
}

// Returns equal digests for texts that look the same.
static Ref<BWData> digestOf(const Ref<GYFrame>& frame, VL::PixelFormat format, float scale, double margin,
                            const Ref<LXColorSpace>& space) {
  // Nine significant digits tell any two float scales apart. The margin is a whole number up to
  // 200, which %g prints in full.
  std::string text = frame->description() + bwFormat("format %d scale %.9g margin %g\n", format, scale, margin);
  // The space is the one from the options, not the default, because the default follows from the
  // format, which is already in the text.
  for (const auto& s : {frame->colorSpace(), space}) text += LXColorSpaceCopyEquivalentICCData(s)->text();
  return BWData::withBytes(text.data(), text.size());
}

Ref<VLImage> VLImage::imageWithAttributedString(const Ref<BWAttributedString>& string, VLFormat code,
                                                const Ref<BWDictionary>& options) {
  if (!string) return nullptr;
  const VL::PixelFormat format = VL::format_modernize(code, kMethod);
  const auto given = VL::given_ColorSpace((*options)[kVLImageColorSpace], kVLImageColorSpace);
  const auto space = given                             ? given
                     : VL::format_is_luminance(format) ? LXColorSpaceCreateDeviceGray()
                                                       : LXColorSpaceCreateDeviceRGB();
  const auto scaleOption = (*options)[kVLImageTextScaleFactor], marginOption = (*options)[kVLImageTextPadding];
  const float scale = scaleOption ? scaleOption->floatValue() : 1;
  // The margin is in pixels, not points: 2.3 becomes 3, -4 becomes 0, and without the option it is
  // 1.
  const double margin = marginOption ? std::clamp(std::ceil(marginOption->doubleValue()), 0.0, 200.0) : 1;
  // A context of one pixel shows whether the format and colour space can be drawn at all, so that
  // a failure is reported now and not during a render.
  if (!LXBitmapContextCreate(nullptr, bitmapOf(format, space, 1, 1, 0)))
    return refuse("%{public}s text can't be drawn in format %{public}s.", kMethod, VL::name_for_format(format));

  Ref<BWError> error;
  // As a set, it reports a reason once, however often it occurs in the text.
  std::set<std::string> ignored;
  const auto frame = GYFrameCreate(string, &error, &ignored);
  if (!frame) return refuse("%{public}s %{public}@", kMethod, error->localizedDescription());
  for (const std::string& why : ignored) complain("%{public}s %{public}s", kMethod, why);
  // Glyphs may extend beyond the bounds of the text, which is then moved by whole points.
  const auto [lineWidth, lineHeight] = frame->size();
  // The 0.001 absorbs rounding errors: 2.0005 points outside give a move of 2, but 2.3 give 3.
  const auto moved = [](double outside) { return outside > 0 ? std::ceil(outside - 0.001) : 0; };
  const double right = moved(-frame->left()), up = moved(frame->bottom() - lineHeight);
  // The margin is added on both sides after scaling. With scale 2 and margin 1, 10.2 points become
  // 21 + 2 = 23 pixels.
  const auto pixels = [&](double points) { return std::ceil(std::ceil(points * scale - 0.001) + 2 * margin); };
  const double width = pixels(std::max(lineWidth, frame->right()) + right);
  const double height = pixels(lineHeight - std::min(frame->top(), 0.0) + up);
  constexpr double kLargest = 32767;
  // Written as a negation so that NaN fails too. Text without any size passes if it has a margin,
  // and gives nullptr without one.
  if (!(scale > 0 && width >= 1 && height >= 1)) return nullptr;
  if (!(width <= kLargest && height <= kLargest))
    return refuse("%{public}s the text is too large: %.0f x %.0f pixels, where a side can have %.0f.", kMethod, width,
                  height, kLargest);

  // There is one tile, so the block always draws the whole image.
  return withImageProvider(
      [=](void* memory, size_t rowBytes, size_t, size_t, size_t w, size_t h) {
        // The block captures by value, so it holds its own references to the frame and space for
        // renders that come after this method returns. Memory is zeroed first because glyphs cover
        // only some of the pixels.
        std::memset(memory, 0, rowBytes * h);
        const auto bitmap = LXBitmapContextCreate(memory, bitmapOf(format, space, w, h, rowBytes));
        // The moves are in points and must be scaled, while the margin is already in pixels.
        if (!GYFrameDraw(frame, bitmap, {margin + right * scale, margin + up * scale}, scale)) throw std::bad_alloc();
      },
      static_cast<size_t>(width), static_cast<size_t>(height), format, space,
      {{kVLImageProviderContentDigest, digestOf(frame, format, scale, margin, given)}});
}
