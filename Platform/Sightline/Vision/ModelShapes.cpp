// Checks that need the shapes of values between a model's operators.
#include <onnx/defs/tensor_proto_util.h>
#include <onnx/shape_inference/implementation.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <string>
#include <vector>

#include "Sightline/Vision/ModelFile.h"

namespace vision {
namespace {

using Shape = std::vector<int64_t>;
using Shapes = std::map<std::string, Shape>;  // by the names of the values; shapes that depend on the run are missing

Shapes shapesIn(onnx::ModelProto& model) {
  // Shapes that the file states may be for another input size.
  onnx::GraphProto& graph = *model.mutable_graph();
  const auto stated = graph.output();
  graph.clear_value_info();
  for (auto& output : *graph.mutable_output()) output.clear_type();
  onnx::shape_inference::InferShapes(model, onnx::OpSchemaRegistry::Instance(), {false, 0, true});

  Shapes shapes;
  const auto take = [&](const auto& values) {
    for (const auto& value : values) {
      const auto& sizes = value.type().tensor_type().shape().dim();
      if (!value.type().tensor_type().has_shape() ||
          !std::ranges::all_of(sizes, [](const auto& size) { return size.has_dim_value(); }))
        continue;
      for (const auto& size : sizes) shapes[value.name()].push_back(size.dim_value());
    }
  };
  take(graph.input());
  take(graph.value_info());
  take(graph.output());
  *graph.mutable_output() = stated;
  return shapes;
}

std::string textOf(const onnx::NodeProto& node, std::string_view name, const char* usual) {
  for (const auto& attribute : node.attribute())
    if (attribute.name() == name) return attribute.s();
  return usual;
}

int64_t sizeOf(const onnx::NodeProto& node, std::string_view name, int side) {
  for (const auto& attribute : node.attribute())
    if (attribute.name() == name && side < attribute.ints_size()) return attribute.ints(side);
  return 1;
}

// OpenCV ignores dilation when it computes the padding, and always adds an odd row or column at the end.
void checkPadding(const onnx::NodeProto& node, const Shape& from) {
  const std::string way = textOf(node, "auto_pad", "");
  if (!way.starts_with("SAME")) return;
  if (node.op_type() == "ConvTranspose") refuse(node, "auto_pad");
  for (size_t axis = 2; axis < from.size(); axis++) {
    const int side = static_cast<int>(axis) - 2;
    const int64_t stride = sizeOf(node, "strides", side), dilation = sizeOf(node, "dilations", side),
                  reach = (sizeOf(node, "kernel_shape", side) - 1) * dilation,
                  missing = reach - (from[axis] - 1) % stride;
    if (missing > 0 && (dilation > 1 || (way == "SAME_LOWER" && missing % 2))) refuse(node, "auto_pad");
  }
}

// The source pixel that nearest sampling takes for pixel i.
double nearestPlace(int64_t i, double from, double to, const std::string& way, const std::string& rounding) {
  double place = i * from / to;
  if (way != "asymmetric") place = to < 2 && way == "pytorch_half_pixel" ? 0 : (i + 0.5) * from / to - 0.5;
  if (rounding == "round_prefer_floor") place = std::ceil(place - 0.5);
  if (rounding == "round_prefer_ceil") place = std::floor(place + 0.5);
  return std::clamp(rounding == "ceil" ? std::ceil(place) : std::floor(place), 0.0, from - 1);
}

// OpenCV has only one way to sample the nearest pixel. And it always scales to the output's whole size, which differs
// from the exact scale if that was rounded.
void checkResize(const onnx::NodeProto& node, const Shape& from, const Shape& to, const std::vector<float>& scales,
                 bool isOld) {
  const std::string way = textOf(node, "coordinate_transformation_mode", isOld ? "asymmetric" : "half_pixel"),
                    rounding = textOf(node, "nearest_mode", isOld ? "floor" : "round_prefer_floor");
  const bool isNearest = textOf(node, "mode", "nearest") == "nearest";
  if (isNearest && (way == "align_corners" || way == "tf_crop_and_resize"))
    refuse(node, "coordinate_transformation_mode");
  for (size_t axis = 0; axis < from.size(); axis++) {
    const double scaled = axis < scales.size() ? scales[axis] * from[axis] : to[axis];
    const bool isWhole = std::abs(scaled - to[axis]) < 0.01;
    if ((!isWhole && !isNearest) || to[axis] > kMostValues) refuse(node, "scales");
    for (int64_t i = 0; isNearest && i < to[axis]; i++)
      if (nearestPlace(i, from[axis], isWhole ? to[axis] : scaled, way, rounding) != i * from[axis] / to[axis])
        refuse(node, "nearest_mode");
  }
}

// Before version 13, Softmax normalises over the given axis and all that follow. OpenCV only uses the given one.
void checkSoftmax(const onnx::NodeProto& node, const Shape& shape) {
  int64_t axis = 1;
  for (const auto& attribute : node.attribute())
    if (attribute.name() == "axis") axis = attribute.i();
  if (axis < 0) axis += shape.size();
  for (size_t next = axis + 1; next < shape.size(); next++)
    if (shape[next] != 1) refuse(node, "axis");
}

}  // namespace

void checkShapes(onnx::ModelProto& model) {
  const int64_t version = operatorVersion(model);
  const Shapes shapes = shapesIn(model);
  const Constants constants = constantsOf(model.graph());
  for (const auto& node : model.graph().node()) {
    if (!node.input_size() || !isStandard(node.domain())) continue;
    const auto from = shapes.find(node.input(0)), to = shapes.find(node.output(0));
    if (from == shapes.end() || to == shapes.end()) continue;
    checkPadding(node, from->second);
    if (node.op_type() == "Resize" || node.op_type() == "Upsample") {
      const int input = version < 11 ? 1 : 2;
      const auto scales = constants.find(input < node.input_size() ? node.input(input) : "");
      checkResize(node, from->second, to->second,
                  scales == constants.end() ? std::vector<float>() : onnx::ParseData<float>(scales->second),
                  version < 11);
    }
    if (version < 13 && (node.op_type() == "Softmax" || node.op_type() == "LogSoftmax"))
      checkSoftmax(node, from->second);
  }
}

}  // namespace vision
