/*
 * Makes an ONNX model readable for OpenCV and runs it for several threads at once. The constructor
 * rewrites the model: it widens half-precision tensors, turns the bounds of Clip into attributes,
 * notes the names of inputs and outputs, and keeps the result as bytes. A run takes an instance
 * from idle_, or reads a new one from those bytes, and puts it back afterwards. The lock covers
 * only idle_, since nothing else changes after construction.
 */
#include "Sightline/Vision/Network.h"

#include <fcntl.h>
#include <google/protobuf/io/zero_copy_stream_impl.h>
#include <onnx/onnx_pb.h>

#include <cstring>
#include <optional>
#include <stdexcept>

#include "Basework/Process/Module.h"
#include "Sightline/Vision/MemoryBudget.h"

namespace vision {

// Models are stored with half-precision weights, which OpenCV doesn't support.
static void widen(onnx::TensorProto& tensor) {
  if (tensor.data_type() != onnx::TensorProto::FLOAT16 || !tensor.has_raw_data()) return;
  std::string& halves = *tensor.mutable_raw_data();
  const int count = static_cast<int>(halves.size() / 2);
  std::string floats(count * sizeof(float), 0);
  // The target already has the right size and type, so convertTo writes into the string instead of
  // allocating memory.
  cv::Mat(1, count, CV_16F, halves.data()).convertTo(cv::Mat(1, count, CV_32F, floats.data()), CV_32F);
  tensor.set_raw_data(std::move(floats));
  tensor.set_data_type(onnx::TensorProto::FLOAT);
}

void forEachTensor(onnx::GraphProto& graph, void (*f)(onnx::TensorProto&)) {
  for (auto& weights : *graph.mutable_initializer()) f(weights);
  for (auto& node : *graph.mutable_node())
    for (auto& attribute : *node.mutable_attribute())
      if (attribute.has_t()) f(*attribute.mutable_t());
}

bool isWeights(const onnx::GraphProto& graph, const std::string& input) {
  return std::ranges::any_of(graph.initializer(), [&](const auto& weights) { return weights.name() == input; });
}

// A scalar may be stored as a typed float or as four raw bytes, so both forms are tried. For an
// unknown name, the empty default tensor matches neither, which gives nullopt.
static std::optional<float> constantNamed(const onnx::GraphProto& graph, const std::string& name) {
  const onnx::TensorProto* tensor = &onnx::TensorProto::default_instance();
  for (const auto& weights : graph.initializer())
    if (weights.name() == name) tensor = &weights;
  for (const auto& node : graph.node())
    if (node.op_type() == "Constant" && node.output(0) == name && node.attribute_size())
      tensor = &node.attribute(0).t();
  if (tensor->float_data_size() == 1) return tensor->float_data(0);
  if (tensor->data_type() != onnx::TensorProto::FLOAT || tensor->raw_data().size() != sizeof(float))
    return std::nullopt;
  float value;
  std::memcpy(&value, tensor->raw_data().data(), sizeof value);
  return value;
}

// OpenCV supports the bounds of Clip only as attributes. Since version 11 of the operator they are inputs.
static void moveBoundsToAttributes(onnx::NodeProto& clip, const onnx::GraphProto& graph) {
  // Goes backwards, so the number of inputs left tells which bound is last: with three it is the
  // maximum, with two the minimum. An empty name means an omitted bound, which is removed without
  // adding an attribute.
  for (; clip.input_size() > 1; clip.mutable_input()->RemoveLast()) {
    const std::string& name = clip.input(clip.input_size() - 1);
    if (name.empty()) continue;
    const auto bound = constantNamed(graph, name);
    if (!bound) throw std::runtime_error("The operator Clip can be run only with constant bounds.");
    onnx::AttributeProto& attribute = *clip.add_attribute();
    attribute.set_name(clip.input_size() == 2 ? "min" : "max");
    attribute.set_type(onnx::AttributeProto::FLOAT);
    attribute.set_f(*bound);
  }
}

Network::Network(onnx::ModelProto model) {
  onnx::GraphProto& graph = *model.mutable_graph();
  // Must come before the bounds are moved, because constantNamed accepts raw bytes only of type
  // FLOAT.
  forEachTensor(graph, widen);
  for (auto& node : *graph.mutable_node())
    if (node.op_type() == "Clip") moveBoundsToAttributes(node, graph);
  for (const auto& input : graph.input())
    if (!isWeights(graph, input.name())) inputNames_.push_back(input.name());
  for (const auto& output : graph.output()) outputNames_.push_back(output.name());
  model_ = model.SerializeAsString();
}

const Network& Network::builtIn(const std::string& file) {
  const std::string path = bwProductFile(file);
  const int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  google::protobuf::io::FileInputStream stream(descriptor);
  stream.SetCloseOnDelete(descriptor >= 0);  // without a file it would log an error to the application's terminal
  onnx::ModelProto model;
  // A stream without data parses as an empty message, so only the missing graph reveals it.
  if (!model.ParseFromZeroCopyStream(&stream) || !model.has_graph())
    throw std::runtime_error("The model " + path + " can't be read.");
  // Each call creates another network, so callers keep the reference, as in a static variable.
  return *new Network(std::move(model));
}

cv::dnn::Net Network::takeInstance(const Shapes& shapes) const {
  // If none fits, one is dropped for the one created, so there are never more instances than there
  // were simultaneous runs. A single caller that alternates between two sizes reads the model
  // every time.
  if (std::lock_guard guard(lock_); !idle_.empty()) {
    const auto fitting = std::ranges::find(idle_, shapes, &Instance::inputs);
    if (fitting != idle_.end()) {
      const cv::dnn::Net instance = fitting->net;
      idle_.erase(fitting);
      return instance;
    }
    idle_.erase(idle_.begin());  // the least recently used one makes room
  }
  // Reading a model computes everything that doesn't depend on inputs, and copies weights a few times.
  const MemoryBudget budget(kLeastBudget + 16 * model_.size());
  return cv::dnn::readNetFromONNX(model_.data(), model_.size());
}

std::vector<cv::Mat> Network::run(const std::vector<cv::Mat>& inputs) const {
  Shapes shapes;
  for (const cv::Mat& input : inputs) shapes.emplace_back(input.size.p, input.size.p + input.dims);
  cv::dnn::Net instance = takeInstance(shapes);
  for (size_t i = 0; i < inputNames_.size(); i++) instance.setInput(inputs.at(i), inputNames_[i]);
  std::vector<cv::Mat> outputs;
  instance.forward(outputs, outputNames_);
  for (cv::Mat& output : outputs) output = output.clone();  // the instance's next run reuses the memory

  const std::lock_guard guard(lock_);
  // If anything above throws, the instance isn't put back.
  idle_.push_back({instance, std::move(shapes)});
  return outputs;
}

cv::Mat planarInput(const cv::Mat& colors, float black, float white) {
  cv::Mat values;
  // With black = -1 and white = 1, a value of 51 becomes 51 · 2 / 255 - 1 = -0.6.
  colors.convertTo(values, CV_32F, (white - black) / 255, black);
  return cv::dnn::blobFromImage(values);
}

}  // namespace vision
