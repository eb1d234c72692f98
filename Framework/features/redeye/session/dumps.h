// Debugging output about a capture, by the level of "VL_LOG_DUALRED": from 1 on the formats of its images, from 2 on
// the images and observations as files, from 3 on also the bytes of its buffers.
#pragma once
#include "Velorin/VLDualRedEyeFunctions.h"

namespace VL::RedEye {

// The buffers are nil if the session repairs textures.
void dumpInputs(const Ref<VLImage>& primary, const Ref<DQPixelBuffer>&, VLDumpDate);
void dumpSecondary(const Ref<VLImage>&, const Ref<DQPixelBuffer>&, VLDumpDate);
void dumpObservation(const Ref<BWObject>&, size_t index, VLDumpDate);

}  // namespace VL::RedEye
