// Base class and helpers of the detectors.
#pragma once
#include <optional>

#include "Velorin/VLDetector.h"
#include "core/signpost.h"

class RenderingDetector : public VLDetector {
 public:
  const Ref<VLContext>& context() const { return context_; }

 protected:
  RenderingDetector() = default;
  explicit RenderingDetector(const Ref<VLContext>& context)
      : context_(context ? context : VLContext::_singletonContext()) {}

  // Measures the duration of a search, as long as the result exists.
  template <class... A>
  VL::Signpost interval(std::string_view format = "", const A&... a) const {
    return {vl_signpost_log_detector(), reinterpret_cast<uintptr_t>(this), isa().name, format, a...};
  }

 private:
  const Ref<VLContext> context_;
};

// Compares a value of the option VLDetectorAccuracy.
bool isAccuracy(const Ref<BWObject>& value, std::string_view accuracy);
// Like isAccuracy(), for the options of a new detector: also logs a value that is neither low nor high.
bool isCheckedAccuracy(const Ref<BWObject>& value, std::string_view accuracy);
// Logs "<fault> <option> specified. Ignoring."
void reportIgnored(const char* option, const char* fault = "Unknown");

template <class Test>
std::optional<float> acceptedNumber(const BWDictionary& options, const char* key, const Test& accepts) {
  if (!options[key]) return std::nullopt;
  if (const float number = options[key]->floatValue(); accepts(number)) return number;
  reportIgnored(key);
  return std::nullopt;
}
// Returns the value of VLDetectorMinFeatureSize if it is valid for faces.
std::optional<float> acceptedFaceSize(const BWDictionary& options);
