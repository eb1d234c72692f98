// The largest and smallest values of a region: of each channel for itself, or the pixel with that alpha.
#include "filters/reduction/area-extremes.vlkl.h"
#include "filters/reduction/reduction-filter.h"

namespace {

#define VL_AREA_EXTREME(Self, square, column, row, sentence)                     \
  class Self final : public VLAreaReductionFilter {                              \
    VL_FILTER(Self, VLAreaReductionFilter, .about = sentence)                    \
    const VL::GeneralKernel* _reduce2X2() const override { return &VL::square; } \
    const VL::GeneralKernel* _reduce1X4() const override { return &VL::column; } \
    const VL::GeneralKernel* _reduce4X1() const override { return &VL::row; }    \
  };
VL_AREA_EXTREME(VLAreaMaximum, _areaMax4, _vertMax4, _horizMax4,
                "Answers one pixel with the greatest value of each channel in a rectangle.")
VL_AREA_EXTREME(VLAreaMinimum, _areaMin4, _vertMin4, _horizMin4,
                "Answers one pixel with the least value of each channel in a rectangle.")
VL_AREA_EXTREME(VLAreaMaximumAlpha, _areaMaxAlphaS4, _areaMaxAlphaV4, _areaMaxAlphaH4,
                "Answers the most opaque pixel of a rectangle.")
VL_AREA_EXTREME(VLAreaMinimumAlpha, _areaMinAlphaS4, _areaMinAlphaV4, _areaMinAlphaH4,
                "Answers the most transparent pixel of a rectangle.")

}  // namespace
