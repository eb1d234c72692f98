// Processors: the application's code in recipes.
#include <gtest/gtest.h>

#include <cstring>
#include <set>

#include "Basework/Array.h"
#include "Basework/Null.h"
#include "Quarn/Quarn.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLImageProcessorKernel.h"
#include "Velorin/VLVector.h"
#include "Velorin/kernel/generic-quarn-processor.h"
#include "Velorin/kernel/processor-arguments.h"
#include "support/pictures.h"
#include "support/video-input.h"

namespace {

// Moves the image to the right by `shift` pixels.
class Shift final : public VLImageProcessorKernel {
  VL_PROCESSOR(Shift)
  VLFormat formatForInputAtIndex(int, const Ref<BWDictionary>&) const override { return kVLFormatRGBAf; }
  // The "format" argument lets a test ask for an output format that the framework has to refuse.
  VLFormat outputFormat(const Ref<BWDictionary>& a) const override {
    const auto f = (*a)["format"];
    return f ? f->intValue() : kVLFormatRGBAf;
  }
  // The pixel at x comes from x - shift, so the region needed lies to the left. With a shift of 5,
  // the output from 5 to 64 reads from 0 to 59.
  LXRect roiForInput(int, const Ref<BWDictionary>& a, const LXRect& r) const override {
    return LXRectOffset(r, -(*a)["shift"]->doubleValue(), 0);
  }
  bool processWithInputs(const Inputs& inputs, const Ref<BWDictionary>& a, const Ref<VLImageProcessorOutput>& output,
                         Ref<BWError>*) const override {
    if ((*a)["fails"]) return false;
    const auto& in = inputs[0];
    const LXRect to = output->region(), from = in->region();
    // Finds a pixel by its place in the image. Rows are stored from the top, so the highest y of
    // the region is in row 0, and the region's origin is taken off first because input and output
    // start at different places.
    const auto pixel = [](auto* base, size_t rowBytes, const LXRect& r, double x, double y) {
      auto* row = reinterpret_cast<const char*>(base) + size_t(r.y + r.height - 1 - y) * rowBytes;
      return const_cast<vec4*>(reinterpret_cast<const vec4*>(row)) + size_t(x - r.x);
    };
    const double shift = (*a)["shift"]->doubleValue();
    // x - shift stays within the input's region because roiForInput() asked for just that region.
    for (double y = to.y; y < to.y + to.height; y++)
      for (double x = to.x; x < to.x + to.width; x++)
        *pixel(output->baseAddress(), output->bytesPerRow(), to, x, y) =
            *pixel(in->baseAddress(), in->bytesPerRow(), from, x - shift, y);
    return true;
  }
};

TEST(Processor, ReadsAndWritesImages) {
  const auto image = VL::testPicture();
  // The extent begins at 5 and is 59 wide, so it ends at 64 and each pixel has a source inside the
  // 64 pixels of the test picture.
  const auto shifted = Shift::shared().applyWithExtent({5, 0, 59, 48}, {image}, {{"shift", 5}});
  VL::expectPicture(shifted, {5, 0, 59, 48}, [](int x, int y) { return VL::testColor(x - 5, y); });
  // No "shift" is passed, and the methods above would need one. An empty extent has to return
  // before any of that matters.
  EXPECT_EQ(Shift::shared().applyWithExtent({}, {image}), VLImage::emptyImage());
}

// The parameter tells whether the processor allows partial output regions.
struct ProcessorOutput : testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(, ProcessorOutput, testing::Bool(),
                         [](const auto& info) { return info.param ? "partial" : "whole"; });

TEST_P(ProcessorOutput, IsNeverBeyondTheExtent) {
  // It doesn't start at the origin, so code that mixes up places in the image with places in the
  // buffer gives wrong colours.
  constexpr LXRect kExtent{1, 2, 6, 4};
  const auto color = [](int x, int y) { return vec4{float(x) / 8, float(y) / 8, 0, 1}; };
  // The digest is 1 or 2 depending on the parameter, so a result of one variant can't pass for the
  // other's.
  const auto made = VL::testPicture()->imageWithExtent(
      kExtent, "made", 1 + GetParam(), kVLFormatRGBAf, kVLFormatRGBAf,
      {{kVLImageProcessorAllowPartialOutputRegion, GetParam()}}, nullptr,
      [=](const Ref<VLImageProcessorInput>&, const Ref<VLImageProcessorOutput>& output) {
        const LXRect r = output->region();
        // With partial regions any part of the extent will do. Without them the block has to get
        // the whole extent, however little or much the reader wants.
        ASSERT_TRUE(GetParam() ? LXRectContainsRect(kExtent, r) : r == kExtent) << output->description();
        // y counts upwards from the bottom of the region, so row height - 1 - y is written. The
        // colour is taken from the place in the image, which makes it right for a partial region
        // too.
        for (int y = 0; y < int(r.height); y++)
          for (int x = 0; x < int(r.width); x++)
            reinterpret_cast<vec4*>(static_cast<char*>(output->baseAddress()) +
                                    (int(r.height) - 1 - y) * output->bytesPerRow())[x] =
                color(int(r.x) + x, int(r.y) + y);
      });
  using Reader = Ref<VLImage> (*)(const Ref<VLImage>&);
  // Each reader wants another region of the image: a composite over an endless background, a move
  // by parts of a pixel, neighbours for the median and the blur, an intermediate, and a gradient
  // that is looked up.
  const Reader readers[] = {
      [](const Ref<VLImage>& i) { return i->imageByCompositingOverImage(VLImage::grayImage()); },
      [](const Ref<VLImage>& i) { return i->imageByApplyingTransform({1, 0, 0, 1, 0.5, 0.25}); },
      [](const Ref<VLImage>& i) { return i->imageByApplyingFilter("VLMedianFilter"); },
      [](const Ref<VLImage>& i) { return i->imageByApplyingGaussianBlurWithSigma(1); },
      [](const Ref<VLImage>& i) { return i->imageByInsertingIntermediate(true); },
      [](const Ref<VLImage>& i) {
        return VL::testPicture()->imageByApplyingFilter("VLColorMap", {{"inputGradientImage", i}});
      },
  };
  for (const Reader& read : readers) {
    SCOPED_TRACE(&read - readers);
    // Reaches beyond the extent on each side, by 4 to the left, 3 to the right, 5 below and 3
    // above, so the readers also ask for places where the processor has no pixels.
    constexpr LXRect kAround{-3, -3, 13, 12};
    // The reference is an ordinary picture of the same colours. It starts at the origin, hence the
    // + 1 and + 2, and the transform below moves it to the place of kExtent.
    const auto stored = VL::picture(6, 4, [&](int x, int y) { return color(x + 1, y + 2); });
    const VL::Picture plain = VL::rendered(read(stored->imageByApplyingTransform({1, 0, 0, 1, 1, 2})), kAround);
    // The same reader is applied to both images, so the test needs no formula for a blur or a
    // median.
    VL::expectPicture(read(made), kAround, [&](int x, int y) { return plain.at(x, y); });
  }
}

// Reductions read such a wide image in several parts.
TEST(Processor, IsMeasuredInPartsThoughItWritesAllAtOnce) {
  constexpr LXRect kExtent{0, 0, 5000, 2};
  // The left half is black and the right half white, so the average is 0.5 only if each part is
  // measured at its own place. Reading the start of the buffer for each part would give a darker
  // result.
  const auto made = VLImage::blackImage()->imageWithExtent(
      kExtent, "half white", 1, kVLFormatRGBAf, kVLFormatRGBAf, {{kVLImageProcessorAllowPartialOutputRegion, false}},
      nullptr, [](const Ref<VLImageProcessorInput>&, const Ref<VLImageProcessorOutput>& output) {
        // No rows are flipped here, since both are the same.
        for (size_t y = 0; y < 2; y++)
          for (size_t x = 0; x < 5000; x++)
            reinterpret_cast<vec4*>(static_cast<char*>(output->baseAddress()) + y * output->bytesPerRow())[x] =
                x < 2500 ? vec4{0, 0, 0, 1} : vec4{1, 1, 1, 1};
      });
  VL::expectPicture(made->imageByApplyingFilter("VLAreaAverage", {{"inputExtent", kExtent}}), {0, 0, 1, 1},
                    [](int, int) { return vec4{0.5f, 0.5f, 0.5f, 1}; });
}

// Counts its runs, each of which reads the same rectangle.
class Again final : public VLImageProcessorKernel {
  // The list of runs is shared by the whole class, so a test has to clear it before it renders.
  VL_PROCESSOR(Again)
  static inline std::vector<size_t> runs;
  VLFormat formatForInputAtIndex(int, const Ref<BWDictionary>&) const override { return kVLFormatRGBAf; }
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRGBAf; }
  // Three equal rectangles, whatever the output region is. If equal ones were merged, there would
  // be fewer runs.
  std::vector<LXRect> roiTileArrayForInput(int, const Ref<BWDictionary>&, const LXRect&) const override {
    return {{0, 0, 8, 8}, {0, 0, 8, 8}, {0, 0, 8, 8}};
  }
  bool processWithInputs(const Inputs& inputs, const Ref<BWDictionary>&, const Ref<VLImageProcessorOutput>&,
                         Ref<BWError>*) const override {
    runs.push_back(inputs[0]->roiTileIndex());
    return true;
  }
};

TEST(Processor, RunsForEachRegionThatItReturns) {
  Again::runs.clear();
  vec4 pixel;
  // The pixel's value isn't checked, as the processor writes nothing. The render is there to make
  // it run.
  VLContext::context()->render(Again::shared().applyWithExtent({0, 0, 8, 8}, {VL::testPicture()}), &pixel, sizeof pixel,
                               {0, 0, 1, 1}, kVLFormatRGBAf, nullptr);
  // Compares the order of the runs as well as their number.
  EXPECT_EQ(Again::runs, (std::vector<size_t>{0, 1, 2}));
}

// Moves the first `by` columns to the end.
class Rolled final : public VLImageProcessorKernel {
  VL_PROCESSOR(Rolled)
  VLFormat formatForInputAtIndex(int, const Ref<BWDictionary>&) const override { return kVLFormatRGBAf; }
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRGBAf; }
  // The region is moved by `by`, and what passes the right edge at 64 comes back in from the left.
  // With by = 20, the full width gives the parts 20 to 64 and 0 to 20, in this order. A region
  // from 0 to 10 gives just 20 to 30, since the second part is empty and left out.
  std::vector<LXRect> roiTileArrayForInput(int, const Ref<BWDictionary>& a, const LXRect& r) const override {
    const double by = (*a)["by"]->doubleValue();
    std::vector<LXRect> parts;
    for (const double from : {r.x + by, r.x + by - 64})
      if (const LXRect part = LXRectIntersection({from, r.y, r.width, r.height}, {0, r.y, 64, r.height});
          !LXRectIsEmpty(part))
        parts.push_back(part);
    return parts;
  }
  bool processWithInputs(const Inputs& inputs, const Ref<BWDictionary>& a, const Ref<VLImageProcessorOutput>& output,
                         Ref<BWError>*) const override {
    const auto& in = inputs[0];
    const LXRect to = output->region(), from = in->region();
    // Works the parts out again from the output's region and picks the one for this run. The index
    // fits because roiTileArrayForInput() depends on nothing but its arguments.
    const LXRect part = roiTileArrayForInput(0, a, to).at(in->roiTileIndex());
    const double by = (*a)["by"]->doubleValue();
    // Leads back from the input to the output. With by = 20, the part that starts at 20 is written
    // at 0, and the one that starts at 0 is written at 44.
    const double start = part.x >= by ? part.x - by : part.x - by + 64;
    // The input may cover more than the part, so the offsets below are counted from the input's
    // region.
    EXPECT_TRUE(LXRectContainsRect(from, part));
    // Here y counts rows from the top of the output, not places in the image. The difference of
    // the top edges finds the same row in the input.
    for (double y = 0; y < to.height; y++) {
      const auto* read = static_cast<const char*>(in->baseAddress()) +
                         size_t(LXRectGetMaxY(from) - LXRectGetMaxY(to) + y) * in->bytesPerRow();
      auto* written = static_cast<char*>(output->baseAddress()) + size_t(y) * output->bytesPerRow();
      std::memcpy(written + size_t(start - to.x) * sizeof(vec4), read + size_t(part.x - from.x) * sizeof(vec4),
                  size_t(part.width) * sizeof(vec4));
    }
    return true;
  }
};

TEST(Processor, MayReadSeveralPartsOfAnotherThatDoesSo) {
  constexpr LXRect kExtent{0, 0, 64, 48};
  const auto rolled = [&](const Ref<VLImage>& image, int by) {
    return Rolled::shared().applyWithExtent(kExtent, {image}, {{"by", by}});
  };
  // The outer one reads x + 30 of the inner one, which reads x + 20 of the picture, both around
  // the edge: x = 20 shows column 70 - 64 = 6. The outer part from 30 to 64 is itself made of two
  // parts, 50 to 64 and 0 to 20.
  VL::expectPicture(rolled(rolled(VL::testPicture(), 20), 30), kExtent,
                    [](int x, int y) { return VL::testColor((x + 50) % 64, y); });
}

// Adds all inputs up.
class Total final : public VLImageProcessorKernel {
  VL_PROCESSOR(Total)
  VLFormat formatForInputAtIndex(int, const Ref<BWDictionary>&) const override { return kVLFormatRGBAf; }
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRGBAf; }
  // Asks for everything. The region that arrives is cut to the image's extent, as the check of 2
  // by 2 pixels below shows.
  LXRect roiForInput(int, const Ref<BWDictionary>&, const LXRect&) const override { return LXRectInfinite; }
  bool processWithInputs(const Inputs& inputs, const Ref<BWDictionary>&, const Ref<VLImageProcessorOutput>& output,
                         Ref<BWError>*) const override {
    vec4 sum{};
    for (const auto& input : inputs) {
      EXPECT_EQ(input->region(), (LXRect{0, 0, 2, 2}));
      // Reads only the first pixel in memory, which is enough for inputs of a single colour.
      sum += *static_cast<const vec4*>(input->baseAddress());
    }
    *static_cast<vec4*>(output->baseAddress()) = sum;
    return true;
  }
};

TEST(Processor, GetsAllOfAnyNumberOfImages) {
  std::vector<Ref<VLImage>> images;
  float sum = 0;
  for (int i = 0; i < 1000; i++) {
    // Each image has another red, so a lost, repeated or swapped input changes the sum. The total
    // of 0 to 999 is 499500, which a float holds exactly.
    images.push_back(VL::picture(2, 2, [=](int, int) { return vec4{float(i), 1, 0, 1}; }));
    sum += float(i);
  }
  VL::expectPicture(Total::shared().applyWithExtent({0, 0, 1, 1}, images), {0, 0, 1, 1},
                    [=](int, int) { return vec4{sum, 1000, 0, 1000}; });
}

// Fills a pixel with a number from a nested list.
class Listed final : public VLImageProcessorKernel {
  VL_PROCESSOR(Listed)
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRGBAf; }
  bool processWithInputs(const Inputs&, const Ref<BWDictionary>& a, const Ref<VLImageProcessorOutput>& output,
                         Ref<BWError>*) const override {
    const auto inner = as<BWArray>((*as<BWArray>((*a)["lists"]))[0]);
    *static_cast<vec4*>(output->baseAddress()) = {(*inner)[0]->floatValue(), 0, 0, 1};
    return true;
  }
};

TEST(Processor, CopiesTheListsInItsArguments) {
  const auto list = BWArray::of(5);
  // The outer list is new on each call, but the inner one is the same object. A copy of the outer
  // list alone would still see the change to the inner one.
  const auto red = [&] { return Listed::shared().applyWithExtent({0, 0, 1, 1}, {}, {{"lists", BWArray::of(list)}}); };
  // Made while the list holds 5 but rendered after it has changed to 7, so the image must have
  // kept its own copy. The second image has to show 7 and not a result stored for the first.
  const auto before = red();
  list->set(0, 7);
  for (const auto& [image, value] : {std::pair(before, 5.0f), {red(), 7.0f}})
    VL::expectPicture(image, {0, 0, 1, 1}, [=](int, int) { return vec4{value, 0, 0, 1}; });
}

TEST(Processor, EachOfAChainGetsItsOwnFormats) {
  const auto step = [](const Ref<VLImage>& image, VLFormat reads, VLFormat writes) {
    return image->imageWithExtent(
        image->extent(), "step", 1, reads, writes, nullptr, nullptr, [=](const auto& input, const auto& output) {
          // A format of 0 leaves the choice to the framework, which is expected to hand over half
          // floats here.
          EXPECT_EQ(input->format(), reads ? reads : kVLFormatRGBAh);
          EXPECT_EQ(output->format(), writes);
          // Clears whole rows, padding included, for as many rows as the region has.
          std::memset(output->baseAddress(), 0, output->bytesPerRow() * size_t(output->region().height));
        });
  };
  const LXRect part{4, 4, 8, 8};
  const auto floats = step(VL::testPicture(), 0, kVLFormatRGBAf);
  // `floats` writes full floats, while its reader gets half floats, so the pixels are converted in
  // between. The next line does the same with BGRA8 and a crop on the way.
  VL::rendered(step(floats, 0, kVLFormatRGBAh), part);
  VL::rendered(step(floats->imageByCroppingToRect(part), kVLFormatBGRA8, kVLFormatRGBAh), part);
}

TEST(Processor, DoesntReduceItsInputsColorsForOtherReaders) {
  // Red and blue lie outside 0 to 1, which BGRA8 can't hold. If the intermediate were made in the
  // processor's input format, the other reader would see a red of 1 and a blue of 0.
  const vec4 bright{2, 0.25, -1, 1};
  const auto picture = VL::picture(4, 4, [=](int, int) { return bright; })->imageByInsertingIntermediate();
  const auto clear = picture->imageWithExtent(picture->extent(), "clear", 1, kVLFormatBGRA8, kVLFormatBGRA8, nullptr,
                                              nullptr, [](const auto&, const Ref<VLImageProcessorOutput>& output) {
                                                std::memset(output->baseAddress(), 0,
                                                            output->bytesPerRow() * size_t(output->region().height));
                                              });
  // The processor's output is zero in alpha too, so the picture below has to show through
  // unchanged.
  VL::expectPicture(clear->imageByCompositingOverImage(picture), {0, 0, 4, 4}, [=](int, int) { return bright; });
}

// Large results reuse the memory of earlier ones.
TEST(Processor, ShowsNoEarlierImageWhereItWritesNothing) {
  const Ref<BWDictionary> backends[] = {nullptr,
                                        {{kVLContextUseSoftwareRenderer, 2}},
                                        {{kVLContextUseSoftwareRenderer, true}},
                                        {{kVLContextUseQuarnRenderer, false}}};
  constexpr size_t kSide = 1000;
  const LXRect rect{0, 0, kSide, kSide};
  for (const auto& options : backends) {
    const auto context = VLContext::contextWithOptions(options);
    SCOPED_TRACE(context->description());
    // A round with 255 leaves bright memory behind, and in the next one the block writes nothing.
    // Any 255 that then appears comes from the earlier image.
    for (const int written : {255, 0, 255, 0}) {
      const auto fill = [&](const auto&, const Ref<VLImageProcessorOutput>& output) {
        if (written) std::memset(output->baseAddress(), written, output->bytesPerRow() * kSide);
      };
      // An empty name and a digest of 0 keep an earlier round's result from being taken for this
      // one.
      const auto image = VL::testPicture()->imageWithExtent(rect, "", 0, 0, kVLFormatBGRA8, nullptr, nullptr, fill);
      // Filled with 9, which is neither of the expected values, so pixels that the render leaves
      // out are noticed.
      std::vector<uint8_t> pixels(4 * kSide * kSide, 9);
      context->render(image, pixels.data(), 4 * kSide, rect, kVLFormatRGBA8, nullptr);
      // All four bytes of a pixel are equal, so the change from BGRA to RGBA makes no difference
      // to the count.
      EXPECT_EQ(std::ranges::count(pixels, written), std::ssize(pixels));
    }
  }
}

TEST(Processor, MayAskForVideo) { expectVideoForProcessors(VLContext::context()); }

TEST(Processor, RefusesFormatsThatItCannotHave) {
  Ref<BWError> error;
  // The refusal comes from applyWithExtent() itself, with an error of code 1 and before anything
  // is rendered.
  EXPECT_FALSE(
      Shift::shared().applyWithExtent({0, 0, 4, 4}, {VL::testPicture()}, {{"format", kVLFormatRGBA8}}, &error));
  EXPECT_EQ(error->code(), 1);
  // A null among the inputs is refused in the same way.
  EXPECT_FALSE(Shift::shared().applyWithExtent({0, 0, 4, 4}, {nullptr}, nullptr, &error));
}

// Equal arguments have the same digest, and different ones don't.
TEST(Processor, ArgumentsHaveDistinctDigests) {
  const auto digest = [](const Ref<BWDictionary>& d) { return digestOfArguments(d); };
  EXPECT_EQ(digest({{"a", 1}, {"b", "x"}}), digest({{"b", "x"}, {"a", 1}}));
  // The values are close to each other on purpose: 1 as an integer, a double, a boolean and a
  // string, one set of components in two colour spaces, and lists that differ only in where "1"
  // stands or how deep it is.
  const Ref<BWDictionary> different[] = {
      {{"a", 1}},
      {{"a", 1.0}},
      {{"a", true}},
      {{"a", VLColor::colorWithRed(1, 0, 0)}},
      {{"a", VLColor::colorWithRed(1, 0, 0, LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3))}},
      {{"a", "1"}},
      {{"a", BWNull::null()}},
      {{"a", BWArray::of("1", "")}},
      {{"a", BWArray::of("", "1")}},
      {{"a", BWArray::of(BWArray::of("1"), "")}},
      {{"a", VLVector::vectorWithX(1)}},
      {{"a", 1}, {"b", 1}}};
  std::set<uint64_t> digests;
  for (const auto& d : different) digests.insert(digest(d));
  // A set drops duplicates, so an equal size means that no two digests are the same.
  EXPECT_EQ(digests.size(), std::size(different));
  EXPECT_FALSE(digests.contains(0));
  // 0 means that there is no digest, as for an object that can't be described. No arguments at all
  // still have a digest.
  EXPECT_EQ(digest({{"a", make<BWObject>()}}), 0u);
  EXPECT_NE(digest(nullptr), 0u);

  // An argument that names another object to be digested in its place. While `standIn` is null,
  // the arguments have no digest.
  struct Own final : VLImageProcessorArgument {
    Ref<BWObject> standIn;
    Ref<BWObject> VLImageProcessorDigestObject() const override { return standIn; }
  };
  const auto own = make<Own>();
  EXPECT_EQ(digest({{"a", Ref<BWObject>(own)}}), 0u);
  own->standIn = BWString::box("1");
  const auto same = make<Own>();
  same->standIn = BWString::box("1");
  EXPECT_EQ(digest({{"a", Ref<BWObject>(own)}}), digest({{"a", Ref<BWObject>(same)}}));
  struct Other final : VLImageProcessorArgument {
    const BWClass& isa() const override {
      static const BWClass other{"VLImageProcessorArgument", &VLImageProcessorArgument::class_, nullptr};
      return other;
    }
    Ref<BWObject> VLImageProcessorDigestObject() const override { return BWString::box("1"); }
  };
  EXPECT_NE(digest({{"a", Ref<BWObject>(own)}}), digest({{"a", Ref<BWObject>(make<Other>())}}));
}

// Two plug-ins may have classes of the same name.
template <int kRed>
class Filled final : public VLImageProcessorKernel {
  // Filled<1> and Filled<2> are separate classes that both go by the name Filled.
  VL_PROCESSOR(Filled)
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRGBAf; }
  bool processWithInputs(const Inputs&, const Ref<BWDictionary>&, const Ref<VLImageProcessorOutput>& output,
                         Ref<BWError>*) const override {
    *static_cast<vec4*>(output->baseAddress()) = {kRed, 0, 0, 1};
    return true;
  }
};

TEST(Processor, IsNotConfusedWithAnotherOfItsName) {
  // Both are rendered in one context with the same extent and no inputs or arguments. If the name
  // alone identified the processor, the second render could return the first one's red of 1.
  const auto context = VLContext::context();
  const auto red = [&](const VLImageProcessorKernel& processor) {
    vec4 pixel{};
    context->render(processor.applyWithExtent({0, 0, 1, 1}, {}), &pixel, sizeof pixel, {0, 0, 1, 1}, kVLFormatRGBAf,
                    nullptr);
    return pixel.x;
  };
  EXPECT_EQ(red(Filled<1>::shared()), 1);
  EXPECT_EQ(red(Filled<2>::shared()), 2);
}

// The arguments of the test reach the function's parameters by name, as with `amount` and
// `weights`.
class Mixer final : public VLGenericQuarnProcessor {
  VL_PROCESSOR(Mixer)
  VLFormat formatForInputAtIndex(int, const Ref<BWDictionary>&) const override { return kVLFormatRGBAf; }
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRGBAf; }
  Ref<QRNLibrary> functions() const override {
    return QRNCreateSystemDefaultDevice()->newLibraryWithSource(R"(
using namespace quarn;
kernel void mixed(texture2d<float, access::read> a, texture2d<float, access::read> b,
                  texture2d<float, access::write> to, constant float& amount, constant float4* weights,
                  constant float4* _regions, uint2 p [[thread_position_in_grid]]) {
  uint2 q = p + uint2(_regions[0].x - _regions[1].x, 0);
  to.write(mix(a.read(q), b.read(p) * weights[0], amount), p);
}
kernel void inPlace(texture2d<float, access::read_write> t, uint2 p [[thread_position_in_grid]]) {
  t.write(t.read(p), p);
})",
                                                                {});
  }
};

TEST(Processor, RunsComputeFunctionsOfTheDevice) {
  const auto image = VL::testPicture();
  const LXRect part{8, 4, 32, 24};
  // The insets let the first input begin two columns further left, at 6 while the output begins at
  // 8. The function adds this difference to find its pixel in `a`; without it the picture would be
  // moved by two columns.
  const auto mixed = Mixer::shared().applyWithExtent(
      part, "mixed", {image, image}, {{"amount", 0.25}, {"weights", VLVector::vectorWithX(0, 1, 2, 1)}},
      {.insets = BWArray::of(VLVector::vectorWithX(-2, 0), VLVector::vectorWithX(0, 0))});
  // A quarter of the weighted second input is mixed in. The weights 0, 1, 2, 1 take away its red
  // and double its blue, so red ends at 0.75 and blue at 0.75 + 0.5 = 1.25 times the original.
  VL::expectPicture(mixed, part, [](int x, int y) {
    const vec4 c = VL::testColor(x, y);
    return c * 0.75f + vec4{0, c.y, 2 * c.z, c.w} * 0.25f;
  });
  // Without the name of a function there is nothing to run, and the result is the empty image.
  EXPECT_EQ(Mixer::shared().applyWithExtent(part, "", {image}), VLImage::emptyImage());

  const auto roi = [](const Ref<BWDictionary>& arguments) {
    return VLGenericQuarnProcessor::shared().roiForInput(0, arguments, {10, 20, 100, 50});
  };
  EXPECT_EQ(roi(make<BWDictionary>()), (LXRect{10, 20, 100, 50}));
  const auto methods = BWArray::of("halfOutput");
  // "halfOutput" halves the origin as well as the size.
  EXPECT_EQ(roi({{"_roiMethods", methods}}), (LXRect{5, 10, 50, 25}));
  // Scale factors take the place of the half: x and width are multiplied by 2, y and height by 3,
  // all from the full region.
  EXPECT_EQ(roi({{"_roiMethods", methods}, {"_scaleFactors", BWArray::of(VLVector::vectorWithX(2, 3))}}),
            (LXRect{20, 60, 200, 150}));
  // The region comes from the processor given as `like`, which moves it by the shift of 3. Had
  // "halfOutput" been used, it would be {4, 2, 16, 12}.
  const auto shifted = Mixer::shared().applyWithExtent(part, "mixed", {image}, {{"shift", 3}},
                                                       {.methods = methods, .like = &Shift::shared()});
  EXPECT_EQ(shifted->regionOfInterestForImage(image, part), LXRectOffset(part, -3, 0));
}

}  // namespace
