// A client's file, which is checked before OpenCV sees it: that trusts what it reads.
#pragma once
#include <onnx/onnx_pb.h>

#include <cstdint>
#include <functional>
#include <map>
#include <numeric>
#include <span>
#include <string_view>

namespace vision {

inline constexpr double kMostValues = 1 << 26;  // of one input or one tensor of weights

template <class Numbers>
double productOf(const Numbers& sizes) {
  return std::accumulate(sizes.begin(), sizes.end(), 1.0, std::multiplies());
}

// Throws for one that OpenCV would run wrongly, or not at all.
onnx::ModelProto checkedModel(std::span<const uint8_t> file);
// The same for what only sizes tell. All inputs of the model have theirs.
void checkShapes(onnx::ModelProto&);
// Since version 13 some operators take their numbers as an input. OpenCV knows them as attributes, and would split into
// equal parts. Afterwards nobody else can tell the shapes.
void nameNumbers(onnx::GraphProto&);

[[noreturn]] void refuse(const onnx::NodeProto&, std::string_view name);  // of what can't be run as it is meant
// Whether operators are the standard's, which have been checked to have their inputs and outputs.
inline bool isStandard(std::string_view domain) { return domain.empty() || domain == "ai.onnx"; }
int64_t operatorVersion(const onnx::ModelProto&);
using Constants = std::map<std::string_view, const onnx::TensorProto*>;  // by their names
Constants constantsOf(const onnx::GraphProto&);

}  // namespace vision
