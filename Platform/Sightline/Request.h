#pragma once
#include <vector>

#include "Basework/Array.h"
#include "Basework/Error.h"
#include "Dequel/PixelBuffer.h"

namespace sightline {
struct Picture;
}

// A request to analyse an image. Its settings are public fields. Use it on one thread at a time.
class OQRequest : public BWObject {
 public:
  static BWClass class_;
  const BWClass& isa() const override { return class_; }

  uint64_t revision = 0;  // only the revisions of the legacy detector have an effect
  // Observations of the last run. Nil before the first one, and after a failure.
  const Ref<BWArray>& results() const { return results_; }

 private:
  friend class OQImageRequestHandler;
  virtual Ref<BWArray> perform(const sightline::Picture&) = 0;  // throws on failure
  Ref<BWArray> results_;
};

// Performs requests on one image, on the caller's thread.
class OQImageRequestHandler final : public BWObject {
  BW_CLASS(OQImageRequestHandler)
  OQImageRequestHandler() = default;
  // The pixels must be 'BGRA' in sRGB. `orientation` is an Exif orientation; numbers other than 1 to 8 count as 1.
  static Ref<OQImageRequestHandler> withDQPixelBuffer(const Ref<DQPixelBuffer>&, int orientation = 1,
                                                      const Ref<BWDictionary>& options = nullptr);
  // Performs the requests in order, and stops at the first failure. `error` is only changed on failure.
  bool performRequests(const std::vector<Ref<OQRequest>>&, Ref<BWError>* error = nullptr) const;

 private:
  Ref<DQPixelBuffer> buffer_;
  int orientation_ = 1;
  bool fast_ = false;
};

// An option for handlers, and its value for a faster and less thorough search for rectangles.
inline constexpr const char* OQRequestOptionDetectionLevel = "OQRequestOptionDetectionLevel";
inline constexpr const char* OQRequestOptionDetectionLevel_Fast = "OQRequestOptionDetectionLevel_Fast";

inline constexpr const char* kOQErrorDomain = "OQErrorDomain";
enum : int64_t { kOQErrorMissingModule = 1, kOQErrorInvalidArgument, kOQErrorOperationFailed };
