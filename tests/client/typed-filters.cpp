// The typed constructors of the built-in filters.
#include <cmath>
#include <map>
#include <set>

#include "client.h"

namespace {

// Calls that must compile, and calls that must not.
#define COMPILES(filter, call) \
  []<class F>(F*) { return requires(F f) { f.call; }; }(static_cast<decltype(filter())*>(nullptr))
// The macro passes a null pointer only to carry the filter's type into a generic lambda. There the
// requires expression depends on F, so a call that doesn't fit yields false instead of stopping
// the compiler.
static_assert(COMPILES(gaussianBlurFilter, setRadius(12)));
static_assert(!COMPILES(gaussianBlurFilter, setRadius("12")));
static_assert(!COMPILES(gaussianBlurFilter, setRadius(LXPoint{1, 2})));
static_assert(!COMPILES(gaussianBlurFilter, setAngle(1)));
static_assert(COMPILES(gaussianBlurFilter, setInputImage(nullptr)));
static_assert(!COMPILES(gaussianBlurFilter, setInputImage(VLColor::redColor())));
static_assert(COMPILES(twirlDistortionFilter, setCenter({1, 2})));
static_assert(!COMPILES(twirlDistortionFilter, setCenter(1)));
static_assert(COMPILES(perspectiveCorrectionFilter, setCrop(false)));
static_assert(!COMPILES(perspectiveCorrectionFilter, setCrop("no")));
// Each typed filter has a type of its own, so a sepia filter can't be assigned to a variable that
// holds a blur.
static_assert(!std::is_assignable_v<decltype(gaussianBlurFilter())&, decltype(sepiaToneFilter())>);

// Returns the class that a filter declares for an input of this type, or null if it accepts any object.
template <class T>
const char* classOf() {
  // Numbers have to be caught first, because the last branch needs T::element, which a bool or a
  // double doesn't have. The branches that aren't taken are discarded for each T, so only the
  // chosen one must be valid.
  if constexpr (std::is_arithmetic_v<T>)
    return "BWNumber";
  else if constexpr (std::is_same_v<T, LXPoint> || std::is_same_v<T, LXRect>)
    return "VLVector";
  else if constexpr (std::is_same_v<T, LXAffineTransform>)
    return "BWAffineTransform";
  else if constexpr (std::is_same_v<T, Any>)
    return nullptr;
  else
    return T::element::class_.name;
}

// What one entry of the table claims: the name, the filter that its constructor made, and the
// declared class for each key. A null class means that the key must exist but its class isn't
// compared.
struct Row {
  std::string name;
  Ref<VLFilter> filter;
  std::map<std::string, const char*> classOfKey;
};
// Each P is a template that becomes one input when it gets the filter's own type F. The expansion
// makes one map entry per input, from its key and its ValueType.
template <template <class> class... P>
Row rowOf(const char* name, const VLTypedFilter<P...>& filter) {
  using F = VLTypedFilter<P...>;
  return {name, filter, {{P<F>::key, classOf<typename P<F>::ValueType>()}...}};
}

// The table is included inside the braces of the array, with VL_BUILTIN defined so that each entry
// becomes one call of rowOf.
TEST(TypedFilters, MatchTheNamesAndInputsOfTheirFilters) {
  const Row rows[] = {
#define VL_BUILTIN(constructor, name, ...) rowOf(name, constructor()),
#include <Velorin/VLFilterBuiltinsTable.h>
  };
  // A set drops duplicates, so its size equals the number of rows only if no two entries share a
  // name.
  std::set<std::string> names;
  for (const Row& row : rows) {
    SCOPED_TRACE(row.name);
    names.insert(row.name);
    // Ends the whole test, since the following lines use the filter.
    ASSERT_TRUE(row.filter) << "there is no such filter";
    EXPECT_EQ(row.filter->name(), row.name);
    const auto attributes = row.filter->attributes();
    for (const auto& [key, className] : row.classOfKey) {
      const auto input = (*attributes)[key];
      EXPECT_TRUE(input) << "has no " << key;
      // Skips inputs without an attribute, which the line above has reported already, and those
      // that accept any object.
      if (input && className) EXPECT_EQ(input->valueForKey(kVLAttributeClass)->description(), className) << key;
    }
  }
  EXPECT_EQ(names.size(), std::size(rows));
  // The count is fixed on purpose to fail when the table grows or shrinks, so it has to be changed
  // together with the table.
  EXPECT_EQ(names.size(), 233u);
}

// Sets the value, and expects the filter to store it as `stored`. Nil and a text must read as `fallback`.
#define EXPECT_ACCESSORS(constructor, getter, setter, key, value, stored, fallback) \
  {                                                                                 \
    const auto filter = constructor();                                              \
    filter.setter(value);                                                           \
    EXPECT_TRUE(filter->valueForKey(key)->isEqual(*Any(stored)));                   \
    EXPECT_EQ(filter.getter(), value);                                              \
    for (const Any& other : {Any(nullptr), Any("1")}) {                             \
      filter->setValue(other, key);                                                 \
      EXPECT_EQ(filter.getter(), fallback);                                         \
    }                                                                               \
  }

TEST(TypedFilters, StoreValuesAndReadOtherTypesAsTheDefault) {
  const LXPoint point{3, 4};
  const LXRect rect{1, 2, 30, 40};
  const LXAffineTransform transform{1, 2, 3, 4, 5, 6};
  const Ref<VLImage> image = VLImage::redImage(), none;
  // The macro also stores the text "1", which looks like a number but must still read as the
  // fallback.
  EXPECT_ACCESSORS(colorCubeFilter, extrapolate, setExtrapolate, "inputExtrapolate", true, true, false);
  // A negative count is stored and read back as it is, without being clamped to zero.
  EXPECT_ACCESSORS(kaleidoscopeFilter, count, setCount, "inputCount", -7, -7, 0);
  EXPECT_ACCESSORS(personSegmentationFilter, qualityLevel, setQualityLevel, "inputQualityLevel", 2u, 2u, 0u);
  EXPECT_ACCESSORS(pixellateFilter, center, setCenter, "inputCenter", point, VLVector::vectorWithX(3, 4), LXPoint{});
  // The rectangle becomes a vector of x, y, width and height. Its fallback is the null rectangle,
  // not one of zeros like the point's.
  EXPECT_ACCESSORS(areaAverageFilter, extent, setExtent, "inputExtent", rect, VLVector::vectorWithX(1, 2, 30, 40),
                   LXRectNull);
  EXPECT_ACCESSORS(affineTileFilter, transform, setTransform, "inputTransform", transform,
                   BWAffineTransform::box(transform), LXAffineTransformIdentity);
  EXPECT_ACCESSORS(glassDistortionFilter, textureImage, setTextureImage, "inputTexture", image, image, none);
  // The getter and the setter are named differently here, but both work on the key "inputImage2".
  EXPECT_ACCESSORS(colorAbsoluteDifferenceFilter, inputImage2, setImage2, "inputImage2", image, image, none);

  const auto blur = gaussianBlurFilter();
  // A new filter already has its default, which the getter reads. A text in its place reads as
  // NaN, and not as 10 again.
  EXPECT_EQ(blur.radius(), 10);
  blur.setRadius(12.5);
  EXPECT_EQ(blur->valueForKey("inputRadius")->doubleValue(), 12.5);
  blur->setValue("3", "inputRadius");
  EXPECT_TRUE(std::isnan(blur.radius()));

  const auto tile = affineTileFilter();
  // An array of six numbers is accepted as a transform too: 2, 0, 0, 2, 0, 0 doubles both axes. A
  // vector made from a transform isn't, and reads as the identity.
  tile->setValue(BWArray::of(2, 0, 0, 2, 0, 0), "inputTransform");
  EXPECT_EQ(tile.transform(), LXAffineTransformMakeScale(2, 2));
  tile->setValue(VLVector::vectorWithLXAffineTransform(transform), "inputTransform");
  EXPECT_EQ(tile.transform(), LXAffineTransformIdentity);

  const auto toneMap = toneMapHeadroomFilter();
  // The setter stores 0.5 unchanged, and it is the getter that returns 1 for it.
  toneMap.setTargetHeadroom(0.5);
  EXPECT_EQ(toneMap->valueForKey("inputTargetHeadroom")->doubleValue(), 0.5);
  EXPECT_EQ(toneMap.targetHeadroom(), 1);
}

TEST(TypedFilters, Render) {
  // The dot reaches the typed methods and the arrow those of the filter itself. Inverting red
  // gives cyan and leaves alpha at 255.
  const auto invert = colorInvertFilter();
  invert.setInputImage(VLImage::redImage());
  EXPECT_EQ(pixelAt(invert->outputImage(), 0, 0), (Pixel{0, 255, 255, 255}));
}

// Plays the part of a filter that an application registers itself. Its inputs have the keys that
// the typed QRCodeGenerator uses.
class ApplicationsCodeGenerator : public VLFilter {
  VL_FILTER(ApplicationsCodeGenerator, VLFilter)
  VL_INPUT(BWData, inputMessage);
  VL_INPUT(BWString, inputCorrectionLevel);
};

TEST(TypedFilters, UseTheFiltersRegisteredUnderTheirNames) {
  // A registered constructor may return null. The typed filter is then empty, and setting, reading
  // and rendering through it must give nothing instead of crashing.
  VLFilter::registerFilterName("VLQRCodeGenerator", [](std::string_view) { return Ref<VLFilter>(); });
  const auto missing = QRCodeGenerator();
  missing.setCorrectionLevel("H");
  EXPECT_FALSE(missing);
  EXPECT_FALSE(missing.correctionLevel());
  EXPECT_FALSE(missing->outputImage());

  VLFilter::registerFilterName("VLQRCodeGenerator", [](std::string_view) { return make<ApplicationsCodeGenerator>(); });
  const auto supplied = QRCodeGenerator();
  // The filter exists already, so it outlives its registration, which would otherwise remain for
  // other tests in this process.
  VLFilter::unregisterFilterName("VLQRCodeGenerator");
  supplied.setCorrectionLevel("H");
  EXPECT_EQ(supplied->valueForKey("inputCorrectionLevel")->description(), "H");
}

}  // namespace
