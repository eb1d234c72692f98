// Converts between pixel buffers and planes of floats, which is how models represent pictures.
#pragma once
#include "Dequel/PixelBuffer.h"
#include "Sightline/VisionModule.h"

namespace neuralis {

// How a model's pictures are encoded, according to the metadata of its file.
struct PictureCoding {
  explicit PictureCoding(const vision::Model&);
  bool blueFirst = false;
  float black = 0, white = 255;
};

// Whether this is the shape of a single picture with 1, 3 or 4 channels.
bool isPictureShape(const std::vector<int>&);

// Both functions throw if the buffer's size isn't that of the feature, or if its format is neither 'BGRA' nor 'L008'.
std::vector<float> planesOf(const Ref<DQPixelBuffer>&, const vision::ModelFeature&, const PictureCoding&);
void writePlanes(const std::vector<float>&, const vision::ModelFeature&, const PictureCoding&,
                 const Ref<DQPixelBuffer>&);

}  // namespace neuralis
