// Renders as images of the 2-D graphics layer and as files.
#include <gtest/gtest.h>

#include "Basework/Null.h"
#include "Codexa/ImageDestination.h"
#include "Codexa/ImageSource.h"
#include "Codexa/Metadata.h"
#include "Codexa/Metadata/FileRecord.h"
#include "Dequel/PixelBuffer.h"
#include "Lattix/BitmapContext.h"
#include "Plexa/Plexa.h"
#include "Velorin/VLBitmapContext.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLImageProcessorKernel.h"
#include "Velorin/VLWarpKernel.h"
#include "support/folder.h"
#include "support/log-capture.h"
#include "support/pixels.h"
#include "support/renderers.h"

namespace {

// The tests below share these two spaces. Some tests declare a local variable of the same name,
// which hides the one here; in one of them, gray is an image and not a colour space.
const Ref<LXColorSpace> sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
const Ref<LXColorSpace> gray = LXColorSpaceCreateWithName(kLXColorSpaceGenericGrayGamma2_2);

// Red counts columns, green rows from the top; the values are sRGB.
Ref<VLImage> positions(size_t w, size_t h, uint8_t alpha = 255) {
  // A byte holds each count, so w and h must not exceed 256, or positions repeat. Colours are
  // premultiplied with integer division: at alpha 128, column 63 is stored as 63 * 128 / 255 = 31.
  Pixels p(w, h, kVLFormatRGBA8);
  for (size_t y = 0; y < h; ++y)
    for (size_t x = 0; x < w; ++x) {
      const uint8_t c[] = {uint8_t(x * alpha / 255), uint8_t(y * alpha / 255), 0, alpha};
      std::copy_n(c, 4, p.row<uint8_t>(y) + 4 * x);
    }
  // The image is declared opaque only at alpha 255. Tests that expect a result without an alpha
  // channel depend on this mark.
  return p.image({{kVLImageColorSpace, Ref<BWObject>(sRGB)}, {kVLImageAlphaOne, alpha == 255}});
}
// Returns the bytes of one pixel in the image's own channel order, with y counted from the top. An
// image that renders on demand has an image provider, which is asked for a block of 1 by 1 pixels,
// so that reading causes a render of that pixel alone. Other images are read from their data. If
// the provider returns no block, the result is empty and must not be indexed.
std::vector<int> pixel(const Ref<LXImage>& image, size_t x, size_t y) {
  const size_t bytes = image->bitsPerPixel() / 8;
  if (image->imageProvider()) {
    const LXRect one{double(x), double(y), 1, 1};
    const auto block = LXImageBlockSetGetImageBlock(LXImageProviderCopyImageBlockSet(image->imageProvider(), one), 0);
    return block ? std::vector<int>(block->data(), block->data() + bytes) : std::vector<int>();
  }
  const auto data = LXDataProviderCopyData(image->dataProvider());
  // Rows can be padded, so the step from row to row is bytesPerRow and not the width times the
  // pixel size.
  const uint8_t* at = data->bytes() + y * image->bytesPerRow() + x * bytes;
  return std::vector<int>(at, at + bytes);
}
using Values = std::vector<int>;

using LXImageOutput = OnBothRenderers;
using FileOutput = OnBothRenderers;
using Drawing = OnBothRenderers;
// The three suite names are aliases of one fixture type, so their tests share its context and its
// parameter and differ only in the name they are listed under.
VL_ON_BOTH_RENDERERS(LXImageOutput);
VL_ON_BOTH_RENDERERS(FileOutput);
VL_ON_BOTH_RENDERERS(Drawing);

// The callback tells when a render happens and for which rectangle. An immediate image has
// rendered once, over the whole part, before createLXImage returns; a deferred one has rendered
// nothing until pixel() reads from it.
TEST_P(LXImageOutput, RendersNowOrWhenPixelsAreRead) {
  const auto image = positions(200, 100);
  const LXRect part{10, 20, 100, 50};  // its top row is row 30 of the image
  std::vector<LXRect> rendered;
  // A failed render is noted as the null rectangle, so that the comparison with the expected
  // rectangle fails instead of passing unnoticed.
  const auto note = [&](const LXRect& r, const Ref<BWError>& e) { rendered.push_back(e ? LXRectNull : r); };
  for (const bool deferred : {false, true}) {
    rendered.clear();
    const auto made = context->createLXImage(image, part, kVLFormatRGBA8, true, sRGB, deferred, note);
    ASSERT_TRUE(made);
    EXPECT_EQ(made->width(), 100u);
    EXPECT_EQ(made->alphaInfo(), kLXImageAlphaNoneSkipLast);  // the image is opaque
    EXPECT_EQ(rendered.size(), deferred ? 0u : 1u);
    // Column 5 of the part is column 10 + 5 = 15 of the image, and row 7 is row 30 + 7 = 37. These
    // are the values that positions() stored as red and green.
    const Values got = pixel(made, 5, 7);
    EXPECT_NEAR(got[0], 15, 1);
    EXPECT_NEAR(got[1], 37, 1);
    // The reading must not have rendered an immediate image again, and must have rendered a
    // deferred one exactly once. The assertion also guards the index in the next line.
    ASSERT_EQ(rendered.size(), 1u);
    // Rectangles measure y upwards while rows count downwards. The part ends at y = 20 + 50 = 70,
    // so its row 7 covers y from 70 - 7 - 1 = 62 to 63.
    EXPECT_EQ(rendered[0], deferred ? (LXRect{15, 62, 1, 1}) : part);
  }
  // A provider can hand out a surface, but it returns nothing if a block is requested in a pixel
  // format that it doesn't offer.
  const auto provider = context->createLXImage(image, part, kVLFormatRGBA8, sRGB, true)->imageProvider();
  EXPECT_TRUE(LXImageProviderCopyPlexa(provider, nullptr));
  EXPECT_FALSE(LXImageProviderCopyImageBlockSetWithOptions(provider, part, {{kLXImageBlockFormatRequest, 1}}));

  // For an image 5000 pixels wide, rendering is deferred if the caller doesn't choose. An explicit
  // false is respected, and the format with 10 bits is rendered at once even if the caller asks to
  // defer.
  const auto wide = VLImage::redImage()->imageByCroppingToRect({0, 0, 5000, 10});
  EXPECT_TRUE(context->createLXImage(wide, wide->extent())->imageProvider());
  EXPECT_FALSE(context->createLXImage(wide, wide->extent(), kVLFormatRGBA8, sRGB, false)->imageProvider());
  EXPECT_FALSE(context->createLXImage(wide, wide->extent(), kVLFormatA2RGB10, sRGB, true)->imageProvider());
  const LXRect panorama{-70'000, 0, 70'200, 100};  // wider than any texture
  // The panorama starts at x = -70000, so its column 70005 is column 5 of the image. It is as high
  // as the image, so row 7 stays row 7.
  for (const bool deferred : {false, true})
    EXPECT_EQ(pixel(context->createLXImage(image, panorama, kVLFormatRGBA8, sRGB, deferred), 70'005, 7),
              (Values{5, 7, 0, 255}));

  // None of these calls can return an image: the first has no finite size, the second lies to the
  // right of the image, which ends at x = 200, and the last two pair a format with a space that
  // has another number of channels.
  LogCapture log;
  EXPECT_FALSE(context->createLXImage(VLImage::redImage(), LXRectInfinite));
  EXPECT_FALSE(context->createLXImage(image, {300, 0, 10, 10}));
  EXPECT_FALSE(context->createLXImage(image, part, kVLFormatRGBA8, gray));
  EXPECT_FALSE(context->createLXImage(image, part, kVLFormatR8, sRGB));
}

TEST_P(LXImageOutput, ReturnsBlocksAsRequested) {
  // Without a colour space, and with a rectangle whose upper rows lie beside the image.
  const auto image = VLImage::redImage()->imageByCroppingToRect({0, 0, 30, 10});
  // The image fills only the lowest 10 of the 40 rows. Counted from the top, rows 0 to 29 are
  // transparent and rows 30 to 39 are red, so row 5 reads as zeroes and row 35 as opaque red.
  const auto made = context->createLXImage(image, {0, 0, 30, 40}, kVLFormatRGBA8, nullptr, true);
  EXPECT_EQ(pixel(made, 3, 5), Values(4, 0));
  EXPECT_EQ(pixel(made, 3, 35), (Values{255, 0, 0, 255}));
  // Requests the entire rectangle and returns the first block of the set, which is null if the
  // options can't be met.
  const auto block = [&](const Ref<BWDictionary>& options) {
    return (*LXImageProviderCopyImageBlockSetWithOptions(made->imageProvider(), {0, 0, 30, 40}, options))[0];
  };
  // Thirty pixels of 4 bytes take 120 bytes, so rows whose length is a multiple of 100 have to be
  // padded to at least 200. Code that took the width for the row length would read the wrong
  // pixels.
  const auto aligned = block({{kLXImageBlockBaseAddressAlignmentRequest, 1024},
                              {kLXImageBlockBytesPerRowAlignmentRequest, 100},
                              {kLXImageBlockMarkAsReadOnlyRequest, true}});
  ASSERT_TRUE(aligned);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(aligned->data()) % 1024, 0u);
  EXPECT_EQ(aligned->bytesPerRow() % 100, 0u);
  // Row 39 is the lowest one and belongs to the red image. Finding its first byte by way of
  // bytesPerRow shows that the stated row length is the one the pixels were written with.
  EXPECT_EQ(aligned->data()[39 * aligned->bytesPerRow()], 255);
  // The base address can't be aligned to 24, which isn't a power of two. The request yields no
  // block rather than one with a different alignment.
  EXPECT_FALSE(block({{kLXImageBlockBaseAddressAlignmentRequest, 24}}));
  const auto surface =
      LXImageProviderCopyPlexa(made->imageProvider(), {{kLXImageSurfaceFormatRequest, uint32_t{'BGRA'}}});
  // The surface is requested in BGRA order although the image is RGBA, so red moves from the first
  // byte to the third. The rows beside the image stay transparent here too.
  EXPECT_EQ(pixel(LXImageCreateFromPlexa(surface), 3, 35), (Values{0, 0, 255, 255}));
  EXPECT_EQ(pixel(LXImageCreateFromPlexa(surface), 3, 5), Values(4, 0));

  // If surfaces don't support a format, pixels come in blocks, without an error.
  const LogCapture log(BWLog::Error);
  const auto halves = context->createLXImage(image, {0, 0, 30, 40}, kVLFormatLAh, gray, true);
  EXPECT_FALSE(LXImageProviderCopyPlexa(halves->imageProvider(), nullptr));
  // A half float of 1 is 0x3c00. With the low byte first, luminance takes bytes 0 and 1 and alpha
  // bytes 2 and 3, so 0x3c is found at index 3.
  EXPECT_EQ(pixel(halves, 3, 35)[3], 0x3c);  // the upper byte of an alpha of 1
  EXPECT_EQ(log.text(), "");
}

// If the pixels already exist in the requested format and space, createLXImage passes them on
// without a render. The callback shows whether a render took place, and the handed-on pixels are
// then compared with an ordinary render of the same image.
TEST_P(LXImageOutput, ReturnsUnchangedSourcesWithoutRendering) {
  const auto p3 = LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3);
  const LXRect all{0, 0, 64, 48}, part{10, 20, 30, 15};
  // Makes an image whose pixels are already in memory in the given format and space. It passes
  // false for deferring, so the source is a finished bitmap and not another recipe to render.
  const auto stored = [&](VLFormat format, const Ref<LXColorSpace>& space, uint8_t alpha = 255) {
    return VLImage::imageWithLXImage(
        context->createLXImage(positions(64, 48, alpha)->imageByInsertingIntermediate(), all, format, space, false));
  };
  const auto opaque = stored(kVLFormatRGBA8, sRGB), clear = stored(kVLFormatRGBA8, sRGB, 128);
  // The same picture with alpha, in ARGB order. It serves the case in which the source has the
  // requested channels, but in another order than the RGBA that is asked for.
  Pixels bytes(64, 48, kVLFormatARGB8);
  bytes.render(context, positions(64, 48, 128), {}, sRGB);
  // A context with this name has to render even where the context of the fixture would hand on the
  // source, so the last case repeats an otherwise suitable request with it.
  const auto named = newContext({{kVLContextName, "Skinframe"}});
  // Cases that name no format, space or context ask for RGBA8 in sRGB from the context of the
  // fixture. Where handedOn is false, one property of the request or of the source rules out
  // sharing: for instance, "past the edge" reaches x = 50 + 30 = 80 in an image 64 wide.
  const struct {
    const char* name;
    bool handedOn;
    Ref<VLImage> image;
    LXRect rect;
    VLFormat format = kVLFormatRGBA8;
    Ref<LXColorSpace> space = sRGB;
    Ref<VLContext> context;
  } cases[] = {
      {"whole", true, opaque, all},
      {"cut and moved", true, opaque->imageByCroppingToRect(part)->imageByApplyingTransform({1, 0, 0, 1, 7, -9}),
       LXRectOffset(part, 7, -9)},
      {"with alpha", true, clear, part},
      {"wide colours", true, stored(kVLFormatRGBA16, p3), part, kVLFormatRGBA16, p3},
      {"surface", true, positions(64, 48, 128), all},
      {"surface in another order", true, bytes.image({{kVLImageColorSpace, sRGB}}), all},
      {"part of a surface", false, positions(64, 48, 128), part},
      {"another space", false, opaque, part, kVLFormatRGBA8, p3},
      {"linear", false, opaque, part, kVLFormatRGBA8, LXColorSpaceCreateWithName(kLXColorSpaceLinearSRGB)},
      {"more bits", false, opaque, part, kVLFormatRGBA16},
      {"floats for integers", false, stored(kVLFormatRGBAh, sRGB), part, kVLFormatRGBA16},
      {"alpha not wanted", false, clear, part, kVLFormatRGBX8},
      {"between pixels", false, opaque, {10.5, 20, 30, 15}},
      {"past the edge", false, opaque, {50, 20, 30, 15}},
      {"turned", false, opaque->imageByApplyingOrientation(3), part},
      {"a client that wants its own", false, opaque, part, kVLFormatRGBA8, sRGB, named},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    bool rendered = false;
    const auto made = (c.context ? c.context : context)
                          ->createLXImage(c.image, c.rect, c.format, true, c.space, false,
                                          [&](const LXRect&, const Ref<BWError>&) { rendered = true; });
    EXPECT_EQ(rendered, !c.handedOn);
    // This holds for both outcomes: an image that is handed on must not keep a space that differs
    // from the requested one.
    EXPECT_TRUE(LXColorSpaceEqualToColorSpace(made->colorSpace(), c.space));
    // The comparison below is about pixels that were passed on. For the other cases it is enough
    // that a render took place.
    if (rendered) continue;
    // The copy gives both buffers the same size and format. The new image starts at the origin,
    // while the source has to be rendered from the corner of the requested rectangle, hence the
    // different offsets in the next statement.
    Pixels got(made->width(), made->height(), kVLFormatRGBA8), wanted = got;
    EXPECT_EQ(got.render(context, VLImage::imageWithLXImage(made), {}, sRGB).bytes,
              wanted.render(context, c.image, {c.rect.x, c.rect.y}, sRGB).bytes);
  }
}

// Video players reuse a few surfaces for all frames.
TEST_P(LXImageOutput, KeepsAFrameAfterItsSurfaceIsReused) {
  // The same buffer is drawn into twice, red and then blue, with an image taken in between. That
  // image must own its pixels or get a copy before the second render, because a bare reference to
  // the surface would turn blue.
  const auto frame = DQPixelBufferCreate(8, 6, 'BGRA');
  const auto show = [&](const Ref<VLImage>& image) { context->render(image, frame); };
  show(VLImage::redImage());
  const auto still = context->createLXImage(VLImage::imageWithDQPixelBuffer(frame), {0, 0, 8, 6});
  show(VLImage::blueImage());
  // In the order of the frame, with blue first, these bytes are red. A blue pixel would read 255,
  // 0, 0, 255.
  EXPECT_EQ(pixel(still, 3, 2), (Values{0, 0, 255, 255}));
}

// A kernel whose processing fails on purpose. Applying it yields an image as usual; the failure
// shows up when something renders that image, so tests can follow how it reaches the caller.
class Failing final : public VLImageProcessorKernel {
  VL_PROCESSOR(Failing)
  bool processWithInputs(const Inputs&, const Ref<BWDictionary>&, const Ref<VLImageProcessorOutput>& output,
                         Ref<BWError>*) const override {
    // The error travels through the output object, and the return value reports the failure as
    // well. The error parameter of the method is left unset.
    Ref<BWError> error;
    BWError::set(&error, "test", 1, "It fails.");
    output->setError(error);
    return false;
  }
};

TEST_P(FileOutput, FailsWithItsRender) {
  // The extent is finite and ordinary, so the output methods can't refuse the image for its size
  // and have to fail because of the render itself.
  const auto image = Failing::shared().applyWithExtent({0, 0, 64, 48}, {});
  LogCapture log;
  EXPECT_FALSE(newContext()->createLXImage(image, image->extent()));
  Ref<BWError> error;
  EXPECT_FALSE(context->JPEGRepresentationOfImage(image, sRGB, nullptr, &error));
  // The same failed render has a different code in each method, 3 for JPEG and 7 for HEIF with 10
  // bits. For JPEG, the test also requires the underlying error in the user info.
  EXPECT_EQ(error->code(), 3);
  EXPECT_TRUE((*error->userInfo())[kBWUnderlyingErrorKey]);
  EXPECT_FALSE(context->HEIF10RepresentationOfImage(image, sRGB, nullptr, &error));
  EXPECT_EQ(error->code(), 7);
}

// The first two recipes write the file's own pixels, the others render.
TEST_P(FileOutput, TellsWhyAFileThatItReadsCantBeDecoded) {
  // The file loses its last 1000 bytes but keeps its start, so it can still be opened and has a
  // size. The damage is noticed only when the pixels are decoded.
  const auto file = context->JPEGRepresentationOfImage(positions(200, 200), sRGB);
  const auto cut = file->subdata(0, file->length() - 1000);
  const auto photo = VLImage::imageWithData(cut, {{kVLImageCacheImmediately, false}});
  // The recipes reach the decoder in different ways: the whole photo, a crop, a reduction to a
  // quarter, a colour filter and a blur. In each case, the caller must learn about the damaged
  // source and not just that writing failed.
  for (const auto& image : {photo, photo->imageByCroppingToRect({20, 30, 90, 50}),
                            photo->imageByApplyingTransform({0.25, 0, 0, 0.25, 0, 0}, true),
                            photo->imageByApplyingFilter("VLPhotoEffectNoir"),
                            photo->imageByApplyingGaussianBlurWithSigma(2)->imageByCroppingToRect(photo->extent())}) {
    const LogCapture log;
    Ref<BWError> error;
    EXPECT_FALSE(context->JPEGRepresentationOfImage(image, sRGB, nullptr, &error));
    // Only the end of the description is compared, so text that names the failed operation may
    // come before the cause.
    EXPECT_TRUE(error->localizedDescription().ends_with("The JPEG file is damaged.")) << error->localizedDescription();
  }
}

// Writes one gradient in many combinations of file type, format and space, reads it back and
// compares it with a direct render. The largest difference allowed is one step of the stored
// precision, or a wider margin for lossy files.
TEST_P(FileOutput, ReadsBackAsItWasWritten) {
  enum Type { PNG, TIFF, JPEG, HEIF, HEIF10, OpenEXR };
  const auto p3 = LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3);
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  const auto calibrated = LXColorSpaceCreateCalibratedGray({.whitePoint = {0.95, 1, 1.09}, .gamma = 1.4});
  // One step of 8 and of 16 bits, a bound for half floats, and a margin of six 8-bit steps, about
  // 0.024, for lossy compression. The linear values here stay below 1, where neighbouring half
  // floats are at most 1/2048 apart, so 1/1024 leaves room for rounding.
  constexpr double k8 = 1.0 / 255, k16 = 1.0 / 65535, kHalf = 1.0 / 1024, kLossy = 6 * k8;
  const struct {
    Type type;
    VLFormat format;
    Ref<LXColorSpace> space;
    double alpha;
    // This is the depth that the file reports and not always that of the format: half floats are
    // written to TIFF as 32 bits, but to OpenEXR as 16.
    int bits;
    double step;
    size_t width = 100, height = 70;
  } cases[] = {
      {PNG, kVLFormatRGBA8, p3, 0.8, 8, k8},
      {PNG, kVLFormatRGBA16, p3, 0.8, 16, k16},
      {PNG, kVLFormatL8, calibrated, 1, 8, k8},
      {TIFF, kVLFormatBGRA8, sRGB, 0.8, 8, k8},
      {TIFF, kVLFormatRGBAh, linear, 0.8, 32, kHalf},
      {TIFF, kVLFormatLA16, gray, 0.8, 16, k16},
      {JPEG, kVLFormatRGBX8, p3, 1, 8, kLossy},
      {JPEG, kVLFormatL8, gray, 1, 8, kLossy},
      {HEIF, kVLFormatRGBA8, p3, 0.8, 8, kLossy},
      {HEIF10, 0, p3, 1, 10, kLossy},
      {HEIF10, 0, p3, 1, 10, kLossy, 101, 71},
      {HEIF10, 0, sRGB, 0.8, 10, kLossy},
      {HEIF10, 0, gray, 1, 10, kLossy},
      {OpenEXR, 0, linear, 0.8, 16, kHalf},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const bool isGray = LXColorSpaceGetModel(c.space) == kLXColorSpaceModelMonochrome;
    // The pixels are premultiplied and linear. For gray spaces the three channels are equal, so
    // that the conversion to gray loses nothing. The image is also moved to 30, -7 to show that
    // files don't depend on where the image lies.
    const auto image = floatPixels(c.width, c.height,
                                   [&](size_t x, size_t y) {
                                     const double r = 0.2 + x / 150.0, g = isGray ? r : 0.2 + y / 100.0,
                                                  b = isGray ? r : 0.3;
                                     return RGBA{r * c.alpha, g * c.alpha, b * c.alpha, c.alpha};
                                   })
                           .image({{kVLImageColorSpace, linear},
                                   {kVLImageAlphaOne, c.alpha == 1},
                                   {kVLImageProperties, BWDictionary::of({{kLXImagePropertyOrientation, 6}})}})
                           ->imageByApplyingTransform({1, 0, 0, 1, 30, -7});
    const auto read =
        VLImage::imageWithData(c.type == PNG      ? context->PNGRepresentationOfImage(image, c.format, c.space)
                               : c.type == TIFF   ? context->TIFFRepresentationOfImage(image, c.format, c.space)
                               : c.type == JPEG   ? context->JPEGRepresentationOfImage(image, c.space)
                               : c.type == HEIF   ? context->HEIFRepresentationOfImage(image, c.format, c.space)
                               : c.type == HEIF10 ? context->HEIF10RepresentationOfImage(image, c.space)
                                                  : context->OpenEXRRepresentationOfImage(image));
    // Files have no position, so the image that is read starts at the origin. Its size is not
    // swapped, because orientation 6 is passed on as a property and isn't applied to the pixels.
    ASSERT_EQ(read->extent(), LXRectMake(0, 0, c.width, c.height));
    const auto& properties = *read->properties();
    EXPECT_EQ(properties[kLXImagePropertyOrientation]->intValue(), 6);
    EXPECT_EQ(properties[kLXImagePropertyDepth]->intValue(), c.bits);
    // The image has 100 * 70 pixels of 4 bytes, which is 28000 bytes uncompressed. The limit is
    // half of that.
    if (c.type == TIFF && c.bits == 8)  // LZW leaves far less than the pixels take
      EXPECT_LT(context->TIFFRepresentationOfImage(image, c.format, c.space)->length(), 2 * c.width * c.height);

    // In the file's own space, where its steps are even.
    Pixels got(c.width, c.height, isGray ? kVLFormatLAf : kVLFormatRGBAf), wanted = got;
    got.render(context, read, {}, c.space);
    wanted.render(context, image, {30, -7}, c.space);
    double largest = 0;
    for (size_t y = 0; y < c.height; ++y)
      for (size_t i = 0; i < c.width * (isGray ? 2 : 4); ++i)
        largest = std::max<double>(largest, std::fabs(got.row<float>(y)[i] - wanted.row<float>(y)[i]));
    EXPECT_LE(largest, c.step);
  }
}

// With kVLFormatNil, the file follows the photo: the depth comes from its properties, the alpha
// channel from whether it is opaque, and the colour model from the requested space. The loops
// combine two spaces, two depths and both kinds of alpha.
TEST_P(FileOutput, WithoutAFormatKeepsDepthAndChannelsOfAPhoto) {
  const auto gray = LXColorSpaceCreateWithName(kLXColorSpaceGenericGrayGamma2_2);
  for (const auto& space : {sRGB, gray})
    for (const int bits : {8, 16})
      for (const bool opaque : {true, false}) {
        const auto photo = VLImage::withColorR(0.5, 0.5, 0.5, opaque ? 1 : 0.5)
                               ->imageByCroppingToRect({0, 0, 8, 8})
                               ->imageBySettingProperties(Ref<BWDictionary>{{kLXImagePropertyDepth, bits}});
        for (const auto& file : {context->PNGRepresentationOfImage(photo, kVLFormatNil, space),
                                 context->TIFFRepresentationOfImage(photo, kVLFormatNil, space)}) {
          const auto properties = LXImageSourceCopyPropertiesAtIndex(LXImageSourceCreateWithData(file), 0);
          EXPECT_EQ((*properties)[kLXImagePropertyDepth]->intValue(), bits);
          EXPECT_EQ((*properties)[kLXImagePropertyHasAlpha]->boolValue(), !opaque);
          EXPECT_EQ((*properties)[kLXImagePropertyColorModel]->description(), space == gray ? "Gray" : "RGB");
        }
        EXPECT_TRUE(context->HEIFRepresentationOfImage(photo, kVLFormatNil, space));
      }
}

// Removing the metadata or adding a watermark must not reduce the bit depth.
TEST_P(FileOutput, WithoutAFormatKeepsTheDepthOfItsSources) {
  // Builds sources of 16-bit integers, 32-bit floats and 8-bit integers by writing one image and
  // reading it back. The sources thus carry the properties of real files, which some of the cases
  // then take away.
  const auto gray = VLImage::withColorR(0.5, 0.5, 0.5, 1)->imageByCroppingToRect({0, 0, 8, 8});
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  const auto scan = VLImage::imageWithData(context->TIFFRepresentationOfImage(gray, kVLFormatRGBX16, sRGB));
  const auto light = VLImage::imageWithData(context->TIFFRepresentationOfImage(gray, kVLFormatRGBAf, linear));
  const auto small = VLImage::imageWithData(context->PNGRepresentationOfImage(gray, kVLFormatRGBA8, sRGB));
  const auto logo = small->imageByCroppingToRect({0, 0, 2, 2});
  // Replacing the properties with an empty dictionary means that the depth can't be looked up
  // there and has to be found from the pixels of the source.
  const auto none = make<BWDictionary>();
  // Makes 8 by 8 pixels from zeroes, where pixel is the size of one in bytes. For RGBA8 that is 4
  // * 64 = 256 bytes in rows of 4 * 8 = 32. Only the format matters to the test, not the content.
  const auto bitmap = [](VLFormat format, size_t pixel, const Ref<LXColorSpace>& space) {
    const std::vector<uint8_t> zeroes(pixel * 64);
    return VLImage::imageWithBitmapData(BWData::withBytes(zeroes.data(), zeroes.size()), pixel * 8, {8, 8}, format,
                                        space);
  };
  // Float data without a colour space. Written by itself it gives a float file, but as the mask of
  // a blend it must not turn an 8-bit photo into one, since it contributes no colours.
  const auto mask = bitmap(kVLFormatRGBAf, 16, nullptr);
  // A composite takes the depth of its deepest source: the 8-bit logo over the 16-bit scan gives
  // 16 bits. The requested space can raise the depth as well, as the last two cases show with an
  // 8-bit source.
  const struct {
    Ref<VLImage> image;
    Ref<LXColorSpace> space;
    int bits;
    bool isFloat;
  } cases[] = {{small, sRGB, 8, false},
               {scan->imageBySettingProperties(none), sRGB, 16, false},
               {light->imageBySettingProperties(none), sRGB, 32, true},
               {logo->imageByCompositingOverImage(scan), sRGB, 16, false},
               {logo->imageByCompositingOverImage(light), sRGB, 32, true},
               {bitmap(kVLFormatRGBA8, 4, sRGB), sRGB, 8, false},
               {bitmap(kVLFormatRGBA16, 8, sRGB), sRGB, 16, false},
               {bitmap(kVLFormatRGBAh, 8, sRGB), sRGB, 32, true},
               {mask, sRGB, 32, true},
               {small->imageByApplyingFilter("VLBlendWithMask", {{"inputMaskImage", mask}}), sRGB, 8, false},
               {small, linear, 32, true},  // for values that integers can't hold
               {small, LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ), 16, false}};
  for (const auto& c : cases) {
    const auto file = LXImageSourceCreateWithData(context->TIFFRepresentationOfImage(c.image, kVLFormatNil, c.space));
    const auto properties = LXImageSourceCopyPropertiesAtIndex(file, 0);
    EXPECT_EQ((*properties)[kLXImagePropertyDepth]->intValue(), c.bits) << &c - cases;
    EXPECT_EQ((*properties)[kLXImagePropertyIsFloat]->boolValue(), c.isFloat) << &c - cases;
  }
}

// Puts a green patch of 2 by 2 pixels near the lower left corner and gives the result the
// properties of the photo, as an application does that adds a watermark and keeps the metadata.
Ref<VLImage> withWatermark(const Ref<VLImage>& photo) {
  return VLImage::greenImage()
      ->imageByCroppingToRect({1, 1, 2, 2})
      ->imageByCompositingOverImage(photo)
      ->imageBySettingProperties(photo->properties());
}

// Otherwise, names would be assigned to the wrong faces.
TEST_P(FileOutput, CropsOmitTheFaceRegionsOfThePhoto) {
  using Tag = LXImageMetadataTag;
  // One text tag stands in for the face regions. It is written into a JPEG first, so the photo
  // under test gets its metadata from a file, as a camera's would.
  const auto name = make<Tag>(Tag::Content{"http://r/", "r", "Regions", Tag::Kind::Text, "Ann"});
  const auto photo = LXImageDestinationCreate(kLXImageTypeJPEG);
  const auto metadata = make<LXImageMetadata>(Tag::Children{name});
  LXImageDestinationAddImage(photo, context->createLXImage(positions(80, 60), {0, 0, 80, 60}),
                             {{kLXImagePropertyMetadata, Ref<BWObject>(metadata)}});
  const auto image = VLImage::imageWithData(LXImageDestinationFinalize(photo));
  const auto half = image->imageByApplyingTransform(LXAffineTransformMakeScale(0.5, 0.5));
  const auto part = image->imageByCroppingToRect({20, 20, 40, 30});
  // An empty name means that the written file must not name the face. Size alone can't decide
  // this: the part of 40 by 30, enlarged twice, is 80 by 60 again, just like the photo, but it is
  // still a crop.
  const struct {
    Ref<VLImage> image;
    const char* name;
  } cases[] = {{image, "Ann"},
               {half, "Ann"},
               {half->imageByApplyingFilter("VLColorInvert"), "Ann"},
               {part, ""},
               {part->imageByApplyingTransform(LXAffineTransformMakeScale(2, 2)), ""},
               {image->imageByApplyingOrientation(6), "Ann"},
               {part->imageByApplyingOrientation(6), ""},
               {withWatermark(image), "Ann"},
               {withWatermark(part), ""}};
  for (const auto& c : cases) {
    const auto file = LXImageSourceCreateWithData(context->JPEGRepresentationOfImage(c.image, sRGB));
    const auto told = (*LXImageSourceCopyPropertiesAtIndex(file, 0))[kLXImagePropertyMetadata];
    EXPECT_EQ(LXImageMetadataCopyTagWithPath(as<LXImageMetadata>(told), "r:Regions")->text(), c.name) << &c - cases;
  }
}

// Encoders mix in the colours of the transparent pixels beside an edge.
TEST_P(FileOutput, CutOutsKeepTheirColorsUpToTheEdge) {
  const auto context = newContext();
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  // The opaque square spans 81 - 2 * 17 = 47 pixels, columns 17 to 63. With an odd start, its left
  // edge splits the pair of columns 16 and 17, which an encoder that stores colour at half
  // resolution would average.
  constexpr int kSide = 81, kEdge = 17;
  for (const auto& color : {VLImage::redImage(), VLImage::whiteImage()}) {
    // Compositing over the clear image and cropping to the full side leaves a transparent border,
    // so the encoder gets pixels without colour right beside the edge.
    const auto cutOut = color->imageByCroppingToRect({kEdge, kEdge, kSide - 2 * kEdge, kSide - 2 * kEdge})
                            ->imageByCompositingOverImage(VLImage::clearImage())
                            ->imageByCroppingToRect({0, 0, kSide, kSide});
    for (const auto& file : {context->HEIFRepresentationOfImage(cutOut, kVLFormatRGBA8, sRGB),
                             context->HEIF10RepresentationOfImage(cutOut, sRGB)}) {
      Pixels got(kSide, kSide, kVLFormatRGBA8);
      got.render(context, VLImage::imageWithData(file), {}, sRGB);
      const uint8_t* middle = got.at<uint8_t>(kSide / 2, kSide / 2);
      // The outermost opaque columns, 17 and 63, are compared with the middle of the square in all
      // four channels. A dark or faded rim would exceed the tolerance of 2.
      for (const size_t x : {kEdge, kSide - 1 - kEdge})
        for (size_t i = 0; i < 4; i++) EXPECT_NEAR(got.at<uint8_t>(x, kSide / 2)[i], middle[i], 2) << x << " " << i;
    }
  }
}

// Such as heights, disparities and HDR light, in device spaces and in those with a profile.
TEST_P(FileOutput, TIFFKeepsFloats) {
  // Red is above 1 and blue below 0, so integers or clamping would change both. The property marks
  // the photo as float, and this is what the file without a given format has to follow.
  const auto photo = VLImage::withColorR(1.5, 0.5, -0.25, 1)
                         ->imageByCroppingToRect({0, 0, 8, 8})
                         ->imageBySettingProperties(Ref<BWDictionary>{{kLXImagePropertyIsFloat, true}});
  for (const auto& space :
       {LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB), LXColorSpaceCreateDeviceRGB()}) {
    const auto again = VLImage::imageWithData(context->TIFFRepresentationOfImage(photo, kVLFormatNil, space));
    float pixel[4] = {};
    // Reads a single pixel, so the row length is simply the size of the array. The extended space
    // lets values outside 0 to 1 through, where plain sRGB could cut them off.
    context->render(again, pixel, sizeof pixel, {0, 0, 1, 1}, kVLFormatRGBAf,
                    LXColorSpaceCreateWithName(kLXColorSpaceExtendedSRGB));
    EXPECT_NEAR(pixel[0], 1.5, 0.002);
    EXPECT_NEAR(pixel[1], 0.5, 0.002);
    EXPECT_NEAR(pixel[2], -0.25, 0.002);
  }
}

// An application that converts labels back to integers would notice the smallest rounding error.
TEST_P(FileOutput, TIFFKeepsLabels) {
  // The same space is used for the source, the file and the reading, so no colour conversion has a
  // reason to touch the numbers.
  const auto space = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearGray);
  constexpr size_t kSide = 64;
  std::vector<float> labels(kSide * kSide), again(labels.size());
  // The labels go up to 17 * 4095 = 69615. A 32-bit float holds such whole numbers exactly, but
  // the largest half float is 65504 and 16-bit integers end at 65535, so a detour through either
  // would show.
  for (size_t i = 0; i < labels.size(); ++i) labels[i] = 17.0F * static_cast<float>(i);
  const auto image = VLImage::imageWithBitmapData(BWData::withBytes(labels.data(), 4 * labels.size()), 4 * kSide,
                                                  {kSide, kSide}, kVLFormatLf, space);
  const auto file = VLImage::imageWithData(context->TIFFRepresentationOfImage(image, kVLFormatLf, space));
  context->render(file, again.data(), 4 * kSide, file->extent(), kVLFormatLf, space);
  // The comparison is exact on purpose, with no tolerance.
  EXPECT_EQ(again, labels);
}

// Flames and glows: light that covers little of what is behind it, or nothing.
TEST_P(FileOutput, KeepsLightWithoutAlpha) {
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  // The colours are premultiplied, yet they exceed alpha: row 0 has an alpha of 0 and a blue of
  // 0.5. If a step divided by alpha or cleared transparent pixels, the light of this row would be
  // lost.
  const Pixels light = floatPixels(16, 4, [](size_t x, size_t y) { return RGBA{2.0 * x, 1.0 * y, 0.5, 0.25 * y}; });
  const auto image = light.image({{kVLImageColorSpace, linear}})
                         ->imageByCompositingOverImage(VLImage::clearImage()->imageByCroppingToRect({0, 0, 16, 4}));
  // Both formats store premultiplied floats here and must return the light as it was, including
  // red values up to 2 * 15 = 30.
  for (const auto& file : {context->OpenEXRRepresentationOfImage(image),
                           context->TIFFRepresentationOfImage(image, kVLFormatRGBAf, linear)}) {
    Pixels read(16, 4, kVLFormatRGBAf);
    read.render(context, VLImage::imageWithData(file), {}, linear);
    for (size_t y = 0; y < 4; ++y)
      for (size_t i = 0; i < 64; ++i) EXPECT_NEAR(read.row<float>(y)[i], light.at<float>(0, y)[i], 0.01) << i << y;
  }
}

// Convolutions and sums can return an alpha above 1. If a file of floats has an alpha of 2 or more, readers take it for
// data.
TEST_P(FileOutput, AlphaAboveOneDoesntChangeOtherPixels) {
  // Only the first column has an alpha of 4; the others have 0.6. The file must hold the first as
  // 1 and the others unchanged, so alpha is limited pixel by pixel and not scaled for the whole
  // image.
  const Pixels sum = floatPixels(8, 4, [](size_t x, size_t) { return RGBA{0.4, 0.3, 0.2, x ? 0.6 : 4}; });
  for (const VLFormat format : {kVLFormatRGBAf, kVLFormatRGBAh}) {
    const auto file = context->TIFFRepresentationOfImage(sum.image({{kVLImageColorSpace, sRGB}}), format, sRGB);
    Pixels read(8, 4, kVLFormatRGBAf);
    read.render(context, VLImage::imageWithData(file), {}, sRGB);
    EXPECT_NEAR(read.at<float>(0, 0)[3], 1, 0.001);
    EXPECT_NEAR(read.at<float>(1, 0)[3], 0.6, 0.001);
  }
}

// The sun in OpenEXR files, too bright for a half float.
TEST_P(FileOutput, ShowsInfiniteLightAsWhite) {
  // The disc of infinite light has a radius of 6 pixels around the centre of the image. Outside
  // it, the sky is an ordinary 0.3.
  const auto sky = floatPixels(32, 32, [](size_t x, size_t y) {
    const double light = std::hypot(x - 15.5, y - 15.5) < 6 ? INFINITY : 0.3;
    return RGBA{light, light, light, 1};
  });
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  const auto file = context->OpenEXRRepresentationOfImage(sky.image({{kVLImageColorSpace, linear}}));
  const auto read = VLImage::imageWithData(file);
  // The matrix turns the image around its centre: 0.6 * 16 - 0.8 * 16 + 19.2 = 16, and likewise
  // for y. Interpolating can multiply infinity by 0, and sharpening can subtract infinity from
  // infinity. Both give NaN, which must not show up as black.
  for (const auto& image : {read, read->imageByApplyingTransform({0.6, 0.8, -0.8, 0.6, 19.2, -6.4}),
                            read->imageByApplyingFilter("VLUnsharpMask")}) {
    // The strip covers columns 11 to 20 in the middle of the disc, at most about 4.5 pixels from
    // its centre. It lies inside the radius of 6 before and after the turn.
    Pixels p(10, 1, kVLFormatRGBA8);
    p.render(context, image, {11, 16}, sRGB);
    for (size_t x = 0; x < 10; ++x) EXPECT_EQ(p.at<uint8_t>(x, 0)[0], 255) << x;
  }
}

// Some programs write NaN or infinity where an image has no colour.
TEST_P(FileOutput, HidesNaNAndInfinityUnderAnImage) {
  // The left half is NaN and the right half infinite, with an alpha of 1. Compositing multiplies
  // what is below by 1 minus the alpha above, and here 0 times either value is NaN and not 0.
  const auto odd = floatPixels(8, 8, [](size_t x, size_t) {
    const double light = x < 4 ? NAN : INFINITY;
    return RGBA{light, light, light, 1};
  });
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  const auto image = odd.image({{kVLImageColorSpace, linear}});
  for (const auto& file : {context->OpenEXRRepresentationOfImage(image),
                           context->TIFFRepresentationOfImage(image, kVLFormatRGBAf, linear)}) {
    const auto below = VLImage::imageWithData(file);
    ASSERT_TRUE(below);
    Pixels p(8, 1, kVLFormatRGBA8);
    // The white image is opaque and covers the whole file, so nothing from below may reach the
    // result.
    p.render(context, VLImage::whiteImage()->imageByCroppingToRect({0, 0, 8, 8})->imageByCompositingOverImage(below),
             {0, 4}, sRGB);
    for (size_t x = 0; x < 8; ++x) EXPECT_EQ(p.at<uint8_t>(x, 0)[0], 255) << x;
  }
}

// Writes a valid file first and then makes further attempts fail, most of them at the same URL. A
// failure must neither damage the file that is there nor leave another one behind.
TEST_P(FileOutput, LeavesNoIncompleteFiles) {
  const TestFolder folder;
  const auto url = BWURL::fileURLWithPath(folder / "picture.png");
  const auto nowhere = BWURL::fileURLWithPath(folder / "no/such/folder/picture.png");
  Ref<BWError> error;
  LogCapture log;
  EXPECT_TRUE(context->writePNGRepresentationOfImage(positions(20, 10), url, kVLFormatRGBA8, sRGB));
  EXPECT_TRUE(LXImageSourceCreateWithURL(url));
  // The codes tell the causes apart: 1 for an image that is infinite or null, 2 for a format that
  // doesn't suit the RGB space, and 3 for a place that can't be written to.
  const struct {
    Ref<VLImage> image;
    Ref<BWURL> url;
    VLFormat format;
    int64_t code;
  } cases[] = {
      {VLImage::redImage(), url, kVLFormatRGBA8, 1},   {nullptr, url, kVLFormatRGBA8, 1},
      {positions(20, 10), url, kVLFormatL8, 2},        {positions(20, 10), url, kVLFormatR8, 2},
      {positions(20, 10), nowhere, kVLFormatRGBA8, 3},
  };
  for (const auto& c : cases) {
    EXPECT_FALSE(context->writePNGRepresentationOfImage(c.image, c.url, c.format, sRGB, nullptr, &error));
    EXPECT_EQ(error->code(), c.code) << error->localizedDescription();
  }
  EXPECT_TRUE(LXImageSourceCreateWithURL(url));  // the old file is unchanged
  // The folder holds a single entry, the picture itself, so the failed attempts left no temporary
  // files in it.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path), {}), 1);
}

TEST_P(FileOutput, HEIFStoresTheLightLevelAndWhetherThereIsAlpha) {
  // Alpha differs from 1 in the last of the 64 columns at most, and the image isn't declared
  // opaque. Whether the file needs an alpha channel can therefore be learned only from the pixels.
  const auto photograph = [&](float headroom, double alpha) {
    const auto pixels = floatPixels(64, 64, [=](size_t x, size_t) { return RGBA{0.2, 0.2, 0.2, x == 63 ? alpha : 1}; });
    return context->HEIF10RepresentationOfImage(pixels.image({{kVLImageContentHeadroom, headroom}}),
                                                LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ));
  };
  // The level grows with the headroom: 812 is 4 * 203. A headroom of 400 would give 81200, more
  // than 16 bits can hold, so the largest value, 65535, is stored instead of a wrapped one.
  for (const auto& [headroom, candela] : {std::pair{4.0f, 812}, {400.0f, 65535}}) {
    const auto file = photograph(headroom, 1);
    const size_t box = file->text().find("clli");
    ASSERT_NE(box, std::string_view::npos);
    // The two bytes after the name of the box hold the level with the high byte first: 812 is 3 *
    // 256 + 44.
    EXPECT_EQ(file->bytes()[box + 4] << 8 | file->bytes()[box + 5], candela);
  }
  for (const double alpha : {1.0, 0.9})
    EXPECT_EQ((*VLImage::imageWithData(photograph(1, alpha))->properties())[kLXImagePropertyHasAlpha]->boolValue(),
              alpha < 1);

  LogCapture log;
  Ref<BWError> error;
  // An infinite image has code 4 here, unlike the 1 of the PNG method. With a missing URL as well,
  // the code is 1, so the URL is checked before the image.
  EXPECT_FALSE(context->HEIF10RepresentationOfImage(VLImage::redImage(), sRGB, nullptr, &error));
  EXPECT_EQ(error->code(), 4);
  EXPECT_FALSE(context->writeHEIF10RepresentationOfImage(VLImage::redImage(), nullptr, sRGB, nullptr, &error));
  EXPECT_EQ(error->code(), 1);
}

TEST_P(Drawing, GoesIntoTheContextsOwnBitmap) {
  const auto image = positions(10, 10, 255)->imageByApplyingTransform({1, 0, 0, 1, 100, 100});
  // A gray bitmap of the application's. Pixels that aren't drawn become transparent.
  LogCapture log;
  Pixels p(100, 100, kVLFormatL8);
  // The context draws straight into the memory of p, which therefore has to outlive its use. No
  // colour space is passed, which leads to the message about the default one.
  const auto own = VLBitmapContext::contextWithBitmap(p.bytes.data(), static_cast<ptrdiff_t>(p.rowBytes),
                                                      {0, 0, 100, 100}, p.format);
  ASSERT_TRUE(own);
  own->drawImage(VLImage::whiteImage(), {40, 40, 20, 20}, {0, 0, 10, 10});
  EXPECT_TRUE(log.has("Using default grayscale output colorspace instead."));
  EXPECT_EQ(*p.at<uint8_t>(50, 50, 1), 255);
  // A rectangle beside the image draws nothing.
  const auto card = VLImage::whiteImage()->imageByCroppingToRect({0, 0, 10, 10});
  // Each round starts from a white bitmap. With an offset below 10, part of the card is in view,
  // and the rest of the target becomes transparent, so the middle drops to 0. From 10 on, the
  // card, which ends at x = 10, is out of view, and the bitmap stays white.
  for (const double scrolled : {0, 5, 10, 1000}) {
    own->drawImage(VLImage::whiteImage(), {0, 0, 100, 100}, {0, 0, 100, 100});
    own->drawImage(card, {0, 0, 100, 100}, {scrolled, 0, 100, 100});
    EXPECT_EQ(*p.at<uint8_t>(2, 98, 1), 255) << scrolled;
    EXPECT_EQ(*p.at<uint8_t>(50, 50, 1), scrolled < 10 ? 0 : 255) << scrolled;
  }
  // A row of a million pixels doesn't fit into 16 bytes, so this bitmap is refused. Passing null
  // is valid and detaches the context from the memory.
  EXPECT_FALSE(own->setBitmap(p.bytes.data(), 16, {0, 0, 1e6, 1}, p.format));
  EXPECT_TRUE(own->setBitmap(nullptr, 0, {}, p.format));

  // A bitmap context of the 2-D graphics layer, whose pixels the image is composited over.
  std::vector<uint8_t> pixels(64 * 48 * 4, 77);
  // The pixels start at 77 so that the test can tell what was left alone. Unlike the gray bitmap
  // above, the surroundings of the image must keep their value here.
  const auto drawing = LXBitmapContextCreate(pixels.data(), {.width = 64,
                                                             .height = 48,
                                                             .bytesPerRow = 64 * 4,
                                                             .colorSpace = sRGB,
                                                             .bitmapInfo = kLXImageAlphaPremultipliedLast});
  // The parameter of the test chooses the renderer, since this context is created here and hides
  // the one of the fixture.
  const auto context = VLContext::contextWithLXContext(drawing, {{kVLContextUseSoftwareRenderer, GetParam() ? 2 : 0}});
  EXPECT_EQ(context->bounds(), (LXRect{0, 0, 64, 48}));
  context->drawImage(image, {20, 10, 10, 10}, {100, 100, 10, 10});
  // Counts y from the top, as the memory is laid out. Row 30 is therefore y = 48 - 30 - 1 = 17,
  // which is inside the target that spans y from 10 to 20.
  const auto at = [&](size_t x, size_t y) { return Values(&pixels[(y * 64 + x) * 4], &pixels[(y * 64 + x) * 4] + 4); };
  EXPECT_EQ(at(19, 30), Values(4, 77));
  EXPECT_NEAR(at(25, 30)[0], 5, 1);  // the sixth column, the third row from the top
  EXPECT_NEAR(at(25, 30)[1], 2, 1);
  // The image lies at 100, 100, so this translation brings it to the origin. Its lowest row,
  // number 9, then falls on row 47 of the bitmap.
  context->setCTM(LXAffineTransformMakeTranslation(-100, -100));
  context->render(image);
  EXPECT_EQ(at(5, 47)[3], 255);
  EXPECT_NEAR(at(5, 47)[1], 9, 1);
  // A context without a drawing to go into can't draw. It reports this in the log and otherwise
  // does nothing.
  VLContext::context()->drawImage(image, LXPoint{0, 0}, {100, 100, 10, 10});
  EXPECT_TRUE(log.has("requires a VLContext created with a GL context or a LX context."));
}

// Stretches parts of a ramp, many with fractional edges, to 100 pixels and compares each column
// with the value computed for its centre. The drawing has a margin of 10 pixels on both sides,
// which must stay empty.
TEST_P(Drawing, ShowsPartialPixelsAtTheirPosition) {
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  const auto ramp = floatPixels(20, 4, [](size_t x, size_t) { return RGBA{x / 20.0, 0, 0, 1}; });
  const auto image = ramp.image({{kVLImageColorSpace, linear}});
  for (const LXRect& from : {LXRect{5, 1, 10, 2},
                             {5.5, 1, 10, 2},
                             {5.25, 1.25, 10.5, 2.5},
                             {4.8, 0, 4.6, 1.4},
                             {-3, 0, 7, 4},
                             {13.7, 0, 10, 4}}) {
    const auto drawing = LXBitmapContextCreate(
        nullptr,
        {.width = 120,
         .height = 4,
         .bitsPerComponent = 32,
         .bitsPerPixel = 128,
         .colorSpace = linear,
         .bitmapInfo = kLXBitmapByteOrder32Little | kLXBitmapFloatComponents | kLXImageAlphaPremultipliedLast});
    VLContext::contextWithLXContext(drawing, {{kVLContextUseSoftwareRenderer, GetParam() ? 2 : 0}})
        ->drawImage(image, {10, 0, 100, 4}, from);
    const auto row = reinterpret_cast<const float*>(drawing->data());
    EXPECT_EQ(row[9 * 4 + 3], 0);
    EXPECT_EQ(row[110 * 4 + 3], 0);
    for (int x = 10; x < 110; x++) {
      // The outermost pixels are interpolated with their neighbours, too, so a view that is drawn in parts shows no
      // seams.
      const double place = from.x + (x - 9.5) * from.width / 100, mixed = std::clamp(place - 0.5, 0.0, 19.0);
      const bool shows = place > 0 && place < 20;  // the edge is as sharp as that of the whole image
      ASSERT_NEAR(row[x * 4], shows ? mixed / 20 : 0, 2e-3) << from.x << " " << x;
      ASSERT_NEAR(row[x * 4 + 3], shows, 1e-3) << from.x << " " << x;
    }
  }
}

// The centre of an image's red pixels, and of the face in the file's metadata, as fractions of the size from the top
// left.
struct Places {
  LXPoint seen{}, told{};
};
// Measures both positions in the file as it is stored, without applying its orientation, so they
// are comparable whatever the orientation is. A missing region gives -1. In a file without red
// pixels, seen is 0 / 0, so only told is meaningful there.
Places marksIn(const Ref<BWData>& file) {
  const auto source = LXImageSourceCreateWithData(file);
  const auto image = LXImageSourceCreateImageAtIndex(source, 0);
  double count = 0;
  Places marks;
  for (size_t y = 0; y < image->height(); y++)
    for (size_t x = 0; x < image->width(); x++)
      if (const Values p = pixel(image, x, y); p[0] > 128) {
        // Adding 0.5 measures from the centre of each pixel. Columns 4 to 11 of an image 40 wide
        // then average to 8 / 40 = 0.2 and not to a value half a pixel too small.
        marks.seen.x += (static_cast<double>(x) + 0.5) / static_cast<double>(image->width());
        marks.seen.y += (static_cast<double>(y) + 0.5) / static_cast<double>(image->height());
        count++;
      }
  marks.seen = {marks.seen.x / count, marks.seen.y / count};
  const auto metadata = as<LXImageMetadata>((*LXImageSourceCopyPropertiesAtIndex(source, 0))[kLXImagePropertyMetadata]);
  const auto number = [&](const char* name) {
    const auto tag = LXImageMetadataCopyTagWithPath(metadata, bwFormat("mwg-rs:Regions.RegionList[0].Area.%s", name));
    return tag ? std::stod(tag->text()) : -1;
  };
  marks.told = {number("x"), number("y")};
  return marks;
}

// Adds a face region around the given centre, as fractions of the size from the top left. An
// orientation of 0 means that the property isn't touched. Five decimals are far more exact than
// the tolerance of 1e-3 in the tests.
Ref<VLImage> marked(const Ref<VLImage>& image, LXPoint at, int orientation) {
  const auto properties = image->properties() ? image->properties() : make<BWDictionary>();
  const auto number = [](double d) { return bwFormat("%.5f", d); };
  properties->set(kLXImagePropertyMetadata,
                  LXImageMetadataCreateWithValues("http://www.metadataworkinggroup.com/schemas/regions/", "mwg-rs",
                                                  {{"Regions.RegionList[0].Area.x", number(at.x)},
                                                   {"Regions.RegionList[0].Area.y", number(at.y)},
                                                   {"Regions.RegionList[0].Area.w", "0.2"},
                                                   {"Regions.RegionList[0].Area.h", "0.2"}}));
  if (orientation) properties->set(kLXImagePropertyOrientation, orientation);
  return image->imageBySettingProperties(properties);
}

class MetadataPositions : public testing::Test {
 protected:
  // PNG is lossless, so the red mark keeps sharp edges and marksIn can find its exact centre.
  Ref<BWData> written(const Ref<VLImage>& image) const {
    return context->PNGRepresentationOfImage(image, kVLFormatRGBA8, sRGB);
  }

  const Ref<VLContext> context = VLContext::contextWithOptions({{kVLContextUseSoftwareRenderer, 2}});
  const Ref<VLImage> green = VLImage::greenImage()->imageByCroppingToRect({0, 0, 40, 30});
  // The red mark spans x from 4 to 12 and y from 20 to 26 in an image of 40 by 30. Its centre is
  // at 8 / 40 = 0.2 from the left and (30 - 23) / 30 = 7 / 30 from the top, the position that the
  // tests pass to marked().
  const Ref<VLImage> picture =
      VLImage::redImage()->imageByCroppingToRect({4, 20, 8, 6})->imageByCompositingOverImage(green);
};

// Goes through each pair of a stored orientation and a later turn. The red mark moves with the
// pixels and the region with the metadata, so they agree in the written file only if both were
// handled alike.
TEST_F(MetadataPositions, StayOnTheirFacesWhenTheImageIsRotated) {
  for (int stored = 1; stored <= 8; stored++) {
    const auto file = written(marked(picture, {0.2, 7 / 30.0}, stored));
    const auto upright = VLImage::imageWithData(file, {{kVLImageApplyOrientationProperty, true}});
    for (int turn = 1; turn <= 8; turn++) {
      SCOPED_TRACE(bwFormat("stored as %d, turned as %d", stored, turn));
      const auto asStored = VLImage::imageWithData(file), turned = asStored->imageByApplyingOrientation(turn);
      // Applications may correct a photo whose file has a wrong orientation.
      const auto turnedAgain = upright->imageByApplyingOrientation(turn);
      const auto told = asStored->properties();
      told->set(kLXImagePropertyOrientation, turn);
      // Three of these images turn the pixels, once with a watermark on top and once after the
      // stored orientation was applied. The last changes just the property, so its pixels and its
      // region both have to stay where they are.
      for (const auto& image : {turned, withWatermark(turned), turnedAgain, asStored->imageBySettingProperties(told)}) {
        const Places as = marksIn(written(image));
        EXPECT_NEAR(as.told.x, as.seen.x, 1e-3);
        EXPECT_NEAR(as.told.y, as.seen.y, 1e-3);
      }
    }
    // Face regions that an application sets are positions in the image that it passes.
    SCOPED_TRACE(stored);
    const Places made = marksIn(written(upright)), own = marksIn(written(marked(upright, made.seen, 0)));
    EXPECT_NEAR(made.told.x, made.seen.x, 1e-3);
    EXPECT_NEAR(made.told.y, made.seen.y, 1e-3);
    EXPECT_NEAR(own.told.x, own.seen.x, 1e-3);
    EXPECT_NEAR(own.told.y, own.seen.y, 1e-3);
    // They are omitted if the image is mirrored afterwards.
    const LXPoint elsewhere{0.4, 0.4};
    // The region was set for the image before it was mirrored, and the result has no region rather
    // than one on the wrong side.
    EXPECT_EQ(marksIn(written(marked(upright, elsewhere, 0)->imageByApplyingOrientation(2))).told.x, -1);
  }
}

// A face has another position on a page than in the photo, even if both are equally large. A patch on the photo moves
// no face.
TEST_F(MetadataPositions, AreLeftOutOfAPageAndStayUnderAPatch) {
  const LXPoint at{0.2, 7 / 30.0};
  // One photo has its region from a file, the other from properties that the program set. The
  // second has no red mark, so its checks use the position in the metadata alone.
  const auto ofFile = VLImage::imageWithData(written(marked(picture, at, 1))), ofProgram = marked(green, at, 0);
  for (const auto& photo : {ofFile, ofProgram}) {
    const auto small = photo->imageByApplyingTransform({0.5, 0, 0, 0.5, 0, 0});
    for (const auto& page : {green, VLImage::greenImage()}) {
      // The crop makes the page 40 by 30, as large as the photo, while the photo on it has half
      // that size. Comparing sizes would wrongly suggest that the region still fits.
      const auto laid = small->imageByCompositingOverImage(page)->imageByCroppingToRect(green->extent());
      EXPECT_EQ(marksIn(written(laid)).told.x, -1);
    }
    // The patch is a piece of the same photo, moved to x from 29 to 34. It has the photo as its
    // source, but it must not count as the image that the region belongs to.
    const auto patch = photo->imageByCroppingToRect({20, 0, 5, 5})->imageByApplyingTransform({1, 0, 0, 1, 9, 2});
    EXPECT_NEAR(marksIn(written(patch->imageByCompositingOverImage(photo))).told.x, at.x, 1e-3);
  }
}

// A warp's kernel doesn't tell where it moves a face.
TEST_F(MetadataPositions, AreOmittedFromWarpedImagesButKeptWithLargeRegionsOfInterest) {
  const LXPoint at{0.2, 7 / 30.0}, middle{20, 15};
  // Orientation 3 turns the photo by half, so the face moves from 0.2 to 1 - 0.2 = 0.8. A kept
  // region is therefore expected at 1 - at.x.
  const auto photo = VLImage::imageWithData(written(marked(picture, at, 1)))->imageByApplyingOrientation(3);
  const LXRect all = photo->extent();
  const auto mirror = VLWarpKernel::kernelWithString(
      "kernel vec2 mirror(float width) { return vec2(width - destCoord().x, destCoord().y); }");
  const auto mirrored = [&](const VLKernel::ROICallback& region) {
    return mirror->applyWithExtent(all, region, photo, {all.width});
  };
  // Two ways to declare which source pixels the mirror needs: the entire image, or exactly the
  // mirrored rectangle. For a width of 40, x from 0 to 10 needs x from 30 to 40. The region has to
  // be left out with either.
  const auto anywhere = [=](int, LXRect) { return all; };
  const auto exact = [=](int, LXRect r) { return LXRect{all.width - r.x - r.width, r.y, r.width, r.height}; };
  // Each pixel keeps its place, but the kernel also samples one fixed point, so its region of
  // interest is the whole image. A large region alone must not be taken for a sign that pixels
  // move.
  const auto lessMean = VLKernel::kernelWithString(
      "kernel vec4 lessMean(sampler s, vec2 m) { return sample(s, destCoord()) - 0.1 * sample(s, m); }");
  // Clamping gives the filter pixels beyond the edges, and the crop restores the original extent.
  // The centre is set only on filters that have one, so blurs and distortions can share this
  // helper.
  const auto filtered = [&](const char* filter, double radius) {
    const auto made = VLFilter::filterWithName(filter, {{"inputImage", photo->imageByClampingToExtent()}});
    if ((*made->attributes())["inputCenter"]) made->setValue(middle, "inputCenter");
    made->setValue(radius, "inputRadius");
    return made->outputImage()->imageByCroppingToRect(all);
  };
  // Moves the middle to the origin and then rotates by 0.8 radians; a later step moves it back.
  // The turn isn't a multiple of a right angle, so an upright region can't describe the face any
  // more.
  const auto turned = LXAffineTransformTranslate(LXAffineTransformMakeRotation(0.8), -middle.x, -middle.y);
  const struct {
    Ref<VLImage> image;
    double x;
  } cases[] = {{mirrored(anywhere), -1},
               {mirrored(exact), -1},
               {filtered("VLTwirlDistortion", 30), -1},
               {filtered("VLTwirlDistortion", 4), -1},
               {filtered("VLBumpDistortion", 30), -1},
               {filtered("VLGaussianBlur", 30), 1 - at.x},
               {filtered("VLBoxBlur", 90), 1 - at.x},
               {lessMean->applyWithExtent(all, anywhere, {photo, middle}), 1 - at.x},
               {photo->imageByClampingToExtent()
                    ->imageByApplyingTransform(turned)
                    ->imageByApplyingTransform({1, 0, 0, 1, middle.x, middle.y})
                    ->imageByCroppingToRect(all),
                -1}};
  for (const auto& c : cases) EXPECT_NEAR(marksIn(written(c.image)).told.x, c.x, 1e-3) << &c - cases;
}

TEST_F(MetadataPositions, AreKeptInScaledAndBlurredPhotosButOmittedFromCrops) {
  const LXPoint at{0.2, 7 / 30.0};
  const auto photo = VLImage::imageWithData(written(marked(picture, at, 1)));
  // The scales include ones that give fractional sizes, such as 40 * 0.37 = 14.8, where rounding
  // the extent must not pass for a crop. The second corner puts the middle of the photo at the
  // origin, so coordinates are also negative.
  for (const char* filter : {"VLLanczosScaleTransform", "VLBicubicScaleTransform"})
    for (const double scale : {0.2, 0.37, 0.5, 0.71, 0.99, 1.5, 4.0})
      for (const LXPoint corner : {LXPoint{0, 0}, LXPoint{-20, -15}}) {
        SCOPED_TRACE(bwFormat("%s %g %g", filter, scale, corner.x));
        const auto scaled = photo->imageByApplyingTransform(LXAffineTransformMakeTranslation(corner.x, corner.y))
                                ->imageByApplyingFilter(filter, {{"inputScale", scale}});
        EXPECT_NEAR(marksIn(written(scaled)).told.x, at.x, 1e-3);
        LXRect half = scaled->extent();
        // Rounding up keeps the left half on whole pixels. It still contains the face at 0.2, but
        // fractions of the old width don't apply to it, so the region has to go.
        half.width = std::ceil(half.width / 2);
        EXPECT_EQ(marksIn(written(scaled->imageByCroppingToRect(half))).told.x, -1);
      }
  const auto blurred = photo->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", 8}});
  EXPECT_NEAR(marksIn(written(blurred->imageByCroppingToRect(photo->extent()))).told.x, at.x, 1e-3);
}

// These are GeoTIFF tie points. A wrong position would be worse than none.
TEST_F(MetadataPositions, OfMapsAreLeftOutOfPartsAndSmallerCopies) {
  constexpr uint16_t kTiePoints = 0x8482;
  // The record claims the size of the picture, 40 by 30, and holds one tie point of six doubles.
  // The bytes are zeroes, as the test looks only for the presence of the tag.
  const auto record = make<LXFileRecord>();
  record->width = 40, record->height = 30;
  record->tags.main[kTiePoints] = {LXTagType::Double, std::vector<uint8_t>(6 * sizeof(double))};
  const auto tiff = [&](const Ref<VLImage>& image) {
    return context->TIFFRepresentationOfImage(image, kVLFormatRGBA8, sRGB);
  };
  const Ref<BWDictionary> properties = {
      {kLXImagePropertyFileRecord, record}, {kLXImagePropertyPixelWidth, 40}, {kLXImagePropertyPixelHeight, 30}};
  const auto map = VLImage::imageWithData(tiff(picture->imageBySettingProperties(properties)));
  // Writes the image and looks for the tag in the bytes of the new file, so it covers the whole
  // way from the properties to the output.
  const auto isPlaced = [&](const Ref<VLImage>& image) { return LXReadTags(*tiff(image)).main.contains(kTiePoints); };
  // This comes first because the checks below would mean nothing if the tag were lost even from an
  // unchanged map.
  EXPECT_TRUE(isPlaced(map));
  EXPECT_FALSE(isPlaced(map->imageByCroppingToRect({10, 5, 20, 15})));
  EXPECT_FALSE(isPlaced(map->imageByApplyingTransform({0.5, 0, 0, 0.5, 0, 0})));
  EXPECT_FALSE(isPlaced(map->imageByApplyingOrientation(6)));
}

// Draws a constant linear colour into bitmaps of several depths and reads it back as linear
// floats. A detour through fewer bits or a narrower range would exceed the tolerance.
TEST_P(Drawing, KeepsTheDepthAndColorsOfTheBitmap) {
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  constexpr LXBitmapInfo kAlpha = kLXImageAlphaPremultipliedLast, k16 = kLXBitmapByteOrder16Little,
                         k32 = kLXBitmapByteOrder32Little, kFloat = kLXBitmapFloatComponents;
  const struct {
    size_t bits, pixelBits;
    LXBitmapInfo info;
    Ref<LXColorSpace> space;
    // The tolerances follow the precision of each bitmap. Half floats between 2 and 4 are 1/512
    // apart, so 2.3 is off by at most 0.001, within 2e-3. Values above 1 are used just for the
    // float bitmaps, since integers can't hold them.
    double value, tolerance;
  } cases[] = {
      {8, 32, k32 | kLXImageAlphaPremultipliedFirst, LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3), 0.3, 5e-3},
      {8, 8, kLXImageAlphaNone, gray, 0.3, 5e-3},
      {16, 64, k16 | kAlpha, sRGB, 0.3, 5e-5},
      {16, 64, k16 | kFloat | kAlpha, linear, 2.3, 2e-3},
      {32, 128, k32 | kFloat | kAlpha, linear, 2.3, 1e-5},
  };
  for (const auto& c : cases) {
    // Without memory from the caller, the bitmap context provides its own, and the row length is
    // left to it as well.
    const auto drawing = LXBitmapContextCreate(nullptr, {.width = 50,
                                                         .height = 4,
                                                         .bitsPerComponent = c.bits,
                                                         .bitsPerPixel = c.pixelBits,
                                                         .colorSpace = c.space,
                                                         .bitmapInfo = c.info});
    // This image is so wide that it is rendered only while it is drawn.
    const auto image = floatPixels(5000, 4, [&](size_t, size_t) { return RGBA{c.value, c.value, c.value, 1}; });
    VLContext::contextWithLXContext(drawing, {{kVLContextUseSoftwareRenderer, GetParam() ? 2 : 0}})
        ->drawImage(image.image({{kVLImageColorSpace, linear}}), {0, 0, 50, 4}, {0, 0, 5000, 4});
    const auto drawn = VLImage::imageWithLXImage(LXBitmapContextCreateImage(drawing));
    // Reads one pixel well inside the bitmap. The colour is neutral, so the green channel also
    // serves for the gray bitmap, whose channels are equal after the conversion to RGB.
    EXPECT_NEAR(Pixels(1, 1, kVLFormatRGBAf).render(context, drawn, {40, 2}, linear).at<float>(0, 0)[1], c.value,
                c.tolerance)
        << &c - cases;
  }
}

}  // namespace
