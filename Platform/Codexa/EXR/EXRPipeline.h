// How the OpenEXR library is told where pixels lie in memory. Internal to Codexa.
#pragma once
#include <OpenEXR/openexr.h>

#include "Codexa/EXR/EXRChannels.h"

// Works for both pipelines, for reading and for writing, because their channels have almost the same fields.
template <class Pipeline>
void LXPlaceEXRChannels(Pipeline& p, const LXEXRPicture& picture, const LXPixelKind& kind, uint8_t* pixels,
                        size_t rowBytes) {
  for (int i = 0; i < p.channel_count; i++) {
    auto& c = p.channels[i];
    const int place = picture.placeOf(c.channel_name);
    const bool taken =
        place >= 0 && place < static_cast<int>(kind.components()) && c.x_samples == 1 && c.y_samples == 1;
    uint8_t* at = taken ? pixels + place * kind.sampleBytes() : nullptr;
    if constexpr (requires { c.decode_to_ptr; })
      c.decode_to_ptr = at;
    else
      c.encode_from_ptr = at;
    c.user_pixel_stride = static_cast<int32_t>(kind.bytes());
    c.user_line_stride = static_cast<int32_t>(rowBytes);
    c.user_bytes_per_element = static_cast<int16_t>(kind.sampleBytes());
    c.user_data_type = kind.sample == LXSample::Float32 ? EXR_PIXEL_FLOAT : EXR_PIXEL_HALF;
  }
}
