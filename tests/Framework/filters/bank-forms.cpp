// Filters that the device's kernel bank renders, compared with their kernels on the software renderer.
#include <cmath>
#include <cstring>

#include "Basework/Null.h"
#include "Velorin/VLContext.h"
#include "filters/filter-kit.h"
#include "support/pictures.h"
#include "support/software-context.h"

namespace VL {
namespace {

constexpr int kWidth = 150, kHeight = 90;
constexpr LXRect kAll{0, 0, kWidth, kHeight};

Ref<LXColorSpace> sRGB() { return LXColorSpaceCreateWithName(kLXColorSpaceSRGB); }

// Noise in blocks of black, opaque and half-transparent pixels, so that an offset of one pixel shows.
Ref<VLImage> bytes(VLFormat format, const Ref<LXColorSpace>& space, int channels = 4) {
  uint8_t* p = nullptr;
  // Rows are padded to a multiple of 4 bytes. One channel needs 150 bytes, so (150 + 3) & ~3 gives
  // 152, while four channels already fill 600. Index with row, not with kWidth * channels.
  const size_t row = (kWidth * channels + 3) & ~3;
  const auto data = BWData::withLength(row * kHeight, &p);
  for (int y = 0; y < kHeight; y++)
    for (int x = 0; x < kWidth; x++)
      for (int k = 0; k < channels; k++) {
        // Blocks are 37 by 23 pixels and cycle through three kinds. The colour is taken modulo
        // alpha, so it stays below alpha as premultiplied pixels require. At x = 74, y = 0 the
        // block is 2, alpha is 128 and the first channel is 74 * 37 % 128 = 50.
        const int block = (x / 37 + y / 23) % 3, alpha = block == 2 ? 128 : 255;
        p[y * row + x * channels + k] = uint8_t(k == 3 ? alpha : block ? (x * 37 + y * 91 + k * 71) % alpha : k);
      }
  return VLImage::imageWithBitmapData(data, row, {kWidth, kHeight}, format, space);
}

Ref<VLImage> convolved(const Ref<VLImage>& i) {
  // The weights sum to 1 but have no symmetry, so a kernel that is mirrored, transposed or turned
  // gives other pixels.
  return i->imageByApplyingFilter("VLConvolution3X3", {{"inputWeights", vec(0, 0.2, 0, 0.1, 0.6, 0, 0, 0, 0.1)}});
}
// Alpha becomes negative beside opaque pixels.
Ref<VLImage> sharpened(const Ref<VLImage>& i) {
  // The weights sum to 1 as well, so flat areas keep their value. A transparent pixel with one
  // opaque neighbour gets an alpha of -0.2, which later steps must neither clamp nor divide away
  // differently on the two renderers.
  return i->imageByApplyingFilter("VLConvolution3X3", {{"inputWeights", vec(0, -0.2, 0, -0.2, 1.8, -0.2, 0, -0.2, 0)}});
}
Ref<VLImage> moved(const Ref<VLImage>& i, double x, double y) {
  return i->imageByApplyingTransform({1, 0, 0, 1, x, y});
}

// All kinds of inputs of the bank: stored images or results of programs, with each kind of edge.
std::vector<std::pair<const char*, Ref<VLImage>>> inputs() {
  // Both pictures hold the same bytes. They differ in the colour space and in whether the fourth
  // byte counts as alpha, so the entries below that build on them cover both ways of reading a
  // stored image.
  const auto plain = bytes(::kVLFormatRGBA8, nullptr), photo = bytes(::kVLFormatRGBX8, sRGB());
  return {
      {"stored", plain},
      {"blue first", bytes(::kVLFormatBGRA8, nullptr)},
      {"opaque sRGB", photo},
      {"transparent sRGB", bytes(::kVLFormatRGBA8, sRGB())},
      {"one channel", bytes(::kVLFormatR8, nullptr, 1)},
      {"one channel, clamped", bytes(::kVLFormatR8, nullptr, 1)->imageByClampingToExtent()},
      {"gray", bytes(::kVLFormatL8, LXColorSpaceCreateWithName(kLXColorSpaceGenericGrayGamma2_2), 1)},
      {"gray, clamped", bytes(::kVLFormatL8, nullptr, 1)->imageByClampingToExtent()},
      {"provided floats", testPicture(kWidth, kHeight)},
      {"cropped and moved", moved(photo->imageByCroppingToRect({11, 6, 100, 70}), -14, 9)},
      {"clamped", photo->imageByClampingToExtent()},
      {"clamped within", plain->imageByClampingToRect({30, 20, 70, 41})},
      {"clamped, then cropped", plain->imageByClampingToExtent()->imageByCroppingToRect({-9, -9, 120, 120})},
      {"cropped between pixels", plain->imageByCroppingToRect({10.5, 7.25, 90, 60})},
      {"upside down", plain->imageByApplyingTransform({1, 0, 0, -1, 0, kHeight})},
      {"moved between pixels", moved(plain, 0.5, -3.25)},
      {"graded and clamped", photo->imageByApplyingFilter("VLColorInvert")->imageByClampingToExtent()},
      {"blurred before", plain->imageByApplyingGaussianBlurWithSigma(1.5)},
      {"sharpened before", sharpened(plain)},
      {"convolved twice", convolved(convolved(photo))},
      {"convolved and clamped", convolved(plain)->imageByClampingToRect({30, 20, 70, 41})},
      {"clamped, convolved and cropped",
       convolved(photo->imageByClampingToExtent())->imageByCroppingToRect({-9, -9, 120, 120})},
      {"infinite", VLFilter::filterWithName("VLCheckerboardGenerator", {{"inputWidth", 13}})->outputImage()},
  };
}

// One filter with its settings but without an image, so that a test can apply it to whatever input
// it likes.
struct Form {
  const char* filter;
  Ref<BWDictionary> inputs;
};
// The numerators i * 7 % 11 - 2 run unevenly from -2 to 8, so some weights are negative and no two
// neighbours are equal. Dividing by 3 * count keeps the sum just below 1: 25/27 for 9 weights and
// 70/75 for 25.
Ref<VLVector> uneven(size_t count) {
  std::vector<double> w;
  for (size_t i = 0; i < count; i++) w.push_back((double(i * 7 % 11) - 2) / 3 / double(count));
  return VLVector::vectorWithValues(w.data(), count);
}
// Several tests run this whole list, so a new entry must hold in all of them: against the software
// kernels, in narrow working formats and in tiles.
std::vector<Form> forms() {
  std::vector<Form> all;
  for (const double sigma : {0.8, 1.2, 2.3, 3.0, 10.0, 23.0})
    all.push_back({"VLGaussianBlur", {{"inputRadius", sigma}}});
  all.push_back({"VLGaussianBlurXY", {{"inputSigmaX", 0.2}, {"inputSigmaY", 0.2}}});
  for (const int radius : {5, 12, 44, 70}) all.push_back({"VLBoxBlur", {{"inputRadius", radius}}});
  all.push_back({"VLConvolution3X3", {{"inputWeights", uneven(9)}}});
  all.push_back({"VLConvolution5X5", {{"inputWeights", uneven(25)}, {"inputBias", 0.125}}});
  all.push_back({"VLConvolution9Horizontal", {{"inputWeights", uneven(9)}}});
  all.push_back({"VLConvolution9Vertical", {{"inputWeights", uneven(9)}}});
  all.push_back({"VLUnsharpMask", {{"inputRadius", 2.5}, {"inputIntensity", 0.3}}});
  // This is an empty dictionary and not null, because the failure messages call description() on
  // the inputs of every form.
  all.push_back({"VLMedianFilter", make<BWDictionary>()});
  for (const char* name : {"VLMorphologyRectangleMinimum", "VLMorphologyRectangleMaximum"})
    for (const auto [w, h] : {std::pair(5, 9), {15, 3}, {1, 27}, {67, 3}})
      all.push_back({name, {{"inputWidth", w}, {"inputHeight", h}}});
  all.push_back({"VLMorphologyMinimum", {{"inputRadius", 3}}});
  all.push_back({"VLMorphologyMaximum", {{"inputRadius", 17}}});
  all.push_back({"VLMotionBlur", {{"inputRadius", 7}, {"inputAngle", 2}}});
  all.push_back({"VLBokehBlur", {{"inputRadius", 7}, {"inputRingAmount", 1}}});
  for (const auto [scale, aspect] : {std::pair(0.7, 1.0), {0.5, 2.0}, {0.2, 1.7}})
    all.push_back({"VLLanczosScaleTransform", {{"inputScale", scale}, {"inputAspectRatio", aspect}}});
  // The measured region spans x from 3 to 134 and y from 5 to 82. It lies inside the 150 by 90
  // picture without touching its edges, so a region that is off by a pixel takes in other pixels.
  for (const char* name : {"VLAreaAverage", "VLColumnAverage", "VLRowAverage", "VLAreaMinMax", "VLAreaMaximum",
                           "VLAreaMinMaxRed", "VLAreaRedCentroid"})
    all.push_back({name, {{"inputExtent", vec(3, 5, 131, 77)}}});
  return all;
}

// Intermediates aren't cached, so no render can pick up what an earlier one left behind. The
// entries of more are added after these two options.
Ref<VLContext> context(bool software, VLFormat working, const Ref<BWDictionary>& more = nullptr) {
  const auto options = BWDictionary::of({{kVLContextWorkingFormat, working}, {kVLContextCacheIntermediates, false}});
  if (more) options->addEntriesFrom(*more);
  return softwareOrDefault(software, options);
}

// Returns floats in the working space, or the bytes of an sRGB image.
std::vector<float> pixels(const Ref<VLContext>& c, const Ref<VLImage>& image, const LXRect& r, bool asBytes = false) {
  const auto width = static_cast<ptrdiff_t>(r.width);
  // There are four floats per pixel and no padding between rows, so the row length is 16 * width
  // bytes for floats and 4 * width for bytes. Bytes are returned as floats from 0 to 255, which
  // makes a tolerance of 1 in alike() mean one step of 8 bits.
  std::vector<float> floats(size_t(4 * r.width * r.height));
  std::vector<uint8_t> stored(floats.size());
  if (!asBytes) return c->render(image, floats.data(), 16 * width, r, ::kVLFormatRGBAf, nullptr), floats;
  c->render(image, stored.data(), 4 * width, r, ::kVLFormatRGBA8, sRGB());
  return {stored.begin(), stored.end()};
}

::testing::AssertionResult alike(const std::vector<float>& got, const std::vector<float>& want, float step) {
  // Only the length of want is checked, so got must be at least as long. The negated comparison
  // makes NaN fail, which a plain "greater than step" would let through. In the message, index 10
  // reads as pixel 2.2, the third channel of the third pixel.
  for (size_t i = 0; i < want.size(); i++)
    if (!(std::fabs(got[i] - want[i]) <= step))
      return ::testing::AssertionFailure()
             << "pixel " << i / 4 << "." << i % 4 << " is " << got[i] << ", not " << want[i];
  return ::testing::AssertionSuccess();
}

// Looks for the bank's processors in the printed recipe. Tests assert this because a filter that
// fell back to its kernel would still agree with the software renderer, and the comparison would
// say nothing about the bank.
bool usesBank(const Ref<VLImage>& image) { return image->debugDescription().find("processor VL") != std::string::npos; }

TEST(BankForms, EqualTheKernels) {
  const auto device = context(false, ::kVLFormatRGBAf), software = context(true, ::kVLFormatRGBAf);
  // In turn these cover the whole picture with a margin on each side, a piece of its inside, its
  // corner at the origin, and a place far to the right. There, bounded inputs have no pixels of
  // their own but clamped and infinite ones do.
  const LXRect rects[] = {{-72, -35, 260, 160}, {41, 30, 19, 7}, {-1, -1, 3, 3}, {700, 20, 9, 9}};
  for (const auto& [name, input] : inputs())
    for (const Form& form : forms()) {
      const auto image = input->imageByApplyingFilter(form.filter, form.inputs);
      ASSERT_TRUE(usesBank(image)) << form.filter;
      for (const LXRect& r : rects)
        EXPECT_TRUE(alike(pixels(device, image, r), pixels(software, image, r), 2e-4f))
            << form.filter << " " << form.inputs->description() << " of " << name << ", " << r.width << " wide";
    }
}

// Filters that reach very far are rendered first, in a pass of their own.
TEST(BankForms, EqualTheKernelsIfTheyReachTooFarForOnePass) {
  const auto device = context(false, ::kVLFormatRGBAf), software = context(true, ::kVLFormatRGBAf);
  const auto photo = bytes(::kVLFormatRGBX8, sRGB());
  for (const auto& input : {photo, photo->imageByClampingToExtent()})
    for (const Form& form : {Form{"VLMotionBlur", {{"inputRadius", 200}, {"inputAngle", 2}}},
                             {"VLMotionBlur", {{"inputRadius", 300}}},
                             {"VLMorphologyMinimum", {{"inputRadius", 800}}},
                             {"VLMorphologyMaximum", {{"inputRadius", 800}}}}) {
      const auto image = input->imageByApplyingFilter(form.filter, form.inputs);
      // Even from (-180, 260) the farthest corner of the photo, (150, 0), is only about 420 away,
      // so a radius of 800 takes in the whole photo. The regions are a few pixels in size because
      // each pixel depends on so many others.
      for (const LXRect& r : {LXRect{41, 30, 5, 3}, {-180, 260, 3, 3}})
        EXPECT_TRUE(alike(pixels(device, image, r), pixels(software, image, r), 2e-4f))
            << form.filter << " " << form.inputs->description() << " at " << r.x;
    }
}

// 8-bit intermediates must be stored with the sRGB curve, or dark colours lose several steps.
TEST(BankForms, KeepThePrecisionOfNarrowFormats) {
  const auto exact = context(true, ::kVLFormatRGBAf);
  const auto photo = bytes(::kVLFormatRGBX8, sRGB())->imageByClampingToExtent();
  for (const VL::PixelFormat working : {VL::kVLFormatRGBAh, VL::kVLFormatRGBA8}) {
    const auto device = context(false, working);
    // The second input has half the light of the first, which moves more of its pixels into the
    // dark range where 8 bits are scarcest.
    for (const auto& input : {photo, photo->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", -1}})})
      for (const Form& form : forms()) {
        // The names are matched by parts, so this skips every convolution in forms() as well as
        // VLUnsharpMask and VLLanczosScaleTransform. They are skipped for half floats too, not
        // just for 8 bits.
        if (std::strstr(form.filter, "Convolution") || std::strstr(form.filter, "Mask") ||
            std::strstr(form.filter, "Lanczos"))
          continue;  // 8 bits can't hold the results of these
        const auto image = input->imageByApplyingFilter(form.filter, form.inputs);
        EXPECT_TRUE(alike(pixels(device, image, kAll, true), pixels(exact, image, kAll, true), 1))
            << form.filter << " " << form.inputs->description() << " in " << name_for_format(working);
      }
  }
}

// Without colour matching, the bank writes straight into the destination.
TEST(BankForms, WriteDestinationsOfAnyFormat) {
  // A BWNull object under this key turns colour matching off. Leaving the key out is not the same,
  // as the default is a managed context.
  const Ref<BWDictionary> unmanaged{{kVLContextWorkingColorSpace, Ref<BWObject>(BWNull::null())}};
  const auto device = context(false, ::kVLFormatRGBAh, unmanaged),
             software = context(true, ::kVLFormatRGBAf, unmanaged);
  const auto source = bytes(::kVLFormatRGBA8, nullptr);
  // The weights sum to 1 but reach from -1 to 4, so many results leave the range of a byte and
  // must be clamped on storing. The missing weight on one side shows whether the upside-down image
  // is really flipped.
  const auto sharpened =
      source->imageByApplyingFilter("VLConvolution3X3", {{"inputWeights", vec(0, -1, 0, -1, 4, 0, 0, -1, 0)}});
  const auto upsideDown = sharpened->imageByApplyingTransform({1, 0, 0, -1, 0, kHeight});
  for (const auto& image : {sharpened, upsideDown, moved(source->imageByApplyingGaussianBlurWithSigma(5), 7, -3)})
    for (const VL::PixelFormat format : {VL::kVLFormatRGBA8, VL::kVLFormatBGRA8, VL::kVLFormatARGB8, VL::kVLFormatRG8})
      for (const LXRect& r : {kAll, LXRect{20, 11, 64, 50}, LXRect{100, 0, 80, 30}}) {
        const auto renderedBy = [&](const Ref<VLContext>& c) {
          // The buffer starts as 77 everywhere and keeps rows of 600 bytes whatever the region or
          // format. A region 64 pixels wide fills 256 bytes of a row, or 128 with two channels.
          // The rest is compared too, so a stray write by one renderer shows up.
          std::vector<uint8_t> stored(4 * kWidth * kHeight, 77);
          c->render(image, stored.data(), 4 * kWidth, r, format, nullptr);
          return std::vector<float>(stored.begin(), stored.end());
        };
        EXPECT_TRUE(alike(renderedBy(device), renderedBy(software), 1)) << name_for_format(format) << " at " << r.x;
      }

  // The destination may be the memory of the source itself.
  uint8_t* memory = nullptr;
  const auto data = BWData::withLength(4 * kWidth * kHeight, &memory);
  device->render(source, memory, 4 * kWidth, kAll, ::kVLFormatRGBA8, nullptr);
  const auto own =
      VLImage::imageWithBitmapData(data, 4 * kWidth, {kWidth, kHeight}, ::kVLFormatRGBA8, Ref<LXColorSpace>());
  const LXRect lower{0, 0, kWidth, kHeight - 9};
  // The expected bytes come from source and not from own, whose memory the next render overwrites.
  const auto want = pixels(software, source->imageByApplyingGaussianBlurWithSigma(2), lower, true);
  // Bitmaps start with their top row, so the region that leaves out the upper 9 rows begins 9 rows
  // into the memory. Each result thus lands on the very pixel it is centred on, while the blur
  // still needs the old values of its neighbours.
  uint8_t* first = memory + 4 * kWidth * 9;
  device->render(own->imageByApplyingGaussianBlurWithSigma(2), first, 4 * kWidth, lower, ::kVLFormatRGBA8, nullptr);
  EXPECT_TRUE(alike({first, first + want.size()}, want, 1));
}

// Between 8-bit images, the bank converts the sRGB curve itself, or compares the encoded bytes.
TEST(BankForms, ReadAndWriteBytesDirectly) {
  // Wide enough for tiles with and without transparent pixels.
  constexpr LXRect kWide{0, 0, 2300, 40};
  const auto stored = [&](VLFormat format, const Ref<LXColorSpace>& space) {
    uint8_t* p = nullptr;
    const auto data = BWData::withLength(4 * 2300 * 40, &p);
    for (int y = 0; y < 40; y++)
      for (int x = 0, alpha = 0; x < 2300; x++)
        for (int k = 3; k >= 0; k--)
          p[4 * (2300 * y + x) + k] = uint8_t(k == 3 ? alpha = x > 2049 && y > 20 ? 60 + (x * 7 + y * 13) % 190 : 255
                                                     : (x * 37 + y * 91 + k * 71) % 251 * alpha / 255);
    return VLImage::imageWithBitmapData(data, 4 * 2300, {kWide.width, kWide.height}, format, space);
  };
  const Form some[] = {{"VLMedianFilter", make<BWDictionary>()},
                       {"VLMorphologyRectangleMaximum", {{"inputWidth", 9}, {"inputHeight", 5}}},
                       {"VLMorphologyRectangleMinimum", {{"inputWidth", 3}, {"inputHeight", 7}}},
                       {"VLGaussianBlur", {{"inputRadius", 4}}},
                       {"VLLanczosScaleTransform", {{"inputScale", 0.95}}}};
  for (const bool managed : {true, false}) {
    const auto options =
        managed ? nullptr : BWDictionary::of({{kVLContextWorkingColorSpace, Ref<BWObject>(BWNull::null())}});
    const auto device = context(false, ::kVLFormatRGBAh, options), exact = context(true, ::kVLFormatRGBAf, options);
    for (const VL::PixelFormat format : {VL::kVLFormatRGBA8, VL::kVLFormatBGRA8, VL::kVLFormatRGBX8})
      for (const Form& form : some) {
        const auto image = stored(format, sRGB())->imageByApplyingFilter(form.filter, form.inputs);
        // The blur grows beyond the picture and the scaling by 0.95 shrinks it to about 2185 by
        // 38, so the compared region is cut to what both the picture and the result cover.
        const LXRect r = LXRectIntersection(kWide, image->extent());
        EXPECT_TRUE(alike(pixels(device, image, r, true), pixels(exact, image, r, true), 1))
            << form.filter << " of " << name_for_format(format) << (managed ? ", managed" : "");
      }
  }
}

TEST(BankForms, ReadAndWriteDeepFormatsDirectly) {
  const auto device = context(false, ::kVLFormatRGBAh), exact = context(true, ::kVLFormatRGBAf);
  // Each pixel takes 8 bytes, so this suits only formats with four channels of 16 bits.
  const auto inFormat = [](const Ref<VLContext>& c, const Ref<VLImage>& image, VLFormat format) {
    uint8_t* p = nullptr;
    const auto data = BWData::withLength(8 * kWidth * kHeight, &p);
    c->render(image, p, 8 * kWidth, kAll, format, sRGB());
    return data;
  };
  for (const VLFormat format : {::kVLFormatRGBA16, ::kVLFormatRGBAh}) {
    // Brings both formats to the same scale, where 1 is full intensity, so that one tolerance
    // serves for both. Integers are divided by 65535, and half floats are taken as they are.
    const auto numbers = [&](const Ref<BWData>& data) {
      std::vector<float> all(4 * kWidth * kHeight);
      for (size_t i = 0; i < all.size(); i++)
        all[i] = format == ::kVLFormatRGBAh ? float(reinterpret_cast<const _Float16*>(data->bytes())[i])
                                            : float(reinterpret_cast<const uint16_t*>(data->bytes())[i]) / 65535;
      return all;
    };
    // The software context makes the source for both renderers, so they start from identical bits
    // and any difference arises in the filter or in the final store.
    const auto photo = VLImage::imageWithBitmapData(inFormat(exact, bytes(::kVLFormatRGBA8, sRGB()), format),
                                                    8 * kWidth, {kWidth, kHeight}, format, sRGB());
    for (const auto& image : {photo->imageByClampingToExtent()->imageByApplyingGaussianBlurWithSigma(2),
                              photo->imageByApplyingFilter("VLMedianFilter"),
                              photo->imageByApplyingFilter("VLUnsharpMask", {{"inputIntensity", 2}})})
      EXPECT_TRUE(alike(numbers(inFormat(device, image, format)), numbers(inFormat(exact, image, format)), 1e-3f))
          << image->debugDescription();
  }
}

TEST(BankForms, FindTheSameEdges) {
  const auto device = context(false, ::kVLFormatRGBAf), software = context(true, ::kVLFormatRGBAf);
  // Uneven scaling to 615 by 153 turns the noise into wide, smooth slopes that have gradients in
  // many directions. The region below crosses only the left edge of the result.
  const auto wide = bytes(::kVLFormatRGBA8, sRGB())->imageByApplyingTransform({4.1, 0, 0, 1.7, 0, 0});
  const LXRect r{-3, 7, 600, 140};
  for (const int passes : {0, 1, 6})
    for (const bool perceptual : {false, true}) {
      const auto edges = wide->imageByApplyingFilter(
          "VLCannyEdgeDetector",
          {{"inputThresholdHigh", 0.3}, {"inputHysteresisPasses", passes}, {"inputPerceptual", perceptual}});
      const auto got = pixels(device, edges, r), want = pixels(software, edges, r);
      int white = 0, other = 0;
      // Counts pixels by their first channel. The comparison is exact, as a pixel either belongs
      // to an edge or doesn't.
      for (size_t i = 0; i < want.size(); i += 4) white += want[i] > 0, other += got[i] != want[i];
      // Without enough edges the next check would mean little. It allows less than one differing
      // pixel per 200 white ones: with 3000 white pixels the limit is 15, so 14 may differ.
      EXPECT_GT(white, 1000);
      // The direction may differ where two gradients are equal but for rounding.
      EXPECT_LT(other, white / 200) << passes << " passes" << (perceptual ? ", perceptual" : "");
    }
}

TEST(BankForms, TilesEqualTheWholeImage) {
  const auto whole = context(false, ::kVLFormatRGBAh);
  // The tiny memory limit forces this context to work in tiles. Everything else equals the other
  // context, so a difference can only come from the splitting, such as a tile that reads too few
  // pixels around it.
  const auto tiled = context(false, ::kVLFormatRGBAh, {{kVLContextMemoryLimit, 1}});
  // The picture grows to 900 by 630 and starts at (-3, 5), so the region below surrounds it on all
  // sides.
  const auto large = bytes(::kVLFormatRGBA8, nullptr)->imageByApplyingTransform({6, 0, 0, 7, -3, 5});
  const LXRect r{-50, -50, 1000, 700};
  for (const Form& form : forms()) {
    const auto image = large->imageByApplyingFilter(form.filter, form.inputs);
    EXPECT_TRUE(alike(pixels(tiled, image, r), pixels(whole, image, r), 1e-3f)) << form.inputs->description();
  }
}

// Regions above the bank's limit are measured in parts. The results must equal those of a region below the limit.
TEST(BankForms, StatisticsOfLargeRegionsJoinTheirParts) {
  constexpr double kMost = 4096;
  const auto device = context(false, ::kVLFormatRGBAf);
  const auto source = bytes(::kVLFormatRGBA8, nullptr)->imageByCroppingToRect({0, 0, 64, 64});
  // The identity transform repeats the 64 by 64 picture without gaps. Any region made of whole
  // copies then has the same average, extremes and relative histogram as a single copy.
  const auto repeated = source->imageByApplyingFilter("VLAffineTile", {{"inputTransform", LXAffineTransform()}});
  // The long sides are 8256 and 8320, which is 129 and 130 copies. Both are a little more than
  // twice the limit, so two parts can't cover them and a much smaller rest has to be weighted by
  // its size.
  for (const LXSize size : {LXSize{2 * kMost + 64, 64}, LXSize{64, 2 * kMost + 128}}) {
    const LXRect all{0, 0, size.width, size.height};
    const auto large = repeated->imageByCroppingToRect(all);
    const auto of = [&](const char* filter, const Ref<VLImage>& image, const LXRect& shown) {
      const Ref<BWDictionary> inputs{{"inputExtent", VLVector::vectorWithLXRect(image->extent())}};
      const auto result = image->imageByApplyingFilter(filter, inputs);
      EXPECT_TRUE(usesBank(result)) << filter;
      return pixels(device, result, shown);
    };
    for (const char* filter : {"VLAreaAverage", "VLAreaMinMax", "VLAreaMaximum", "VLAreaMinMaxRed", "VLAreaHistogram"})
      EXPECT_TRUE(alike(of(filter, large, {0, 0, 2, 1}), of(filter, source, {0, 0, 2, 1}), 1e-4f)) << filter;
    for (const char* filter : {"VLColumnAverage", "VLRowAverage"}) {
      // Averages of columns form a long row if the region is wide, averages of rows if it is tall.
      // In that case the last 64 values are compared, from 8192 on for a width of 8256, as they
      // come from the last part. Otherwise the result has just 64 values.
      const bool isLong = (filter == std::string("VLColumnAverage")) == (size.width > size.height);
      const double last = isLong ? std::max(size.width, size.height) - 64 : 0;
      EXPECT_TRUE(alike(of(filter, large, {last, 0, 64, 1}), of(filter, source, {0, 0, 64, 1}), 1e-4f)) << filter;
    }
    const auto centroid = of("VLAreaRedCentroid", large, {0, 0, 1, 1}),
               own = of("VLAreaRedCentroid", source, {0, 0, 1, 1});
    // The copies start at 0, 64 and so on up to length - 64, so their mean offset is (length - 64)
    // / 2. For a length of 8256 the centroid lies at 4096 plus that of one copy, and for a length
    // of 64 nothing is added.
    const auto expected = [](double length, float own) { return float((length - 64) / 2 + own); };
    EXPECT_NEAR(centroid[0], expected(size.width, own[0]), 0.05);
    EXPECT_NEAR(centroid[1], expected(size.height, own[1]), 0.05);
  }
}

TEST(BankForms, HugeBlursEqualTheKernels) {
  const auto image = bytes(::kVLFormatRGBA8, nullptr);
  const auto device = context(false, ::kVLFormatRGBAf), software = context(true, ::kVLFormatRGBAf);
  const auto wide = image->imageByApplyingGaussianBlurWithSigma(300);
  EXPECT_TRUE(alike(pixels(device, wide, kAll), pixels(software, wide, kAll), 1e-5f));
  // So wide a blur of a clamped image is the average of its four corners.
  const auto flat = pixels(device, image->imageByClampingToExtent()->imageByApplyingGaussianBlurWithSigma(1e6), kAll);
  const auto plain = pixels(device, image, kAll);
  // These are indices of floats: a row has 600, and the last row starts at 53400. The four corners
  // therefore start at 0, 596, 53400 and 53996.
  constexpr size_t kRow = 4 * kWidth, kLast = kRow * (kHeight - 1);
  for (size_t k = 0; k < 4; k++)
    EXPECT_NEAR(flat[k], (plain[k] + plain[kRow - 4 + k] + plain[kLast + k] + plain[kLast + kRow - 4 + k]) / 4, 0.01);
}

TEST(Histograms, CountEachChannel) {
  // The region lies between pixels, from 3.5 to 133.7 across. The filter is expected to count
  // every pixel it touches, so area is the region rounded outwards, from 3 to 134.
  const LXRect region{3.5, 5, 130.2, 77}, area{3, 5, 131, 77};
  const auto device = context(false, ::kVLFormatRGBAh), software = context(true, ::kVLFormatRGBAh);
  const auto exact = context(true, ::kVLFormatRGBAf);
  const auto plain = bytes(::kVLFormatRGBA8, nullptr);
  // All formats on the way hold these values exactly. Some lie outside 0 to 1.
  const auto beyond = picture(kWidth, kHeight, [](int x, int y) {
    const float values[] = {-0.25f, 0.171875f, 0.421875f, 0.828125f, 1.5f};
    // Each channel picks from the values with its own period and its own subset, so swapped
    // channels give different counts.
    return vec4{values[x % 5], values[y % 3], values[(x + y) % 4 + 1], 1};
  });
  const struct {
    Ref<VLImage> image;
    std::vector<int> counts;
  } cases[] = {{plain, {256}},
               {bytes(::kVLFormatBGRA8, nullptr), {256}},
               {bytes(::kVLFormatRGBX8, nullptr), {256}},
               {bytes(::kVLFormatRGBX8, sRGB()), {256}},
               {bytes(::kVLFormatRGBA8, sRGB()), {256}},
               {plain->imageByClampingToRect({30, 20, 70, 41}), {256}},
               {beyond, {1, 64, 100, 256, 300, 2048}}};
  for (const auto& c : cases)
    for (const int n : c.counts) {
      SCOPED_TRACE(n);
      std::vector<float> want(4 * n);
      const auto values = pixels(exact, c.image, area);
      for (size_t i = 0; i < values.size(); i++) {
        // With 256 bins, each stands for the nearest byte value. Fewer bins shrink the value by
        // 255/256 so that 1 falls into the last bin, and more bins use it as it is. For 0.421875
        // this gives bin 26 of 64, 108 of 256 and 864 of 2048. Values below 0 or above 1 end up in
        // the first or last bin.
        const double v = values[i], bin = n == 256 ? v * 255 + 0.5 : n < 256 ? v * n * 255 / 256 : v * n;
        want[4 * std::clamp(int(std::floor(bin)), 0, n - 1) + i % 4]++;
      }
      const auto filter =
          VLFilter::filterWithName("VLAreaHistogram", {{"inputImage", c.image},
                                                       {"inputExtent", VLVector::vectorWithLXRect(region)},
                                                       {"inputCount", n},
                                                       {"inputScale", 0.5}});
      const auto data = as<BWData>(filter->valueForKey("outputData"));
      // Each bin has four counts of 32 bits, which makes 16 bytes. They are plain pixel counts
      // that ignore inputScale, so they must match exactly.
      ASSERT_EQ(data->length(), 16u * n);
      const auto* counts = reinterpret_cast<const uint32_t*>(data->bytes());
      EXPECT_TRUE(alike({counts, counts + 4 * n}, want, 0));
      // The image holds shares instead of counts: each count times inputScale, divided by the 131
      // * 77 = 10087 pixels of the area. This changes want in place, so it has to follow the check
      // of the raw counts.
      for (float& count : want) count *= 0.5f / float(area.width * area.height);
      const auto image = filter->outputImage();
      EXPECT_EQ(image->extent(), LXRectMake(0, 0, n, 1));
      const auto got = pixels(device, image, image->extent());
      // Rounding to a half float changes a value by at most 1/2048 of itself, and no share exceeds
      // the scale of 0.5.
      EXPECT_TRUE(alike(got, want, 0.5f / 2048));
      EXPECT_TRUE(alike(pixels(software, image, image->extent()), got, 1e-5f));
      // Reads the last bin and one pixel beyond it, which must be transparent and not a repeat of
      // the bin.
      EXPECT_TRUE(alike(pixels(software, image, {n - 1.0, 0, 2, 1}),
                        {got[4 * n - 4], got[4 * n - 3], got[4 * n - 2], got[4 * n - 1], 0, 0, 0, 0}, 1e-5f));
    }
}

TEST(Histograms, OfEmptyOrTooLargeRegions) {
  const auto color = VLImage::imageWithColor(VLColor::colorWithRed(1, 0, 0));
  const auto of = [&](const Ref<VLVector>& region, int count, double scale = 1) {
    return color->imageByApplyingFilter("VLAreaHistogram",
                                        {{"inputExtent", region}, {"inputCount", count}, {"inputScale", scale}});
  };
  // The filter returns no image for a count below 1 or above 2048, or for a region wider than
  // 32768.
  EXPECT_FALSE(of(vec(0, 0, 9, 9), 0));
  EXPECT_FALSE(of(vec(0, 0, 9, 9), 2049));
  EXPECT_FALSE(of(vec(0, 0, 32769, 1), 64));
  const auto device = context(false, ::kVLFormatRGBAh);
  // An empty region or a scale of 0 still gives an image with one pixel per bin, and all its
  // values are 0. Dividing by the area of the empty region must not turn them into NaN, which
  // alike() would reject.
  for (const auto& nothing : {of(vec(0, 0, 0, 9), 2), of(vec(0, 0, 9, 9), 2, 0)}) {
    EXPECT_EQ(nothing->extent(), LXRectMake(0, 0, 2, 1));
    EXPECT_TRUE(alike(pixels(device, nothing, {0, 0, 2, 1}), std::vector<float>(8), 0));
  }
  // The region is too wide for the bank, so a kernel counts the pixels.
  EXPECT_TRUE(alike(pixels(device, of(vec(0, 0, 32768, 2), 2), {0, 0, 2, 1}), {0, 1, 1, 0, 1, 0, 0, 1}, 0));
}

}  // namespace
}  // namespace VL
