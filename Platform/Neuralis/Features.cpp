/*
 * Holds the numbers and pictures that go into models and come out of them. An NQMultiArray has
 * either new memory or that of a pixel buffer, and keeps a reference to the owner of it. Its
 * getRow gives floats whatever the element type and the padding of the rows. NQFeatureProvider
 * stores arrays and buffers by name, and wraps one in an NQFeatureValue when asked for it.
 */
#include "Neuralis/Features.h"

#include <algorithm>
#include <numeric>

#include "Basework/Data.h"
#include "Pixway/Half.h"

BW_CLASS_IMPLEMENT(NQMultiArray, BWObject)
BW_CLASS_IMPLEMENT(NQFeatureValue, BWObject)
BW_CLASS_IMPLEMENT(NQFeatureProvider, BWObject)

// The number of elements, or 0 if no memory could hold so many.
static size_t elementsOf(const NQMultiArray::Shape& shape) {
  // Multiplied as doubles, because integers could wrap around: 2^32 by 2^32 + 1 would seem to have
  // just 2^32 elements. Below 2^48 a double is exact.
  const double count = std::accumulate(shape.begin(), shape.end(), 1.0, std::multiplies());
  return !shape.empty() && count < 0x1p48 ? static_cast<size_t>(count) : 0;
}

NQMultiArray::NQMultiArray(const Shape& shape, NQMultiArrayDataType type, size_t rowStride, Ref<BWObject> owner,
                           void* data)
    : dataType_(type),
      shape_(shape),
      strides_(shape.size(), 1),
      rowStride_(rowStride),
      owner_(std::move(owner)),
      data_(data) {
  // The last axis keeps stride 1, and only the step between rows can include padding. Shape {3, 4,
  // 5} with a rowStride of 8 gets strides {32, 8, 1}. The shape must have an axis, as the loop
  // starts from size() - 1.
  for (size_t axis = shape.size() - 1, stride = rowStride; axis--; stride *= shape[axis]) strides_[axis] = stride;
}

Ref<NQMultiArray> NQMultiArray::withShape(const Shape& shape, NQMultiArrayDataType type) {
  const bool known =
      type == NQMultiArrayDataTypeFloat16 || type == NQMultiArrayDataTypeFloat32 || type == NQMultiArrayDataTypeDouble;
  // The type has to be known, since the size in bytes is computed from it and getRow reads
  // whatever is neither half nor float as doubles.
  if (!known || !elementsOf(shape)) return nullptr;
  uint8_t* bytes = nullptr;
  // The low byte of a type is its number of bits.
  const auto memory = BWData::withLength(elementsOf(shape) * (type & 0xff) / 8, &bytes);
  return memory ? Ref<NQMultiArray>::adopt(new NQMultiArray(shape, type, shape.back(), memory, bytes)) : nullptr;
}

Ref<NQMultiArray> NQMultiArray::withPixelBuffer(const Ref<DQPixelBuffer>& buffer, const Shape& shape) {
  const Ref<Plexa>& surface = buffer->plexa();
  const uint32_t format = PlexaGetPixelFormat(surface);
  // The axes before the last are stacked in the buffer's height: shape {1, 3, 256, 256} needs a
  // buffer 256 wide and 768 high.
  if ((format != 'L00h' && format != '1C0h') || elementsOf(shape) != PlexaGetWidth(surface) * PlexaGetHeight(surface) ||
      shape.back() != PlexaGetWidth(surface))
    return nullptr;
  return Ref<NQMultiArray>::adopt(new NQMultiArray(shape, NQMultiArrayDataTypeFloat16, PlexaGetBytesPerRow(surface) / 2,
                                                   buffer, PlexaGetBaseAddress(surface)));
}

size_t NQMultiArray::rowCount() const { return rowLength() ? elementsOf(shape_) / rowLength() : 0; }

// The caller provides room for rowLength() floats and a row below rowCount(); neither is checked.
// Doubles lose precision here.
void NQMultiArray::getRow(size_t row, float* values) const {
  const size_t first = row * rowStride_;
  if (dataType_ == NQMultiArrayDataTypeFloat16)
    PixwayFloatsFromHalves(static_cast<const uint16_t*>(data_) + first, values, rowLength());
  else if (dataType_ == NQMultiArrayDataTypeFloat32)
    std::copy_n(static_cast<const float*>(data_) + first, rowLength(), values);
  else
    std::copy_n(static_cast<const double*>(data_) + first, rowLength(), values);
}

Ref<NQFeatureValue> NQFeatureValue::featureValueWithMultiArray(const Ref<NQMultiArray>& array) {
  const auto value = make<NQFeatureValue>();
  value->array_ = array;
  return array ? value : nullptr;
}

Ref<NQFeatureValue> NQFeatureValue::featureValueWithPixelBuffer(const Ref<DQPixelBuffer>& pixels) {
  const auto value = make<NQFeatureValue>();
  value->pixels_ = pixels;
  return pixels ? value : nullptr;
}

// A name that is added again gets the new object.
void NQFeatureProvider::addObject(const Ref<BWObject>& object, std::string_view name) {
  if (!isNil()) contents_.insert_or_assign(std::string(name), object);
}

Ref<NQFeatureValue> NQFeatureProvider::featureValueForName(std::string_view name) const {
  const auto found = contents_.find(name);
  if (found == contents_.end()) return nullptr;
  if (const auto array = as<NQMultiArray>(found->second)) return NQFeatureValue::featureValueWithMultiArray(array);
  return NQFeatureValue::featureValueWithPixelBuffer(as<DQPixelBuffer>(found->second));
}
