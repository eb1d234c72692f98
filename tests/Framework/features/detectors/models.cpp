// Models of applications, and the filter that runs them.
#include "Velorin/Velorin.h"
#include "onnx-files.h"
#include "support/folder.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace VL {
namespace {

using namespace onnx_file;

// Width and height differ, so a result with rows and columns mixed up cannot match the expected
// picture.
constexpr int kWidth = 24, kHeight = 10;
constexpr LXRect kWhole{0, 0, kWidth, kHeight};
// The axes are batch, channels, rows and columns, the usual order of ONNX for pictures.
const Shape kGray{1, 1, kHeight, kWidth}, kColors{1, 3, kHeight, kWidth}, kWithAlpha{1, 4, kHeight, kWidth};

// Every channel follows a different pattern, so swapped channels or axes are noticed. The values
// are multiples of 1/32, 1/16 and 1/8, which a float holds exactly, and they stay between 0 and
// 0.875.
vec4 opaqueColor(int x, int y) { return {x / 32.f, y / 16.f, (x + 3 * y) % 8 / 8.f, 1}; }
Ref<VLImage> colors() { return picture(kWidth, kHeight, opaqueColor); }

// Writes the file and loads it. Each call overwrites the same model.onnx while earlier models stay
// in use, so a model must not depend on its file after loading. Without an `error` argument any
// failure fails the test; with one, the caller examines it.
Ref<NQModel> load(const std::string& file, const Ref<BWDictionary>& options = nullptr, Ref<BWError>* error = nullptr) {
  static const TestFolder folder;
  Ref<BWError> failure;
  const auto model = NQModel::modelWithContentsOfURL(BWURL::fileURLWithPath(folder.write("model.onnx", file)), options,
                                                     error ? error : &failure);
  EXPECT_FALSE(failure) << failure->description();
  return model;
}

// Runs the filter on `images`, which is either a single image or a dictionary from input names to
// images. The result is null when the model and its inputs do not fit together.
Ref<VLImage> predicted(const Any& images, const Ref<NQModel>& model, int head = 0, bool softmax = false) {
  const auto filter = VLFilter::filterWithName("VLNeuralisModelFilter");
  filter->setValue(images, "inputImage");
  filter->setValue(model, "inputModel");
  filter->setValue(head, "inputHeadIndex");
  filter->setValue(softmax, "inputSoftmaxNormalization");
  return filter->outputImage();
}

// Builds a model that returns its input: Relu changes only negative values, and the pictures used
// with it have none. What a test then sees is the conversion between images and arrays alone.
std::string unchanged(const Shape& shape, bool isImage = false) {
  return model(input("x", shape, isImage) + node("Relu", {"x"}, "y") + output("y", shape, isImage));
}

// A model with two inputs and three outputs. It lists `b` before `A`, so an assignment by position
// would be noticed, and the convolution with the weights 1, 0, 0 picks out the red channel of `A`.
const std::string kSumAndProduct = input("b", kColors) + input("A", kColors) +
                                   weights("first", {1, 3, 1, 1}, {1, 0, 0}) + node("Add", {"A", "b"}, "sum") +
                                   node("Mul", {"A", "b"}, "product") +
                                   node("Conv", {"A", "first"}, "red", numbers("kernel_shape", {1, 1})) +
                                   output("sum", kColors) + output("product", kColors) + output("red", kGray);

TEST(Models, AConvolutionEqualsTheFilter) {
  // The kernel has no symmetry, so weights that are mirrored or transposed would give another
  // picture.
  const std::vector<float> taps{0.5, 0.25, 0, -0.125, 1, 0, 0, 0.375, -0.25};
  std::vector<float> all(81);
  // The weights are ordered by output channel, then input channel, then the nine taps. The kernel
  // from a channel to itself starts at (3 × channel + channel) × 9 = 36 × channel. All others stay
  // 0, so the channels do not mix.
  for (int channel = 0; channel < 3; channel++) std::ranges::copy(taps, &all[channel * 36]);
  // As in old files, the weights are listed as an input.
  const auto convolution =
      load(model(input("w", {3, 3, 3, 3}) + input("x", kColors) + weights("w", {3, 3, 3, 3}, all) +
                 node("Conv", {"x", "w"}, "y", numbers("kernel_shape", {3, 3}) + numbers("pads", {1, 1, 1, 1})) +
                 output("y", kColors)));
  const std::vector<double> vector(taps.begin(), taps.end());
  const Picture expected =
      rendered(colors()->imageByApplyingFilter("VLConvolution3X3",
                                               {{"inputWeights", VLVector::vectorWithValues(vector.data(), 9)}}),
               kWhole);
  const auto image = predicted(colors(), convolution);
  EXPECT_EQ(image->extent(), kWhole);
  // The model has only three channels, so its image is opaque. The alpha of the filter's result is
  // therefore replaced by 1 before comparing.
  expectPicture(image, kWhole, [&](int x, int y) {
    const vec4 c = expected.at(x, y);
    return vec4{c.x, c.y, c.z, 1};
  });
}

TEST(Models, ArraysOfEveryShapeBecomeImages) {
  // The batch axis may be missing: three axes are read as channels, rows and columns.
  expectPicture(predicted(colors(), load(unchanged({3, kHeight, kWidth}))), kWhole, opaqueColor);
  expectPicture(predicted(testPicture(kWidth, kHeight), load(unchanged(kWithAlpha))), kWhole, testColor);
  // A model with one channel that takes arrays gets the red values and not a gray mixture. Its
  // output fills only red, with green and blue at 0 and alpha at 1.
  expectPicture(predicted(colors(), load(unchanged(kGray))), kWhole,
                [](int x, int y) { return vec4{x / 32.f, 0, 0, 1}; });

  // Two channels are neither gray nor colour, so they are laid out as separate planes in a picture
  // of double height. The first plane, with red, is on top, and the second, with green, takes the
  // lower ten rows.
  const auto twoPlanes = predicted(
      colors(), load(model(input("x", kColors) + mixing("x", "y", 3, {1, 0, 0, 0, 1, 0}) + output("y", {0, 0, 0, 0}))));
  EXPECT_EQ(twoPlanes->extent(), (LXRect{0, 0, kWidth, 2 * kHeight}));
  expectPicture(twoPlanes, twoPlanes->extent(),
                [](int x, int y) { return vec4{y < kHeight ? y / 16.f : x / 32.f, 0, 0, 1}; });

  // Two axes become rows and columns. The shape is 1 × 240, so the ten rows of the picture follow
  // each other in a single line.
  const auto flat =
      predicted(colors(), load(model(input("x", kGray) + node("Flatten", {"x"}, "y") + output("y", {1, 0}))));
  EXPECT_EQ(flat->extent(), (LXRect{0, 0, kWidth * kHeight, 1}));
  expectPicture(flat, flat->extent(), [](int x, int) { return vec4{x % kWidth / 32.f, 0, 0, 1}; });
}

TEST(Models, ImagesAreStretchedToTheModelsSize) {
  // A 0 leaves a size open in the file. The option then sets both sides to 16, and the description
  // already shows the final shape.
  const auto free = load(unchanged({0, 3, 0, 0}), {{kNQModelOptionImageSide, 16}});
  EXPECT_EQ(free->modelDescription().outputs.at(0).shape, (NQMultiArray::Shape{1, 3, 16, 16}));
  const auto halves = picture(64, 8, [](int x, int) { return vec4{x < 32 ? 1.f : 0, 0.5, 0, 1}; });
  // The shift checks that the picture's own extent is what gets stretched: the result starts at
  // the origin, not at (-70, 9).
  const auto moved = halves->imageByApplyingTransform(LXAffineTransformMakeTranslation(-70, 9));
  const auto image = predicted(moved, free);
  // The 64 by 8 pixels become 16 by 16, with the edge between the halves at column 8. Columns 5 to
  // 10 are left out, since resampling may blend the colours there.
  expectPicture(image, {0, 0, 5, 16}, [](int, int) { return vec4{1, 0.5, 0, 1}; }, 0.01f);
  expectPicture(image, {11, 0, 5, 16}, [](int, int) { return vec4{0, 0.5, 0, 1}; }, 0.01f);
  // Filters that sample the result need a margin around it.
  expectPicture(
      predicted(colors(), load(unchanged(kColors)))->imageByApplyingTransform(LXAffineTransformMakeTranslation(0.5, 0)),
      {1, 0, kWidth - 1, kHeight}, [](int x, int y) { return (opaqueColor(x - 1, y) + opaqueColor(x, y)) * 0.5f; });
}

TEST(Models, InputsGoByNameAndHeadsByIndex) {
  const auto two = load(model(kSumAndProduct));
  // The second picture is 3 by 3 pixels and must be stretched to the model's 24 by 10. Its blue of
  // 2 shows that values above 1 reach the model unclamped.
  const auto images =
      BWDictionary::of({{"A", colors()}, {"b", picture(3, 3, [](int, int) { return vec4{0.5, 0.25, 2, 1}; })}});
  expectPicture(predicted(images, two, 0), kWhole,
                [](int x, int y) { return opaqueColor(x, y) + vec4{0.5, 0.25, 2, 0}; });
  expectPicture(predicted(images, two, 1), kWhole,
                [](int x, int y) { return opaqueColor(x, y) * vec4{0.5, 0.25, 2, 1}; });
  expectPicture(predicted(images, two, 2), kWhole, [](int x, int y) { return vec4{x / 32.f, 0, 0, 1}; });
}

TEST(Models, ImagesHaveTheOrderAndRangeThatTheFileStates) {
  // The model returns the first channel it was given, which reveals both the order of the channels
  // and their range.
  const auto firstChannel = model(input("x", kColors, true) + mixing("x", "y", 3, {1, 0, 0}) + output("y", kGray));
  // Without metadata an image input gets red first in the range from 0 to 255, so a red of 0.5
  // arrives as 127.5. With the stated order and range, blue comes first and runs from -1 to 1:
  // 0.25 arrives as -0.5.
  const std::pair<std::string, float (*)(vec4)> codings[] = {
      {"", [](vec4 c) { return 255 * c.x; }},
      {metadata("Image.BitmapPixelFormat", "Bgr8") + metadata("image.nominalpixelrange", "Normalized_1_1"),
       [](vec4 c) { return 2 * c.z - 1; }},
  };
  for (const auto& [stated, value] : codings)
    expectPicture(
        predicted(colors(), load(firstChannel + stated)), kWhole,
        [&](int x, int y) { return vec4{value(opaqueColor(x, y)), 0, 0, 1}; }, stated.empty() ? 0.7f : 0.01f);

  // Input and output use the same order, so both conversions cancel and the colours return
  // unchanged. The tolerance is about one step of 8 bits, 1 / 255.
  expectPicture(predicted(colors(), load(unchanged(kColors, true) + metadata("Image.BitmapPixelFormat", "Bgr8"))),
                kWhole, opaqueColor, 0.004f);
  expectPicture(predicted(testPicture(kWidth, kHeight), load(unchanged(kWithAlpha, true))), kWhole, testColor, 0.004f);
  // An image input with one channel gets the weighted gray of the three colours, and an image
  // output with one channel fills red, green and blue alike. Arrays behave differently on both
  // sides: they take red and fill red.
  expectPicture(
      predicted(colors(), load(unchanged(kGray, true))), kWhole,
      [](int x, int y) {
        const vec4 c = opaqueColor(x, y);
        const float gray = 0.299f * c.x + 0.587f * c.y + 0.114f * c.z;
        return vec4{gray, gray, gray, 1};
      },
      0.005f);
}

TEST(Models, OnlyImageToImageModelsGetSRGBValues) {
  // Halves a white picture and reads one pixel in sRGB, which shows the values that the model
  // worked on.
  const auto halved = [](bool isImage) {
    const auto image =
        predicted(VLImage::whiteImage()->imageByCroppingToRect(kWhole),
                  load(model(input("x", kGray, isImage) + mixing("x", "y", 1, {0.5}) + output("y", kGray, isImage))));
    float pixel[4] = {};
    VLContext::context()->render(image, pixel, sizeof pixel, {3, 3, 1, 1}, ::kVLFormatRGBAf,
                                 LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
    return pixel[0];
  };
  // If the model works on sRGB values, the half comes back as 0.5. If it works on linear values,
  // the half is linear and reads as 1.055 × 0.5^(1/2.4) - 0.055, which is about 0.735.
  EXPECT_NEAR(halved(true), 0.5, 0.005);
  EXPECT_NEAR(halved(false), 0.735, 0.005);
}

TEST(Models, ASoftmaxSumsToOneAlsoForLargeValues) {
  // With a gain of 500 the blue values reach 437.5. The exponential of that fits a double, as used
  // for the expected values, but not a float, which overflows soon after exp(88).
  for (const float gain : {1.f, 500.f}) {
    const auto scaled = load(
        model(input("x", kColors) + mixing("x", "y", 3, {gain, 0, 0, 0, gain, 0, 0, 0, gain}) + output("y", kColors)));
    expectPicture(predicted(colors(), scaled, 0, true), kWhole, [&](int x, int y) {
      const vec4 c = opaqueColor(x, y) * gain;
      const double r = std::exp(double(c.x)), g = std::exp(double(c.y)), b = std::exp(double(c.z)), sum = r + g + b;
      return vec4{float(r / sum), float(g / sum), float(b / sum), 1};
    });
  }
}

TEST(Models, ACopyKeepsItsNameForLogs) {
  // The name is no regular input, so it has to be carried over to the copy separately for
  // valueForKey to find it.
  const auto filter = VLFilter::filterWithName("VLNeuralisModelFilter", {{"_logName", "styling"}});
  EXPECT_EQ(as<BWString>(as<VLFilter>(filter->copy())->valueForKey("_logName"))->str(), "styling");
}

TEST(Models, EqualModelsHaveEqualDigests) {
  // Keeps one source picture for all digests, so only the model can make a difference between
  // them.
  const auto digest = [source = colors()](const Ref<NQModel>& m) { return predicted(source, m)->digest(); };
  const auto first = load(unchanged(kColors));
  // The two models are separate objects loaded from equal files, so the digest must depend on the
  // content and not on the object's identity. Below, only the operator differs, with equal names
  // and shapes.
  EXPECT_EQ(digest(first), digest(load(unchanged(kColors))));
  EXPECT_NE(digest(first), digest(load(model(input("x", kColors) + node("Tanh", {"x"}, "y") + output("y", kColors)))));
}

TEST(Models, MismatchedInputsGiveNoImage) {
  const auto one = load(unchanged(kColors)), two = load(model(kSumAndProduct));
  // One input is declared as an array and the other as an image, a mixture that the filter
  // refuses.
  const auto mixed = load(
      model(input("A", kColors) + input("b", kColors, true) + node("Add", {"A", "b"}, "y") + output("y", kColors)));
  const auto both = BWDictionary::of({{"A", colors()}, {"b", colors()}});
  // Each case must give no image. Where a message is stated, the log has to contain it; the last
  // four cases leave it empty, which means that nothing at all may be logged.
  const struct {
    Any images;
    Ref<NQModel> model;
    int head;
    std::string message;
  } cases[] = {
      {colors(), two, 0, "VLNeuralisModelFilter: Number of input VLImages does not match"},
      {colors(), nullptr, 0, "Number of input VLImages"},
      {BWDictionary::of({{"b", colors()}, {"c", colors()}}), two, 0, "The input VLImage for A was not provided."},
      {both, mixed, 0, "all inputs have the same NQFeatureType"},
      {colors(), load(unchanged({1, 2, 4, 4})), 0, "inputs that are 1, 3, or 4 channels"},
      {both, two, 3, "with output that is"},
      {both, two, -1, "with output that is"},
      {BWDictionary::of({{"other", colors()}}), one, 0},
      {colors(), load(unchanged({2, 3, 4, 4})), 0},
      {VLImage::emptyImage(), one, 0},
      {VLImage::redImage(), one, 0},
  };
  for (const auto& c : cases) {
    // A new capture for each case keeps the messages of earlier cases out of the check, which the
    // silent cases depend on.
    const LogCapture log;
    EXPECT_FALSE(predicted(c.images, c.model, c.head)) << c.message;
    EXPECT_TRUE(c.message.empty() ? log.text().empty() : log.has(c.message)) << c.message << log.text();
  }
  // The same kind of dictionary works with the right name, so the silent case above fails because
  // of its key `other` and not because a dictionary was passed.
  EXPECT_TRUE(predicted(BWDictionary::of({{"x", colors()}}), one));
}

TEST(Models, PredictionsTakeArraysOfTheInputsShapeOnly) {
  const auto relu = load(unchanged({1, 2, 3}));
  const auto features = make<NQFeatureProvider>();
  const auto array = NQMultiArray::withShape({1, 2, 3}, NQMultiArrayDataTypeFloat32);
  // Sets element (0, 1, 1) through the stride, because rows may have padding between them.
  static_cast<float*>(array->dataPointer())[array->strides()[1] + 1] = 7;
  features->addObject(array, "x");
  const auto result = relu->predictionFromFeatures(features)->featureValueForName("y")->multiArrayValue();
  ASSERT_EQ(result->shape(), array->shape());
  // The result holds doubles even though the input held floats. Its rows of three follow each
  // other directly, so element (0, 1, 1) is at 1 × 3 + 1 = 4.
  EXPECT_EQ(static_cast<double*>(result->dataPointer())[4], 7);

  // This array has six elements as well, but in another shape. It must be refused rather than
  // reinterpreted.
  features->addObject(NQMultiArray::withShape({1, 3, 2}, NQMultiArrayDataTypeDouble), "x");
  Ref<BWError> error;
  EXPECT_FALSE(relu->predictionFromFeatures(features, {}, &error));
  EXPECT_EQ(error->code(), kNQErrorPredictionFailed);
}

TEST(Models, OperatorsFollowTheirDefinition) {
  const auto array = NQMultiArray::withShape({2, 3, 4}, NQMultiArrayDataTypeFloat32);
  // Element (i, j, k) becomes 12i + 4j + k, from which all expected numbers below are derived. The
  // loop relies on the elements of this shape lying next to each other.
  for (int i = 0; i < 24; i++) static_cast<float*>(array->dataPointer())[i] = static_cast<float>(i);
  const auto features = make<NQFeatureProvider>();
  features->addObject(array, "x");
  // Encodes an attribute with a single integer, the form that ONNX requires for attributes such as
  // `axis`.
  const auto number = [](const std::string& name, int value) {
    return field(5, field(1, name) + field(20, 2) + field(3, value));
  };
  const auto counting = number("count_include_pad", 1);
  // Views the 24 values as a picture of six rows and four columns and averages windows of 3 by 3
  // with a margin of one. The window at a corner then holds only four real values.
  const auto averaged = [](const std::string& attributes) {
    return sizes("flat", {1, 1, 6, 4}) + node("Reshape", {"x", "flat"}, "picture") +
           node("AveragePool", {"picture"}, "y",
                numbers("kernel_shape", {3, 3}) + numbers("pads", {1, 1, 1, 1}) + attributes);
  };
  // Each case gives the nodes, the shape and the first and last value of the result. The corner
  // windows of the averages sum to 0 + 1 + 4 + 5 = 10 and 18 + 19 + 22 + 23 = 82. They are divided
  // by 4 without the margin and by 9 with it. The appended field names a second output of Split.
  // In the Resize case the top four rows end with 15, and the ends keep their values.
  const struct {
    std::string nodes;
    Shape shape;
    double first, last;
  } cases[] = {
      {node("ReduceMax", {"x"}, "y", numbers("axes", {2})), {2, 3, 1}, 3, 23},
      {node("Softmax", {"x"}, "y"), {2, 3, 4}, 0.0320586, 0.6439143},
      {averaged(""), {1, 1, 6, 4}, 2.5, 20.5},
      {averaged(counting), {1, 1, 6, 4}, 10 / 9., 82 / 9.},
      {sizes("parts", {1, 3}) + node("Split", {"x", "parts"}, "start", field(2, "y") + number("axis", 2)),
       {2, 3, 3},
       1,
       23},
      {sizes("flat", {1, 1, 6, 4}) + sizes("parts", {4, 2}) + node("Reshape", {"x", "flat"}, "picture") +
           node("Split", {"picture", "parts"}, "top", field(2, "rest") + number("axis", 2)) +
           weights("scales", {4}, {1, 1, 1.25, 1}) +
           node("Resize", {"top", "", "scales"}, "y",
                text("mode", "linear") + text("coordinate_transformation_mode", "half_pixel")),
       {1, 1, 5, 4},
       0,
       15},
      {weights("more", {2, 3, 1}, {7, 7, 7, 7, 7, 7}) + node("Concat", {"more", "x"}, "y", number("axis", 2)),
       {2, 3, 5},
       7,
       23},
  };
  for (const auto& [nodes, shape, first, last] : cases) {
    const auto network = load(model(input("x", {2, 3, 4}) + nodes + output("y", shape)));
    const auto result = network->predictionFromFeatures(features)->featureValueForName("y")->multiArrayValue();
    ASSERT_EQ(result->shape(), NQMultiArray::Shape(shape.begin(), shape.end()));
    // Only the two ends of the result are compared, so the shape has to be asserted first for the
    // last index to be right.
    const size_t count = result->rowCount() * result->rowLength();
    EXPECT_NEAR(static_cast<double*>(result->dataPointer())[0], first, 1e-5);
    EXPECT_NEAR(static_cast<double*>(result->dataPointer())[count - 1], last, 1e-5);
  }
}

TEST(Models, BadFilesAreErrors) {
  // Surrounds the nodes with a valid input and output, so the nodes under examination are the only
  // reason for an error.
  const auto around = [](const std::string& nodes) { return model(input("x", kGray) + nodes + output("y", kGray)); };
  // A tiny file can ask for an enormous array: 400,000,000 floats take 1.6 GB. ReduceMax brings it
  // down to one value, so the final shape is correct and only the memory can be objected to.
  const auto filling = [&](int64_t count) {
    return around(sizes("count", {count}) + node("ConstantOfShape", {"count"}, "zeros") +
                  node("ReduceMax", {"zeros"}, "most") + node("Add", {"x", "most"}, "y"));
  };
  // The kernel is a single weight of 1, which is valid by itself, so the error must come from the
  // given attribute.
  const auto convolved = [&](const std::string& attribute, const std::vector<int>& values) {
    return around(weights("w", {1, 1, 1, 1}, {1}) + node("Conv", {"x", "w"}, "y", numbers(attribute, values)));
  };
  // Enlarges only the rows and columns by `scale` and states one attribute, so each case isolates
  // one combination of mode and scale.
  const auto resized = [&](const std::string& name, const std::string& value, float scale) {
    return around(weights("scales", {4}, {1, 1, scale, scale}) +
                  node("Resize", {"x", "", "scales"}, "y", text(name, value)));
  };
  // Pairs a file with a part of the message it must cause; an empty text accepts any message,
  // since it is found in every string. The axis 2^40 has only zeros in its lower 32 bits, so
  // cutting it to an int would turn it into the valid axis 0. The 300 × 300 weights are declared
  // with 90,000 values, but only one is given.
  const std::pair<std::string, const char*> cases[] = {
      {filling(400'000'000), "more memory"},
      {filling(100'000'000'000), ""},
      {around(sizes("margins", {0, 0, 0, 0, 0, 7, 8'000, 8'000}) + node("Pad", {"x", "margins"}, "y")), "more memory"},
      {around(sizes("size", {100'000, 1, kHeight, kWidth}) + node("Expand", {"x", "size"}, "many") +
              node("ReduceMax", {"many"}, "y")),
       "such copies"},
      {convolved("dilations", {INT_MAX, INT_MAX}), "such dilations"},
      {convolved("strides", {1, 0}), "such strides"},
      {convolved("pads", {-INT_MAX, 0, 0, 0}), "such pads"},
      {around(sizes("from", {0}) + sizes("to", {9}) + sizes("axis", {int64_t{1} << 40}) +
              node("Slice", {"x", "from", "to", "axis"}, "y")),
       "such axes"},
      {around(sizes("one", {0}) +
              node("Gather", {"x", "one"}, "y", field(5, field(1, "axis") + field(20, 2) + field(3, uint64_t(-1))))),
       "such axis"},
      {around(sizes("axis", {2}) + node("CumSum", {"x", "axis"}, "y")), "such axis"},
      {around(sizes("from", {0}) + sizes("to", {9}) + sizes("axis", {-1}) + sizes("step", {2}) +
              node("Slice", {"x", "from", "to", "axis", "step"}, "y")),
       "such axes"},
      {around(weights("w", {2, 1, 1}, {1, 2}) + node("Div", {"w", "x"}, "y")), "such dividends"},
      {around(node("MaxPool", {"x"}, "y", numbers("kernel_shape", {2, 2}) + numbers("dilations", {2, 2}))),
       "such dilations"},
      {resized("nearest_mode", "ceil", 2), "such nearest_mode"},
      {resized("nearest_mode", "round_prefer_floor", 1.25), "such nearest_mode"},
      {resized("mode", "linear", 1.125), "such scales"},
      {around(weights("w", {1, 1, 3, 3}, std::vector<float>(9)) +
              node("Conv", {"x", "w"}, "y",
                   numbers("kernel_shape", {3, 3}) + numbers("strides", {2, 2}) + text("auto_pad", "SAME_LOWER"))),
       "such auto_pad"},
      {around(node("ReduceSum", {"x"}, "y", field(5, field(1, "noop_with_empty_axes") + field(20, 2) + field(3, 1)))),
       "such noop_with_empty_axes"},
      {model(input("x", kGray) + node("Softmax", {"x"}, "y") + output("y", kGray), 11), "such axis"},
      {"", "no ONNX model"},
      {unchanged(kColors).substr(0, 30), "no ONNX model"},
      {around(node("Frobnicate", {"x"}, "y")), "Frobnicate"},
      {around(node("Det", {"x"}, "y")), "Det"},
      {around(node("Relu", {"missing"}, "y")), "missing"},
      {around(weights("w", {1, 1, 300, 300}, {1}) + node("Conv", {"x", "w"}, "y")), "values of 'w'"},
      {unchanged({1, 3, 1 << 20, 1 << 20}), "no size that can be fed"},
      {unchanged({1, 2, 4, 4}, true), "no single picture"},
  };
  for (const auto& [file, message] : cases) {
    // Passing an error of its own keeps `load` from reporting the expected failure as a failed
    // test.
    Ref<BWError> error;
    EXPECT_FALSE(load(file, nullptr, &error)) << message;
    // Whatever the cause, the model is null and the code is the same, so only the description
    // tells the cases apart.
    EXPECT_EQ(error->code(), kNQErrorInvalidModel) << message;
    EXPECT_NE(error->localizedDescription().find(message), std::string::npos) << error->description();
  }
}

}  // namespace
}  // namespace VL
