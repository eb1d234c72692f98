// Compares a filter that was rebuilt from its prewarming string with the original one.
#include <cmath>

#include "Basework/Basework.h"
#include "Velorin/VLDepthBlurEffect.h"
#include "core/log.h"
#include "filters/filter-kit.h"

namespace {

bool areApart(double a, double b) { return std::abs(a - b) > static_cast<double>(0.0001f); }

// Goes through the columns that the type has, but through rows 0 to 2 of each, so a matrix needs
// at least three rows. One type serves for both arguments, which is why the size of the first will
// do.
template <class Matrix>
bool matricesAreApart(const Matrix& a, const Matrix& b) {
  for (size_t column = 0; column < a.size(); ++column)
    for (size_t row = 0; row < 3; ++row)
      if (areApart(a[column][row], b[column][row])) return true;
  return false;
}

// Compares the two values of one key. Each function returns whether they match, and logs the difference.
struct Comparison {
  const char* filterName;
  // A reference, so a comparison mustn't outlive the key. verifyPrewarmedFilter() makes a
  // temporary one for each key.
  const std::string& key;

  // Returns false in all cases, so that a check can log and fail in one expression, as in "same ||
  // differ(...)".
  template <class... A>
  bool differ(std::string_view format, const A&... a) const {
    vl_logger_filter().log(BWLog::Error, "%{public}@: %s", filterName, bwFormat(format, a...));
    return false;
  }

  // The sizes are compared first, because the loop takes its bound from the first span and indexes
  // both with it. The first pair that is apart ends the comparison, so one index is logged even if
  // several differ.
  bool components(const char* kinds, const char* kind, std::span<const double> a, std::span<const double> b) const {
    if (a.size() != b.size())
      return differ("%s don't have the same # of components for key %{public}@ (%zu != %zu)", kinds, key, a.size(),
                    b.size());
    for (size_t i = 0; i < a.size(); ++i)
      if (areApart(a[i], b[i]))
        return differ("Values for %s (%{public}@) at index %lu are not equal %g != %g", kind, key, i, a[i], b[i]);
    return true;
  }

  bool calibrations(const Ref<RQCameraCalibrationData>& a, const Ref<RQCameraCalibrationData>& b) const {
    // Takes the function that reads a table, applies it to both calibrations and compares the
    // contents of the results.
    const auto dataDiffer = [&](auto table) { return !bwEqual(table(a).get(), table(b).get()); };
    const LXSize sizeA = RQCameraCalibrationDataIntrinsicMatrixReferenceDimensions(a),
                 sizeB = RQCameraCalibrationDataIntrinsicMatrixReferenceDimensions(b);
    const LXPoint centerA = RQCameraCalibrationDataIntrinsicLensDistortionCenter(a),
                  centerB = RQCameraCalibrationDataIntrinsicLensDistortionCenter(b);
    // All parts are evaluated before the loop looks at them, and the first that differs gives the
    // message. Matrices and pixel size have the tolerance of areApart(); dimensions and distortion
    // center must be exactly equal.
    const std::pair<bool, const char*> parts[] = {
        {matricesAreApart(RQCameraCalibrationDataIntrinsicMatrix(a), RQCameraCalibrationDataIntrinsicMatrix(b)),
         "Intrinsic matrix may not identical"},
        {sizeA.width != sizeB.width || sizeA.height != sizeB.height, "Intrinsic matrix dimensions not identical"},
        {matricesAreApart(RQCameraCalibrationDataExtrinsicMatrix(a), RQCameraCalibrationDataExtrinsicMatrix(b)),
         "Extrinsic matrix dimensions not identical"},
        {areApart(RQCameraCalibrationDataPixelSize(a), RQCameraCalibrationDataPixelSize(b)),
         "pixel size not identical"},
        {dataDiffer(RQCameraCalibrationDataLensDistortionLookupTable), "lens distortion lookup table not identical"},
        {dataDiffer(RQCameraCalibrationDataInverseLensDistortionLookupTable),
         "inverse lens distortion lookup table not identical"},
        {centerA.x != centerB.x || centerA.y != centerB.y, "lens distortion center not identical"},
    };
    for (const auto& [differs, message] : parts)
      if (differs) return differ(message);
    return true;
  }

  // Tags match if kind and description do. Failing that, two sequences still match if their
  // children have the same descriptions in the same order. A missing tag or another number of
  // children returns false without a message here; warnOfMetadata() then logs the general one.
  bool tags(const std::string& path, const Ref<LXImageMetadataTag>& a, const Ref<LXImageMetadataTag>& b) const {
    if (!b) return false;
    if (a->kind() == b->kind() && a->description() == b->description()) return true;
    if (a->kind() != LXImageMetadataTag::Kind::Sequence || b->kind() != a->kind())
      return differ("XMP Image metadata may differ for tag %{public}@ (%{public}@ != %{public}@)", path, a, b);
    if (a->children().size() != b->children().size()) return false;
    for (size_t i = 0; i < a->children().size(); ++i)
      if (const auto &mine = a->children()[i], &other = b->children()[i]; mine->description() != other->description())
        return differ("XMP Image metadata may differ for array tag %{public}@ at index %lu (%{public}@ != %{public}@)",
                      path, i, mine, other);
    return true;
  }

  // XMP has several ways to say a thing, so a difference only warns.
  void warnOfMetadata(const Ref<LXImageMetadata>& a, const Ref<LXImageMetadata>& b) const {
    // Walks the tags of the first metadata and looks up their paths in the second, so a tag that
    // is just in the second goes unnoticed. It stops at the first mismatch.
    const bool same = std::ranges::all_of(a->tags(), [&](const auto& tag) {
      const std::string path = tag->prefix() + ":" + tag->name();
      return tags(path, tag, LXImageMetadataCopyTagWithPath(b, path));
    });
    if (!same) differ("XMP Image metadata may differ");
  }

  // The type of the expected value picks the rule, and the first branch that fits returns. Types
  // without a branch end at isEqual().
  bool values(const Ref<BWObject>& a, const Ref<BWObject>& b) const {
    // The extent is all that can be compared: prewarming strings hold no pixels, and a rebuilt
    // filter gets a white image of the stored extent.
    if (const auto image = as<VLImage>(a))
      return (as<VLImage>(b) && LXRectEqualToRect(image->extent(), as<VLImage>(b)->extent())) ||
             differ("Extents for %{public}@ are not identical", key);
    // Compared as floats and without a tolerance, so two doubles that round to the same float are
    // equal.
    if (as<BWNumber>(a))
      return a->floatValue() == b->floatValue() ||
             differ("Values for %{public}@ are not identical %g != %g", key, a->floatValue(), b->floatValue());
    if (const auto calibration = as<RQCameraCalibrationData>(a))
      return calibrations(calibration, as<RQCameraCalibrationData>(b));
    if (const auto mine = as<VLVector>(a), other = as<VLVector>(b); mine)
      return components("vectors", "vector", {mine->_values(), mine->count()}, {other->_values(), other->count()});
    if (const auto mine = as<VLColor>(a), other = as<VLColor>(b); mine)
      return components("colors", "color", {mine->components(), mine->numberOfComponents()},
                        {other->components(), other->numberOfComponents()});
    if (const auto metadata = as<LXImageMetadata>(a)) {
      // The outcome is dropped: a difference in metadata is logged, but the key still counts as
      // matching.
      warnOfMetadata(metadata, as<LXImageMetadata>(b));
      return true;
    }
    if (const auto mine = as<BWAffineTransform>(a)) {
      // Puts the six numbers in a fixed order, so that an index in the log tells which one
      // differs: 4 is tX, for instance. The arrays are temporaries, which live until components()
      // has returned.
      const auto numbers = [](const BWAffineTransform::Struct& m) {
        return std::array{m.m11, m.m12, m.m21, m.m22, m.tX, m.tY};
      };
      return components("transforms", "transform component", numbers(mine->transformStruct()),
                        numbers(as<BWAffineTransform>(b)->transformStruct()));
    }
    if (const auto space = as<LXColorSpace>(a))
      return LXColorSpaceEqualToColorSpace(space, as<LXColorSpace>(b)) || differ("Colorspaces not identical");
    // Reached by the types without a branch above. It has to come before isEqual(), which takes a
    // reference to the other value.
    if (!b) return differ("object for key %{public}@ (%{public}@) is nil.", key, a->isa().name);
    return a->isEqual(*b) || differ("value for key %{public}@ (%{public}@) differs.", key, a->isa().name);
  }
};

}  // namespace

// The classes are compared by the address of their class objects. Inputs that the expected filter
// leaves unset are skipped, so a value that just the rebuilt one has doesn't count. The first
// input that doesn't match ends the check.
bool verifyPrewarmedFilter(const Ref<VLFilter>& expected, const Ref<VLFilter>& rebuilt) {
  if (!expected || !rebuilt || &expected->isa() != &rebuilt->isa()) return false;
  return std::ranges::all_of(expected->inputKeys(), [&](const std::string& key) {
    const auto value = expected->valueForKey(key);
    return !value || Comparison{expected->isa().name, key}.values(value, rebuilt->valueForKey(key));
  });
}
