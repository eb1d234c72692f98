// Processors that sum a value over all pixels of a region, into a row of pixels. Regions of any size are processed in
// large tiles, each on all cores.
#pragma once
#include <array>

#include "Velorin/VLImageProcessorKernel.h"
#include "filters/filter-kit.h"
#include "filters/processor-pixels.h"

class SumsProcessor : public VLImageProcessorKernel {
 public:
  // Returns `count` pixels at the origin, in 32-bit floats: the sums over the region of the first image, times the
  // factor. Further images are rows of `count` pixels at the origin, which are passed with each tile.
  Ref<VLImage> sumsOver(const LXRect& region, const std::vector<Ref<VLImage>>&, size_t count, double factor) const;

 protected:
  using Sums = std::vector<std::array<double, 4>>;
  // The rows `first` to `end` of a tile.
  struct Band {
    const PixelsInMemory& tile;
    size_t first, end;
    LXPoint origin;                // the tile's position within the region
    LXSize size;                   // the size of the region
    const std::vector<vec4>& row;  // the pixels of the second image, if there is one
  };
  virtual void add(const Band&, Sums&) const = 0;

  VLFormat formatForInputAtIndex(int input, const Ref<BWDictionary>&) const override;

 private:
  VLFormat outputFormat(const Ref<BWDictionary>&) const final { return kVLFormatRGBAf; }
  bool allowPartialOutputRegion() const final { return false; }
  LXRect roiForInput(int input, const Ref<BWDictionary>&, const LXRect&) const final;
  bool _joinsParts() const final { return true; }
  bool processWithInputs(const Inputs&, const Ref<BWDictionary>&, const Ref<VLImageProcessorOutput>&,
                         Ref<BWError>*) const final;
};
