// Checks an application's model file before OpenCV reads it, because OpenCV trusts such files.
#pragma once
#include <onnx/onnx_pb.h>

#include <cstdint>
#include <functional>
#include <map>
#include <numeric>
#include <span>
#include <string_view>

namespace vision {

inline constexpr double kMostValues = 1 << 26;  // in one input or one tensor of weights

template <class Numbers>
double productOf(const Numbers& sizes) {
  return std::accumulate(sizes.begin(), sizes.end(), 1.0, std::multiplies());
}

// Throws if OpenCV can't run the model, or would run it incorrectly.
onnx::ModelProto checkedModel(std::span<const uint8_t> file);
// Throws if OpenCV would run the model incorrectly because of the shapes of its values. All inputs must have a shape.
void checkShapes(onnx::ModelProto&);
// Since version 13, some operators take numbers such as axes from an input, but OpenCV only knows them as attributes.
// This converts them. Call it last: shapes can't be inferred afterwards.
void nameNumbers(onnx::GraphProto&);

// Throws because the operator can't be run correctly with such an attribute.
[[noreturn]] void refuse(const onnx::NodeProto&, std::string_view name);
// Whether an operator belongs to the ONNX standard. Those were already checked to have their inputs and outputs.
inline bool isStandard(std::string_view domain) { return domain.empty() || domain == "ai.onnx"; }
int64_t operatorVersion(const onnx::ModelProto&);
using Constants = std::map<std::string_view, const onnx::TensorProto*>;  // by name
Constants constantsOf(const onnx::GraphProto&);

}  // namespace vision
