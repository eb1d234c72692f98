// Makes images of depth maps and mattes, and returns those that belong to an image.
#include "Mediary/DepthData.h"
#include "Mediary/Mattes.h"
#include "Velorin/image/leaf-options.h"
#include "image/image.h"

// Links images with the depth data or matte they were made from. The makers take the pixel buffer
// out of the object and pass both to imageOf, which puts the object into the image options under
// its own key. The getters ask the internal image for the object and cast it to its type; an image
// without an internal representation gives nil.
Ref<RQDepthData> VLImage::depthData() const {
  return image_ ? Ref<RQDepthData>(bwCast<RQDepthData>(image_->rqdepthdata())) : nullptr;
}
Ref<RQPortraitEffectsMatte> VLImage::portraitEffectsMatte() const {
  return image_ ? Ref<RQPortraitEffectsMatte>(bwCast<RQPortraitEffectsMatte>(image_->rqmatte())) : nullptr;
}
Ref<RQSemanticSegmentationMatte> VLImage::semanticSegmentationMatte() const {
  return image_ ? Ref<RQSemanticSegmentationMatte>(bwCast<RQSemanticSegmentationMatte>(image_->ssmatte())) : nullptr;
}

// Makes an image of the object's pixels, and attaches the object to it.
static Ref<VLImage> imageOf(const Ref<DQPixelBuffer>& buffer, const char* key, const Ref<BWObject>& object,
                            const Ref<BWDictionary>& options) {
  // An object that yields no pixel buffer gives nil, before the options are touched.
  if (!buffer) return nullptr;
  const auto own = editableOptions(options);
  // Set after the caller's options are taken over, so this object wins over one given there under
  // the same key.
  own->set(key, object);
  return VLImage::imageWithDQPixelBuffer(buffer, own);
}

Ref<VLImage> VLImage::imageWithDepthData(const Ref<RQDepthData>& depth, const Ref<BWDictionary>& options) {
  return imageOf(RQFDepthDataMap(depth), kVLImageRQDepthData, depth, options);
}
Ref<VLImage> VLImage::imageWithPortraitEffectsMatte(const Ref<RQPortraitEffectsMatte>& matte,
                                                    const Ref<BWDictionary>& options) {
  return imageOf(RQFPortraitEffectsMatteImage(matte), kVLImageRQPortraitEffectsMatte, matte, options);
}
Ref<VLImage> VLImage::imageWithPortaitEffectsMatte(const Ref<RQPortraitEffectsMatte>& matte,
                                                   const Ref<BWDictionary>& options) {
  // Both spellings share one implementation, so a change to the other method holds for this one
  // too.
  return imageWithPortraitEffectsMatte(matte, options);
}
Ref<VLImage> VLImage::imageWithSemanticSegmentationMatte(const Ref<RQSemanticSegmentationMatte>& matte,
                                                         const Ref<BWDictionary>& options) {
  return imageOf(RQSemanticSegmentationMatteImage(matte), kVLImageRQSemanticSegmentationMatte, matte, options);
}
