// A client's file, which is checked before OpenCV sees it: that trusts what it reads.
#pragma once
#include <onnx/onnx_pb.h>

#include <cstdint>
#include <functional>
#include <numeric>
#include <span>

namespace vision {

inline constexpr double kMostValues = 1 << 26;  // of one input or one tensor of weights

template <class Numbers>
double productOf(const Numbers& sizes) {
  return std::accumulate(sizes.begin(), sizes.end(), 1.0, std::multiplies());
}

// Throws for one that OpenCV would run wrongly, or not at all.
onnx::ModelProto checkedModel(std::span<const uint8_t> file);

}  // namespace vision
