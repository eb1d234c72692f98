// Develops a camera's RAW file into a JPEG.
//
//   develop-raw shot.dng shot.jpg
//   develop-raw shot.cr2 shot.jpg EV=0.5 NeutralTemperature=5200 LocalToneMapAmount=1 ScaleFactor=0.25
#include <Velorin/Velorin.h>

#include <cstdio>
#include <cstdlib>

int main(int argc, char** argv) {
  if (argc < 3) return std::fprintf(stderr, "usage: develop-raw <RAW file> <JPEG file> [Setting=number]...\n"), 2;
  const auto raw = VLRAWFilter::filterWithImageURL(BWURL::fileURLWithPath(argv[1]));
  if (!raw->properties()) return std::fprintf(stderr, "%s can't be read.\n", argv[1]), 1;
  std::printf("%.0f x %.0f pixels, shot at %.0f K with a tint of %.0f; its lens is %s.\n", raw->nativeSize().width,
              raw->nativeSize().height, raw->neutralTemperature(), raw->neutralTint(),
              raw->isLensCorrectionSupported() ? "known" : "not known");

  // In your own code, call raw->setExposure(0.5) and the like. Keys change the same settings.
  const auto attributes = raw->attributes();
  for (int i = 3; i < argc; i++) {
    const std::string setting = argv[i];
    const size_t equals = setting.find('=');
    const std::string key = "input" + setting.substr(0, equals);
    if (equals == std::string::npos || !(*attributes)[key])
      return std::fprintf(stderr, "%s is no setting; <Velorin/VLRAWFilter.h> has their keys.\n", argv[i]), 2;
    raw->setValue(std::atof(argv[i] + equals + 1), key);
  }

  // The image is rendered only once, so intermediate images needn't be kept.
  const auto context = VLContext::contextWithOptions({{kVLContextCacheIntermediates, false}});
  Ref<BWError> error;
  if (!context->writeJPEGRepresentationOfImage(raw->outputImage(), BWURL::fileURLWithPath(argv[2]),
                                               LXColorSpaceCreateWithName(kLXColorSpaceSRGB), nullptr, &error))
    return std::fprintf(stderr, "%s\n", error->description().c_str()), 1;
}
