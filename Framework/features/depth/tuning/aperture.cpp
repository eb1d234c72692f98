/*
 * Chooses an f-number from a chain of sources, in which 0 stands for "not stated", and then limits
 * it. The limits depend on the version: older tunings hold them as values, while for newer ones
 * the portrait reader takes them from the blob in the metadata. A limit of 0 doesn't apply.
 */
#include "depth/tuning/aperture.h"

#include <cmath>

#include "Velorin/VLDepthBlurEffect.h"
#include "core/log.h"
#include "depth/bundle/portrait-bundle.h"
#include "depth/tuning/stored-parameters.h"
#include "depth/tuning/tuning.h"

namespace {

// Turns NaN and infinities into 0, so that the next source is tried.
float finiteOrZero(float value) { return std::isfinite(value) ? value : 0; }

void readBounds(const Ref<BWDictionary>& tuning, float& least, float& most) {
  least = SDOFRenderingValue("minimumSimulatedAperture", tuning);
  most = SDOFSimpleLensModelValue("maximumSimulatedAperture", tuning);
}

}  // namespace

int maxSDOFRenderingVersionSupported() { return portraitMetadata()->getUnifiedRenderingMaxVersionSupported(); }

// Returns 0 if there are bounds, 1 if there are none, -1 if an argument is missing, or the status
// of a blob that can't be read. The version is reported even where the bounds aren't.
int32_t getMinMaxSimulatedApertureFrom(const Ref<BWData>& blob, float* least, float* most, int32_t* version) {
  constexpr int32_t kNoBounds = 1;
  if (!least || !most || !version) return -1;
  *least = *most = 0;
  *version = 0;
  if (!blob) return -1;
  *version = static_cast<int32_t>(versionOfBlob(blob).value_or(0));
  if (*version < 1) return kNoBounds;

  if (*version < minSDOFRenderingVersionSupported()) {
    BlobStatus status;
    const auto tuning = unpackedTuning(blob, &status);
    if (!tuning) return status;
    // Comes after unpacking, so that a damaged blob of version 1 is reported as such and not as
    // one without bounds.
    if (*version == 1) return kNoBounds;
    readBounds(tuning, *least, *most);
    return 0;
  }

  if (const int newest = maxSDOFRenderingVersionSupported(); *version > newest) {
    vl_logger_render().log(BWLog::Debug,
                           "Unified Rendering does not support rendering this version (%d); max version = %d; "
                           "returning as unajustable image.",
                           *version, newest);
    return kBlobOfWrongVersion;
  }
  const auto reader = portraitMetadata();
  const auto record = reader->getRenderingParametersFromMetaData(blob);
  if (!record) return kNoBounds;
  *least = reader->minSimulatedAperture(record);
  *most = reader->maxSimulatedAperture(record);
  return *least > 0 && *most > 0 ? 0 : kNoBounds;
}

float getSimulatedApertureFromAuxMetadata(const Ref<LXImageMetadata>& metadata) {
  const auto tag = LXImageMetadataCopyTagWithPath(metadata, "depthBlurEffect:SimulatedAperture");
  return finiteOrZero(BWString::box(tag->text())->floatValue());
}

float getSimulatedAperture(const Ref<VLImage>& disparity, Ref<LXImageMetadata> metadata, const Ref<BWObject>& requested,
                           const Ref<BWDictionary>& tuning) {
  float aperture = finiteOrZero(requested->floatValue());
  if (aperture == 0) aperture = getSimulatedApertureFromAuxMetadata(metadata);
  // The metadata are replaced along with the aperture, so the bounds below are read from the
  // disparity's metadata too.
  if (aperture == 0 && metadataFromImage(disparity)) {
    metadata = metadataFromImage(disparity);
    aperture = getSimulatedApertureFromAuxMetadata(metadata);
  }
  if (aperture == 0) aperture = SDOFParameterValue("SLM", "simulatedAperture");

  float least = 0, most = 0;
  if (int32_t version = renderingVersion(tuning); version >= minSDOFRenderingVersionSupported()) {
    // A result other than 0 can leave one of the bounds set. Both are cleared, so that half a
    // range isn't applied.
    if (getMinMaxSimulatedApertureFrom(getRenderingParametersFromLXImageMetadata(metadata), &least, &most, &version))
      least = most = 0;
  } else if (version > 1) {
    readBounds(tuning, least, most);
  }
  constexpr float kUnset = 0.000001f;
  // With bounds of 1.4 and 16, an aperture of 1.2 becomes 1.4 and one of 22 becomes 16. The upper
  // bound is applied later, so it wins if the two cross.
  if (least > kUnset) aperture = std::max(aperture, least);
  if (most > kUnset) aperture = std::min(aperture, most);
  return std::max(aperture, 1.0f);
}
