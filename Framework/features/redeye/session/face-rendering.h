// Sets up the filter of a session, and renders repaired faces into the application's pixels.
#pragma once
#include "Quarn/Command.h"
#include "Velorin/VLDualRedEyeRepairTuning.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLRenderDestination.h"
#include "redeye/session/face-analysis.h"

namespace VL::RedEye {

// One filter serves all faces of a capture.
Ref<VLFilter> repairFilter(const VLDualRedEyeRepairTuning&);
void customizeRepairFilter(const Ref<VLFilter>&, const RedEyeFace&);

struct RepairSources {
  Ref<VLImage> primary, secondary;
  Ref<VLImage> output;           // nil if the primary is repaired in place
  std::vector<LXRect> repaired;  // the rectangles that were repaired so far
};
struct RepairTarget {
  Ref<VLContext> context;
  Ref<DQPixelBuffer> buffer;
  Ref<QRNTexture> texture;     // replaces the buffer if there is a queue
  Ref<QRNCommandQueue> queue;  // without a queue, each render is waited for
  bool fullRect;               // whether the pixels between the eyes are written too
};

// Adds the written rectangles to `sources`. The next face reads them from the output, because its eyes may lie beside
// these.
bool repairFace(const RedEyeFace&, RepairSources&, const Ref<VLFilter>&, const RepairTarget&);

}  // namespace VL::RedEye
