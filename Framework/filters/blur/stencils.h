// Filters that read the same offsets around every pixel, in several passes, by the kernel bank.
#pragma once
#include <map>

#include "Quarn/KernelBank.h"
#include "filters/filter-kit.h"

// Where the order of the stages is free, those that reach farthest should come first.
class Stencils {
 public:
  explicit Stencils(QKBImageStencils::Join join) : join_(join) {}

  void beginStage() { ++stage_; }
  // Adds a sample of the previous stage. Sums can sample between pixels.
  void read(double dx, double dy, double weight = 1) { readFrom(stage_ - 1, dx, dy, weight); }
  void readFrom(int stage, double dx, double dy, double weight);  // stage 0 is the image

  // Applies all stages. Nil if a stage reaches too far for the kernel bank, or if the stages need two passes and later
  // ones read the image.
  Ref<VLImage> appliedTo(const Ref<VLImage>&, const LXRect& extent) const;

 private:
  struct Place {
    int stage, from, dy, dx;
    auto operator<=>(const Place&) const = default;
  };
  Ref<VLImage> inTwoPasses(const Ref<VLImage>&, const LXRect& extent) const;

  QKBImageStencils::Join join_;
  int stage_ = 0;
  std::map<Place, double> weights_;
};
