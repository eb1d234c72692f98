/*
 * Turns attributed text into a Passage of plain runs, has the drawing module measure it, and keeps
 * both in a GYFrame that can be drawn repeatedly. GYFrameCreate reads the attributes through a
 * table of setters, refuses texts that would take too long, and then moves all colours into one
 * colour space, which the frame remembers. GYFrameDraw lets the module draw the passage into a
 * bitmap of its own, labels that with the frame's colour space and draws it into the context. The
 * colours in a passage therefore mean nothing without the space stored beside them.
 */
#include "Glyphon/Text.h"

#include <algorithm>
#include <cmath>

#include "Basework/Coder.h"
#include "Glyphon/DrawAccess.h"
#include "Lattix/Color/ColorInSRGB.h"
#include "Lattix/Color/ColorSpaceDefinition.h"
#include "Lattix/Color/ToneCurve.h"

BW_CLASS_IMPLEMENT(GYFont, BWObject)
BW_CLASS_IMPLEMENT(GYFrame, BWObject)

static const BWAttributeClass fonts(GYFont::class_), colors(LXColor::class_);

// Names are compared as written, and sizes exactly. The hash covers the name alone, which agrees
// with this: equal fonts have equal hashes.
bool GYFont::isEqual(const BWObject& other) const {
  auto* f = bwCast<GYFont>(&other);
  return f && f->name_ == name_ && f->size_ == size_;
}
// NaN fails both comparisons, and so is refused too.
static bool canBeSize(double size) {
  constexpr double kLargest = 1e5;
  return size > 0 && size <= kLargest;
}
// The constructor doesn't check the size, so fonts should be made here.
Ref<GYFont> GYFontCreateWithName(std::string_view name, double size) {
  return canBeSize(size) ? make<GYFont>(std::string(name), size) : nullptr;
}

// Encoding and decoding must use the same keys; changing one makes fonts that were encoded earlier
// unreadable.
static constexpr const char *kName = "name", *kSize = "size";

void GYFont::encodeWithCoder(BWCoder& coder) const {
  coder.encodeObject(name_, kName);
  coder.encodeDouble(size_, kSize);
}
bool GYFont::initWithCoder(BWCoder& coder) {
  name_ = coder.decode<BWString>(kName)->str();
  size_ = coder.decodeDouble(kSize);
  // Decoded sizes bypass GYFontCreateWithName, so its check is repeated here.
  return canBeSize(size_);
}

static const glyphon::DrawModule* module(Ref<BWError>* error) {
  std::string problem;
  const auto* found = glyphon::drawing<glyphon::DrawModule>(glyphon::kModuleSymbol, problem);
  if (!found)
    BWError::set(error, kGYErrorDomain, kGYErrorMissingModule,
                 "The module that draws text can't be opened: " + problem);
  return found;
}

// Setters for the attributes. They return false for a value of the wrong type or out of range.
namespace {

using glyphon::Passage, glyphon::RGBA, glyphon::Run;

// `to` is either an RGBA or an optional one; assigning a complete RGBA at the end serves both, and
// leaves `to` alone on failure. The parts aren't clamped here, because fitColors() must see which
// of them lie outside sRGB.
bool setColor(auto& to, const BWObject* value) {
  const Ref<LXColor> color(const_cast<LXColor*>(bwCast<LXColor>(value)));
  if (!color) return false;
  RGBA parts{};
  std::ranges::copy(LXColorCreateCopyInSRGB(color)->components(), parts.begin());
  to = parts;
  return true;
}

bool setNumber(auto& to, const BWObject* value, double least, double most) {
  const auto* number = bwCast<BWNumber>(value);
  // Written as a negated range so that NaN is refused as well.
  if (!number || !(number->doubleValue() >= least && number->doubleValue() <= most)) return false;
  // For a whole number such as `underlines`, this cuts off the fraction: 1.7 becomes 1.
  to = static_cast<std::remove_reference_t<decltype(to)>>(number->doubleValue());
  return true;
}

bool setFont(Run& run, const BWObject* value) {
  const auto* font = bwCast<GYFont>(value);
  if (font) run.font = font->name(), run.size = font->size();
  return font;
}

// Alignment belongs to the passage rather than the run, so a later run overrides an earlier one.
// Natural has no name here; it is what remains when no run sets another.
bool setAlignment(Passage& passage, const BWObject* value) {
  using enum glyphon::Alignment;
  constexpr std::pair<std::string_view, glyphon::Alignment> kNames[] = {
      {"left", Left}, {"center", Center}, {"right", Right}};
  const auto* text = bwCast<BWString>(value);
  for (const auto& [name, alignment] : kNames)
    if (text && text->str() == name) return passage.alignment = alignment, true;
  return false;
}

constexpr double kLongest = 1e4;
constexpr const char* kColor = "an LXColor";
// One row for each attribute. `takes` completes the sentence that addRun() reports for a refused
// value, so the limits in its words must be changed together with those passed to setNumber(). The
// lambdas capture nothing, as they have to convert to plain function pointers.
constexpr struct {
  std::string_view name;
  const char* takes;
  bool (*set)(Passage&, Run&, const BWObject* value);
} kAttributes[] = {
    {kGYFontAttributeName, "a GYFont", [](Passage&, Run& r, const BWObject* v) { return setFont(r, v); }},
    {kGYForegroundColorAttributeName, kColor, [](Passage&, Run& r, const BWObject* v) { return setColor(r.color, v); }},
    {kGYBackgroundColorAttributeName, kColor,
     [](Passage&, Run& r, const BWObject* v) { return setColor(r.background, v); }},
    {kGYUnderlineAttributeName, "a number from 0 to 2",
     [](Passage&, Run& r, const BWObject* v) { return setNumber(r.underlines, v, 0, 2); }},
    {kGYLetterSpacingAttributeName, "a number from -10000 to 10000",
     [](Passage&, Run& r, const BWObject* v) { return setNumber(r.letterSpacing, v, -kLongest, kLongest); }},
    {kGYLineHeightAttributeName, "a number from 0 to 100",
     [](Passage&, Run& r, const BWObject* v) { return setNumber(r.lineHeight, v, 0, 100); }},
    {kGYOutlineWidthAttributeName, "a number from 0 to 10000",
     [](Passage&, Run& r, const BWObject* v) { return setNumber(r.outlineWidth, v, 0, kLongest); }},
    {kGYOutlineColorAttributeName, kColor, [](Passage&, Run& r, const BWObject* v) { return setColor(r.outline, v); }},
    {kGYAlignmentAttributeName, "\"left\", \"center\" or \"right\"",
     [](Passage& p, Run&, const BWObject* v) { return setAlignment(p, v); }},
};

// Attributes that are absent or refused leave the defaults in place: Helvetica here, and those of
// Run for the rest.
void addRun(Passage& passage, const BWAttributedString::Run& from, std::set<std::string>* ignored) {
  Run run{.text = from.text, .font = "Helvetica"};
  if (from.attributes)
    for (const auto& [name, value] : *from.attributes) {
      const auto known = std::ranges::find(kAttributes, name, [](const auto& a) { return a.name; });
      const bool exists = known != std::end(kAttributes);
      // The setter has to come before the test of `ignored`, or attributes would have no effect
      // for callers that don't ask for the sentences. `exists` guards `known`, which is the
      // table's end for an unknown name.
      if ((exists && known->set(passage, run, value.get())) || !ignored) continue;
      ignored->insert(exists ? bwFormat("the attribute \"%s\" takes %s.", name, known->takes)
                             : bwFormat("there is no attribute \"%s\".", name));
    }
  passage.runs.push_back(std::move(run));
}

// Passes the colours by reference, so that `f` can change them. Absent ones are skipped and stay
// absent.
void eachColor(std::vector<Run>& runs, auto&& f) {
  for (Run& run : runs) {
    f(run.color);
    if (run.background) f(*run.background);
    if (run.outline) f(*run.outline);
  }
}

// The colour space that all colours of the text share, so that they needn't be converted. Nil if they differ, or if 8
// bits for each component are too few for that space, as with linear and HDR ones.
Ref<LXColorSpace> ownSpace(const BWAttributedString& text) {
  Ref<LXColorSpace> own;
  for (const auto& run : text.runs()) {
    if (!run.attributes) continue;
    for (const auto& [name, value] : *run.attributes) {
      const auto* color = bwCast<LXColor>(value.get());
      // Looks at all values that are colours, whatever their attribute's name. The first one sets
      // the space, and a later one that differs settles the matter.
      if (color && own && !LXColorSpaceEqualToColorSpace(own, color->colorSpace())) return nullptr;
      if (color) own = color->colorSpace();
    }
  }
  if (LXColorSpaceGetModel(own) != kLXColorSpaceModelRGB || !LXColorSpaceSupportsOutput(own) || LXColorSpaceIsHDR(own))
    return nullptr;
  // Only the first component's curve is looked at. A space without a curve there is kept.
  const auto& curve = own->definition().decode[0];
  return curve && lxCurveIsLinear(*curve) ? nullptr : own;
}

// Converts the colours to the first of several colour spaces whose gamut holds them all, and returns that space.
Ref<LXColorSpace> fitColors(std::vector<Run>& runs, const Ref<LXColorSpace>& own) {
  const auto from = LXColorSpaceCreateWithName(kLXColorSpaceExtendedSRGB);
  std::vector<Ref<LXColorSpace>> spaces;
  // The text's own space is tried first, and the others follow from the narrowest gamut to the
  // widest.
  if (own) spaces.push_back(own);
  for (const char* name : {kLXColorSpaceSRGB, kLXColorSpaceDisplayP3, kLXColorSpaceITUR_2020})
    spaces.push_back(LXColorSpaceCreateWithName(name));
  for (const auto& space : spaces) {
    const auto transform = LXColorTransformCreate(space);
    // Each attempt starts from the unchanged colours, because clamping and rounding for a space
    // that proves too small would spoil them for the next.
    std::vector<Run> fitted = runs;
    bool reachOut = false;
    eachColor(fitted, [&](RGBA& color) {
      constexpr double kUnseen = 0.5 / 255;
      std::ranges::copy(LXColorTransformConvertColor(transform, LXColorCreate(from, color))->components(),
                        color.begin());
      // Allows for half an 8-bit step, about 0.002, before the clamp below hides the excess: 1.001
      // still fits and becomes 1, while 1.01 calls for a wider space.
      reachOut |= std::ranges::any_of(color, [](double c) { return c < -kUnseen || c > 1 + kUnseen; });
      // Round to the nearest 8-bit value here, since the module would round down.
      for (double& c : color) c = std::round(std::fmin(std::fmax(c, 0), 1) * 255) / 255;
    });
    // The last space is taken even if colours lie outside it; they have been clamped by then. So
    // the loop always returns a space.
    if (reachOut && space != spaces.back()) continue;
    runs = std::move(fitted);
    return space;
  }
  return nullptr;
}

}  // namespace

// Limits the time of the layout, which grows with the square of the number of lines, and of that of fonts and sizes.
static bool isTooLong(const std::vector<Run>& runs) {
  constexpr size_t kMostLines = 5'000, kMostFonts = 500;
  // The views point into `runs`, which outlives the set. The same font in two sizes counts twice.
  std::set<std::pair<std::string_view, double>> fonts;
  size_t lines = 0;
  for (const Run& run : runs) {
    fonts.emplace(run.font, run.size);
    // In "a\r\nb", the search for "\r" finds the pair and adds 0, and the search for "\n" adds 1.
    // Line ends are added up over all runs, while a pair split between two runs counts as two.
    for (const char* end : {"\n", "\r", "\u2029"})
      for (size_t at = 0; (at = run.text.find(end, at)) != run.text.npos; at++)
        lines += run.text.compare(at, 2, "\r\n") != 0;  // "\r\n" is one line end, and counts at its "\n"
  }
  return lines > kMostLines || fonts.size() > kMostFonts;
}

Ref<GYFrame> GYFrameCreate(const Ref<BWAttributedString>& text, Ref<BWError>* error, std::set<std::string>* ignored) {
  const auto* draws = module(error);
  if (!draws) return nullptr;
  Passage passage;
  // `ignored` is filled here, so it may hold sentences even when the creation fails further on.
  for (const auto& run : text->runs()) addRun(passage, run, ignored);
  if (isTooLong(passage.runs)) {
    BWError::set(error, kGYErrorDomain, kGYErrorNoLayout,
                 "The text has more than 5,000 lines, or more than 500 fonts and sizes.");
    return nullptr;
  }
  // ownSpace() needs the original text, since the colours in the passage have already been
  // converted to sRGB. The fitted colours must be in place before the passage moves into the
  // frame.
  const auto colorSpace = fitColors(passage.runs, ownSpace(*text));
  glyphon::Measure measure;
  if (draws->measure(passage, measure)) return make<GYFrame>(std::move(passage), colorSpace, measure);
  BWError::set(error, kGYErrorDomain, kGYErrorNoLayout,
               "There are no fonts to draw the text with, or they can't be opened in its size.");
  return nullptr;
}

bool GYFrameDraw(const Ref<GYFrame>& frame, const Ref<LXContext>& context, LXPoint at, double scale) {
  const auto* draws = module(nullptr);
  if (!draws || !context) return false;
  // The bitmap is as large as the whole context, however small the text is, so that the image
  // below covers it pixel for pixel.
  const size_t width = context->width(), height = context->height(), rowBytes = width * 4;
  uint8_t* pixels = nullptr;
  const auto data = BWData::withLength(rowBytes * height, &pixels);
  // Converts from the bottom left corner with y upwards to the top left with y downwards. In a
  // context 100 high, a text 20 high at y = 10 and a scale of 2 gets 100 - 10 - 40 = 50. `at` is
  // in pixels and isn't scaled.
  const double top = static_cast<double>(height) - at.y - frame->size().height * scale;
  if (!data || !draws->draw(frame->passage(), at.x, top, scale, pixels, width, height, rowBytes)) return false;
  const auto drawn = LXImageCreate({.width = width,
                                    .height = height,
                                    .bytesPerRow = rowBytes,
                                    .colorSpace = frame->colorSpace(),
                                    .bitmapInfo = kLXBitmapByteOrder32Little | kLXImageAlphaPremultipliedFirst},
                                   LXDataProviderCreateWithData(data));
  return LXContextDrawImage(context, {0, 0, static_cast<double>(width), static_cast<double>(height)}, drawn);
}

std::string GYFrame::description() const {
  std::string all = bwFormat("%d\n", static_cast<int>(passage_.alignment));
  const auto add = [&](const std::optional<RGBA>& c) {
    // An absent colour still leaves its semicolon, so a background can't be mistaken for an
    // outline. Six digits are enough to tell apart colours rounded to steps of 1/255.
    if (c) all += bwFormat(" [%g %g %g %g]", (*c)[0], (*c)[1], (*c)[2], (*c)[3]);
    all += ';';
  };
  for (const Run& run : passage_.runs) {
    // The length comes before the text, so that line breaks or digits within a text can't make two
    // different passages read the same. 17 digits tell any two doubles apart.
    all += bwFormat("%zu %s %.17g %d %.17g %.17g %.17g", run.text.size(), run.font, run.size, run.underlines,
                    run.letterSpacing, run.lineHeight, run.outlineWidth);
    for (const auto& color : {std::optional(run.color), run.background, run.outline}) add(color);
    all += run.text + '\n';
  }
  // The measured size is included, because the same text looks different once a missing font has been installed.
  return all +
         bwFormat("%.17g %.17g %.17g %.17g", measure_.width, measure_.inkRight, measure_.inkTop, measure_.inkBottom);
}
