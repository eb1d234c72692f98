// Providers and processors that use contexts themselves. Calls that would deadlock fail.
#include <barrier>
#include <latch>
#include <thread>

#include "client.h"

namespace {

constexpr LXRect kAll{0, 0, 8, 8};
using Call = std::function<void()>;

// Runs the call on the thread that asks for the pixels, before it writes them, so that whatever
// the call does happens in the middle of a render.
class Provider final : public VLImageProvider {
 public:
  explicit Provider(Call call) : call_(std::move(call)) {}
  void provideImageData(void* memory, size_t row, size_t, size_t, size_t, size_t height,
                        const Ref<BWObject>&) override {
    call_();
    // This covers the padding of the rows too. Four bytes of 255 are an opaque white pixel in
    // RGBA8.
    std::memset(memory, 255, row * height);
  }

 private:
  const Call call_;
};

// Return white images that make the call while they are rendered.
Ref<VLImage> provided(const Call& call) {
  return VLImage::imageWithImageProvider(make<Provider>(call), 8, 8, kVLFormatRGBA8, sRGB());
}
Ref<VLImage> processed(const Call& call) {
  // The number rises with each image, so that two images with different calls never pass equal
  // arguments.
  static int count = 0;
  return provided([] {})->imageWithExtent(
      kAll, "white", ++count, kVLFormatBGRA8, kVLFormatBGRA8, nullptr, nullptr,
      [call](const Ref<VLImageProcessorInput>&, const Ref<VLImageProcessorOutput>& out) {
        call();
        std::memset(out->baseAddress(), 255, out->bytesPerRow() * 8);
      });
}

Ref<BWError> errorOfRender(VLContext& context, const Ref<VLImage>& image) {
  // The destination is 8 × 8 pixels of 4 bytes, hence 64 pixels and rows of 32 bytes.
  Pixel pixels[64];
  // Starting and waiting report to the same variable, so callers only test the result: null means
  // that both steps succeeded.
  Ref<BWError> error;
  context.startTaskToRender(image, VLRenderDestination::withBitmapData(pixels, 8, 8, 32, kVLFormatRGBA8), &error)
      ->waitUntilCompleted(&error);
  return error;
}

TEST(InsideARender, ItsContextRefusesAndOthersWork) {
  for (const auto& context : contexts())
    for (const auto picture : {provided, processed}) {
      int calls = 0;
      const auto image = picture([&] {
        calls++;
        EXPECT_NE(errorOfRender(*context, provided([] {}))->localizedDescription().find("inside its own"),
                  std::string::npos);
        // Clearing the caches must return, although a render of this context is still under way.
        context->clearCaches();
        // A new context has no render in progress, so this one must succeed on the same thread.
        EXPECT_FALSE(errorOfRender(*VLContext::context(), provided([] {})));
        // The context also refuses if the render of another context is in between.
        errorOfRender(*VLContext::context(), picture([&] { EXPECT_TRUE(errorOfRender(*context, provided([] {}))); }));
      });
      // Index 9 is the second pixel of the second row, as rows have 8 pixels. It's white only if
      // the outer render went on after the refusals.
      EXPECT_EQ(pixelsOf(image, kAll, context)[9], (Pixel{255, 255, 255, 255}));
      // Without this check, the test would pass if the call were never made.
      EXPECT_GT(calls, 0);
    }
}

// Two threads render one image each, and each image's call then renders with the context that the
// other thread is using.
TEST(InsideARender, ContextsThatWaitForOneAnotherRefuse) {
  for (const auto picture : {provided, processed}) {
    const Ref<VLContext> both[] = {VLContext::context(), VLContext::context()};
    // Neither call goes on before both renders have begun. Otherwise one could finish first, and
    // there would be no circle of waiting contexts.
    std::barrier begun(2);
    std::atomic<int> refusals{0};
    Ref<VLImage> images[2];
    for (int i = 0; i < 2; ++i)
      images[i] = picture([&, i] {
        begun.arrive_and_wait();
        // The first call to ask may wait for the other context. The second would close the circle,
        // so it gets an error instead, and its render can finish and release the first.
        refusals += static_cast<bool>(errorOfRender(*both[1 - i], provided([] {})));
      });
    std::thread other([&] { EXPECT_FALSE(errorOfRender(*both[1], images[1])); });
    EXPECT_FALSE(errorOfRender(*both[0], images[0]));
    other.join();
    EXPECT_EQ(refusals, 1);
  }
}

TEST(InsideARender, AProvidersOwnImageIsRefused) {
  Ref<VLImage> image;
  // The call captures the variable, which holds the finished image by the time of the render. The
  // inner render needs the provider that is still running, so it must fail even in a new context.
  image = provided([&] { EXPECT_TRUE(errorOfRender(*VLContext::context(), image)); });
  EXPECT_FALSE(errorOfRender(*contexts()[0], image));
}

// After a render has failed, its caller may destroy what the provider uses. So the provider must not be called later.
TEST(InsideARender, ARefusedTileIsntRenderedLater) {
  const auto outer = VLContext::context(), inner = VLContext::context();
  std::latch begun(1), held(1);
  std::atomic<int> tiles[2] = {};
  const auto both = VLImage::withImageProvider(
      [&](void*, size_t, size_t x, size_t, size_t, size_t) {
        // Counts the calls for each tile: x = 0 is tile 0 and x = 8 is tile 1. Only the first call
        // for the left tile goes on to the latches.
        if (tiles[x / 8]++ || x) return;
        begun.count_down();
        held.wait();
        // The main thread is rendering with this context by now, so the render waits until that
        // one has ended.
        EXPECT_FALSE(errorOfRender(*inner, provided([] {})));
      },
      16, 8, kVLFormatRGBA8, sRGB(), {{kVLImageProviderTileSize, 8}});
  std::thread other([&] { EXPECT_FALSE(errorOfRender(*outer, both)); });
  const auto image = provided([&] {
    begun.wait();
    held.count_down();
    std::this_thread::sleep_for(std::chrono::milliseconds(200));  // until the other thread waits for this context
    // Moves the right tile to the origin, so that the destination of 8 × 8 pixels needs only that
    // tile.
    const auto second = both->imageByApplyingTransform(LXAffineTransformMakeTranslation(-8, 0));
    EXPECT_TRUE(errorOfRender(*VLContext::context(), second));
  });
  EXPECT_FALSE(errorOfRender(*inner, image));
  other.join();
  EXPECT_EQ(tiles[0], 1);
  // Only the refused render needed the right tile. A count above 0 would mean that its request was
  // carried out after the failure.
  EXPECT_EQ(tiles[1], 0);
}

// For example, a document is closed because its image can't be loaded.
TEST(InsideARender, TheContextAndTheImageMayBeReleased) {
  for (const bool software : {false, true})
    for (const auto picture : {provided, processed}) {
      auto context = VLContext::contextWithOptions({{kVLContextUseSoftwareRenderer, software ? 2 : 0}});
      Ref<VLImage> image;
      // Drops the test's references while both objects are in use, so the render has to keep what
      // it still needs.
      image = picture([&] { context = nullptr, image = nullptr; });
      EXPECT_EQ(pixelsOf(image, kAll, context)[9], (Pixel{255, 255, 255, 255}));
      // Both are null only if the call was made.
      EXPECT_FALSE(context || image);
    }
}

TEST(InsideARender, TheDestinationMayBeReleased) {
  // The software context renders to temporary pixels, and converts these to luma and chroma at the end.
  const auto software = VLContext::contextWithOptions({{kVLContextUseSoftwareRenderer, 2}});
  const auto frame = DQPixelBufferCreate(8, 8, '420f');
  auto destination = VLRenderDestination::withPixelBuffer(frame);
  const auto image = provided([&] { destination = nullptr; });
  EXPECT_TRUE(software->startTaskToRender(image, destination)->waitUntilCompleted());
  EXPECT_FALSE(destination);
  // The frame outlives the destination, so reading it shows that the conversion at the end still
  // took place.
  EXPECT_EQ(pixelAt(VLImage::imageWithDQPixelBuffer(frame), 1, 1), (Pixel{255, 255, 255, 255}));
}

TEST(InsideARender, AnotherFileCanBeEncoded) {
  for (const auto& context : contexts())
    for (const auto picture : {provided, processed}) {
      const auto tiff = [&](const Ref<VLImage>& image) {
        return context->TIFFRepresentationOfImage(image, kVLFormatRGBA8, sRGB(), nullptr);
      };
      Ref<BWData> inner;
      const auto outer = tiff(picture([&] { inner = tiff(picture([] {})); }));
      ASSERT_TRUE(outer && inner);
      // Both files hold the same white pixels, so any state that the two encodings mixed up would
      // show as a difference.
      EXPECT_TRUE(outer->isEqual(*inner));
    }
}

// Archives, detectors and automatic adjustment share a few contexts, which a provider can't know.
TEST(InsideARender, TheLibrarysOwnContextsServeAProviderAndItsThreads) {
  const auto alone = bwArchivedData(provided([] {}));
  for (const auto picture : {provided, processed})
    for (const bool onOtherThread : {false, true}) {
      Ref<BWData> inner;
      const auto archive = [&] { inner = bwArchivedData(provided([] {})); };
      // The provider joins the thread, so the render can't go on before the inner archive is done.
      // On the new thread, nothing on the call stack shows that it belongs to a render.
      EXPECT_TRUE(bwArchivedData(picture([&] { onOtherThread ? std::thread(archive).join() : archive(); })));
      EXPECT_TRUE(inner->isEqual(*alone));
    }
}

}  // namespace
