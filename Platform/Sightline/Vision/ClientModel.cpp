// Loads and runs models from an application's files.
#include <optional>

#include "Sightline/Vision/Engines.h"
#include "Sightline/Vision/MemoryBudget.h"
#include "Sightline/Vision/ModelFile.h"
#include "Sightline/Vision/Network.h"

namespace vision {
namespace {

ModelFeature featureOf(const onnx::ValueInfoProto& value) {
  if (!value.type().has_tensor_type()) throw std::runtime_error("'" + value.name() + "' is no tensor.");
  ModelFeature feature{.name = value.name(), .isImage = value.type().denotation() == "IMAGE"};
  for (const auto& size : value.type().tensor_type().shape().dim())
    // Sizes that the file leaves open become 0.
    feature.shape.push_back(static_cast<int>(std::clamp<int64_t>(size.dim_value(), 0, INT_MAX)));
  return feature;
}

// OpenCV takes an input with three dimensions for an image with interleaved channels, so a fourth is added.
std::vector<int> fedShape(std::vector<int> shape) {
  if (shape.size() == 3) shape.insert(shape.begin(), 1);
  return shape;
}

// Restores the original shape with a Reshape node, since the model's operators count axes as in the file. It also
// prevents a bug in OpenCV, which writes constants over an input that they are concatenated with.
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

// Fixes the open sizes of an input, also in the model.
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

// The file's shape of an output may be open, or that of the training, so the real size decides.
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
    for (const ModelFeature& input : inputs) restoreShape(graph, input);
    checkShapes(model);
    nameNumbers(graph);
    network_.emplace(std::move(model));

    std::vector<cv::Mat> zeros;
    for (const ModelFeature& input : inputs) zeros.emplace_back(fedShape(input.shape), CV_32F, cv::Scalar(0));
    // The memory that the trial run may use beside kLeastBudget, as a multiple of the inputs' size. Enough for some
    // layers with 64 channels at four times the width and height of the input.
    constexpr size_t kMostOfInputs = 2048;
    size_t bytes = kLeastBudget;
    for (const cv::Mat& input : zeros) bytes += kMostOfInputs * input.total() * input.elemSize();
    const MemoryBudget budget(bytes);
    const std::vector<cv::Mat> trial = network_->run(zeros);
    for (size_t i = 0; i < outputs.size(); i++) outputs[i].shape = shapeOf(trial.at(i), outputs[i].shape);
  }

  Values run(const Values& values) const override {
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
  return std::make_unique<ClientModel>(checkedModel(file), freeSide);
}

}  // namespace vision
