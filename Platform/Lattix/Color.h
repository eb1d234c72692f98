// A colour: components in a space, the last one alpha. And the conversion of single colours.
#pragma once
#include <mutex>
#include <vector>

#include "Lattix/ColorSpace.h"

class LXColor : public BWObject {
  BW_CLASS(LXColor)
  LXColor() = default;
  LXColor(Ref<LXColorSpace> space, std::vector<double> components)
      : space_(std::move(space)), components_(std::move(components)) {}
  const Ref<LXColorSpace>& colorSpace() const { return space_; }
  std::span<const double> components() const { return components_; }
  bool isEqual(const BWObject& other) const override;  // equal spaces, equal components
  uint64_t hash() const override;
  std::string description() const override;
  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

 private:
  Ref<LXColorSpace> space_;
  std::vector<double> components_;
};

// One value for each component of the space, then alpha; nil without a space or with another count.
Ref<LXColor> LXColorCreate(const Ref<LXColorSpace>&, std::span<const double> components);
Ref<LXColorSpace> LXColorGetColorSpace(const Ref<LXColor>&);
size_t LXColorGetNumberOfComponents(const Ref<LXColor>&);  // with alpha
const double* LXColorGetComponents(const Ref<LXColor>&);   // null for no colour
double LXColorGetAlpha(const Ref<LXColor>&);
bool LXColorEqualToColor(const Ref<LXColor>&, const Ref<LXColor>&);

// Converts single colours into one gray or RGB space. May be used by several threads.
class LXColorTransform : public BWObject {
  BW_CLASS(LXColorTransform)
  explicit LXColorTransform(Ref<LXColorSpace> to = nullptr);
  const Ref<LXColorSpace>& destination() const { return to_; }
  struct Steps;
  std::shared_ptr<const Steps> stepsFrom(const Ref<LXColorSpace>&);  // null when there is no way; keeps the last ones

 protected:
  ~LXColorTransform() override;

 private:
  Ref<LXColorSpace> to_;
  std::mutex lock_;
  std::shared_ptr<const Steps> last_;
};

// Nil when nothing can be converted into the space.
Ref<LXColorTransform> LXColorTransformCreate(const Ref<LXColorSpace>& to);
// `in` and `out` hold as many values as their spaces have components; false, and nothing written, when it can't be
// done.
bool LXColorTransformConvertColorComponents(const Ref<LXColorTransform>&, const Ref<LXColorSpace>& from,
                                            const double* in, double* out);
// The colour in the transform's space, with its alpha; nil when it can't be done.
Ref<LXColor> LXColorTransformConvertColor(const Ref<LXColorTransform>&, const Ref<LXColor>&);
