#include "Glyphon/Text.h"

#include <algorithm>
#include <cmath>

#include "Basework/Module.h"
#include "Lattix/Color.h"

BW_CLASS_IMPLEMENT(GYFont, BWObject)
BW_CLASS_IMPLEMENT(GYFrame, BWObject)

bool GYFont::isEqual(const BWObject& other) const {
  auto* f = bwCast<GYFont>(&other);
  return f && f->name_ == name_ && f->size_ == size_;
}
Ref<GYFont> GYFontCreateWithName(std::string_view name, double size) {
  constexpr double kLargest = 1e5;
  return size > 0 && size <= kLargest ? make<GYFont>(std::string(name), size) : nullptr;
}

static const glyphon::DrawModule* module(Ref<BWError>* error) {
  static auto& problem = *new std::string;
  static const auto* const found =
      static_cast<const glyphon::DrawModule*>(bwOpenModule("glyphon-draw.so", glyphon::kModuleSymbol, problem));
  if (!found)
    BWError::set(error, kGYErrorDomain, kGYErrorMissingModule,
                 "The module that draws text can't be opened: " + problem);
  return found;
}

// In a space without bounds.
static glyphon::Run runOf(const BWAttributedString::Run& from) {
  glyphon::Run run{.text = from.text, .font = "Helvetica"};
  if (const auto font = as<GYFont>((*from.attributes)[kGYFontAttributeName])) {
    run.font = font->name();
    run.size = font->size();
  }
  if (const auto color = as<LXColor>((*from.attributes)[kGYForegroundColorAttributeName])) {
    static const auto toSRGB = LXColorTransformCreate(LXColorSpaceCreateWithName(kLXColorSpaceExtendedSRGB));
    std::ranges::copy(LXColorTransformConvertColor(toSRGB, color)->components(), run.color);
  }
  return run;
}

// Brings the colours into the smaller of two spaces that holds them all, and returns its name.
static const char* fitColors(std::span<glyphon::Run> runs) {
  const auto reachesOut = [](const glyphon::Run& run) {
    constexpr double kUnseen = 0.5 / 255;
    return std::ranges::any_of(run.color, [](double c) { return c < -kUnseen || c > 1 + kUnseen; });
  };
  const char* name = std::ranges::any_of(runs, reachesOut) ? kLXColorSpaceDisplayP3 : kLXColorSpaceSRGB;
  const auto transform = LXColorTransformCreate(LXColorSpaceCreateWithName(name));
  const auto from = LXColorSpaceCreateWithName(kLXColorSpaceExtendedSRGB);
  for (glyphon::Run& run : runs) {
    const auto color = LXColorTransformConvertColor(transform, LXColorCreate(from, run.color));
    std::ranges::transform(color->components(), run.color, [](double c) { return std::fmin(std::fmax(c, 0), 1); });
  }
  return name;
}

Ref<GYFrame> GYFrameCreate(const Ref<BWAttributedString>& text, Ref<BWError>* error) {
  const auto* draws = module(error);
  if (!draws) return nullptr;
  std::vector<glyphon::Run> runs;
  for (const auto& run : text->runs()) runs.push_back(runOf(run));
  const char* colorSpaceName = fitColors(runs);
  glyphon::Measure measure;
  if (draws->measure(runs, measure)) return make<GYFrame>(std::move(runs), colorSpaceName, measure);
  BWError::set(error, kGYErrorDomain, kGYErrorNoLayout, "The text can't be laid out.");
  return nullptr;
}

bool GYFrameDraw(const Ref<GYFrame>& frame, const Ref<LXContext>& context, LXPoint at, double scale) {
  const auto* draws = module(nullptr);
  if (!draws || !context) return false;
  const size_t width = context->width(), height = context->height(), rowBytes = width * 4;
  uint8_t* pixels = nullptr;
  const auto data = BWData::withLength(rowBytes * height, &pixels);
  const double top = static_cast<double>(height) - at.y - frame->size().height * scale;
  if (!data || !draws->draw(frame->runs(), at.x, top, scale, pixels, width, height, rowBytes)) return false;
  const auto drawn = LXImageCreate({.width = width,
                                    .height = height,
                                    .bytesPerRow = rowBytes,
                                    .colorSpace = LXColorSpaceCreateWithName(frame->colorSpaceName()),
                                    .bitmapInfo = kLXBitmapByteOrder32Little | kLXImageAlphaPremultipliedFirst},
                                   LXDataProviderCreateWithData(data));
  return LXContextDrawImage(context, {0, 0, static_cast<double>(width), static_cast<double>(height)}, drawn);
}

std::string GYFrame::description() const {
  std::string all = colorSpaceName_ + std::string("\n");
  for (const auto& run : runs_)
    all += bwFormat("%zu %s %.17g [%g %g %g %g] %s\n", run.text.size(), run.font, run.size, run.color[0], run.color[1],
                    run.color[2], run.color[3], run.text);
  return all;
}
