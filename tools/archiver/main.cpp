// Compiles programs of the device ahead of time: does what clients will ask for, on small pictures, and keeps the
// native code. An archive is found by its name beside the product.
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>

#include "Velorin/Velorin.h"
#include "Work/ForEach.h"
#include "Work/Limits.h"
#include "gpu/harvest.h"

namespace {

// The size of the test picture and also of the area that deliver writes, whatever the size of the
// image it gets.
constexpr size_t kWidth = 96, kHeight = 64;
using Context = Ref<VLContext>;
using Image = Ref<VLImage>;

Image picture(bool opaque) {
  std::vector<uint8_t> bytes(kWidth * kHeight * 4);
  // Colour bytes stay below 128, so that none exceeds the alpha of the translucent picture and its
  // pixels are valid premultiplied ones. Byte 4, for example, is 148 % 128 = 20.
  for (size_t i = 0; i < bytes.size(); ++i)
    bytes[i] = i % 4 == 3 ? (opaque ? 255 : 128) : static_cast<uint8_t>(i * 37 % 128);
  return VLImage::imageWithBitmapData(BWData::withBytes(bytes.data(), bytes.size()), kWidth * 4, {kWidth, kHeight},
                                      kVLFormatRGBA8, LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
}

// What programs read most: photos and graphics from files, and memory.
std::vector<Image> sources() {
  const auto space = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const auto context = VLContext::context();
  // The first two are encoded and read back, so that work on them begins with a decoded file. JPEG
  // has no alpha and gets the opaque picture; the PNG and the plain memory are translucent.
  return {VLImage::imageWithData(context->JPEGRepresentationOfImage(picture(true), space)),
          VLImage::imageWithData(context->PNGRepresentationOfImage(picture(false), kVLFormatRGBA8, space)),
          picture(false)};
}

// Where they put the result: into files, and into memory for a screen.
void deliver(const Context& context, const Image& image) {
  // Effects can return images that are larger than the picture or have no bounds. The crop gives
  // each output the same finite frame, and an image that lies wholly outside it is skipped.
  const Image shown = image->imageByCroppingToRect({0, 0, kWidth, kHeight});
  if (LXRectIsEmpty(shown->extent())) return;
  const auto space = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  context->JPEGRepresentationOfImage(shown, space);
  context->PNGRepresentationOfImage(shown, kVLFormatRGBA8, space);
  std::vector<uint8_t> bytes(kWidth * kHeight * 4);
  // Renders into the same memory twice, with sRGB as the destination's colour space and then with
  // none given.
  for (const auto& to : {space, Ref<LXColorSpace>()})
    context->render(shown, bytes.data(), kWidth * 4, {0, 0, kWidth, kHeight}, kVLFormatRGBA8, to);
}

// Its inputs show an effect: those that would leave the picture as it is lie half-way to the end of their sliders.
Image filtered(const Image& image, const std::string& name) {
  const auto filter = VLFilter::filterWithName(name);
  filter->setDefaults();
  const auto attributes = filter->attributes();
  for (const std::string& key : filter->inputKeys()) {
    const auto about = as<BWDictionary>((*attributes)[key]);
    const auto identity = as<BWNumber>((*about)[kVLAttributeIdentity]),
               most = as<BWNumber>((*about)[kVLAttributeSliderMax]);
    const auto value = as<BWNumber>(filter->valueForKey(key));
    // Only numbers that have both an identity and a slider maximum are changed, and only if they
    // are at the identity. With an identity of 1 and a maximum of 4, a value of 1 becomes 2.5.
    // Other inputs keep their defaults.
    if (identity && most && value && value->doubleValue() == identity->doubleValue())
      filter->setValue((value->doubleValue() + most->doubleValue()) / 2, key);
  }
  filter->setValue(image, kVLInputImageKey);
  const Image result = filter->outputImage();
  // A filter without a result passes its input on, so that a chain of two filters still has an
  // image to deliver.
  return result ? result : image;
}

// Returns the work as separate functions that take their context as an argument, so that main can
// run them in parallel and in any order.
std::vector<std::function<void(const Context&)>> commonWork() {
  // Must be static: the pairs at the end use images[0], and a lambda does not capture a static
  // variable but reads it in place. The functions run after this one has returned, when a local
  // vector would be gone.
  static const std::vector<Image> images = sources();
  std::vector<std::string> names;
  for (const char* category : {kVLCategoryColorAdjustment, kVLCategoryColorEffect, kVLCategoryBlur, kVLCategorySharpen,
                               kVLCategoryStylize, kVLCategoryGeometryAdjustment})
    for (const std::string& name : VLFilter::filterNamesInCategory(category))
      if (const auto keys = VLFilter::filterWithName(name)->inputKeys();
          std::find(keys.begin(), keys.end(), kVLInputImageKey) != keys.end())
        names.push_back(name);
  std::vector<std::function<void(const Context&)>> work;
  for (const Image& image : images) {
    // Captures by value, so each function holds its own reference to the image after the loop has
    // moved on. The scales cover an unchanged, a reduced and an enlarged picture.
    work.push_back([=](const Context& c) {
      for (const double scale : {1.0, 0.5, 1.5})
        deliver(c, image->imageByApplyingTransform(LXAffineTransformMakeScale(scale, scale)));
    });
    for (const std::string& name : names) work.push_back([=](const Context& c) { deliver(c, filtered(image, name)); });
  }
  // Two at a time, of those that every editor has.
  const char* const usual[] = {
      "VLExposureAdjust", "VLColorControls",         "VLVibrance", "VLTemperatureAndTint", "VLGammaAdjust",
      "VLSepiaTone",      "VLHighlightShadowAdjust", "VLVignette", "VLHueAdjust",          "VLSharpenLuminance"};
  // Takes both orders of each pair, 10 × 9 = 90 functions, since a chain in the other order is a
  // different computation.
  for (const char* first : usual)
    for (const char* second : usual)
      if (first != second)
        work.push_back([=](const Context& c) { deliver(c, filtered(filtered(images[0], first), second)); });
  return work;
}

std::vector<std::function<void(const Context&)>> portraits(double size) {
  std::vector<std::function<void(const Context&)>> work;
  for (const double aperture : {2.8, 8.0})
    work.push_back([=](const Context& c) {
      // The size is a factor: 4 makes a photo of 384 × 256 and 16 one of 1536 × 1024. The effect
      // sees the whole photo, although deliver keeps only a corner of 96 × 64. The photo serves as
      // its own disparity image.
      const Image photo = picture(true)->imageByApplyingTransform(LXAffineTransformMakeScale(size, size));
      deliver(c, photo->imageByApplyingFilter("VLDepthBlurEffect",
                                              {{"inputDisparityImage", photo}, {"inputAperture", aperture}}));
    });
  return work;
}

std::vector<std::function<void(const Context&)>> workFor(const std::string& archive) {
  // This archive needs no picture: prewarming the session is all its work.
  if (archive == kVLRedEyeRepairBinaryArchive)
    return {[](const Context& c) {
      const auto session = make<VLDualRedEyeRepairSession>();
      session->context = c;
      session->prewarm();
    }};
  if (archive == kVLPortraitFilterV2ProxySizeBinaryArchive) return portraits(4);
  if (archive == kVLPortraitFilterV2FullSizeBinaryArchive || archive == kVLDAVadirovaBinaryArchive)
    return portraits(16);
  // Any name that is not matched above gets the common work.
  return commonWork();
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 3) return std::fputs("usage: archiver name folder\n", stderr), 1;
  namespace fs = std::filesystem;
  const std::string name = arguments[1];
  const fs::path made = fs::absolute(arguments[2]), scratch = made / ("archive-" + name);
  // Removes what an interrupted run may have left, so that old code cannot end up in the new
  // archive.
  fs::remove_all(scratch);
  // These must be set before workFor, which for the common work already makes a context and
  // encodes pictures. setenv copies its strings, so the temporary map may go afterwards.
  for (const auto& [setting, value] :
       std::map<const char*, std::string>{{"VL_HARVEST_BIN_ARCHIVE", "1"},
                                          {"VL_HARVEST_BIN_ARCHIVE_ABSOLUTE_PATH", scratch},
                                          {"VL_ADD_PROCESS_NAME_TO_BIN_ARCHIVE", "0"},
                                          {"VL_BIN_ARCHIVE_SERIALIZATION_METHOD", "0"},
                                          {"VL_USE_ARCHIVED_KERNELS", "0"}})
    setenv(setting, value.c_str(), 1);
  VL::harvestsForEveryProcessor = true;
  const auto work = workFor(name);
  // Each function gets a context of its own, so none is shared between threads. Intermediates are
  // not cached.
  work::forEach(work.size(), work::processorCount(),
                [&](size_t i) { work[i](VLContext::contextWithOptions({{kVLContextCacheIntermediates, false}})); });
  // Has to follow the loop, when all work is done, and precede the search for the file.
  VL::finish_harvest();
  const fs::path file = scratch / "vl_archive.bin", archive = made / (name + "_bin.quarnlib");
  if (!fs::exists(file)) std::ofstream(file).put(0);  // a processor without the device makes none
  // Takes the file out of the scratch folder, which is deleted next. For the name "x" the result
  // is "x_bin.quarnlib".
  fs::rename(file, archive);
  fs::remove_all(scratch);
}
