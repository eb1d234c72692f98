// Models from clients' files, which are checked before OpenCV sees them: it trusts what it reads.
#include <onnx/checker.h>

#include <array>
#include <cstring>
#include <map>
#include <numeric>
#include <optional>

#include "Sightline/Vision/Engines.h"
#include "Sightline/Vision/MemoryBudget.h"
#include "Sightline/Vision/Network.h"
#include "Sightline/Vision/OpenCVUse.h"

namespace vision {
namespace {

constexpr double kMostValues = 1 << 26;  // of one input or one tensor of weights

template <class Numbers>
double productOf(const Numbers& sizes) {
  return std::accumulate(sizes.begin(), sizes.end(), 1.0, std::multiplies());
}

// The checker doesn't compare a tensor's shape with the data that it has.
void checkSize(onnx::TensorProto& tensor) {
  using T = onnx::TensorProto;
  const auto stored = [&](size_t bytes, int listed) {
    return tensor.has_raw_data() ? static_cast<double>(tensor.raw_data().size()) / bytes : listed;
  };
  double count = -1;
  switch (tensor.data_type()) {
    case T::FLOAT: count = stored(4, tensor.float_data_size()); break;
    case T::DOUBLE: count = stored(8, tensor.double_data_size()); break;
    case T::INT64: count = stored(8, tensor.int64_data_size()); break;
    case T::INT32: count = stored(4, tensor.int32_data_size()); break;
    case T::FLOAT16: count = stored(2, tensor.int32_data_size()); break;
    case T::INT8:
    case T::UINT8:
    case T::BOOL: count = stored(1, tensor.int32_data_size()); break;
  }
  if (count != productOf(tensor.dims()) ||
      std::ranges::any_of(tensor.dims(), [](int64_t size) { return size < 0 || size > kMostValues; }))
    throw std::runtime_error("The file doesn't hold the values of '" + tensor.name() + "' in a form that can be read.");
}

std::vector<int64_t> wholeNumbers(const onnx::TensorProto& tensor) {
  if (tensor.data_type() == onnx::TensorProto::INT32 && !tensor.has_raw_data())
    return {tensor.int32_data().begin(), tensor.int32_data().end()};
  if (!tensor.has_raw_data()) return {tensor.int64_data().begin(), tensor.int64_data().end()};
  const auto read = [&]<class T>(T) {
    std::vector<T> values(tensor.raw_data().size() / sizeof(T));
    std::memcpy(values.data(), tensor.raw_data().data(), values.size() * sizeof(T));
    return std::vector<int64_t>(values.begin(), values.end());
  };
  return tensor.data_type() == onnx::TensorProto::INT32 ? read(int32_t{}) : read(int64_t{});
}

[[noreturn]] void refuse(const onnx::NodeProto& node, std::string_view name) {
  throw std::runtime_error("The operator " + node.op_type() + " can't be run with such " + std::string(name) + ".");
}

// OpenCV multiplies and divides by these numbers in 32 bits, and makes as many axes or layers.
void checkNumbers(const onnx::NodeProto& node, std::string_view name, const auto& values) {
  constexpr int64_t kMost = 1 << 13;
  constexpr std::string_view kDivisors[] = {"blocksize", "dilations", "group", "kernel_shape", "split", "strides"},
                             kOthers[] = {"axes",         "axis", "copies",  "hidden_size", "output_padding",
                                          "output_shape", "pads", "repeats", "size",        "steps"};
  const bool divides = std::ranges::count(kDivisors, name);
  if (!divides && !std::ranges::count(kOthers, name)) return;
  if (std::ranges::any_of(values, [&](int64_t value) { return value < (divides ? 1 : -kMost) || value > kMost; }))
    refuse(node, name);
}

using Numbers = std::map<std::string_view, std::vector<double>>;  // by their names

// OpenCV would run these, but not as they are meant: it wouldn't heed the numbers, or write beside its memory.
void checkMeaning(const onnx::NodeProto& node, const Numbers& numbers) {
  const auto has = [&](std::string_view name, auto isSuch) {
    const auto found = numbers.find(name);
    return found != numbers.end() && std::ranges::any_of(found->second, isSuch);
  };
  constexpr struct {
    std::string_view type, name;
    double only;
  } kTaken[] = {{"CumSum", "axis", -1}, {"CumSum", "exclusive", 0}, {"Gemm", "alpha", 1}, {"MaxPool", "dilations", 1}};
  for (const auto& [type, name, only] : kTaken)
    if (type == node.op_type() && has(name, [&](double value) { return value != only; })) refuse(node, name);
  if (node.op_type() == "CumSum" && !numbers.contains("axis")) refuse(node, "axis");
  const auto isNotOne = [](double value) { return value != 1; };
  if (node.op_type() == "Gemm" && node.input_size() > 2 && has("beta", isNotOne)) refuse(node, "beta");
  const auto countsFromEnd = [](double axis) { return axis < 0; };
  if (node.op_type() == "Gather" && has("axis", countsFromEnd)) refuse(node, "axis");
  if (node.op_type() == "Slice" && has("axes", countsFromEnd) && has("steps", isNotOne)) refuse(node, "axes");
}

void checkNumbers(const onnx::GraphProto& graph) {
  // Newer versions of the operators take some of these numbers as inputs.
  constexpr struct {
    std::string_view type;
    int input;
    const char* name;
  } kInputs[] = {{"CumSum", 1, "axis"},    {"Expand", 1, "copies"}, {"Pad", 1, "pads"},
                 {"ReduceSum", 1, "axes"}, {"Slice", 3, "axes"},    {"Slice", 4, "steps"},
                 {"Squeeze", 1, "axes"},   {"Tile", 1, "repeats"},  {"Unsqueeze", 1, "axes"}};
  std::map<std::string_view, const onnx::TensorProto*> constants;
  for (const auto& weights : graph.initializer()) constants[weights.name()] = &weights;
  for (const auto& node : graph.node()) {
    Numbers numbers;
    const auto take = [&](std::string_view name, const auto& values) {
      checkNumbers(node, name, values);
      numbers[name].assign(values.begin(), values.end());
    };
    for (const auto& attribute : node.attribute()) {
      if (attribute.has_i()) take(attribute.name(), std::array{attribute.i()});
      if (attribute.has_f()) numbers[attribute.name()] = {attribute.f()};
      if (attribute.ints_size()) take(attribute.name(), attribute.ints());
      if (attribute.has_t() && node.output_size()) constants[node.output(0)] = &attribute.t();
    }
    for (const auto& [type, input, name] : kInputs)
      if (type == node.op_type() && input < node.input_size())
        if (const auto found = constants.find(node.input(input)); found != constants.end())
          take(name, wholeNumbers(*found->second));
    checkMeaning(node, numbers);
    // It would multiply by the inverse of each.
    if (node.op_type() == "Div" && !constants.contains(node.input(1)))
      if (const auto found = constants.find(node.input(0)); found != constants.end())
        if (found->second->data_type() == onnx::TensorProto::FLOAT && productOf(found->second->dims()) > 1)
          refuse(node, "dividends");
  }
}

// Where a file names no axis, OpenCV takes the second; since version 13 of the operators the last one is meant.
void nameAxes(onnx::ModelProto& model) {
  const bool isLast = std::ranges::any_of(model.opset_import(), [](const auto& set) {
    return (set.domain().empty() || set.domain() == "ai.onnx") && set.version() >= 13;
  });
  if (!isLast) return;
  for (auto& node : *model.mutable_graph()->mutable_node()) {
    if ((node.op_type() != "Softmax" && node.op_type() != "LogSoftmax") || node.attribute_size()) continue;
    onnx::AttributeProto& axis = *node.add_attribute();
    axis.set_name("axis");
    axis.set_type(onnx::AttributeProto::INT);
    axis.set_i(-1);
  }
}

// Whether averages count the zeros beyond the edge, OpenCV tells by the program that wrote the file.
void nameProducer(onnx::ModelProto& model) {
  std::optional<bool> counts;
  for (const auto& node : model.graph().node()) {
    if (node.op_type() != "AveragePool") continue;
    bool isPadded = false, countsPads = false;
    for (const auto& attribute : node.attribute()) {
      if (attribute.name() == "pads") isPadded = std::ranges::any_of(attribute.ints(), std::identity());
      if (attribute.name() == "count_include_pad") countsPads = attribute.i();
    }
    if (!isPadded) continue;
    if (counts.value_or(countsPads) != countsPads) refuse(node, "count_include_pad");
    counts = countsPads;
  }
  if (counts) model.set_producer_name(*counts ? "pytorch" : "");
}

onnx::ModelProto checked(std::span<const uint8_t> file) {
  onnx::ModelProto model;
  if (file.size() > INT_MAX || !model.ParseFromArray(file.data(), static_cast<int>(file.size())) || !model.has_graph())
    throw std::runtime_error("The file is no ONNX model.");
  forEachTensor(*model.mutable_graph(), checkSize);
  // Exporters state their newest version whatever they use of it.
  model.set_ir_version(std::min<int64_t>(model.ir_version(), onnx::IR_VERSION));
  onnx::checker::check_model(model);
  checkNumbers(model.graph());
  nameAxes(model);
  nameProducer(model);
  return model;
}

ModelFeature featureOf(const onnx::ValueInfoProto& value) {
  if (!value.type().has_tensor_type()) throw std::runtime_error("'" + value.name() + "' is no tensor.");
  ModelFeature feature{.name = value.name(), .isImage = value.type().denotation() == "IMAGE"};
  for (const auto& size : value.type().tensor_type().shape().dim())
    feature.shape.push_back(static_cast<int>(std::clamp<int64_t>(size.dim_value(), 0, INT_MAX)));  // 0 if free
  return feature;
}

// OpenCV takes three dimensions for a picture with channels side by side, so they are fed as four.
std::vector<int> fedShape(std::vector<int> shape) {
  if (shape.size() == 3) shape.insert(shape.begin(), 1);
  return shape;
}

// The model's operators count axes as its author did.
void restoreShape(onnx::GraphProto& graph, const ModelFeature& input) {
  const std::string restored = input.name + " as it was fed", shape = "the shape of " + input.name;
  for (auto& node : *graph.mutable_node())
    for (auto& name : *node.mutable_input())
      if (name == input.name) name = restored;
  onnx::TensorProto& sizes = *graph.add_initializer();
  sizes.set_name(shape);
  sizes.set_data_type(onnx::TensorProto::INT64);
  sizes.add_dims(static_cast<int64_t>(input.shape.size()));
  for (const int size : input.shape) sizes.add_int64_data(size);
  onnx::NodeProto& node = *graph.add_node();
  node.set_op_type("Reshape");
  node.add_input(input.name);
  node.add_input(shape);
  node.add_output(restored);
  std::rotate(graph.mutable_node()->pointer_begin(), graph.mutable_node()->pointer_end() - 1,
              graph.mutable_node()->pointer_end());
}

// Gives the free sizes of an input their values, also in the model.
ModelFeature settled(onnx::ValueInfoProto& value, int freeSide) {
  ModelFeature input = featureOf(value);
  const size_t rank = input.shape.size();
  for (size_t i = 0; i < rank; i++)
    if (!input.shape[i]) input.shape[i] = i > 0 && i + 2 >= rank ? freeSide : 1;
  if (!rank || productOf(input.shape) > kMostValues)
    throw std::runtime_error("The input '" + input.name + "' has no size that can be fed.");
  auto& shape = *value.mutable_type()->mutable_tensor_type()->mutable_shape();
  shape.clear_dim();
  for (const int size : fedShape(input.shape)) shape.add_dim()->set_dim_value(size);
  return input;
}

// Files often leave the sizes of outputs free, or state those that the model was trained with.
std::vector<int> shapeOf(const cv::Mat& output, const std::vector<int>& stated) {
  if (productOf(stated) == static_cast<double>(output.total())) return stated;
  std::vector<int> shape(output.size.p, output.size.p + output.dims);
  while (shape.size() > std::max<size_t>(stated.size(), 2) && shape[0] == 1) shape.erase(shape.begin());
  return shape;
}

class ClientModel final : public Model {
 public:
  ClientModel(onnx::ModelProto model, int freeSide) {
    onnx::GraphProto& graph = *model.mutable_graph();
    for (auto& input : *graph.mutable_input())
      if (!isWeights(graph, input.name())) inputs.push_back(settled(input, freeSide));
    for (const auto& output : graph.output()) outputs.push_back(featureOf(output));
    for (const auto& entry : model.metadata_props()) metadata.emplace_back(entry.key(), entry.value());
    if (inputs.empty() || outputs.empty()) throw std::runtime_error("The model needs an input and an output.");
    for (const ModelFeature& input : inputs)
      if (fedShape(input.shape) != input.shape) restoreShape(graph, input);
    network_.emplace(std::move(model));

    std::vector<cv::Mat> zeros;
    for (const ModelFeature& input : inputs) zeros.emplace_back(fedShape(input.shape), CV_32F, cv::Scalar(0));
    // Enough for 64 channels of a picture that becomes four times as wide and high, some times over.
    constexpr size_t kMostOfInputs = 2048;
    size_t bytes = kLeastBudget;
    for (const cv::Mat& input : zeros) bytes += kMostOfInputs * input.total() * input.elemSize();
    const MemoryBudget budget(bytes);
    const std::vector<cv::Mat> trial = network_->run(zeros);
    for (size_t i = 0; i < outputs.size(); i++) outputs[i].shape = shapeOf(trial.at(i), outputs[i].shape);
  }

  Values run(const Values& values) const override {
    const OpenCVUse use;
    std::vector<cv::Mat> fed;
    for (size_t i = 0; i < inputs.size(); i++)
      fed.emplace_back(fedShape(inputs[i].shape), CV_32F, const_cast<float*>(values[i].data()));
    Values results;
    for (cv::Mat& output : network_->run(fed)) {
      if (productOf(outputs[results.size()].shape) != static_cast<double>(output.total()))
        throw std::runtime_error("The size of an output depends on the values of the inputs.");
      output.convertTo(output, CV_32F);
      results.emplace_back(output.ptr<float>(), output.ptr<float>() + output.total());
    }
    return results;
  }

 private:
  std::optional<Network> network_;
};

}  // namespace

std::unique_ptr<const Model> loadModel(std::span<const uint8_t> file, int freeSide) {
  return std::make_unique<ClientModel>(checked(file), freeSide);
}

}  // namespace vision
