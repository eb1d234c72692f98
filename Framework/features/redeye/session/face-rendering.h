// The filter of a session, and the way of a repaired face into the client's pixels.
#pragma once
#include "Quarn/Command.h"
#include "Velorin/VLDualRedEyeRepairTuning.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLRenderDestination.h"
#include "redeye/session/face-analysis.h"

namespace VL::RedEye {

// One filter serves all faces of a capture.
Ref<VLFilter> repairFilter(const VLDualRedEyeRepairTuning&, const Ref<VLImage>& primary, const Ref<VLImage>& secondary);
void customizeRepairFilter(const Ref<VLFilter>&, const RedEyeFace&);

struct RepairTarget {
  Ref<VLContext> context;
  Ref<VLRenderDestination> destination;
  Ref<QRNCommandBuffer> commandBuffer;  // is committed; without one, renders are waited for
  bool isAlsoRead;                      // the destination is the primary or the secondary
  bool fullRect;                        // what lies between the eyes is written too
};

bool repairFace(const RedEyeFace&, const Ref<VLFilter>&, const RepairTarget&);

}  // namespace VL::RedEye
