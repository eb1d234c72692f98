// Finds the filters that improve a photo, prints their names, and applies them:
//
//   enhance in.jpg out.jpg                   red eyes, colours and tones
//   enhance in.jpg out.jpg --level --crop    also levels the horizon, and crops around faces
//   enhance in.jpg out.jpg --keep-tones --perspective --tone --color=0.3
#include <Velorin/Velorin.h>

#include <cmath>
#include <cstdio>
#include <map>
#include <numbers>
#include <optional>
#include <string>

// Turns a photo into a corrected JPEG through a chain of images that main builds in a fixed order:
// perspective, the automatic filters, then light, tone and colour. Each step takes the image of
// the step before, so a slider's statistics describe the picture as already changed. The photo
// itself is kept beside the chain, as its properties are written to the file. Wrong arguments, an
// unreadable photo and a failed write all end in fail, which makes the exit status 1.
static constexpr const char* kUsage =
    "enhance <photo> <out.jpg> [<switch>]...\n"
    "  --level          level the horizon\n"
    "  --crop           crop around faces\n"
    "  --perspective    make upright lines upright\n"
    "  --keep-tones     leave colours and tones to the sliders\n"
    "Sliders, at the value that suits the photo or at one from -1 to 1, as in --tone=0.5:\n"
    "  --tone           darker or lighter\n"
    "  --color          duller or more vivid\n"
    "  --light          light for the dark parts alone";

using Switches = std::map<std::string, std::optional<double>>;

static int fail(const std::string& why) {
  std::fprintf(stderr, "%s\n", why.c_str());
  return 1;
}

static double degrees(double radians) { return radians * 180 / std::numbers::pi; }

static std::string textOf(const Ref<BWObject>& value) {
  if (const auto turn = as<BWAffineTransform>(value))
    return bwFormat("%.2f°", degrees(std::atan2(turn->transformStruct().m12, turn->transformStruct().m11)));
  if (const auto list = as<BWArray>(value)) return bwFormat("(%zu)", list->count());
  if (const auto data = as<BWData>(value)) return bwFormat("(%zu bytes)", data->length());
  return as<BWNumber>(value) ? bwFormat("%.3g", value->doubleValue()) : value->description();
}

static void print(const Ref<VLFilter>& filter) {
  std::printf("%s", filter->name().c_str());
  // Inputs without a value are left out, and so is the image, which has no useful short text.
  for (const std::string& key : filter->inputKeys())
    if (const auto value = filter->valueForKey(key); value && key != kVLInputImageKey)
      std::printf(" %s=%s", key.c_str(), textOf(value).c_str());
  std::printf("\n");
}

// Returns a rectangle within the photo's frame without the transparent corners that a perspective filter leaves.
static LXRect filledBy(const Ref<VLFilter>& filter, const LXRect& photo) {
  const auto matrix = as<VLVector>(filter->valueForKey("outputTransform"));  // row by row
  // Maps a point through the 3 by 3 matrix. The division by the third row's result is what makes
  // it a perspective map; with a last row of 0, 0, 1 it divides by 1 and the map is affine.
  const auto moved = [&](double x, double y) {
    const auto row = [&](size_t i) {
      return matrix->valueAtIndex(3 * i) * x + matrix->valueAtIndex(3 * i + 1) * y + matrix->valueAtIndex(3 * i + 2);
    };
    return LXPoint{row(0) / row(2), row(1) / row(2)};
  };
  const double right = photo.x + photo.width, top = photo.y + photo.height;
  const LXPoint a = moved(photo.x, photo.y), b = moved(right, photo.y), c = moved(right, top), d = moved(photo.x, top);
  // The sides of the warped photo may slant, so the inner one of each side's two corners counts,
  // rounded inwards to whole pixels. If the left corners land at x = 12.3 and 40.6 and the right
  // ones at 980.2 and 955.9, x is 41 and the width 955 - 41 = 914.
  const double x = std::ceil(std::max(a.x, d.x)), y = std::ceil(std::max(a.y, b.y));
  return {x, y, std::floor(std::min(b.x, c.x)) - x, std::floor(std::min(c.y, d.y)) - y};
}

static Ref<VLImage> withPerspectiveUndone(const Ref<VLImage>& image) {
  const auto filter = image->autoPerspectiveFilterWithOptions();  // changes nothing in most portraits and landscapes
  const auto angle = [&](const char* key) { return degrees(filter->valueForKey(key)->doubleValue()); };
  std::printf("Pitch %.1f°, yaw %.1f°, roll %.1f°\n", angle("inputPitch"), angle("inputYaw"), angle("inputRoll"));
  const LXRect filled = filledBy(filter, image->extent());
  // Cropping leaves the lower left corner at filled.x, filled.y, so the image is moved back to the
  // origin. The properties are set again because main goes on with this image as its photo, and
  // takes the file's properties from it.
  return filter->outputImage()
      ->imageByCroppingToRect(filled)
      ->imageByApplyingTransform(LXAffineTransformMakeTranslation(-filled.x, -filled.y))
      ->imageBySettingProperties(image->properties());
}

// An editor keeps the statistics, and repeats only the rest while a slider moves.
static Ref<VLImage> withTone(Ref<VLImage> image, std::optional<double> slider) {
  const auto statistics = image->smartToneStatistics();
  // A slider without a number arrives as an empty optional and takes the value that the statistics
  // suggest. A given number is used as it is, even 0.
  const double value = slider.value_or((*statistics)["autoValue"]->doubleValue());
  const auto inputs = VLImage::smartToneAdjustmentsForValue(value, statistics);
  image = image->imageByApplyingFilter("VLSmartToneFilter", inputs);
  std::printf("--tone=%.2f\n", value);
  return image;
}

static Ref<VLImage> withColor(const Ref<VLImage>& image, std::optional<double> slider) {
  const auto statistics = image->smartColorStatistics();
  const double value = slider.value_or((*statistics)["satAutoValue"]->doubleValue());
  std::printf("--color=%.2f\n", value);
  return image->imageByApplyingFilter("VLSmartColorFilter", VLImage::smartColorAdjustmentsForValue(value, statistics));
}

static Ref<VLImage> withLight(const Ref<VLImage>& image, std::optional<double> slider) {
  const auto statistics = image->localLightStatistics();
  const double value = slider.value_or((*statistics)["localAutoValue"]->doubleValue());
  std::printf("--light=%.2f\n", value);
  return image->imageByApplyingFilter("VLLocalLightFilter",
                                      {{"inputLightMap", (*statistics)["lightMap"]}, {"inputLocalLight", value}});
}

int main(int count, char** words) {
  if (count < 3) return fail(kUsage);
  Switches switches;
  for (int i = 3; i < count; i++) {
    const std::string word = words[i], name = word.substr(0, word.find('='));
    // The usage text doubles as the list of known switches, so a new switch needs a line there
    // that starts with two spaces. The space after the name keeps a mere beginning such as --to
    // from passing as --tone.
    if (!name.starts_with("--") || std::string(kUsage).find("\n  " + name + " ") == name.npos) return fail(kUsage);
    // A switch is absent from the map, present without a number, or present with one. In
    // --tone=0.5 the name has 6 characters, so the number is read from index 7.
    switches[name] = name == word ? std::nullopt : std::optional(std::atof(&word[name.size() + 1]));
  }
  // The search for vertical lines needs an upright image.
  auto photo = VLImage::imageWithContentsOfFile(words[1], {{kVLImageApplyOrientationProperty, true}});
  if (!photo) return fail(std::string("Can't read ") + words[1]);
  // Do this first, because changed tones change the lines that are found.
  if (switches.contains("--perspective")) photo = withPerspectiveUndone(photo);

  const auto filters =
      photo->autoAdjustmentFiltersWithOptions({{kVLImageAutoAdjustLevel, switches.contains("--level")},
                                               {kVLImageAutoAdjustCrop, switches.contains("--crop")},
                                               {kVLImageAutoAdjustEnhance, !switches.contains("--keep-tones")}});
  Ref<VLImage> image = photo;
  // Each filter gets the result so far as its input and hands its output to the next. With an
  // empty list, image stays the photo.
  for (const auto& found : *filters) {
    const auto filter = as<VLFilter>(found);
    filter->setValue(image, kVLInputImageKey);
    image = filter->outputImage();
  }
  for (const auto& filter : *filters) print(as<VLFilter>(filter));
  // This order holds whatever the order of the switches on the command line, and a change to it
  // changes the statistics that the later steps see.
  if (switches.contains("--light")) image = withLight(image, switches["--light"]);
  if (switches.contains("--tone")) image = withTone(image, switches["--tone"]);
  if (switches.contains("--color")) image = withColor(image, switches["--color"]);

  Ref<BWError> error;
  if (!VLContext::context()->writeJPEGRepresentationOfImage(
          image->imageBySettingProperties(photo->properties()), BWURL::fileURLWithPath(words[2]),
          LXColorSpaceCreateWithName(kLXColorSpaceSRGB), nullptr, &error))
    return fail(words[2] + (": " + error->localizedDescription()));
}
