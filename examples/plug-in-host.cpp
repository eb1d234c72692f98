// Loads a plug-in, prints the names of its filters, and applies them all to a photo:
//
//   plug-in-host build/release/examples/plug-in/Sample.plugin photo.jpg out.png
#include <Velorin/Velorin.h>

#include <algorithm>
#include <cstdio>

int main(int count, char** words) {
  if (count != 4) return std::fprintf(stderr, "plug-in-host <plug-in> <photo> <out.png>\n"), 2;
  const auto photo = VLImage::imageWithContentsOfFile(words[2]);
  if (!photo) return std::fprintf(stderr, "%s is no image file that can be read.\n", words[2]), 1;

  const char* path = words[1];
  const auto before = VLFilter::filterNamesInCategories({});
  VLPlugIn::loadPlugInAllowExecutableCode(BWURL::fileURLWithPath(path), true);
  const auto after = VLFilter::filterNamesInCategories({});
  if (after == before) return std::fprintf(stderr, "%s brings no filters.\n", path), 1;

  auto image = photo;
  for (const std::string& name : after) {
    if (std::ranges::count(before, name)) continue;
    std::printf("%s\n", name.c_str());
    // Filters from kernel files have an infinite extent.
    image = image->imageByApplyingFilter(name)->imageByCroppingToRect(photo->extent());
  }

  Ref<BWError> error;
  if (!VLContext::context()->writePNGRepresentationOfImage(image, BWURL::fileURLWithPath(words[3]), kVLFormatRGBA8,
                                                           LXColorSpaceCreateWithName(kLXColorSpaceSRGB), nullptr,
                                                           &error))
    return std::fprintf(stderr, "%s\n", error->localizedDescription().c_str()), 1;
}
