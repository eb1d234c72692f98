// Portraits of rendering version 4 and later are rendered by six classes, which are found by name: first in the bundle
// at VL_DAVADIROVA_PATH, then in the library. The library's own classes don't read the stored parameters; they
// approximate the image with version 3. A bundle's classes derive from those below and declare themselves with
// BW_CLASS.
#pragma once
#include "Quarn/Command.h"
#include "Velorin/VLImage.h"

// The class "BQSDOFMetadata" reads stored parameters.
class BW_EXPORT VLPortraitMetadata : public BWObject {
  BW_CLASS(VLPortraitMetadata)
  virtual int getUnifiedRenderingMaxVersionSupported() const { return 4; }
  // Returns a record of the parameters, which the functions below read.
  virtual Ref<BWObject> getRenderingParametersFromMetaData(const Ref<BWData>&) const { return nullptr; }
  virtual float minSimulatedAperture(const Ref<BWObject>& /*record*/) const { return 0; }
  virtual float maxSimulatedAperture(const Ref<BWObject>& /*record*/) const { return 0; }
};

// Arguments by key. Those that the caller doesn't have are missing. They are passed in objects of these classes:
// - "BQFacePoints": the points "centerPos", "leftEyeCenterPos", "rightEyeCenterPos" and "chinCenterPos".
// - Both kinds of arguments: "options", "metadata" (the stored parameters), "simulatedAperture", "maxBlur",
//   "inputScale", "inputImage", "inputGainMap" and "captureFolderMiscPath".
// - "BQMakeBlurMapArgs" also: "focalLengthInPixels", "focusWindow", "facePoints", "inputShiftMap", "inputSegmentation",
//   "inputHair" and "inputGlasses".
// - "BQApplyBlurMapArgs" also: "lumaNoiseAmplitude", "inputBlurMap" and "inputAlpha".
class BW_EXPORT VLPortraitValues : public BWObject {
  BW_CLASS(VLPortraitValues)
  virtual bool initWithDictionary(const Ref<BWDictionary>&);  // returns false if it refuses the values
  Ref<BWObject> valueForKey(std::string_view key) const override { return values_->valueForKey(key); }

 private:
  Ref<BWDictionary> values_;
};

// The classes "BQMakeBlurMap" and "BQApplyBlurMap". They return nil if they fail.
class BW_EXPORT VLPortraitRenderer : public BWObject {
  BW_CLASS(VLPortraitRenderer)
  virtual bool initWithQuarnQueue(const Ref<QRNCommandQueue>&) { return true; }
  virtual Ref<VLImage> imageUsingArgs(const Ref<VLPortraitValues>&) { return nullptr; }
  // These two functions blur in two steps. Only the renderer itself reads the background image, so the image may hold
  // anything.
  virtual Ref<VLImage> backgroundImageUsingArgs(const Ref<VLPortraitValues>&) { return nullptr; }
  virtual Ref<VLImage> imageUsingArgsBackgroundBlur(const Ref<VLPortraitValues>&, const Ref<VLImage>& /*background*/) {
    return nullptr;
  }
};
