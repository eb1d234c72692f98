// If memory runs out, a single call fails, and later ones work.
#include <sys/resource.h>

#include <fstream>

#include "host.h"
#include "support/folder.h"

namespace {

// The number of allocations that succeed, on all threads, before one fails. Small ones don't count, because the test
// would take a minute.
constexpr size_t kLeastRefused = 64;
// At this value nothing is refused in practice. A test sets a small number just before the call it
// examines, and puts this value back right after it.
std::atomic<int64_t> grants = INT64_MAX;

}  // namespace

// Replaces the operator for the whole process. It is exported so that the library's allocations
// can come here too.
__attribute__((visibility("default"))) void* operator new(size_t size) {
  // Small sizes leave the counter alone, as `&&` stops before it. With `grants` at 2, two
  // allocations succeed, the third finds 0 and fails, and the counter goes on to −1, so later ones
  // succeed again. A negative counter therefore means that one was refused.
  void* p = size >= kLeastRefused && grants-- == 0 ? nullptr : std::malloc(size);
  return p ? p : throw std::bad_alloc();
}

namespace {

// Returns whether the render succeeded, and checks that there is an error exactly if it didn't.
// The error may come from starting the task or from waiting for it.
bool render(VLContext& context, const Ref<VLImage>& image, const Ref<VLRenderDestination>& to) {
  Ref<BWError> error;
  const bool done =
      static_cast<bool>(context.startTaskToRender(image, kAll, to, {}, &error)->waitUntilCompleted(&error));
  EXPECT_NE(done, static_cast<bool>(error));
  return done;
}

// Limits the address space to the size that the process already uses, plus `room`. The destructor removes the limit.
class TightMemory {
 public:
  // The first number in statm is the size of the address space in pages, while the limit is in
  // bytes. With 50,000 pages of 4096 bytes and a room of 100 MiB, the limit is 204,800,000 +
  // 104,857,600 bytes. Memory that the process has mapped but not used can still be handed out,
  // even if the room is 0.
  explicit TightMemory(rlim_t room) {
    getrlimit(RLIMIT_AS, &before_);
    rlim_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    const rlimit tight{pages * static_cast<rlim_t>(getpagesize()) + room, before_.rlim_max};
    setrlimit(RLIMIT_AS, &tight);
  }
  ~TightMemory() { setrlimit(RLIMIT_AS, &before_); }
  // A copy would lift the limit as soon as it was destroyed.
  TightMemory(const TightMemory&) = delete;
  TightMemory& operator=(const TightMemory&) = delete;

 private:
  rlimit before_{};
};

// Returns the image of a provider, whose tiles need temporary memory.
Ref<VLImage> tiledSquare() {
  const auto white = [](void* memory, size_t rowBytes, size_t, size_t, size_t, size_t height) {
    std::memset(memory, 255, rowBytes * height);
  };
  // Tiles of 50 don't divide 160 evenly, so the last ones in each direction are 10 wide or high.
  return VLImage::withImageProvider(white, 160, 160, kVLFormatRGBA8, sRGB(), {{kVLImageProviderTileSize, 50}});
}

// Repeats a render and refuses the first allocation, then the second, and so on, until a render
// ends before the refusal is due.
TEST(Application, LosesOnlyOneRenderToAFailedAllocation) {
  struct Case {
    bool software;
    Ref<VLImage> (*picture)();
  };
  const auto blurred = [] { return blurredSquare(); };
  for (const auto& [software, picture] :
       {Case{false, blurred}, {false, tiledSquare}, {true, blurred}, {true, tiledSquare}}) {
    // Each attempt gets a new context, so nothing that an earlier attempt prepared in its context
    // hides an allocation.
    const auto newContext = [number = software ? 2 : 0] {
      return VLContext::contextWithOptions({{"software_renderer", number}});
    };
    std::vector<Pixel> wanted, pixels;
    const auto first = newContext();  // keeps the compiled code
    ASSERT_TRUE(render(*first, picture(), destinationOver(wanted)));
    int failures = 0;
    for (int64_t granted = 0;; granted++) {
      const auto context = newContext();
      const auto image = picture();
      const auto destination = destinationOver(pixels);
      // Set last, so that making the context, the image and the destination doesn't use up the
      // count.
      grants = granted;
      const bool done = render(*context, image, destination);
      // Ends the limit and reads the counter in one step. If it isn't negative, no allocation was
      // refused, and larger counts would show nothing new.
      if (grants.exchange(INT64_MAX) >= 0) break;
      failures += !done;
      // A render may get over the refusal, but then its pixels must be right. Success with wrong
      // pixels is an error.
      ASSERT_TRUE(!done || pixels == wanted) << granted;
      // The same context and image must work at once. `destinationOver` clears the pixels first,
      // so the old result can't pass for the new one.
      ASSERT_TRUE(render(*context, image, destinationOver(pixels))) << granted;
      ASSERT_TRUE(pixels == wanted) << granted;
    }
    // Without a failure, the loop would have tested nothing.
    EXPECT_GT(failures, 0);
  }
}

// An HDR photo with metadata and an orientation.
TEST(Application, ReadsAPhotoCompletelyOrNotAtAll) {
  const auto context = VLContext::context();
  // The sides differ, so that a lost orientation shows in the width: orientation 6 turns 64 × 32
  // into 32 × 64.
  const auto square = blurredSquare()->imageByCroppingToRect({48, 48, 64, 32});
  const auto properties = BWDictionary::of(
      {{kLXImagePropertyOrientation, 6}, {kLXImagePropertyTIFFDictionary, BWDictionary::of({{"Artist", "Somebody"}})}});
  const auto file = context->JPEGRepresentationOfImage(
      square->imageBySettingProperties(properties), sRGB(),
      {{kVLImageRepresentationHDRImage, square->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 2}})}});
  ASSERT_TRUE(file);
  for (const bool lazily : {false, true})
    for (const bool bright : {false, true}) {
      const Ref<BWDictionary> options = {
          {kVLImageApplyOrientationProperty, true}, {kVLImageCacheImmediately, !lazily}, {kVLImageExpandToHDR, bright}};
      // Collects one fact from each part of the file that could get lost: the metadata, the
      // headroom of the HDR version, and the orientation.
      const auto told = [](const Ref<VLImage>& i) {
        const auto tags = as<BWDictionary>((*i->properties())[kLXImagePropertyTIFFDictionary]);
        return std::tuple((*tags)["Artist"]->description(), i->contentHeadroom(), i->extent().width);
      };
      const auto wanted = told(VLImage::imageWithData(file, options));
      int failures = 0;
      for (int64_t granted = 0;; granted++) {
        grants = granted;
        const auto photo = VLImage::imageWithData(file, options);
        if (grants.exchange(INT64_MAX) >= 0) break;
        failures += !photo;
        // No photo is a good answer, but a photo that lacks a part isn't.
        ASSERT_TRUE(!photo || told(photo) == wanted) << granted << " " << lazily << bright;
      }
      EXPECT_GT(failures, 0);
    }
}

// For a progressive JPEG file, the decoder allocates memory for all pixels before it finds that data is missing.
TEST(Application, DistinguishesLackOfMemoryFromDamage) {
  const auto sound = VLContext::context()->JPEGRepresentationOfImage(blurredSquare(), sRGB());
  std::string file(sound->text());
  const size_t frame = file.find("\xff\xc0");
  ASSERT_LT(frame, file.size());
  // Replaces the marker, the segment's length, the sample depth and both sides: 0x1F40 is 8000.
  // The string needs its length of 9, since it contains a zero byte.
  file.replace(frame, 9, std::string("\xff\xc2\0\x11\x08\x1f\x40\x1f\x40", 9));  // progressive, 8000 × 8000
  file.append(1 << 16, '\0');
  // Reads the image, which must fail, and returns the code. Without an error there would be
  // nothing to take the code from.
  const auto errorOf = [&] {
    Ref<BWError> error;
    const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()), nullptr, &error);
    EXPECT_FALSE(LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error));
    return error->code();
  };
  const auto readTwice = [&] {
    // The same bytes are read without a limit first, which shows that the file is damaged. Under
    // the limit, the decoder doesn't get that far: 64 million coefficients of two bytes for
    // brightness alone exceed 100 MiB.
    EXPECT_EQ(errorOf(), kLXImageErrorDamaged);
    const TightMemory tight(100 << 20);
    EXPECT_EQ(errorOf(), kLXImageErrorNoMemory);
  };
  EXPECT_GOOD_PROCESS(readTwice);
}

// Decoders need memory beside the pixels: for all coefficients of a progressive JPEG file, and for a strip of a TIFF
// file.
TEST(Application, RefusesImagesWhoseDecodersNeedTooMuchMemory) {
  const auto context = VLContext::context();
  std::string jpeg(context->JPEGRepresentationOfImage(blurredSquare(), sRGB())->text());
  const size_t frame = jpeg.find("\xff\xc0");
  ASSERT_LT(frame, jpeg.size());
  // 0x5F46 is 24,390. At four bytes each, the pixels take 2,379,488,400 bytes and would fit below
  // the limit of 4 GiB by themselves, so the refusal has to consider what the decoder needs beside
  // them.
  jpeg.replace(frame, 9, std::string("\xff\xc2\0\x11\x08\x5f\x46\x5f\x46", 9));  // 24,390 x 24,390

  const auto packed = BWDictionary::of({{kLXImagePropertyTIFFCompression, 5}});
  const auto square =
      blurredSquare()->imageBySettingProperties(BWDictionary::of({{kLXImagePropertyTIFFDictionary, packed}}));
  std::string tiff(context->TIFFRepresentationOfImage(square, kVLFormatRGBX8, sRGB())->text());
  constexpr uint16_t kWidth = 256, kHeight = 257, kStripHeight = 278;
  // Giving the strip the same height as the image makes the whole image one strip.
  for (const uint16_t tag : {kWidth, kHeight, kStripHeight}) {
    uint32_t at;
    std::memcpy(&at, &tiff[4], sizeof at);
    // The header has the directory's offset at byte 4. A count of two bytes comes first, then
    // entries of 12 bytes that start with their tag. The tag must exist, as nothing else ends the
    // loop.
    for (at += 2; std::memcmp(&tiff[at], &tag, sizeof tag) != 0;) at += 12;
    constexpr uint32_t kOneLong[] = {1, 24'390};
    // Type 4 is a 32-bit number. The count of 1 and the value fill the remaining eight bytes of
    // the entry.
    tiff[at + 2] = 4;
    std::memcpy(&tiff[at + 4], kOneLong, sizeof kOneLong);
  }

  for (std::string* file : {&jpeg, &tiff}) {
    file->append(1 << 20, '\0');
    const auto read = [&] {
      // The shift needs `size_t`, because 4 << 30 doesn't fit into an `int`.
      const TightMemory tight(size_t{4} << 30);
      Ref<BWError> error;
      const auto source = LXImageSourceCreateWithData(BWData::withBytes(file->data(), file->size()), nullptr, &error);
      EXPECT_FALSE(LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error));
      EXPECT_EQ(error->code(), kLXImageErrorNoMemory);
    };
    EXPECT_GOOD_PROCESS(read);
  }
}

// libheif's decoder crashes, or reports damage, if an allocation fails.
TEST(Application, DistinguishesLackOfMemoryFromDamageForManyPhotos) {
  const auto photo = blurredSquare()->imageByClampingToExtent()->imageByCroppingToRect({0, 0, 2000, 2000});
  const auto file = VLContext::context()->HEIFRepresentationOfImage(photo, kVLFormatRGBX8, sRGB());
  const auto readAtOnce = [&] {
    rlimit tight{};
    getrlimit(RLIMIT_DATA, &tight);
    uint64_t pages = 0;
    std::ifstream statm("/proc/self/statm");
    for (int i = 0; i < 6; i++) statm >> pages;  // the sixth number is the size of the data
    // The four threads share these 100 MiB, so how many of them succeed depends on their timing.
    tight.rlim_cur = pages * static_cast<rlim_t>(getpagesize()) + (100 << 20);
    setrlimit(RLIMIT_DATA, &tight);
    std::atomic<int> read = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++)
      threads.emplace_back([&] {
        Ref<BWError> error;
        const auto source = LXImageSourceCreateWithData(file, nullptr, &error);
        if (LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error))
          read++;
        else
          EXPECT_EQ(error->code(), kLXImageErrorNoMemory);
      });
    for (auto& thread : threads) thread.join();
    // The room is enough for one photo at least.
    EXPECT_GT(read, 0);
  };
  EXPECT_GOOD_PROCESS(readAtOnce);
}

// The system would grant the memory, and kill a process that fills it in a container.
TEST(Application, RefusesFilesLargerThanItsMemory) {
  const auto open = [] {
    const TestFolder folder;
    constexpr size_t kRoom = size_t{2} << 30;
    const std::string path = folder / "film.jpg";
    std::ofstream(path) << "a film";
    // Gives the file its size without writing the data. Its 2,083,059,092 bytes are less than the
    // room of 2,147,483,648, and yet it has to be refused.
    std::filesystem::resize_file(path, kRoom / 100 * 97);
    const TightMemory tight(kRoom);
    Ref<BWError> error;
    EXPECT_FALSE(LXImageSourceCreateWithURL(BWURL::fileURLWithPath(path), nullptr, &error));
    EXPECT_EQ(error->code(), ENOMEM);
  };
  EXPECT_GOOD_PROCESS(open);
}

TEST(Application, LoadsTheBuiltInKernelsAfterALackOfMemory) {
  const auto readTwice = [] {
    // Made before the limit is set, so that the memory it takes is part of the size already in
    // use.
    const auto device = QRNCreateSystemDefaultDevice();
    {
      const TightMemory tight(0);
      // The exception has to reach the caller, and the failed attempt must leave nothing behind
      // that keeps the next call from trying again.
      EXPECT_THROW(VLImageProcessorKernel::_functions(), std::bad_alloc);
    }
    EXPECT_TRUE(VLImageProcessorKernel::_functions());
  };
  EXPECT_GOOD_PROCESS(readTwice);
}

TEST(Application, CanUseAContextWhoseFirstCompileLackedMemory) {
  // The different rooms let the memory run out at different points of the work.
  for (const rlim_t room : {4 << 20, 100 << 20, 200 << 20}) {
    const auto renderTwice = [room] {
      const auto context = VLContext::context();
      const auto image = blurredSquare();
      std::vector<Pixel> pixels;
      // Context, image and destination exist before the limit, so only the render itself lacks
      // memory.
      const auto destination = destinationOver(pixels);
      {
        const TightMemory tight(room);
        EXPECT_FALSE(render(*context, image, destination));
      }
      EXPECT_TRUE(render(*context, image, destination));
    };
    EXPECT_GOOD_PROCESS(renderTwice);
  }
}

}  // namespace
