// Works out what a photo needs, prints it, and does it:
//
//   enhance in.jpg out.jpg                   red eyes, colours and tones
//   enhance in.jpg out.jpg --level --crop    also levels the horizon, and crops around faces
#include <Velorin/Velorin.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>
#include <numbers>
#include <string>

static constexpr const char* kUsage =
    "enhance <photo> <out.jpg> [<switch>]...\n"
    "  --level         level the horizon\n"
    "  --crop          crop around faces\n"
    "  --keep-tones    leave colours and tones as they are";

static int fail(const std::string& why) {
  std::fprintf(stderr, "%s\n", why.c_str());
  return 1;
}

static double degrees(double radians) { return radians * 180 / std::numbers::pi; }

static std::string textOf(const Ref<BWObject>& value) {
  if (const auto turn = as<BWAffineTransform>(value))
    return bwFormat("%.2f°", degrees(std::atan2(turn->transformStruct().m12, turn->transformStruct().m11)));
  if (const auto list = as<BWArray>(value)) return bwFormat("(%zu)", list->count());
  return as<BWNumber>(value) ? bwFormat("%.3g", value->doubleValue()) : value->description();
}

// Prints the filter, and answers what it makes of the image.
static Ref<VLImage> applied(const Ref<VLFilter>& filter, const Ref<VLImage>& image) {
  std::printf("%s", filter->name().c_str());
  for (const std::string& key : filter->inputKeys())
    if (const auto value = filter->valueForKey(key); value && key != kVLInputImageKey)
      std::printf(" %s=%s", key.c_str(), textOf(value).c_str());
  std::printf("\n");
  filter->setValue(image, kVLInputImageKey);
  return filter->outputImage();
}

int main(int count, char** words) {
  if (count < 3) return fail(kUsage);
  std::map<std::string, double> switches;  // "--name" is 1, "--name=0.5" that number
  for (int i = 3; i < count; i++) {
    const std::string word = words[i], name = word.substr(0, word.find('='));
    if (!name.starts_with("--") || std::string(kUsage).find("  " + name + (name == word ? " " : "=")) == name.npos)
      return fail(kUsage);
    switches[name] = name == word ? 1 : std::atof(&word[name.size() + 1]);
  }
  const auto photo = VLImage::imageWithContentsOfFile(words[1]);
  if (!photo) return fail(std::string("Can't read ") + words[1]);

  const auto filters =
      photo->autoAdjustmentFiltersWithOptions({{VLDetectorImageOrientation, std::max(VLOQgetOrientation(photo), 1)},
                                               {kVLImageAutoAdjustLevel, switches.contains("--level")},
                                               {kVLImageAutoAdjustCrop, switches.contains("--crop")},
                                               {kVLImageAutoAdjustEnhance, !switches.contains("--keep-tones")}});
  Ref<VLImage> image = photo;
  for (const auto& filter : *filters) image = applied(as<VLFilter>(filter), image);

  Ref<BWError> error;
  if (!VLContext::context()->writeJPEGRepresentationOfImage(
          image->imageBySettingProperties(photo->properties()), BWURL::fileURLWithPath(words[2]),
          LXColorSpaceCreateWithName(kLXColorSpaceSRGB), nullptr, &error))
    return fail(words[2] + (": " + error->localizedDescription()));
}
