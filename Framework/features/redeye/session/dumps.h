// What a session tells of a capture, by the level of "VL_LOG_DUALRED": from 1 the formats of its pictures, from 2 the
// pictures and observations as files, from 3 the bytes of its buffers too.
#pragma once
#include "Velorin/VLDualRedEyeFunctions.h"

namespace VL::RedEye {

// The buffers are nil with textures.
void dumpInputs(const Ref<VLImage>& primary, const Ref<DQPixelBuffer>&, VLDumpDate);
void dumpSecondary(const Ref<VLImage>&, const Ref<DQPixelBuffer>&, VLDumpDate);
void dumpObservation(const Ref<BWObject>&, size_t index, VLDumpDate);

}  // namespace VL::RedEye
