/*
 * Turns the settings of each request into a call of the vision module and wraps what comes back in
 * observations. Rectangles arrive as corners in pixels and are normalised one by one. The two map
 * requests take another path: drawnMap creates a buffer, a lambda lets the engine draw into it,
 * and observationsOf wraps it.
 */
#include "Sightline/ImageRequests.h"

#include <new>

#include "Sightline/Picture.h"

BW_CLASS_IMPLEMENT(OQDetectRectanglesRequest, OQRequest)
BW_CLASS_IMPLEMENT(OQGeneratePersonSegmentationRequest, OQRequest)
BW_CLASS_IMPLEMENT(OQGenerateAttentionBasedSaliencyImageRequest, OQRequest)

Ref<BWArray> OQDetectRectanglesRequest::perform(const sightline::Picture& picture) {
  const vision::RectangleSearch search{.minimumSize = minimumSize,
                                       .minimumAspectRatio = minimumAspectRatio,
                                       .maximumAspectRatio = maximumAspectRatio,
                                       .quadratureTolerance = quadratureTolerance,
                                       .minimumConfidence = minimumConfidence,
                                       .maximumCount = maximumObservations,
                                       .fast = picture.fast};
  auto observations = make<BWArray>();
  // The conversion also turns the y axis over: in an upright image 200 pixels high, a corner 50
  // pixels below the top gets 1 - 50 / 200 = 0.75.
  for (const vision::Quadrilateral& q : picture.engines.rectangles(picture.pixels, search))
    observations->push_back(make<OQRectangleObservation>(picture.normalized(q.topLeft), picture.normalized(q.topRight),
                                                         picture.normalized(q.bottomLeft),
                                                         picture.normalized(q.bottomRight), q.confidence));
  return observations;
}

// drawnMap returns nil if it can't create the buffer. Throwing here lets performRequests report
// that like other failures of a request.
static Ref<BWArray> observationsOf(const Ref<DQPixelBuffer>& map) {
  if (!map) throw std::bad_alloc();
  return BWArray::of(make<OQPixelBufferObservation>(map));
}

Ref<BWArray> OQGeneratePersonSegmentationRequest::perform(const sightline::Picture& picture) {
  const LXSize size = picture.uprightSize();
  return observationsOf(
      sightline::drawnMap<uint8_t>(static_cast<int>(size.width), static_cast<int>(size.height), [&](const auto& plane) {
        // Accurate and Balanced lead to the same call; only Fast goes without the refinement along
        // edges.
        picture.engines.personMask(picture.pixels, pixelAspect, qualityLevel != Fast, plane);
      }));
}

Ref<BWArray> OQGenerateAttentionBasedSaliencyImageRequest::perform(const sightline::Picture& picture) {
  return observationsOf(sightline::drawnMap<float>(
      kMapSide, kMapSide, [&](const auto& plane) { picture.engines.saliency(picture.pixels, plane); }));
}
