// While an application has no file descriptors left, functions that need a file fail. Later they work again. The
// library keeps no descriptors open.
#include <fcntl.h>
#include <sys/resource.h>

#include "Glyphon/Text.h"
#include "Velorin/VLDetector.h"
#include "host.h"

namespace {

// Uses up the file descriptors of the process. The destructor frees them.
class AllDescriptors {
 public:
  // Lowers the limit first, so that few files are enough: if only 0, 1 and 2 are open, the loop
  // takes 3 to 63. The hard limit stays as it was, or the destructor couldn't raise the soft one
  // again.
  AllDescriptors() {
    getrlimit(RLIMIT_NOFILE, &before_);
    const rlimit few{64, before_.rlim_max};
    setrlimit(RLIMIT_NOFILE, &few);
    for (int any; (any = open("/", O_PATH)) >= 0;) taken_.push_back(any);
  }
  // Closes just the descriptors that the constructor opened.
  ~AllDescriptors() {
    for (const int one : taken_) close(one);
    setrlimit(RLIMIT_NOFILE, &before_);
  }

 private:
  rlimit before_{};
  std::vector<int> taken_;
};

// Tells whether a render in a new context ends without an error; the pixels aren't compared.
// Waiting also keeps `pixels` alive for as long as the task writes to them.
bool isDrawn(const Ref<VLImage>& image) {
  std::vector<Pixel> pixels;
  const auto context = VLContext::context();
  const auto task = context->startTaskToRender(image, kAll, destinationOver(pixels), {});
  return static_cast<bool>(task->waitUntilCompleted(nullptr));
}

Ref<VLImage> filtered(const char* name, const Ref<BWDictionary>& inputs) {
  return VLImage::redImage()->imageByCroppingToRect(kAll)->imageByApplyingFilter(name, inputs);
}

// The first entry has a special role: the test below expects it to fail while no descriptors are
// left.
constexpr struct {
  const char* what;
  bool (*works)();
} kUses[] = {
    {"a HEIF file",
     [] {
       return static_cast<bool>(
           VLContext::context()->HEIFRepresentationOfImage(blurredSquare(), kVLFormatRGBA8, sRGB(), nullptr, nullptr));
     }},
    {"text", [] { return static_cast<bool>(GYFrameCreate(make<BWAttributedString>("Hello", nullptr), nullptr)); }},
    {"faces",
     [] {
       // Either step may report failure with null: making the detector, or searching the image.
       const auto detector = VLDetector::detectorOfType(VLDetectorTypeFace, VLContext::context());
       return detector && detector->featuresInImage(blurredSquare());
     }},
    {"reading", [] { return static_cast<bool>(VLDetector::detectorOfType(VLDetectorTypeText, VLContext::context())); }},
    {"codes",
     [] {
       const auto message = BWData::withBytes("Hello", 5);
       const auto code = VLFilter::filterWithName("VLQRCodeGenerator", {{"inputMessage", message}})->outputImage();
       // Here failure shows as an empty extent.
       return !LXRectIsEmpty(code->extent());
     }},
    {"an effect", [] { return isDrawn(filtered("VLPhotoEffectNoir", nullptr)); }},
    {"grain", [] { return isDrawn(filtered("VLPhotoGrain", {{"inputISO", 800}, {"inputAmount", 1}})); }},
    {"a new program", [] { return isDrawn(blurredSquare(3)); }},
};

TEST(Application, MayRunOutOfFileDescriptorsForAWhile) {
  const auto useAll = [] {
    {
      // This scope ends before the second round, which needs descriptors again.
      const AllDescriptors taken;
      // The results are ignored, because some uses may manage without files. What counts is that
      // none crashes, or remembers a failure that would spoil the second round.
      for (const auto& use : kUses) use.works();
      // Proves that the descriptors had really run out.
      EXPECT_FALSE(kUses[0].works());
    }
    for (const auto& use : kUses) EXPECT_TRUE(use.works()) << use.what;
  };
  // A process of its own keeps the lowered limit away from other tests, and makes each use the
  // first one.
  EXPECT_GOOD_PROCESS(useAll);
}

// A daemon may close all descriptors that it didn't open itself. Its own files and connections then get their numbers.
TEST(Application, FindsNoFileThatTheLibraryLeftOpen) {
  const auto use = [] {
    // Lists the open numbers from 3 to 255, leaving out the standard streams. `fcntl` fails for a
    // number that isn't open.
    const auto openFiles = [] {
      std::string all;
      for (int file = 3; file < 256; ++file)
        if (fcntl(file, F_GETFD) >= 0) all += " " + std::to_string(file);
      return all;
    };
    // Has to come before the first use of the library. The process may have descriptors of its
    // own, so the lists are compared instead of expecting an empty one.
    const std::string before = openFiles();
    const auto context = VLContext::context();
    // Index 160 · 80 + 80 is the middle of the picture. Its alpha shows that the render took
    // place.
    EXPECT_EQ(pixelsOf(blurredSquare(), kAll, context)[160 * 80 + 80][3], 255);
    EXPECT_TRUE(VLImage::imageWithContentsOfFile("gray.jpg"));
    // Waits for up to 1000 · 10 ms = 10 s.
    for (int tries = 0; tries < 1000 && openFiles() != before; ++tries) usleep(10'000);  // some are open only briefly
    EXPECT_EQ(openFiles(), before);
  };
  EXPECT_GOOD_PROCESS(use);
}

}  // namespace
