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
  std::vector<LXRect> repaired;  // the rectangles written there so far
};
struct RepairTarget {
  Ref<VLContext> context;
  Ref<DQPixelBuffer> buffer;
  Ref<QRNTexture> texture;     // instead of the buffer, with a queue
  Ref<QRNCommandQueue> queue;  // without one, renders are waited for
  bool fullRect;               // what lies between the eyes is written too
};

// Adds the written rectangles to `sources`. The next face reads them from the output, because its eyes may lie beside
// these.
bool repairFace(const RedEyeFace&, RepairSources&, const Ref<VLFilter>&, const RepairTarget&);

}  // namespace VL::RedEye
