// If the number of threads or the address space for them is limited, calls use fewer threads, or fail with an error.
#include <dlfcn.h>
#include <linux/capability.h>
#include <malloc.h>
#include <sys/resource.h>
#include <sys/syscall.h>

#include <atomic>
#include <fstream>
#include <thread>

#include "Velorin/VLDetector.h"
#include "features/raw/shots.h"
#include "host.h"
#include "small-heif.h"

namespace {

// Limits the number of threads. The system counts all threads of a user, and root has no such limit. So if root runs
// the test, it continues as a user without other processes.
void allowThreads(rlim_t count) {
  constexpr uid_t kNobodys = 54321;
  const rlimit limit{count, count};
  ASSERT_EQ(setrlimit(RLIMIT_NPROC, &limit), 0);
  if (getuid()) return;
  ASSERT_EQ(setresuid(kNobodys, 0, 0), 0);  // keeps root's access to files
  __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
  __user_cap_data_struct may[2]{};
  ASSERT_EQ(syscall(SYS_capget, &header, may), 0);
  for (const int threads : {CAP_SYS_RESOURCE, CAP_SYS_ADMIN}) may[0].effective &= ~(1u << threads);
  ASSERT_EQ(syscall(SYS_capset, &header, may), 0);
}

void expectFileOrReason(const Ref<VLContext>& context, const Ref<VLImage>& image) {
  Ref<BWError> reason;
  const auto file = context->HEIFRepresentationOfImage(image, kVLFormatRGBA8, sRGB(), nullptr, &reason);
  EXPECT_NE(static_cast<bool>(file), static_cast<bool>(reason));
  if (file) VLImage::imageWithData(file);
}

void useAll() {
  const auto context = VLContext::context();
  const auto square = VLImage::whiteImage()
                          ->imageByCroppingToRect({60, 60, 200, 200})
                          ->imageByCompositingOverImage(VLImage::blackImage())
                          ->imageByCroppingToRect({0, 0, 320, 320});
  EXPECT_EQ(pixelsOf(blurredSquare(), kAll, context)[160 * 80 + 80][3], 255);
  EXPECT_EQ(VLDetector::detectorOfType(VLDetectorTypeRectangle, context)->featuresInImage(square)->count(), 1);
  EXPECT_EQ(VLDetector::detectorOfType(VLDetectorTypeFace, context)->featuresInImage(square)->count(), 0);
  expectFileOrReason(context, square);
}

TEST(Application, MayHaveFewThreads) {
  for (const rlim_t count : {1, 5, 16}) {
    const auto run = [count] {
      allowThreads(count);
      useAll();
    };
    EXPECT_GOOD_PROCESS(run);
  }
}

// This includes files with tiles or alpha, and applications that have initialized and ended libheif themselves.
TEST(Application, ReadsTheSamePixelsFromHEIFFilesWithoutFurtherThreads) {
  const auto read = [] {
    const Ref<BWData> files[] = {heifOfCopies(4, 1, 0), VLContext::context()->HEIFRepresentationOfImage(
                                                            blurredSquare(), kVLFormatRGBA8, sRGB(), nullptr, nullptr)};
    const auto decoded = [](const Ref<BWData>& file) {
      const auto image = LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(file), 0);
      const auto pixels = LXDataProviderCopyData(LXImageGetDataProvider(image));
      return pixels ? std::string(pixels->text()) : "";
    };
    std::vector<std::string> expected;
    for (const auto& file : files) expected.push_back(decoded(file));
    void* const libheif = dlopen("libheif.so.1", RTLD_NOW | RTLD_NOLOAD);
    ASSERT_TRUE(libheif);
    struct Error {
      int code, subcode;
      const char* message;
    };
    reinterpret_cast<Error (*)(void*)>(dlsym(libheif, "heif_init"))(nullptr);
    reinterpret_cast<void (*)()>(dlsym(libheif, "heif_deinit"))();
    allowThreads(1);
    for (size_t i = 0; i < std::size(files); ++i) {
      EXPECT_FALSE(expected[i].empty()) << i;
      EXPECT_TRUE(decoded(files[i]) == expected[i]) << i;
    }
  };
  EXPECT_GOOD_PROCESS(read);
}

// If the decoders of these files can't start a thread, they end the process or hang.
TEST(Application, ReadsRAWAndHEIFFilesOnManyThreadsInASmallAddressSpace) {
  const auto raw = [] {
    return Shot{.scene = [](double x, double) { return gray(x); }, .width = 1200, .height = 800}.dng();
  };
  const auto heif = [] {
    const auto image = blurredSquare()->imageByApplyingTransform({8, 0, 0, 8, 0, 0});
    return VLContext::context()->HEIFRepresentationOfImage(image, kVLFormatRGBA8, sRGB(), nullptr, nullptr);
  };
  const auto tilesOfTiles = [] { return heifOfCopies(1, 4, 0); };
  const struct {
    Ref<BWData> (*make)();
    rlim_t room;
  } cases[] = {{raw, 300}, {raw, 700}, {heif, 300}, {heif, 700}, {tilesOfTiles, 3000}};
  for (const auto& [make, room] : cases) {
    const auto readAll = [&, make = make, room = room] {
      const Ref<BWData> file = make();
      rlimit before{};
      getrlimit(RLIMIT_AS, &before);
      rlim_t pages = 0;
      std::ifstream("/proc/self/statm") >> pages;
      const rlimit tight{pages * static_cast<rlim_t>(getpagesize()) + (room << 20), before.rlim_max};
      setrlimit(RLIMIT_AS, &tight);
      std::vector<std::thread> threads;
      try {
        for (int i = 0; i < 8; ++i) threads.emplace_back([&] { VLImage::imageWithData(file); });
      } catch (const std::system_error&) {
      }
      for (auto& thread : threads) thread.join();
      setrlimit(RLIMIT_AS, &before);
      EXPECT_TRUE(VLImage::imageWithData(file));
    };
    EXPECT_GOOD_PROCESS(readAll);
  }
}

// Limits the address space to the size that the process already uses, plus `bytes`.
void limitAddressSpace(rlim_t bytes) {
  rlimit tight{};
  getrlimit(RLIMIT_AS, &tight);
  rlim_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  tight.rlim_cur = pages * static_cast<rlim_t>(getpagesize()) + bytes;
  setrlimit(RLIMIT_AS, &tight);
}

// Each program is compiled on a thread of its own, while others wait for it.
TEST(Application, CompilesManyProgramsInASmallAddressSpace) {
  const auto render = [] {
    limitAddressSpace(1500 << 20);
    auto image = VLImage::whiteImage()->imageByCroppingToRect(kAll);
    for (int i = 0; i < 48; ++i)
      image = image->imageByApplyingFilter("VLAreaAverage", {{"inputExtent", kAll}})
                  ->imageByClampingToExtent()
                  ->imageByApplyingFilter("VLMultiplyBlendMode", {{"inputBackgroundImage", image}});
    EXPECT_EQ(pixelsOf(image, kAll, VLContext::context())[0][3], 255);
  };
  for (int i = 0; i < 5; ++i) EXPECT_GOOD_PROCESS(render);
}

// A service may start with many requests, and not have enough memory to compile for all of them at once.
TEST(Application, CompilesForManyContextsInASmallAddressSpace) {
  const auto render = [] {
    mallopt(M_ARENA_MAX, 2);  // as is recommended for services
    limitAddressSpace(1000 << 20);
    std::atomic<int> rendered = 0;
    std::vector<std::thread> requests;
    for (int i = 0; i < 24; ++i)
      requests.emplace_back([&rendered, i] {
        const auto kernel = VLColorKernel::kernelWithString(
            bwFormat("kernel vec4 dim(__sample s) { return vec4(s.rgb * %d.0 / 255.0, 1.0); }", i));
        const auto square = VLImage::whiteImage()->imageByCroppingToRect(kAll);
        const auto dimmed = kernel->applyWithExtent(kAll, {square});
        rendered += pixelsOf(dimmed, kAll, VLContext::context())[0][3] == 255;
      });
    for (std::thread& request : requests) request.join();
    EXPECT_EQ(rendered, 24);
  };
  EXPECT_GOOD_PROCESS(render);
}

TEST(Application, CompilesAllProgramsWhenARenderIsPrepared) {
  const auto render = [] {
    std::vector<Pixel> pixels;
    const auto context = VLContext::context();
    const auto destination = destinationOver(pixels);
    EXPECT_TRUE(context->prepareRender(blurredSquare(), kAll, destination, {}));
    limitAddressSpace(16 << 20);  // the compiler needs more
    EXPECT_TRUE(context->startTaskToRender(blurredSquare(), kAll, destination, {})->waitUntilCompleted());
  };
  EXPECT_GOOD_PROCESS(render);
}

}  // namespace
