// Between pixel buffers and the planes of floats in which models have their pictures.
#pragma once
#include "Dequel/PixelBuffer.h"
#include "Sightline/VisionModule.h"

namespace neuralis {

// What a file's metadata say of all its pictures.
struct PictureCoding {
  explicit PictureCoding(const vision::Model&);
  bool blueFirst = false;
  float black = 0, white = 255;
};

// One picture of 1, 3 or 4 channels.
bool isPictureShape(const std::vector<int>&);

// Both throw for a buffer of another size than the feature's, or of another format than 'BGRA' and 'L008'.
std::vector<float> planesOf(const Ref<DQPixelBuffer>&, const vision::ModelFeature&, const PictureCoding&);
void writePlanes(const std::vector<float>&, const vision::ModelFeature&, const PictureCoding&,
                 const Ref<DQPixelBuffer>&);

}  // namespace neuralis
