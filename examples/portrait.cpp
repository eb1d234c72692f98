// Blurs the background of a photo as a wide lens would:
//
//   portrait holiday.heic out.jpg                          a file with a disparity map
//   portrait photo.jpg disparity.tif out.jpg --aperture 2  or the map in a file of its own, in 1/m
//
// Options:
//   --matte <file>      a mask of the person
//   --focus <x>,<y>     the sharp point, from 0 to 1, counted from the bottom left
//   --version <1 to 3>  the version of the renderer
//   --shape <name>      the shape of blurred lights in version 1: hearts, pentagons, rings, stars, swirl, warp, lens1,
//   lens2
#include <Velorin/Velorin.h>

#include <cstdio>
#include <cstdlib>
#include <map>
#include <string>
#include <vector>

// Opens a map without a colour space, because it holds numbers, not colours.
static Ref<VLImage> openMap(const std::string& path) {
  return VLImage::imageWithContentsOfFile(path, {{kVLImageColorSpace, BWNull::null()}});
}

static int fail(const std::string& why) {
  std::fprintf(stderr, "%s\n", why.c_str());
  return 1;
}

int main(int count, char** words) {
  std::vector<std::string> files;
  std::map<std::string, std::string> options;
  for (int i = 1; i < count; ++i) {
    const std::string word = words[i];
    if (word.starts_with("--") && i + 1 < count)
      options[word] = words[++i];
    else
      files.push_back(word);
  }
  if (files.size() < 2 || files.size() > 3)
    return fail(
        "portrait <photo> [<disparity>] <out.jpg> [--matte <file>] [--focus <x>,<y>] [--aperture <f-number>] "
        "[--version <1 to 3>] [--shape <name>]");

  // Both functions also find the faces, to keep them sharp.
  const auto context = VLContext::context();
  Ref<VLFilter> effect;
  if (files.size() == 2) {
    effect = context->depthBlurEffectFilterForImageURL(BWURL::fileURLWithPath(files[0]));
  } else {
    const auto photo = VLImage::imageWithContentsOfFile(files[0]);
    effect = context->depthBlurEffectFilterForImage(photo, openMap(files[1]), nullptr,
                                                    std::max(VLOQgetOrientation(photo), 1));
  }
  if (!effect) return fail("There is no photo with a disparity.");

  for (const auto& [option, text] : options) {
    double x, y;
    if (option == "--matte" && openMap(text))
      effect->setValue(openMap(text), "inputMatteImage");
    else if (option == "--focus" && std::sscanf(text.c_str(), "%lf,%lf", &x, &y) == 2)
      effect->setValue(LXRect{x - 0.05, y - 0.05, 0.1, 0.1}, "inputFocusRect");
    else if (option == "--aperture")
      effect->setValue(std::atof(text.c_str()), "inputAperture");
    else if (option == "--version")
      effect->setValue(BWDictionary::of({{"Version", std::atoi(text.c_str())}}), "inputAuxDataMetadata");
    else if (option == "--shape")
      effect->setValue(text, "inputShape");
    else
      return fail("Can't use " + option + " " + text);
  }

  Ref<BWError> error;
  if (!context->writeJPEGRepresentationOfImage(effect->outputImage(), BWURL::fileURLWithPath(files.back()),
                                               LXColorSpaceCreateWithName(kLXColorSpaceSRGB), nullptr, &error))
    return fail(files.back() + ": " + error->localizedDescription());
}
