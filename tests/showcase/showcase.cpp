/*
 * Turns short text lines into filters that are ready to render. The lines come from the .txt files
 * of the showcase folder, which are read once and split into a filter name and pairs of key and
 * text. To build a filter, its image inputs get the pictures, then the text of each setting is
 * converted to the class that the filter's own attributes name for that input. Percentages and
 * drawn patterns are measured by the photo's extent, so the photo must exist before a line is
 * applied.
 */
#include "showcase/showcase.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iomanip>
#include <set>
#include <sstream>

#include "Mediary/CameraCalibration.h"
#include "Neuralis/Model.h"
#include "Velorin/VLDetector.h"
#include "Velorin/VLImage.h"
#include "Velorin/VLVector.h"

namespace showcase {
namespace {

// Expects a filter name and then pairs like Radius=5 or Text="two words". std::quoted also takes a
// bare word, so quotes are needed just for values with spaces. The loop ends as soon as no
// complete pair can be read.
Line parse(const std::string& family, const std::string& text) {
  Line line{family};
  std::istringstream words(text);
  words >> line.filter;
  for (std::string key, value; std::getline(words >> std::ws, key, '=') && words >> std::quoted(value);)
    line.settings.emplace_back(key, value);
  return line;
}

using Color = std::array<float, 4>;

// Returns an image whose colours are a function of the position in the extent, from 0 to 1.
Ref<VLImage> drawn(const LXRect& extent, Color (*colorAt)(float x, float y)) {
  // The pattern has a fixed size and is scaled to the extent, e.g. by 2 for a width of 512. The
  // scaling keeps the origin in place, so the extent must start there to show the whole pattern.
  constexpr int kSide = 256;
  uint8_t* bytes = nullptr;
  const auto data = BWData::withLength(kSide * kSide * 4, &bytes);
  // The first row in memory gets y = 1 and the last gets y = 0, so y points up as in image
  // coordinates. Colours are clamped while they are stored, so the functions below may return
  // values outside 0 to 1.
  for (int y = kSide - 1; y >= 0; y--)
    for (int x = 0; x < kSide; x++)
      for (const float c : colorAt(float(x) / (kSide - 1), float(y) / (kSide - 1)))
        *bytes++ = static_cast<uint8_t>(std::lround(255 * std::clamp(c, 0.f, 1.f)));
  // Clamping to the extent comes before the scaling. Otherwise the enlarged border pixels would
  // blend with the transparency around the bitmap.
  return VLImage::imageWithBitmapData(data, kSide * 4, {kSide, kSide}, kVLFormatRGBA8, Ref<LXColorSpace>())
      ->imageByClampingToExtent()
      ->imageByApplyingTransform(LXAffineTransformMakeScale(extent.width / kSide, extent.height / kSide))
      ->imageByCroppingToRect(extent);
}

// Is 0.5 at a distance of 0.35 from the centre and grows inwards. With a softness of 0.2, it
// reaches 1 at a distance of 0.25 and 0 at 0.45.
float disc(float x, float y, float softness) { return 0.5f + (0.35f - std::hypot(x - 0.5f, y - 0.5f)) / softness; }
// Alpha follows the colour, so the surroundings of the disc are transparent. In `mask` they are
// opaque black.
Color shape(float x, float y) {
  const float v = disc(x, y, 0.005f);
  return {v, v, v, v};
}
Color mask(float x, float y) {
  const float v = disc(x, y, 0.2f);
  return {v, v, v, 1};
}
// Red is full from x = 0.5 on. Blue falls from 0.4 to 0 at x = 0.5, is clamped to 0 up to x = 0.8,
// and then rises to 0.8.
Color ramp(float x, float) { return {2 * x, x * x, x < 0.5f ? 0.4f - 0.8f * x : 4 * x - 3.2f, 1}; }
Color shades(float x, float) { return {x, x, x, 1}; }
// Multiplying by the absolute value squares the difference but keeps its sign. Where `lit` is
// negative, the colour is clamped to black while alpha stays positive, which gives a shadow
// opposite the highlight.
Color gloss(float x, float y) {
  const float lit = 1.2f * (y - x) * std::fabs(y - x) + 2 * std::pow(y - 0.5f, 3.f);
  return {lit, lit, lit, std::fabs(lit)};
}

// An unknown name gives null, which `filter` reports as a setting that the filter doesn't take.
Ref<VLImage> pictureNamed(const std::string& name, const Pictures& pictures) {
  const LXRect extent = pictures.photo->extent();
  if (name == "photo") return pictures.photo;
  if (name == "other") return pictures.other;
  if (name == "palette") return drawn({0, 0, 8, 1}, ramp);
  if (name == "thumbnail")
    return pictures.photo->imageByClampingToExtent()
        ->imageByApplyingTransform(LXAffineTransformMakeScale(0.125, 0.125), true)
        ->imageByCroppingToRect(LXRectIntegral({extent.x / 8, extent.y / 8, extent.width / 8, extent.height / 8}));
  // Rounding down puts the cut between two rows of pixels, also if the height is odd.
  if (name == "half") return pictures.other->imageByCroppingToRect({0, 0, extent.width, std::floor(extent.height / 2)});
  if (name == "gloss") return drawn({0, 0, 256, 256}, gloss);
  if (name == "cutout")
    return pictures.photo->imageByApplyingFilter("VLSourceInCompositing",
                                                 {{kVLInputBackgroundImageKey, drawn(extent, shape)}});
  // The first pair is spelled out with `&shape` so that the list's type has a function pointer.
  // The other pairs then convert to it.
  for (const auto& [word, colors] : {std::pair{"shape", &shape}, {"mask", mask}, {"ramp", ramp}, {"shades", shades}})
    if (name == word) return drawn(extent, colors);
  return nullptr;
}

// Returns the numbers of a list, or none if the text isn't a list of numbers.
std::vector<double> numbersOf(const std::string& text, const LXRect& extent) {
  std::vector<double> numbers;
  std::istringstream words(text);
  for (std::string word; std::getline(words, word, ',');) {
    char* end = nullptr;
    const double number = std::strtod(word.c_str(), &end);
    // One bad word rejects the whole list. After a number, nothing but a single percent sign may
    // follow.
    if (end == word.c_str() || (*end && std::strcmp(end, "%"))) return {};
    // The place in the list selects the side: even places take the width, odd ones the height. For
    // an extent of 512 x 256, "50%,50%" becomes 256 and 128.
    numbers.push_back(*end ? number * (numbers.size() % 2 ? extent.height : extent.width) / 100 : number);
  }
  return numbers;
}

// Returns the calibration of a camera with this table of lens distortion.
Ref<BWObject> lensWith(const std::vector<double>& table, const LXRect& extent) {
  const auto w = float(extent.width), h = float(extent.height);
  return make<RQCameraCalibrationData>(RQCameraCalibrationData::Values{
      {{w, 0, 0, 0, w, 0, w / 2, h / 2, 1}, {w, h}, {}, {}, {w / 2, h / 2}, {table.begin(), table.end()}}});
}

// Obtains the descriptor by drawing a code with this text and letting the detector read it back.
Ref<BWObject> codeSaying(const std::string& text) {
  const auto code = VLFilter::filterWithName("VLQRCodeGenerator", {{"inputMessage", text}})
                        ->outputImage()
                        ->imageByApplyingTransform(LXAffineTransformMakeScale(4, 4));
  const auto found = VLDetector::detectorOfType(VLDetectorTypeQRCode)->featuresInImage(code);
  return as<VLQRCodeFeature>((*found)[0])->symbolDescriptor();
}

// Classes that take plain text or names are handled first, the rest must be lists of numbers. Null
// means that the text doesn't suit the class.
Ref<BWObject> valueOf(const std::string& text, const std::string& className, const Pictures& pictures) {
  if (className == "VLImage") return pictureNamed(text, pictures);
  if (className == "BWString") return BWString::box(text);
  if (className == "VLBarcodeDescriptor") return codeSaying(text);
  if (className == "BWAttributedString") return make<BWAttributedString>(text, nullptr);
  if (className == "NQModel")
    return NQModel::modelWithContentsOfURL(BWURL::fileURLWithPath(SHOWCASE_FOLDER "/" + text));
  // Semicolons separate the vectors, so "0,0;50%,50%" gives two. Percentages start with the width
  // again in each.
  if (className == "BWArray") {
    auto vectors = make<BWArray>();
    std::istringstream lists(text);
    for (std::string list; std::getline(lists, list, ';');) vectors->push_back(valueOf(list, "VLVector", pictures));
    return vectors;
  }
  std::vector<double> n = numbersOf(text, pictures.photo->extent());
  if (n.empty()) return nullptr;
  // Three numbers are an opaque colour.
  if (className == "VLColor" && n.size() == 3) n.push_back(1);
  if (className == "VLColor" && n.size() == 4) return VLFilterValue{n[0], n[1], n[2], n[3]}.object(className);
  if (className == "BWAffineTransform" && n.size() == 6)
    return VLFilterValue{n[0], n[1], n[2], n[3], n[4], n[5]}.object(className);
  if (className == "RQCameraCalibrationData") return lensWith(n, pictures.photo->extent());
  // A single number stays a vector if the input asks for one.
  if (className != "VLVector" && n.size() == 1) return BWNumber::box(n[0]);
  return VLVector::vectorWithValues(n.data(), n.size());
}

}  // namespace

const std::vector<Line>& lines() {
  static const std::vector<Line> all = [] {
    std::vector<Line> found;
    // The set sorts the paths, because a directory iterator has no specified order.
    const std::set<std::filesystem::path> paths(std::filesystem::directory_iterator(SHOWCASE_FOLDER), {});
    for (const auto& path : paths) {
      if (path.extension() != ".txt" || path.stem() == "CMakeLists") continue;
      std::ifstream file(path);
      // Skips empty lines and those that start with #. The file's name without its extension
      // becomes the family.
      for (std::string text; std::getline(file, text);)
        if (!text.empty() && text[0] != '#') found.push_back(parse(path.stem(), text));
    }
    return found;
  }();
  return all;
}

std::vector<Line> linesOf(const std::string& filter) {
  std::vector<Line> own;
  std::ranges::copy_if(lines(), std::back_inserter(own), [&](const Line& l) { return l.filter == filter; });
  // Callers can therefore use the first element without a check.
  if (own.empty()) own.push_back({"", filter});
  return own;
}

std::vector<std::string> allFilters() {
  std::vector<std::string> names;
  // Creates an object of each candidate to leave out classes that can't be instantiated. `adopt`
  // takes over the trial object, so it is released at once.
  for (const BWClass* c = BWClass::first(); c; c = c->next)
    if (c->library && c != &VLFilter::class_ && c->isSubclassOf(VLFilter::class_) &&
        Ref<BWObject>::adopt(c->create ? c->create() : nullptr))
      names.push_back(c->name);
  std::ranges::sort(names);
  return names;
}

std::string classOfInput(const VLFilter& filter, const std::string& key) {
  const auto name = (*as<BWDictionary>((*filter.attributes())[key]))[kVLAttributeClass];
  return name ? name->description() : "";
}

Ref<VLFilter> plainFilter(const std::string& name, const Pictures& pictures) {
  const auto filter = VLFilter::filterWithName(name);
  if (!filter) throw BWException("Showcase", "There is no filter " + name);
  // `std::exchange` yields true once, so the first image input gets the photo and later ones get
  // the other picture.
  bool first = true;
  for (const auto& key : filter->inputKeys())
    if (classOfInput(*filter, key) == "VLImage")
      filter->setValue(std::exchange(first, false) ? pictures.photo : pictures.other, key);
  return filter;
}

Ref<VLFilter> filter(const Line& line, const Pictures& pictures) {
  const auto filter = plainFilter(line.filter, pictures);
  // Returns whether the input was set. The three calls below ignore that, because many filters
  // lack these inputs. They run before the line's own settings, which can thus replace them.
  const auto set = [&](const std::string& word, const std::string& text) {
    const std::string key = "input" + word, className = classOfInput(*filter, key);
    const auto value = className.empty() ? nullptr : valueOf(text, className, pictures);
    // The word "none" has no picture and would look like a failure, so it is told apart here and
    // clears the input.
    const bool unsets = className == "VLImage" && text == "none";
    if (value || unsets) filter->setValue(value, key);
    return value || unsets;
  };
  set("Center", "50%,50%");
  set("Extent", "0,0,100%,100%");
  set("Time", "0.4");
  for (const auto& [word, text] : line.settings)
    if (!set(word, text)) throw BWException("Showcase", line.filter + " doesn't take " + word + "=" + text);
  return filter;
}

std::string photoPath() { return SHOWCASE_FOLDER "/portrait.png"; }
Ref<VLImage> photo() { return VLImage::imageWithContentsOfFile(photoPath()); }

}  // namespace showcase
