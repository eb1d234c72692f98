// The geometric operations of images as filters.
#include <cmath>

#include "core/host.h"
#include "filters/filter-kit.h"
#include "filters/geometry/number-properties.h"
#include "filters/geometry/transform-input.h"

namespace {

class VLAffineTransform final : public VLFilter {
  VL_FILTER(VLAffineTransform, VLFilter, "5", "10.4", {GeometryAdjustment, Video, StillImage, BuiltIn},
            "Moves, scales, turns or shears a picture.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWAffineTransform, inputTransform, .type = Transform, .def = {1, 0, 0, 1, 0, 0},
           .identity = {1, 0, 0, 1, 0, 0});

  Ref<VLImage> output() override {
    // The image is tested first, so a missing one gives null without a message about the
    // transform.
    const auto m = inputImage ? transformOf(*this, inputTransform.object()) : std::nullopt;
    return m ? inputImage->imageByApplyingTransform(*m) : nullptr;
  }

  // The order is that of the struct's fields. Writing and reading below both go by position, so
  // index 4, AffineX, must stay tX.
  static constexpr const char* kProperties[] = {"AffineA", "AffineB", "AffineC", "AffineD", "AffineX", "AffineY"};
  Ref<BWArray> _outputProperties() const override {
    BWAffineTransform::Struct m;
    // An object that is no transform gives an empty list here, and no log message as in output().
    if (!BWAffineTransform::fromObject(inputTransform.object().get(), m)) return make<BWArray>();
    return numberProperties(kProperties, {m.m11, m.m12, m.m21, m.m22, m.tX, m.tY});
  }
  // Leaves the input as it was, and returns false, if the numbers can't be had from the
  // properties.
  bool _initFromProperties(const Ref<BWArray>& properties) override {
    const auto n = numbersOf(properties, kProperties);
    if (n)
      inputTransform = make<BWAffineTransform>(
          BWAffineTransform::Struct{n->at(0), n->at(1), n->at(2), n->at(3), n->at(4), n->at(5)});
    return n.has_value();
  }
};

class VLAffineClamp final : public VLFilter {
  VL_FILTER(VLAffineClamp, VLFilter, "6", "10.4", {TileEffect, Video, StillImage, BuiltIn},
            "Transforms a picture and repeats its edge pixels for ever.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWAffineTransform, inputTransform, .type = Transform, .def = {0.4, 0, 0, 0.4, 0, 0},
           .identity = {1, 0, 0, 1, 0, 0});

  // Replaces the default of 0.4 declared above on hosts other than the desktop.
  Ref<BWDictionary> customAttributes() const override { return identityOffTheDesktop(); }
  Ref<VLImage> output() override {
    const auto m = inputImage ? transformOf(*this, inputTransform.object()) : std::nullopt;
    if (!m) return nullptr;
    // The determinant is the factor by which areas change. The default gives 0.4 · 0.4 = 0.16,
    // while 0.03 on both axes gives 0.0009 and counts as flat; so does squeezing one axis alone to
    // 0.001. Then the matrix is replaced by zeros, and the translation alone is kept.
    const bool flat = std::fabs(m->a * m->d - m->b * m->c) < 0.0016;
    // Clamping comes before the transform, so the repeated edge pixels are those of the
    // untransformed picture, and run on in the turned or sheared directions. An infinite image has
    // no edge to repeat.
    const Ref<VLImage> image =
        LXRectIsInfinite(inputImage->extent()) ? Ref<VLImage>(inputImage) : inputImage->imageByClampingToExtent();
    return image->imageByApplyingTransform(flat ? LXAffineTransform{0, 0, 0, 0, m->tx, m->ty} : *m);
  }
};

class VLCrop final : public VLFilter {
  VL_FILTER(VLCrop, VLFilter, "5", "10.4", {GeometryAdjustment, Video, StillImage, BuiltIn},
            "Keeps a rectangle of a picture.")
  static constexpr double kEverywhere[] = {LXRectInfinite.x, LXRectInfinite.y, LXRectInfinite.width,
                                           LXRectInfinite.height};
  VL_INPUT(VLImage, inputImage);
  // The default keeps everything, and being the identity too, it marks a crop that changes
  // nothing.
  VL_INPUT(VLVector, inputRectangle, .type = Rectangle, .def = kEverywhere, .identity = kEverywhere,
           .about = "What is kept.");

  // Old desktop applications expect another default rectangle.
  Ref<BWDictionary> customAttributes() const override {
    if (!VL::host().desktop || VL::host().current) return nullptr;
    return BWDictionary::of({{"inputRectangle", BWDictionary::of({{kVLAttributeDefault, vec(0, 0, 300, 300)}})}});
  }
  Ref<VLImage> output() override {
    // Without a rectangle the image passes through whole.
    return inputRectangle ? inputImage->imageByCroppingToRect(inputRectangle->LXRectValue()) : Ref<VLImage>(inputImage);
  }

  static constexpr const char* kProperties[] = {"CropX", "CropY", "CropW", "CropH"};
  Ref<BWArray> _outputProperties() const override {
    // A missing rectangle is written as the infinite one, which agrees with output(): both keep
    // everything.
    const LXRect r = inputRectangle ? LXRectStandardize(inputRectangle->LXRectValue()) : LXRectInfinite;
    return numberProperties(kProperties, {r.x, r.y, r.width, r.height});
  }
  // Undoes _outputProperties(). The rectangle is replaced only after all numbers were read, so a
  // failure leaves it alone.
  bool _initFromProperties(const Ref<BWArray>& properties) override {
    const auto n = numbersOf(properties, kProperties);
    if (!n) return false;
    // The largest number, written with six digits, reads as slightly less, or as infinity.
    const bool everywhere = n->at(2) > 1.7e308 && n->at(3) > 1.7e308;
    // Huge sizes restore the exact infinite rectangle, whatever origin was read with them. Both
    // sides must be huge: a crop that is endless on one axis keeps its four numbers.
    inputRectangle =
        everywhere ? VLVector::vectorWithLXRect(LXRectInfinite) : vec(n->at(0), n->at(1), n->at(2), n->at(3));
    return true;
  }
};

class VLClamp final : public VLFilter {
  VL_FILTER(VLClamp, VLFilter, "10", "10.12", {TileEffect, Video, StillImage, BuiltIn},
            "Keeps a rectangle of a picture and repeats its edge pixels for ever.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputExtent);

  Ref<VLImage> output() override { return inputImage->imageByClampingToRect(inputExtent->LXRectValue()); }
};

}  // namespace
