// Moves each pixel along its ray from the centre of a lens, by as much as the camera's calibration says.
#include <cstring>

#include "Mediary/DepthData.h"
#include "filters/geometry/lens-correction.vlkl.h"
#include "filters/geometry/warp-geometry.h"

namespace {

struct Lens {
  Ref<BWData> table;  // the relative growth of distances, in even steps from the centre to `reach`
  size_t count;
  LXPoint center;
  double reach;

  float entry(size_t i) const {
    float value;
    std::memcpy(&value, table->bytes() + i * sizeof value, sizeof value);
    return value;
  }
  double magnificationAt(double place) const {
    const size_t i = std::min(static_cast<size_t>(place), count - 2);
    return std::lerp(entry(i), entry(i + 1), place - static_cast<double>(i));
  }
  double placeInTable(double distance) const { return within(distance / reach, 0, 1) * static_cast<double>(count - 1); }

  // Region of interest: enlarges the rectangle about the centre by the least and the greatest factor that the table has
  // for its distances.
  LXRect regionOf(const LXRect& r) const {
    if (LXRectIsNull(r) || LXRectIsInfinite(r)) return r;
    const Points corners = cornersOf(r);
    const Surroundings around = surroundings(center, r);
    const double from = placeInTable(around.nearest), to = placeInTable(around.farthest);
    double least = magnificationAt(to), most = least;
    for (double place = from; place < to; place = std::floor(place) + 1) {
      least = std::min(least, magnificationAt(place));
      most = std::max(most, magnificationAt(place));
    }
    Points read;
    for (const LXPoint p : corners)
      for (const double m : {least, most}) read.push_back(p + (p - center) * m);
    return boundsOf(read);
  }
};

// The calibration refers to an image of a given size. An image with the same aspect ratio is taken for that one, scaled
// and moved. Others are taken for a part of it: a scaled one only if the centre would lie outside otherwise.
struct Center {
  LXPoint place;
  double farthest;  // the distance to the farthest corner of the picture
};
Center centerFor(const Ref<RQCameraCalibrationData>& calibration, const LXRect& picture) {
  const LXPoint center = RQCameraCalibrationDataIntrinsicLensDistortionCenter(calibration);
  const LXSize size{picture.width, picture.height};
  const auto in = [](LXPoint p, const LXRect& r) { return Center{p, farthestFrom(p, cornersOf(r))}; };
  const LXRect part{0, 0, size.width, size.height};
  const LXSize own = RQCameraCalibrationDataIntrinsicMatrixReferenceDimensions(calibration);
  if (!(own.width > 0 && own.height > 0)) return in(center, part);
  const double k = std::max(size.width, size.height) / std::max(own.width, own.height);
  const bool alike = std::fabs(own.width * k - size.width) <= 1 && std::fabs(own.height * k - size.height) <= 1;
  if (alike) return in(center * k + LXPoint{picture.x, picture.y}, picture);
  return in(center.x > size.width || center.y > size.height ? center * k : center, part);
}

class VLCameraCalibrationLensCorrection final : public VLFilter {
  VL_FILTER(VLCameraCalibrationLensCorrection, VLFilter, "12", "10.14", {DistortionEffect, Video, StillImage, BuiltIn},
            "Takes the distortion of a calibrated lens out of a picture, or puts it in.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(RQCameraCalibrationData, inputRQCameraCalibrationData,
           .about = "The calibration of the camera. While there is none, a picture with depth data brings its own.");
  VL_INPUT(BWNumber, inputUseInverseLookUpTable, .type = Boolean, .def = false,
           .about = "Whether to go the other way, by the calibration's inverse table.");

  void setValue(Any value, std::string_view key) override {
    if (key == kVLInputImageKey && !inputRQCameraCalibrationData)
      if (const auto calibration = RQFDepthCameraCalibrationData(as<VLImage>(value)->depthData()))
        setValue(calibration, "inputRQCameraCalibrationData");
    VLFilter::setValue(std::move(value), key);
  }

  Ref<VLImage> output() override {
    const LXRect e = inputImage->_extentOfPicture();
    const Ref<RQCameraCalibrationData> calibration = inputRQCameraCalibrationData;
    if (!calibration || LXRectIsEmpty(e) || LXRectIsInfinite(e)) return nullptr;
    const auto table = inputUseInverseLookUpTable->boolValue()
                           ? RQCameraCalibrationDataInverseLensDistortionLookupTable(calibration)
                           : RQCameraCalibrationDataLensDistortionLookupTable(calibration);
    const size_t count = table->length() / sizeof(float);
    if (count < 2) return inputImage;

    const auto [center, reach] = centerFor(calibration, e);
    const Lens lens{table, count, center, reach};
    const auto entries = tableInRows("VLCameraCalibrationLensCorrection", table, kVLFormatLf);
    const Region region = [lens, all = entries->extent()](int input, const LXRect& r) {
      return input == 0 ? lens.regionOf(r) : all;
    };
    return withPictureIn(e, inputImage,
                         kernelImage(VL::_radialLensDistortion, LXRectInfinite, region,
                                     {inputImage, entries, vec(center.x, center.y, lens.reach, count)}));
  }
};

}  // namespace
