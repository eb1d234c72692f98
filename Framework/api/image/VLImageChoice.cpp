// Images that stand for one of several, as each render chooses; and the region of interest of an image's inputs.
#include "Velorin/image/own-kernels.h"
#include "Velorin/image/still-in-space.h"
#include "core/log.h"
#include "gpu/quarn-utilities.h"
#include "image/color-match-image.h"
#include "image/pixel-images.h"
#include "image/switch-image.h"

// All choices are padded with transparent pixels to the same extent, because a render must write its whole extent.
static Ref<VLImage> switched(const std::vector<Ref<VLImage>>& images, VL::SwitchImage::Chooser chooser,
                             const char* name = "") {
  LXRect extent = LXRectNull;
  for (const auto& image : images) extent = LXRectUnion(extent, image->extent());
  std::vector<Ref<VL::Image>> children;
  for (const auto& image : images) {
    const auto whole = LXRectContainsRect(image->extent(), extent) ? image : paddedTo(image, extent);
    children.push_back(whole->_internalRepresentation());
  }
  return VLImage::imageWithInternalRepresentation(make<VL::SwitchImage>(std::move(children), std::move(chooser), name));
}

Ref<VLImage> VLImage::imageWithArrayOfImages(const std::vector<Ref<VLImage>>& images, Selector selector) {
  if (images.empty() || !selector) return nullptr;
  for (size_t i = 0; i < images.size(); ++i)
    if (!images[i] || !images[i]->image_) {
      vl_logger_api().log(BWLog::Error, "%{public}s object at index %d of array is not a VLImage.",
                          "-[VLImage initWithArrayOfImages:selector:]", static_cast<int>(i));
      return nullptr;
    }
  auto all = images;
  all.push_back(emptyImage());  // chosen for indices outside the list
  const auto count = static_cast<int>(images.size());
  return switched(all, [count, selector = std::move(selector)](const BWDictionary* context) {
    const int chosen = selector(context);
    return chosen >= 0 && chosen < count ? chosen : count;
  });
}

static Ref<VLImage> specialWhere(const char* key, const Ref<VLImage>& special, const Ref<VLImage>& other) {
  if (!special || !other) return nullptr;
  return switched(
      {other, special}, [key](const BWDictionary* context) { return context && (*context)[key]->boolValue() ? 1 : 0; },
      key);
}
Ref<VLImage> VLImage::imageForRenderingWithQuarn(const Ref<VLImage>& quarn, const Ref<VLImage>& other) {
  return specialWhere("kContextInfoIsQuarn", quarn, other);
}
Ref<VLImage> VLImage::imageForRenderingWithQuarnContext(const Ref<VLImage>& quarn, const Ref<VLImage>& openGLUsingQuarn,
                                                        const Ref<VLImage>& other) {
  if (!quarn || !openGLUsingQuarn || !other) return nullptr;
  return switched(
      {other, openGLUsingQuarn, quarn},
      [](const BWDictionary* context) {
        if (!context) return can_use_quarn() ? 1 : 0;  // the OpenGL backend passes no description of the context
        return (*context)["kContextInfoIsQuarn"]->boolValue() ? 2 : 0;
      },
      "quarnContext");
}
Ref<VLImage> VLImage::imageForRenderingWithQKB(const Ref<VLImage>& bank, const Ref<VLImage>& other) {
  return specialWhere("kContextInfoSupportsQKB", bank, other);
}

LXRect VLImage::regionOfInterestForImage(const Ref<VLImage>& input, const LXRect& r) const {
  constexpr double kOverhang = 0.001;
  if (!image_ || LXRectIsEmpty(r)) return LXRectNull;
  const LXRect wanted = LXRectIntersection(LXRectIntegral(LXRectInset(r, kOverhang, kOverhang)), extent());
  if (LXRectIsEmpty(wanted)) return LXRectNull;
  // Skips the premultiplication and colour matching that are appended to a source when it is opened.
  const VL::Image* i = input->_internalRepresentation();
  while (VL::object_cast<VL::PremultiplyImage>(i) || VL::object_cast<VL::ColorMatchImage>(i)) i = i->child(0);
  if (!i) return LXRectNull;
  const auto regions = VL::Image::BuildMapToUnionRoi(image_.get(), wanted);
  auto found = regions.find(i->digest());
  // A conversion back to the source's own colour space reads the source before it was converted.
  if (const auto stored = found == regions.end() ? stillInSpace(i) : nullptr) found = regions.find(stored->digest());
  return found == regions.end() ? LXRectNull : LXRectIntegral(LXRectIntersection(found->second, i->extent()));
}
