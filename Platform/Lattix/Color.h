// Colours: components in a colour space, the last one alpha. Also converts single colours.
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

// The components must be as many as the space has, plus alpha. Otherwise, and without a space, this returns nil.
Ref<LXColor> LXColorCreate(const Ref<LXColorSpace>&, std::span<const double> components);
Ref<LXColorSpace> LXColorGetColorSpace(const Ref<LXColor>&);
size_t LXColorGetNumberOfComponents(const Ref<LXColor>&);  // including alpha
const double* LXColorGetComponents(const Ref<LXColor>&);   // null for nil
double LXColorGetAlpha(const Ref<LXColor>&);
bool LXColorEqualToColor(const Ref<LXColor>&, const Ref<LXColor>&);

// Converts single colours to one gray or RGB space. Thread-safe.
class LXColorTransform : public BWObject {
  BW_CLASS(LXColorTransform)
  explicit LXColorTransform(Ref<LXColorSpace> to = nullptr);
  const Ref<LXColorSpace>& destination() const { return to_; }
  struct Steps;
  // Null if there is no conversion; caches the last one.
  std::shared_ptr<const Steps> stepsFrom(const Ref<LXColorSpace>&);

 protected:
  ~LXColorTransform() override;

 private:
  Ref<LXColorSpace> to_;
  std::mutex lock_;
  std::shared_ptr<const Steps> last_;
};

// Nil if colours can't be converted to this space.
Ref<LXColorTransform> LXColorTransformCreate(const Ref<LXColorSpace>& to);
// `in` and `out` have as many values as their spaces have components. False, with nothing written, if there
// is no conversion.
bool LXColorTransformConvertColorComponents(const Ref<LXColorTransform>&, const Ref<LXColorSpace>& from,
                                            const double* in, double* out);
// The colour in the transform's space, with the same alpha. Nil if there is no conversion.
Ref<LXColor> LXColorTransformConvertColor(const Ref<LXColorTransform>&, const Ref<LXColor>&);
