/*
 * Reads the search settings and the image size from a dictionary of options, and converts
 * rectangles between y upward and rows from the top. Both conversions round the image height
 * alike, so that they agree on where row 0 lies.
 */
#include "redeye/hull-engine/settings.h"

#include "Basework/Array.h"

namespace VL::RedEye::HullEngine {

RepairSettings settingsWithOptions(const BWDictionary& options) {
  RepairSettings settings;
  forEachOption(settings, [&]<class Number>(const char* key, Number& number) {
    const Ref<BWObject> given = options[key];
    // Numbers that are infinite or NaN couldn't be stored with the repairs.
    if (!given || !std::isfinite(given->floatValue())) return;
    // Whole numbers are read in double precision, as single precision would blur large ones, and
    // lose their fraction: 2.9 becomes 2.
    if constexpr (std::is_integral_v<Number>)
      number = truncateToInt(given->doubleValue());
    else
      number = given->floatValue();
  });
  return settings;
}

LXSize imageSizeWithOptions(const BWDictionary& options) {
  const Ref<BWArray> extent = as<BWArray>(options["imageExtent"]);
  return {(*extent)[2]->floatValue(), (*extent)[3]->floatValue()};
}

BitmapRect bitmapRectWithImageSubRectangle(const LXRect& r, LXSize imageSize) {
  const auto whole = [](double v) { return double(roundToInt(float(v))); };
  // In an image 100 high, y 10.4 and height 20.4 give rows 70 to 90.
  const double left = whole(r.x), bottom = whole(imageSize.height) - whole(r.y);
  return makeBitmapRect(truncateToInt(left), truncateToInt(bottom - whole(r.height)),
                        truncateToInt(left + whole(r.width)), truncateToInt(bottom));
}

LXRect imageRectWithBitmapRect(const BitmapRect& r, LXSize imageSize) {
  return {double(r.mincol), double(roundToInt(imageSize.height)) - r.maxrow, double(r.width()), double(r.height())};
}

}  // namespace VL::RedEye::HullEngine
