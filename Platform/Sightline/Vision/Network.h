#pragma once
#include <mutex>
#include <opencv2/core.hpp>
#include <opencv2/dnn.hpp>
#include <string>
#include <vector>

namespace onnx {
class GraphProto;
class ModelProto;
class TensorProto;
}  // namespace onnx

namespace vision {

// A trained network that any number of threads may run at the same time. Each run uses an instance of its own. A new
// one is created if all others are busy, and is then kept.
class Network {
 public:
  explicit Network(onnx::ModelProto);
  // Returns one of the library's own networks, which are never destroyed.
  static const Network& builtIn(const std::string& file);

  // Inputs and outputs are in the order of the file.
  std::vector<cv::Mat> run(const std::vector<cv::Mat>& inputs) const;

 private:
  // Some of OpenCV's layers keep the sizes of their first run, so an instance is only used for inputs of the same size.
  using Shapes = std::vector<cv::dnn::MatShape>;
  struct Instance {
    cv::dnn::Net net;
    Shapes inputs;
  };
  cv::dnn::Net takeInstance(const Shapes&) const;

  std::string model_;  // in a form that OpenCV can read
  std::vector<std::string> inputNames_, outputNames_;
  mutable std::mutex lock_;
  mutable std::vector<Instance> idle_;
};

// Calls the function for all weights and constants.
void forEachTensor(onnx::GraphProto&, void (*)(onnx::TensorProto&));
// Whether an input is in fact a tensor of weights, as in old files.
bool isWeights(const onnx::GraphProto&, const std::string& input);

// Converts 8-bit colours to a network input of 1 × 3 × height × width. 0 and 255 are mapped to `black` and `white`.
cv::Mat planarInput(const cv::Mat& colors, float black, float white);

// Returns one channel of a network's input or output. It shares the memory.
inline cv::Mat planeOf(const cv::Mat& planar, int channel) {
  return cv::Mat(planar.size[2], planar.size[3], CV_32F, const_cast<float*>(planar.ptr<float>(0, channel)));
}

inline float sigmoid(float logit) { return 1 / (1 + std::exp(-logit)); }

}  // namespace vision
