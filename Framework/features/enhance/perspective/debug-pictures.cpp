/*
 * Builds pictures by chaining generator and compositing filters over a photo, and writes them as
 * PNG files. plotLines is the base: plotCluster stacks three calls of it, so later colours cover
 * earlier ones. correctedOverCheckerboard instead applies an estimate's correction to a picture,
 * which may already have lines drawn on it.
 */
#include "enhance/perspective/debug-pictures.h"

#include "Velorin/VLContext.h"
#include "core/private-file.h"
#include "core/settings.h"
#include "enhance/perspective/estimator.h"
#include "filters/filter-kit.h"

namespace VL::Perspective {

Ref<VLImage> plotLines(const Ref<VLImage>& image, const Ref<VLColor>& color, const Lines& lines) {
  // Returning the image itself lets callers chain plots without checking for empty families.
  if (lines.empty()) return image;
  const LXRect extent = image->extent();
  // One pixel of width for every 500 on the longer side, but at least one: 1024 pixels give 2, and
  // 400 give 1.
  const float width = std::max(1.f, std::floor(float(std::max(extent.width, extent.height)) / 500));
  const vec2 rising{2 * width, 2 * width}, falling{2 * width, -2 * width};
  const auto mesh = make<BWArray>();
  const auto stroke = [&](vec2 from, vec2 to) { mesh->push_back(vec(from.x, from.y, to.x, to.y)); };
  for (const Line& line : lines) {
    stroke(line.a, line.b);
    // Both arms pass through the end. With a width of 2 they reach 4 pixels from it in x and in y.
    for (const vec2 end : {line.a, line.b})
      for (const vec2 arm : {rising, falling}) stroke(end - arm, end + arm);
  }
  // Strokes and crosses can reach past the border, so the mesh is cropped to keep the extent of
  // the result equal to the image's.
  return VLFilter::filterWithName("VLMeshGenerator",
                                  {{"inputMesh", mesh}, {"inputWidth", width}, {"inputColor", color}})
      ->outputImage()
      ->imageByCroppingToRect(extent)
      ->imageByCompositingOverImage(image);
}

Ref<VLImage> plotCluster(const Ref<VLImage>& image, const Cluster& cluster) {
  const auto outliers = plotLines(image, VLColor::redColor(), cluster.outliers);
  return plotLines(plotLines(outliers, VLColor::greenColor(), cluster.inliers), VLColor::cyanColor(), cluster.pair);
}

Ref<VLImage> correctedOverCheckerboard(const Ref<VLImage>& image, const Estimate& estimate, double focalLength) {
  const auto corrected = correctionFilter(image, estimate, focalLength)->outputImage();
  const LXRect extent = corrected->extent();
  // The squares measure a twentieth of the shorter side, so 1000 pixels give squares of 50.
  const auto board = VLFilter::filterWithName("VLCheckerboardGenerator",
                                              {{"inputCenter", vec(LXRectGetMidX(extent), LXRectGetMidY(extent))},
                                               {"inputWidth", 0.05 * std::min(extent.width, extent.height)}})
                         ->outputImage()
                         ->imageByCroppingToRect(extent);
  const auto mask = VLImage::imageWithColor(VLColor::colorWithRed(1, 1, 1, 0.95))->imageByCroppingToRect(extent);
  // The mask lets 5 percent of the board through the photo. Compositing over the board again fills
  // the places that the rotation has left transparent.
  return corrected
      ->imageByApplyingFilter("VLBlendWithAlphaMask", {{"inputBackgroundImage", board}, {"inputMaskImage", mask}})
      ->imageByCompositingOverImage(board);
}

void VLImageToFile(const Ref<VLImage>& image, std::string_view name) {
  const auto png = VLContext::_cachedContext("VLImageToFile", nullptr)
                       ->PNGRepresentationOfImage(image, ::kVLFormatRGBAh, LXColorSpaceCreateDeviceRGB());
  writePrivately(png->text(), bwFormat("%s/%s.png", VL_TEMP_DIR(), name));
}

}  // namespace VL::Perspective
