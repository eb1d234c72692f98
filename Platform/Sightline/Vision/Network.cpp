#include "Sightline/Vision/Network.h"

#include <onnx/onnx_pb.h>

#include <fstream>
#include <stdexcept>

#include "Basework/Module.h"

namespace vision {

// Models are stored with weights of half precision, which OpenCV refuses.
static void widen(onnx::TensorProto& tensor) {
  if (tensor.data_type() != onnx::TensorProto::FLOAT16 || !tensor.has_raw_data()) return;
  std::string& halves = *tensor.mutable_raw_data();
  const int count = static_cast<int>(halves.size() / 2);
  std::string floats(count * sizeof(float), 0);
  cv::Mat(1, count, CV_16F, halves.data()).convertTo(cv::Mat(1, count, CV_32F, floats.data()), CV_32F);
  tensor.set_raw_data(std::move(floats));
  tensor.set_data_type(onnx::TensorProto::FLOAT);
}

Network::Network(onnx::ModelProto model) {
  onnx::GraphProto& graph = *model.mutable_graph();
  for (auto& weights : *graph.mutable_initializer()) widen(weights);
  for (const auto& input : graph.input()) inputNames_.push_back(input.name());
  for (const auto& output : graph.output()) outputNames_.push_back(output.name());
  model_ = model.SerializeAsString();
}

const Network& Network::builtIn(const std::string& file) {
  const std::string path = bwProductFile(file);
  std::ifstream stream(path, std::ios::binary);
  onnx::ModelProto model;
  if (!model.ParseFromIstream(&stream) || !model.has_graph())
    throw std::runtime_error("The model " + path + " can't be read.");
  return *new Network(std::move(model));
}

cv::dnn::Net Network::takeInstance() const {
  if (std::lock_guard guard(lock_); !idle_.empty()) {
    const cv::dnn::Net instance = idle_.back();
    idle_.pop_back();
    return instance;
  }
  return cv::dnn::readNetFromONNX(model_.data(), model_.size());
}

std::vector<cv::Mat> Network::run(const std::vector<cv::Mat>& inputs) const {
  cv::dnn::Net instance = takeInstance();
  for (size_t i = 0; i < inputNames_.size(); i++) instance.setInput(inputs.at(i), inputNames_[i]);
  std::vector<cv::Mat> outputs;
  instance.forward(outputs, outputNames_);
  for (cv::Mat& output : outputs) output = output.clone();  // the instance's next run writes the same memory

  const std::lock_guard guard(lock_);
  idle_.push_back(instance);
  return outputs;
}

cv::Mat planarInput(const cv::Mat& colors, float black, float white) {
  cv::Mat values;
  colors.convertTo(values, CV_32F, (white - black) / 255, black);
  return cv::dnn::blobFromImage(values);
}

}  // namespace vision
