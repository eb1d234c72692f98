/*
 * Parses a model, refuses by exception what OpenCV can't run correctly, and rewrites what it would
 * misread. The order in checkedModel() matters: tensor sizes come first because later steps read
 * the tensors' data, then ONNX's own checker, then the numbers of each operator, and last the
 * changes to the model. Attributes and constant inputs are gathered under common names, so that
 * one set of rules covers both forms. nameNumbers() stands apart, since the caller must infer
 * shapes before it.
 */
#include "Sightline/Vision/ModelFile.h"

#include <onnx/checker.h>

#include <algorithm>
#include <array>
#include <climits>
#include <cstring>
#include <map>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "Sightline/Vision/Network.h"

namespace vision {
namespace {

// The ONNX checker doesn't compare a tensor's shape with the size of its data.
void checkSize(onnx::TensorProto& tensor) {
  using T = onnx::TensorProto;
  // The number of values the tensor holds. Raw data may give a fraction, which equals no product
  // of sizes: 10 bytes of FLOAT are 2.5 values.
  const auto stored = [&](size_t bytes, int listed) {
    return tensor.has_raw_data() ? static_cast<double>(tensor.raw_data().size()) / bytes : listed;
  };
  // Stays -1 for types that aren't listed, which refuses them: a product of -1 needs a negative
  // size, and those are refused below.
  double count = -1;
  switch (tensor.data_type()) {
    case T::FLOAT: count = stored(4, tensor.float_data_size()); break;
    case T::DOUBLE: count = stored(8, tensor.double_data_size()); break;
    case T::INT64: count = stored(8, tensor.int64_data_size()); break;
    case T::INT32: count = stored(4, tensor.int32_data_size()); break;
    // Outside raw data, ONNX keeps each 16-bit or 8-bit value in an int32 entry of its own, so the
    // entries are counted and not their bytes.
    case T::FLOAT16: count = stored(2, tensor.int32_data_size()); break;
    case T::INT8:
    case T::UINT8:
    case T::BOOL: count = stored(1, tensor.int32_data_size()); break;
  }
  // Sizes are also tested one by one, because two negative ones have a positive product: -2 by -3
  // would match 6 values. Without any sizes the product is 1, which is right for a scalar.
  if (count != productOf(tensor.dims()) ||
      std::ranges::any_of(tensor.dims(), [](int64_t size) { return size < 0 || size > kMostValues; }))
    throw std::runtime_error("The file doesn't hold the values of '" + tensor.name() + "' in a form that can be read.");
}

std::vector<int64_t> wholeNumbers(const onnx::TensorProto& tensor) {
  if (tensor.data_type() == onnx::TensorProto::INT32 && !tensor.has_raw_data())
    return {tensor.int32_data().begin(), tensor.int32_data().end()};
  if (!tensor.has_raw_data()) return {tensor.int64_data().begin(), tensor.int64_data().end()};
  // Copied with memcpy because the bytes in a string needn't be aligned for T.
  const auto read = [&]<class T>(T) {
    std::vector<T> values(tensor.raw_data().size() / sizeof(T));
    std::memcpy(values.data(), tensor.raw_data().data(), values.size() * sizeof(T));
    return std::vector<int64_t>(values.begin(), values.end());
  };
  return tensor.data_type() == onnx::TensorProto::INT32 ? read(int32_t{}) : read(int64_t{});
}

// Refuses attributes with too large numbers, and divisors below 1. OpenCV calculates with them in 32 bits, and creates
// as many axes or layers.
void checkNumbers(const onnx::NodeProto& node, std::string_view name, const auto& values) {
  // Divisors must be from 1 to 8192, the others from -8192 to 8192. So a stride of 0 is refused,
  // while an axis of -1 passes. Names in neither list aren't limited here.
  constexpr int64_t kMost = 1 << 13;
  constexpr std::string_view kDivisors[] = {"blocksize", "dilations", "group", "kernel_shape", "split", "strides"},
                             kOthers[] = {"axes",         "axis", "copies",  "hidden_size", "output_padding",
                                          "output_shape", "pads", "repeats", "size",        "steps"};
  const bool divides = std::ranges::count(kDivisors, name);
  if (!divides && !std::ranges::count(kOthers, name)) return;
  if (std::ranges::any_of(values, [&](int64_t value) { return value < (divides ? 1 : -kMost) || value > kMost; }))
    refuse(node, name);
}

using Numbers = std::map<std::string_view, std::vector<double>>;  // by name

// Refuses operators that OpenCV runs incorrectly: it ignores some attributes, and for others writes outside its memory.
void checkMeaning(const onnx::NodeProto& node, const Numbers& numbers) {
  // True if at least one value of that name matches. A number the model doesn't state, or only
  // computes at run time, never matches.
  const auto has = [&](std::string_view name, auto isSuch) {
    const auto found = numbers.find(name);
    return found != numbers.end() && std::ranges::any_of(found->second, isSuch);
  };
  // The one value that is accepted for each number. MaxPool with dilations of 1, 1 passes, with 2,
  // 1 it is refused.
  constexpr struct {
    std::string_view type, name;
    double only;
  } kTaken[] = {{"CumSum", "axis", -1},
                {"CumSum", "exclusive", 0},
                {"Gemm", "alpha", 1},
                {"MaxPool", "dilations", 1},
                {"ReduceSum", "noop_with_empty_axes", 0}};
  for (const auto& [type, name, only] : kTaken)
    if (type == node.op_type() && has(name, [&](double value) { return value != only; })) refuse(node, name);
  // The table above lets a missing number pass. A missing axis means here that it isn't a
  // constant, so its value can't be checked.
  if (node.op_type() == "CumSum" && !numbers.contains("axis")) refuse(node, "axis");
  const auto isNotOne = [](double value) { return value != 1; };
  // Beta only scales the third input, so it has no effect without one.
  if (node.op_type() == "Gemm" && node.input_size() > 2 && has("beta", isNotOne)) refuse(node, "beta");
  const auto countsFromEnd = [](double axis) { return axis < 0; };
  if (node.op_type() == "Gather" && has("axis", countsFromEnd)) refuse(node, "axis");
  // Either alone is accepted: axes from the end with steps of 1, or other steps with axes from the
  // start.
  if (node.op_type() == "Slice" && has("axes", countsFromEnd) && has("steps", isNotOne)) refuse(node, "axes");
}

// Collects the numbers of each node by name, limits their range, and then checks what they mean
// together.
void checkNumbers(const onnx::GraphProto& graph) {
  // Numbers that operators take from an input. Older versions of most take them from an attribute of that name.
  constexpr struct {
    // Inputs count from 0. The name selects the range in the other checkNumbers(): the shape for
    // Expand is entered as "copies" to be limited like the rest.
    std::string_view type;
    int input;
    const char* name;
  } kInputs[] = {{"CumSum", 1, "axis"},  {"Expand", 1, "copies"}, {"Pad", 1, "pads"},    {"ReduceSum", 1, "axes"},
                 {"Split", 1, "split"},  {"Slice", 3, "axes"},    {"Slice", 4, "steps"}, {"Squeeze", 1, "axes"},
                 {"Tile", 1, "repeats"}, {"Unsqueeze", 1, "axes"}};
  const Constants constants = constantsOf(graph);
  for (const auto& node : graph.node()) {
    Numbers numbers;
    const auto take = [&](std::string_view name, const auto& values) {
      checkNumbers(node, name, values);
      numbers[name].assign(values.begin(), values.end());
    };
    for (const auto& attribute : node.attribute()) {
      if (attribute.has_i()) take(attribute.name(), std::array{attribute.i()});
      // Floats such as alpha and beta have no range to keep. They are stored for checkMeaning()
      // only.
      if (attribute.has_f()) numbers[attribute.name()] = {attribute.f()};
      if (attribute.ints_size()) take(attribute.name(), attribute.ints());
    }
    // An input that is computed at run time isn't among the constants and is skipped.
    for (const auto& [type, input, name] : kInputs)
      if (type == node.op_type() && input < node.input_size())
        if (const auto found = constants.find(node.input(input)); found != constants.end())
          take(name, wholeNumbers(*found->second));
    // Must wait for both loops, since some rules combine numbers, such as the axes and steps of
    // Slice.
    checkMeaning(node, numbers);
    // Instead of dividing a constant by the values, OpenCV would multiply them by its reciprocal.
    if (node.op_type() == "Div" && isStandard(node.domain()) && !constants.contains(node.input(1)))
      if (const auto found = constants.find(node.input(0)); found != constants.end())
        if (found->second->data_type() == onnx::TensorProto::FLOAT && productOf(found->second->dims()) > 1)
          refuse(node, "dividends");
  }
}

// If there is no axis attribute, OpenCV uses the second axis. Since version 13 the default is the last one.
void nameAxes(onnx::ModelProto& model) {
  if (operatorVersion(model) < 13) return;
  for (auto& node : *model.mutable_graph()->mutable_node()) {
    // Axis is the only attribute ONNX defines for these two, so a node with an attribute already
    // states it.
    if ((node.op_type() != "Softmax" && node.op_type() != "LogSoftmax") || node.attribute_size()) continue;
    onnx::AttributeProto& axis = *node.add_attribute();
    axis.set_name("axis");
    axis.set_type(onnx::AttributeProto::INT);
    axis.set_i(-1);
  }
}

// OpenCV doesn't read count_include_pad. It decides by the program that wrote the file whether averages
// include the padding.
void nameProducer(onnx::ModelProto& model) {
  // Empty until a padded AveragePool is found. The producer's name holds for the whole model, so
  // all padded ones must agree: a 1 followed by a 0 is refused.
  std::optional<bool> counts;
  for (const auto& node : model.graph().node()) {
    if (node.op_type() != "AveragePool") continue;
    bool isPadded = false, countsPads = false;
    for (const auto& attribute : node.attribute()) {
      if (attribute.name() == "pads") isPadded = std::ranges::any_of(attribute.ints(), std::identity());
      if (attribute.name() == "count_include_pad") countsPads = attribute.i();
    }
    // Without padding both kinds of average are the same, so this node has no say.
    if (!isPadded) continue;
    if (counts.value_or(countsPads) != countsPads) refuse(node, "count_include_pad");
    counts = countsPads;
  }
  // If no node is padded, the name in the file stays.
  if (counts) model.set_producer_name(*counts ? "pytorch" : "");
}

}  // namespace

void refuse(const onnx::NodeProto& node, std::string_view name) {
  throw std::runtime_error("The operator " + node.op_type() + " can't be run with such " + std::string(name) + ".");
}

// Copies nothing: the keys and pointers refer to the graph, and are valid only as long as it
// exists and these names and tensors stay unchanged.
Constants constantsOf(const onnx::GraphProto& graph) {
  Constants constants;
  for (const auto& weights : graph.initializer()) constants[weights.name()] = &weights;
  for (const auto& node : graph.node())
    for (const auto& attribute : node.attribute())
      if (attribute.has_t() && node.output_size()) constants[node.output(0)] = &attribute.t();
  return constants;
}

// Returns 0 if the model imports no standard operators, which counts as older than any version.
int64_t operatorVersion(const onnx::ModelProto& model) {
  int64_t version = 0;
  for (const auto& set : model.opset_import())
    if (isStandard(set.domain())) version = set.version();
  return version;
}

void nameNumbers(onnx::GraphProto& graph) {
  constexpr std::pair<std::string_view, const char*> kNames[] = {
      {"ReduceSum", "axes"}, {"Split", "split"}, {"Squeeze", "axes"}};
  // Stays valid during the loop, which adds attributes and drops inputs but changes no
  // initializer, output or existing tensor.
  const Constants constants = constantsOf(graph);
  for (auto& node : *graph.mutable_node())
    for (const auto& [type, name] : kNames) {
      // Nodes that already have the attribute form, or rely on the default, have no second input
      // and stay as they are.
      if (type != node.op_type() || node.input_size() < 2 || node.input(1).empty()) continue;
      const auto found = constants.find(node.input(1));
      // An attribute can't hold a value that is only known at run time, so what checkNumbers()
      // skipped is refused here.
      if (found == constants.end()) refuse(node, name);
      onnx::AttributeProto& numbers = *node.add_attribute();
      numbers.set_name(name);
      numbers.set_type(onnx::AttributeProto::INTS);
      for (const int64_t value : wholeNumbers(*found->second)) numbers.add_ints(value);
      // These operators have at most two inputs, so the last is the one just converted.
      node.mutable_input()->RemoveLast();
    }
}

onnx::ModelProto checkedModel(std::span<const uint8_t> file) {
  onnx::ModelProto model;
  // The parser takes the length as an int, so the size is tested before the conversion. An empty
  // file parses without error, but has no graph.
  if (file.size() > INT_MAX || !model.ParseFromArray(file.data(), static_cast<int>(file.size())) || !model.has_graph())
    throw std::runtime_error("The file is no ONNX model.");
  forEachTensor(*model.mutable_graph(), checkSize);
  // Exporters state their newest version, even if they don't use anything of it.
  model.set_ir_version(std::min<int64_t>(model.ir_version(), onnx::IR_VERSION));
  // Comes after the version is lowered, because the checker refuses versions newer than its own.
  // It must precede checkNumbers(), which reads the second input of Div without counting the
  // inputs.
  onnx::checker::check_model(model);
  checkNumbers(model.graph());
  nameAxes(model);
  nameProducer(model);
  return model;
}

}  // namespace vision
