// The chains of filters that make a blur map in rendering versions 1 to 3.
#pragma once
#include "Velorin/VLImage.h"
#include "depth/faces.h"

// All images have their origin at (0, 0).
struct BlurMapConstruction {
  Ref<VLImage> photo;        // in linear Display P3
  Ref<VLImage> shiftmap;     // finite everywhere
  Ref<VLImage> matte, hair;  // may be nil
  Ref<VLVector> leftEyes, rightEyes, midPoints, chins;
  LXRect focus;         // in fractions of the photo, from its bottom left corner
  LXSize originalSize;  // size of the capture in pixels
  float focalLength;    // in pixels of the capture
  float aperture;
  Ref<BWNumber> scale;
  Ref<BWDictionary> tuning;

  Ref<VLImage> blurMapV2() const;  // version 1: the shift map alone
  Ref<VLImage> blurMapV3() const;  // version 2: refined with the photo, corrected with the matte
  Ref<VLImage> blurMapV4() const;  // version 3: refined with the photo, corrected around faces and hair

 private:
  Ref<VLImage> upsampledShiftMap() const;
  Ref<VLImage> smoothShiftMapV2() const;
  Ref<VLImage> refineShiftMapV3(const Ref<VLImage>& mainImage, const Ref<VLImage>& lensModel) const;
  Ref<VLImage> focalPlane(const Ref<VLImage>& lensModel) const;
  Ref<VLImage> lensModelParams(const Ref<VLImage>& shifts) const;
  static Ref<VLImage> lensModelApply(const Ref<VLImage>& lensModel, const Ref<VLImage>& shifts);

  bool needToRunFaceMask() const;
  Faces faces(LXSize scale) const;
  Ref<VLImage> faceMaskParams(const Ref<VLImage>& blurMap, bool useNormalizedCoords) const;
  Ref<VLImage> faceMaskApply(const Ref<VLImage>& blurMap) const;
  Ref<VLImage> faceMaskDelta(const Ref<VLImage>& blurMap, float& distanceToAdd) const;
  Ref<VLImage> modified(const Ref<VLImage>& blurMap) const;
};
