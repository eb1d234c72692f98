// Features, which are the inputs and outputs of models: arrays of numbers, and pictures.
#pragma once
#include <map>
#include <vector>

#include "Dequel/PixelBuffer.h"

enum NQFeatureType : int64_t { NQFeatureTypeInvalid = 0, NQFeatureTypeImage = 4, NQFeatureTypeMultiArray = 5 };

enum NQMultiArrayDataType : int64_t {
  NQMultiArrayDataTypeFloat16 = 0x10010,
  NQMultiArrayDataTypeFloat32 = 0x10020,
  NQMultiArrayDataTypeDouble = 0x10040,
};

// An array of numbers with any number of axes.
class NQMultiArray final : public BWObject {
  BW_CLASS(NQMultiArray)
  using Shape = std::vector<size_t>;
  NQMultiArray() = default;
  // Filled with zeros. Returns nil if the shape has no elements, or too many.
  static Ref<NQMultiArray> withShape(const Shape&, NQMultiArrayDataType);
  // Uses the memory of a buffer with one channel of half floats. The buffer's rows are the last axis. Returns nil if
  // the buffer has another format or doesn't fit the shape.
  static Ref<NQMultiArray> withPixelBuffer(const Ref<DQPixelBuffer>&, const Shape&);

  NQMultiArrayDataType dataType() const { return dataType_; }
  const Shape& shape() const { return shape_; }
  const Shape& strides() const { return strides_; }  // in elements
  void* dataPointer() const { return data_; }

  // A row has the elements along the last axis. Rows are numbered along the other axes, of which the first
  // changes slowest.
  size_t rowLength() const { return shape_.empty() ? 0 : shape_.back(); }
  size_t rowCount() const;
  void getRow(size_t row, float* values) const;

 private:
  NQMultiArray(const Shape&, NQMultiArrayDataType, size_t rowStride, Ref<BWObject> owner, void* data);
  NQMultiArrayDataType dataType_ = NQMultiArrayDataTypeDouble;
  Shape shape_, strides_;
  size_t rowStride_ = 0;
  Ref<BWObject> owner_;
  void* data_ = nullptr;
};

class NQFeatureValue final : public BWObject {
  BW_CLASS(NQFeatureValue)
  NQFeatureValue() = default;
  // These functions return nil for nil.
  static Ref<NQFeatureValue> featureValueWithMultiArray(const Ref<NQMultiArray>&);
  static Ref<NQFeatureValue> featureValueWithPixelBuffer(const Ref<DQPixelBuffer>&);
  NQFeatureType type() const {
    return array_ ? NQFeatureTypeMultiArray : pixels_ ? NQFeatureTypeImage : NQFeatureTypeInvalid;
  }
  const Ref<NQMultiArray>& multiArrayValue() const { return array_; }
  const Ref<DQPixelBuffer>& imageBufferValue() const { return pixels_; }

 private:
  Ref<NQMultiArray> array_;
  Ref<DQPixelBuffer> pixels_;
};

// The inputs or outputs of a prediction: multi-arrays and pixel buffers by name.
class NQFeatureProvider final : public BWObject {
  BW_CLASS(NQFeatureProvider)
  NQFeatureProvider() = default;
  void addObject(const Ref<BWObject>&, std::string_view name);
  // Nil for unknown names and objects of other classes.
  Ref<NQFeatureValue> featureValueForName(std::string_view) const;

 private:
  std::map<std::string, Ref<BWObject>, std::less<>> contents_;
};
