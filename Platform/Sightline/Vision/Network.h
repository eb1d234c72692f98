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

// A trained network that any number of threads may run at once. Each of them gets an instance of its own, which is made
// when all others are busy and then kept.
class Network {
 public:
  explicit Network(onnx::ModelProto);
  // One of the product's own, which lives as long as the process.
  static const Network& builtIn(const std::string& file);

  // Inputs and outputs stand in the order of the file.
  std::vector<cv::Mat> run(const std::vector<cv::Mat>& inputs) const;

 private:
  // Some of OpenCV's layers keep the sizes of their first run, so an instance serves inputs of one size only.
  using Shapes = std::vector<cv::dnn::MatShape>;
  struct Instance {
    cv::dnn::Net net;
    Shapes inputs;
  };
  cv::dnn::Net takeInstance(const Shapes&) const;

  std::string model_;  // as OpenCV can read it
  std::vector<std::string> inputNames_, outputNames_;
  mutable std::mutex lock_;
  mutable std::vector<Instance> idle_;
};

// The weights, and the values that nodes hold.
void forEachTensor(onnx::GraphProto&, void (*)(onnx::TensorProto&));
// Old files list their weights among the inputs.
bool isWeights(const onnx::GraphProto&, const std::string& input);

// 8-bit colours as an input of 1 × 3 × height × width, in which black and white are the given values.
cv::Mat planarInput(const cv::Mat& colors, float black, float white);

// One channel of such an input or output, in its memory.
inline cv::Mat planeOf(const cv::Mat& planar, int channel) {
  return cv::Mat(planar.size[2], planar.size[3], CV_32F, const_cast<float*>(planar.ptr<float>(0, channel)));
}

inline float sigmoid(float logit) { return 1 / (1 + std::exp(-logit)); }

}  // namespace vision
