/*
 * Runs requests on a picture: it checks the input, locks the surface, describes its pixels to the
 * vision module and calls each request's perform in turn. A request reports failure by throwing,
 * which performRequests turns into an error and false. Results are stored in the requests, not in
 * the handler, which a run leaves unchanged.
 */
#include "Sightline/Request.h"

#include <algorithm>

#include "Basework/Process/ExitGuard.h"
#include "Sightline/Engines.h"
#include "Sightline/Picture.h"
#include "Work/DefaultFPEnvironment.h"

BW_CLASS_IMPLEMENT(OQRequest, BWObject)
BW_CLASS_IMPLEMENT(OQImageRequestHandler, BWObject)

Ref<OQImageRequestHandler> OQImageRequestHandler::withDQPixelBuffer(const Ref<DQPixelBuffer>& buffer, int orientation,
                                                                    const Ref<BWDictionary>& options) {
  auto handler = make<OQImageRequestHandler>();
  handler->buffer_ = buffer;
  handler->orientation_ = orientation >= 1 && orientation <= 8 ? orientation : 1;
  handler->fast_ = as<BWString>((*options)[OQRequestOptionDetectionLevel])->str() == OQRequestOptionDetectionLevel_Fast;
  return handler;
}

bool OQImageRequestHandler::performRequests(const std::vector<Ref<OQRequest>>& requests, Ref<BWError>* error) const {
  if (std::ranges::count(requests, nullptr, &Ref<OQRequest>::get)) {
    BWError::set(error, kOQErrorDomain, kOQErrorInvalidArgument, "A request is missing.");
    return false;
  }
  // Old results go first, so that a failure further down can't leave them behind. If the second of
  // three requests throws, the first keeps its new results and the other two have nil.
  for (const auto& request : requests) request->results_ = nullptr;
  const Ref<Plexa>& surface = buffer_->plexa();
  if (!buffer_) {  // if creating the buffer has already set an error, that one is kept
    BWError::fill(error, kOQErrorDomain, kOQErrorInvalidArgument, "There is no picture.");
    return false;
  }
  if (PlexaGetPixelFormat(surface) != 'BGRA') {
    BWError::set(error, kOQErrorDomain, kOQErrorInvalidArgument, "There is no picture of BGRA pixels.");
    return false;
  }
  const vision::Module* engines = sightline::engines(error);
  if (!engines) return false;

  // `pixels` merely points into the surface's memory, so the lock has to last until the last
  // request is done.
  const SurfaceLock lock(surface, kPlexaLockReadOnly);
  const work::DefaultFPEnvironment fpEnvironment;
  const vision::Pixels pixels{static_cast<const uint8_t*>(PlexaGetBaseAddress(surface)),
                              static_cast<int>(PlexaGetWidth(surface)), static_cast<int>(PlexaGetHeight(surface)),
                              PlexaGetBytesPerRow(surface), orientation_};
  try {
    const BWExitGuard<vision::Module> guard;
    // Thrown inside the try block, so that a guard that can't be had ends in the same kind of
    // error as a failed request.
    if (!guard) throw std::bad_alloc();
    for (const auto& request : requests) request->results_ = request->perform({*engines, pixels, fast_});
    return true;
  } catch (const std::exception& failure) {
    BWError::set(error, kOQErrorDomain, kOQErrorOperationFailed, failure.what());
    return false;
  }
}
