// Opens a photo, applies filters by name, and writes the result to each file, in the format of the file's extension:
//
//   photo holiday.jpg VLSepiaTone,inputIntensity=0.6 VLGaussianBlur,inputRadius=2 --deep out.png out.heic out.exr
//
// Files after --deep have more than 8 bits if their format allows it. For small results, --part 2, 4 or 8 reads the
// photo at a half, a quarter or an eighth of its size, which is faster:
//
//   photo --part 8 holiday.jpg VLLanczosScaleTransform,inputScale=0.8 small.jpg
#include <Velorin/Velorin.h>

#include <cstdio>
#include <cstdlib>
#include <string>

// Applies a filter that is given by its name and numbers, as above.
static Ref<VLImage> filtered(const Ref<VLImage>& image, const std::string& words) {
  const size_t end = words.find(',');
  auto inputs = make<BWDictionary>();
  for (size_t at = end; at != std::string::npos;) {
    const size_t next = words.find(',', at + 1), equals = words.find('=', at);
    if (equals < next) inputs->set(words.substr(at + 1, equals - at - 1), std::atof(words.c_str() + equals + 1));
    at = next;
  }
  const auto apply = [&](const Ref<VLImage>& to) { return to->imageByApplyingFilter(words.substr(0, end), inputs); };
  const auto result = apply(image);
  const LXRect all = image->extent();
  // Blurs and glows mix in the transparent pixels around an image, and widen it. A JPEG file would get a dark frame.
  return result->extent().x < all.x ? apply(image->imageByClampingToExtent())->imageByCroppingToRect(all) : result;
}

static bool write(const Ref<VLContext>& context, const Ref<VLImage>& image, const std::string& path, bool deep,
                  Ref<BWError>* error) {
  const auto url = BWURL::fileURLWithPath(path);
  const auto space = LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3);
  const std::string type = url->pathExtension();
  if (type == "jpg" || type == "jpeg") {  // which has no transparency: transparent pixels would be black
    const auto page = VLImage::whiteImage()->imageByCroppingToRect(image->extent());
    return context->writeJPEGRepresentationOfImage(image->imageByCompositingOverImage(page), url, space, nullptr,
                                                   error);
  }
  if (type == "exr") return context->writeOpenEXRRepresentationOfImage(image, url, nullptr, error);
  const VLFormat format = deep ? kVLFormatRGBA16 : kVLFormatRGBA8;
  if (type == "png") return context->writePNGRepresentationOfImage(image, url, format, space, nullptr, error);
  if (type == "tif" || type == "tiff")
    return context->writeTIFFRepresentationOfImage(image, url, format, space, nullptr, error);
  if (type == "heic" && deep) return context->writeHEIF10RepresentationOfImage(image, url, space, nullptr, error);
  if (type == "heic") return context->writeHEIFRepresentationOfImage(image, url, format, space, nullptr, error);
  BWError::set(error, "photo", 1, "No format ends in ." + type);
  return false;
}

int main(int count, char** words) {
  // Rotate the photo upright, as the camera noted.
  Ref<BWDictionary> options = {{kVLImageApplyOrientationProperty, true}};
  if (count > 2 && words[1] == std::string("--part")) {
    options->set(kLXImageSourceSubsampleFactor, std::atoi(words[2]));
    count -= 2, words += 2;
  }
  if (count < 3) {
    std::fprintf(stderr, "photo [--part 2|4|8] <file> [<filter>[,<input>=<number>]...]... [--deep] <file>...\n");
    return 2;
  }
  // Make the context first: it prepares itself while the photo is read.
  const auto context = VLContext::context();
  auto image = VLImage::imageWithContentsOfFile(words[1], options);
  if (!image) {
    std::fprintf(stderr, "%s is no image file that can be read.\n", words[1]);
    return 1;
  }
  bool deep = false;
  for (int i = 2; i < count; ++i) {
    const std::string word = words[i];
    if (word == "--deep") {
      deep = true;
    } else if (word.starts_with("VL")) {
      try {
        image = filtered(image, word);
      } catch (const BWException& mistake) {  // an input that the filter doesn't have
        std::fprintf(stderr, "%s\n", mistake.what());
        return 1;
      }
      if (!image) {
        std::fprintf(stderr, "There is no filter %s.\n", words[i]);
        return 1;
      }
    } else if (Ref<BWError> error; !write(context, image, word, deep, &error)) {
      // The first error says what failed, the errors under it why.
      for (; error; error = as<BWError>((*error->userInfo())[kBWUnderlyingErrorKey]))
        std::fprintf(stderr, "%s: %s\n", words[i], error->localizedDescription().c_str());
      return 1;
    }
  }
}
