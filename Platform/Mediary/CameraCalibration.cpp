/*
 * Moves a camera's calibration between the object's vectors and three outer forms: a dictionary, a
 * coder and metadata tags. All reading goes through calibrationWith(), which is given a function
 * that fetches the numbers for a key and applies the same checks whatever the source. Writing
 * walks the vectors and takes each key from the same place in kFields. The accessors pick single
 * numbers, matrices or tables out of the vectors.
 */
#include "Mediary/CameraCalibration.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

#include "Basework/Coder.h"
#include "Codexa/Metadata.h"

BW_CLASS_IMPLEMENT(RQCameraCalibrationData, BWObject)

namespace {

using Calibration = Ref<RQCameraCalibrationData>;
using Values = RQCameraCalibrationData::Values;
using Numbers = std::vector<float>;

constexpr const char* kSpace = "http://ns.velorin.org/calibration/1.0/";
constexpr const char* kPrefix = "VLCalibration";

// These index both kFields and the object's Values, so all three must keep the same order and grow
// together.
enum Field { Intrinsic, Dimensions, Extrinsic, PixelSize, Center, Table, InverseTable };
// Zero is free for this meaning, because an empty vector already stands for a missing value.
constexpr size_t kAnyLength = 0;
constexpr struct {
  const char* key;
  size_t length;
} kFields[] = {
    {kRQCameraCalibrationIntrinsicMatrix, 9},
    {kRQCameraCalibrationIntrinsicMatrixReferenceDimensions, 2},
    {kRQCameraCalibrationExtrinsicMatrix, 12},
    {kRQCameraCalibrationPixelSize, 1},
    {kRQCameraCalibrationLensDistortionCenter, 2},
    {kRQCameraCalibrationLensDistortionLookupTable, kAnyLength},
    {kRQCameraCalibrationInverseLensDistortionLookupTable, kAnyLength},
};

// `read` returns the numbers for a key: none if it is missing, and NaN for values that aren't numbers.
template <class Read>
Calibration calibrationWith(Read read) {
  Values values;
  for (size_t i = 0; i < values.size(); i++) {
    const auto [key, length] = kFields[i];
    values[i] = read(key);
    // A missing value passes here whatever its length should be; the one that is required is
    // checked at the end.
    if (!values[i].empty() && length != kAnyLength && values[i].size() != length) return nullptr;
    // This also catches the NaN by which both versions of numbersOf() report something that isn't
    // a number. One bad value refuses the whole calibration.
    if (!std::ranges::all_of(values[i], [](float v) { return std::isfinite(v); })) return nullptr;
  }
  return values[Intrinsic].empty() ? nullptr : make<RQCameraCalibrationData>(std::move(values));
}

Numbers numbersOf(const Ref<BWObject>& object) {
  const auto number = [](const Ref<BWObject>& o) { return o->isKindOf<BWNumber>() ? o->floatValue() : NAN; };
  Numbers numbers;
  // Data of a broken length, such as 6 bytes, fails this test and ends in the last branch, where
  // it becomes a single NaN and is refused. Empty data gives no numbers and so counts as missing.
  if (const auto data = as<BWData>(object); data && data->length() % sizeof(float) == 0) {
    numbers.resize(data->length() / sizeof(float));
    if (!numbers.empty()) std::memcpy(numbers.data(), data->bytes(), data->length());
  } else if (const auto array = as<BWArray>(object)) {
    for (auto& element : *array) numbers.push_back(number(element));
  } else if (object) {
    // A lone number, as the pixel size is written, becomes a vector of one.
    numbers.push_back(number(object));
  }
  return numbers;
}

// The text has numbers separated by single spaces.
Numbers numbersOf(std::string_view text) {
  Numbers numbers;
  // For "1.5 2", the first round reads three characters and removes four, with the space; the
  // second reads one, and the min keeps it from removing more than is left.
  while (!text.empty()) {
    const size_t end = std::min(text.find(' '), text.size());
    // from_chars leaves the value alone for an empty piece between two spaces and for a number out
    // of range, so NaN remains.
    float value = NAN;
    // Parsing stops at the first character that doesn't fit. A piece like "1.5x" must be refused,
    // not read as 1.5.
    if (std::from_chars(text.data(), text.data() + end, value).ptr != text.data() + end) value = NAN;
    numbers.push_back(value);
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return numbers;
}

float valueAt(const Calibration& c, Field field, size_t index) {
  const Numbers& numbers = c->values()[field];
  return index < numbers.size() ? numbers[index] : 0;
}

template <class Matrix>
Matrix matrixOf(const Calibration& c, Field field) {
  Matrix m{};
  // Runs over 9 or 12 numbers, column by column: index 5 is column 1, row 2. The fourth float of
  // each column isn't reached and keeps the 0 it was initialised with.
  for (size_t i = 0; i < 3 * m.size(); i++) m[i / 3][i % 3] = valueAt(c, field, i);
  return m;
}

Ref<BWData> dataOf(const Numbers& numbers) {
  return numbers.empty() ? nullptr : BWData::withBytes(numbers.data(), numbers.size() * sizeof(float));
}

}  // namespace

bool RQCameraCalibrationData::isEqual(const BWObject& other) const {
  auto* c = bwCast<RQCameraCalibrationData>(&other);
  return c && c->values_ == values_;
}

// All values are written as data objects with floats, which numbersOf() reads as well.
void RQCameraCalibrationData::encodeWithCoder(BWCoder& coder) const {
  for (size_t i = 0; i < values_.size(); i++) coder.encodeObject(dataOf(values_[i]), kFields[i].key);
}

bool RQCameraCalibrationData::initWithCoder(BWCoder& coder) {
  const auto read = calibrationWith([&](const char* key) { return numbersOf(coder.decode<BWData>(key)); });
  values_ = read->values();
  return static_cast<bool>(read);
}

Calibration RQFDepthCameraCalibrationDataInitWithDictionary(const Ref<BWDictionary>& dictionary) {
  return calibrationWith([&](const char* key) { return numbersOf((*dictionary)[key]); });
}

Ref<BWDictionary> RQCameraCalibrationDataDictionary(const Calibration& c) {
  const auto dictionary = make<BWDictionary>();
  // Each form chosen here is one that numbersOf() accepts, so the dictionary can be read back into
  // an equal calibration.
  for (size_t i = 0; i < c->values().size(); i++) {
    const auto [key, length] = kFields[i];
    const Numbers& numbers = c->values()[i];
    // Unknown values get no key at all, which reading takes as missing.
    if (numbers.empty()) continue;
    if (length == kAnyLength) {
      dictionary->set(key, dataOf(numbers));
    } else if (length == 1) {
      dictionary->set(key, numbers[0]);
    } else {
      const auto array = make<BWArray>();
      for (const float v : numbers) array->push_back(v);
      dictionary->set(key, array);
    }
  }
  return dictionary;
}

RQMatrix3x3 RQCameraCalibrationDataIntrinsicMatrix(const Calibration& c) { return matrixOf<RQMatrix3x3>(c, Intrinsic); }
RQMatrix4x3 RQCameraCalibrationDataExtrinsicMatrix(const Calibration& c) { return matrixOf<RQMatrix4x3>(c, Extrinsic); }
float RQCameraCalibrationDataPixelSize(const Calibration& c) { return valueAt(c, PixelSize, 0); }
LXSize RQCameraCalibrationDataIntrinsicMatrixReferenceDimensions(const Calibration& c) {
  return {valueAt(c, Dimensions, 0), valueAt(c, Dimensions, 1)};
}
LXPoint RQCameraCalibrationDataIntrinsicLensDistortionCenter(const Calibration& c) {
  return {valueAt(c, Center, 0), valueAt(c, Center, 1)};
}
Ref<BWData> RQCameraCalibrationDataLensDistortionLookupTable(const Calibration& c) {
  return dataOf(c->values()[Table]);
}
Ref<BWData> RQCameraCalibrationDataInverseLensDistortionLookupTable(const Calibration& c) {
  return dataOf(c->values()[InverseTable]);
}

Ref<LXImageMetadata> RQMetadataWithCalibration(const Ref<LXImageMetadata>& metadata, const Calibration& c) {
  if (!metadata && !c) return nullptr;
  std::vector<std::pair<std::string, std::string>> texts;
  for (size_t i = 0; i < c->values().size(); i++) {
    std::string text;
    // Nine significant digits are enough to restore any float exactly. The single spaces are what
    // numbersOf() splits at.
    for (const float v : c->values()[i]) text += bwFormat("%s%.9g", text.empty() ? "" : " ", v);
    if (!text.empty()) texts.emplace_back(kFields[i].key, text);
  }
  LXImageMetadataTag::Children tags = LXImageMetadataCreateWithValues(kSpace, kPrefix, texts)->tags();
  // Earlier tags of the calibration's namespace are left out, or old values would remain beside
  // the new ones. All other tags follow the new ones in their old order.
  std::ranges::copy_if(metadata->tags(), std::back_inserter(tags), [](auto& tag) { return tag->space() != kSpace; });
  return make<LXImageMetadata>(std::move(tags));
}

Calibration RQCalibrationOfMetadata(const Ref<LXImageMetadata>& metadata) {
  return calibrationWith([&](const char* key) {
    // The tag is looked up by prefix and key, as in "VLCalibration:PixelSize". Its text need only
    // last until numbersOf() returns, since the result holds floats of its own.
    return numbersOf(
        std::string_view(LXImageMetadataCopyTagWithPath(metadata, bwFormat("%s:%s", kPrefix, key))->text()));
  });
}
