// The maps of an eye, rendered through the analysis filters.
//
// The recognition map is the top-hat transform of a redness score: the score minus its morphological opening by a
// square a tenth of the eyes' distance wide. A blob of a pupil's size that is redder or brighter than its surroundings
// stays, while skin and the white of the eye go.
#pragma once
#include "Velorin/VLContext.h"
#include "redeye/bitmap/bitmap.h"
#include "redeye/hull-engine/failure.h"
#include "redeye/hull-engine/settings.h"

namespace VL::RedEye::HullEngine {

// Maps for the search, at the scale in the settings.
struct SearchImages {
  Bitmap colors;       // B, G, R, A in device RGB
  Bitmap recognition;  // one byte for each pixel
  Bitmap gradient;     // gradient of the recognition map, by RedEyeGradient: four floats for each pixel, with y upward
};

// Maps for the repair, at full size. The last two have a byte a pixel.
struct RepairImages {
  Bitmap colors;       // as in SearchImages
  Bitmap recognition;  // the recognition map, with small gaps closed
  Bitmap glint;
};

// The pixels of a face. Outside, its edge pixels repeat. Rectangles are in pixels of the whole image, with rows from
// the top.
class FaceImage {
 public:
  FaceImage(const Bitmap& pixels, const BitmapRect& place);  // B, G, R, A in Display P3, which are copied

  OrFailure<SearchImages> searchImages(const BitmapRect&, const RepairSettings&) const;
  OrFailure<RepairImages> repairImages(const BitmapRect&, const RepairSettings&) const;

 private:
  Ref<VLImage> region(const BitmapRect&, double scale) const;
  Ref<VLImage> recognitionMap(const Ref<VLImage>& region, double scale, const RepairSettings&) const;

  BitmapRect place_;
  Ref<VLImage> image_;
  Ref<VLContext> context_;
};

}  // namespace VL::RedEye::HullEngine
