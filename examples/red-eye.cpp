// Finds the red eyes in a photo and repairs them:
//
//   red-eye party.jpg out.jpg     writes the repaired photo, and stores the repairs in out.xmp
//   red-eye party.jpg out.jpg repairs.xmp     applies stored repairs without a search, at any size of the photo
#include <Velorin/Velorin.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <string>
#include <vector>

static int fail(const std::string& why) {
  std::fprintf(stderr, "%s\n", why.c_str());
  return 1;
}

static std::vector<Ref<VLFilter>> proposedRepairs(const Ref<VLImage>& photo) {
  const auto proposed = photo->autoAdjustmentFiltersWithOptions(
      {{kVLImageAutoAdjustEnhance, false}, {VLDetectorImageOrientation, std::max(VLOQgetOrientation(photo), 1)}});
  std::vector<Ref<VLFilter>> filters;
  for (const auto& filter : *proposed) filters.push_back(as<VLFilter>(filter));
  return filters;
}

int main(int count, char** words) {
  if (count != 3 && count != 4) return fail("red-eye <photo> <out.jpg> [<repairs.xmp>]");
  const auto photo = VLImage::imageWithContentsOfFile(words[1]);
  if (!photo) return fail(std::string("Can't read ") + words[1]);

  const bool replays = count == 4;
  const auto filters =
      replays ? VLFilter::filterArrayFromSerializedXMP(BWData::withContentsOfFile(words[3]), photo->extent())
              : proposedRepairs(photo);
  if (filters.empty()) return fail("There is nothing to repair.");

  Ref<VLImage> repaired = photo;
  for (const auto& filter : filters) {
    filter->setValue(repaired, kVLInputImageKey);
    repaired = filter->outputImage();
  }
  Ref<BWError> error;
  if (!VLContext::context()->writeJPEGRepresentationOfImage(
          repaired->imageBySettingProperties(photo->properties()), BWURL::fileURLWithPath(words[2]),
          LXColorSpaceCreateWithName(kLXColorSpaceSRGB), nullptr, &error))
    return fail(words[2] + (": " + error->localizedDescription()));

  const std::string sidecar = std::filesystem::path(words[2]).replace_extension("xmp");
  if (!replays && !VLFilter::serializedXMPFromFilters(filters, photo->extent())->writeToFile(sidecar))
    return fail("Can't write " + sidecar);
}
