#pragma once
#include <vector>

#include "Basework/Array.h"
#include "Basework/Error.h"
#include "Dequel/PixelBuffer.h"

namespace sightline {
struct Picture;
}

// A question about a picture: its settings are its public fields. One thread uses a request at a time.
class OQRequest : public BWObject {
 public:
  static BWClass class_;
  const BWClass& isa() const override { return class_; }

  uint64_t revision = 0;  // there is one of each algorithm; only those of the legacy detector change anything
  // The observations of its last performance; nil before that, and after one that failed.
  const Ref<BWArray>& results() const { return results_; }

 private:
  friend class OQImageRequestHandler;
  virtual Ref<BWArray> perform(const sightline::Picture&) = 0;  // throws when it fails
  Ref<BWArray> results_;
};

// Performs requests on one picture, on the caller's thread.
class OQImageRequestHandler final : public BWObject {
  BW_CLASS(OQImageRequestHandler)
  OQImageRequestHandler() = default;
  // The pixels are 'BGRA' in sRGB. The orientation is that of image files; numbers but 1 to 8 count as 1.
  static Ref<OQImageRequestHandler> withDQPixelBuffer(const Ref<DQPixelBuffer>&, int orientation = 1,
                                                      const Ref<BWDictionary>& options = nullptr);
  // In order, up to the first that fails. The error is left as it is when all succeed.
  bool performRequests(const std::vector<Ref<OQRequest>>&, Ref<BWError>* error = nullptr) const;

 private:
  Ref<DQPixelBuffer> buffer_;
  int orientation_ = 1;
  bool fast_ = false;
};

// An option of handlers and its value, with which the search for rectangles tries less.
inline constexpr const char* OQRequestOptionDetectionLevel = "OQRequestOptionDetectionLevel";
inline constexpr const char* OQRequestOptionDetectionLevel_Fast = "OQRequestOptionDetectionLevel_Fast";

inline constexpr const char* kOQErrorDomain = "OQErrorDomain";
enum : int64_t { kOQErrorMissingModule = 1, kOQErrorInvalidArgument, kOQErrorOperationFailed };
