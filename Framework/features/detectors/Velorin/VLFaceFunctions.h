// Finds faces with Sightline, and converts its positions, which are normalised in the upright image, to pixels of the
// image as it is, from the origin of its extent. Orientations are those of image files, 1 to 8. Arrays of points hold
// VLVectors.
#pragma once
#include "Sightline/FaceObservation.h"
#include "Velorin/VLContext.h"

// Switches for VLOQDetectFaces: what the observations are to have, and whether small faces may be missed.
inline constexpr const char* kVLOQDetectOptionRequestLandmarks = "kVLOQDetectOptionRequestLandmarks";
inline constexpr const char* kVLOQDetectOptionRequestAttributes = "kVLOQDetectOptionRequestAttributes";
inline constexpr const char* kVLOQDetectOptionRequestPose = "kVLOQDetectOptionRequestPose";
inline constexpr const char* kVLOQDetectOptionRequestSegments = "kVLOQDetectOptionRequestSegments";
inline constexpr const char* kVLOQDetectOptionRequestFast = "kVLOQDetectOptionRequestFast";

// The regions of OQFaceLandmarks2D, which tells the order of their points.
inline constexpr const char* kVLOQLandmarkAllPoints = "allPoints";
inline constexpr const char* kVLOQLandmarkFaceContour = "faceContour";
inline constexpr const char* kVLOQLandmarkInnerLips = "innerLips";
inline constexpr const char* kVLOQLandmarkLeftEye = "leftEye";
inline constexpr const char* kVLOQLandmarkLeftEyebrow = "leftEyebrow";
inline constexpr const char* kVLOQLandmarkLeftPupil = "leftPupil";
inline constexpr const char* kVLOQLandmarkMedianLine = "medianLine";
inline constexpr const char* kVLOQLandmarkNose = "nose";
inline constexpr const char* kVLOQLandmarkNoseCrest = "noseCrest";
inline constexpr const char* kVLOQLandmarkOuterLips = "outerLips";
inline constexpr const char* kVLOQLandmarkRightEye = "rightEye";
inline constexpr const char* kVLOQLandmarkRightEyebrow = "rightEyebrow";
inline constexpr const char* kVLOQLandmarkRightPupil = "rightPupil";
// Other keys in records of faces.
inline constexpr const char* kVLOQLandmarkFace = "face";
inline constexpr const char* kVLOQLandmarkPropsJunkiness = "junkiness";
inline constexpr const char* kVLOQLandmarkPropsOrientation = "orientation";

// OQFaceObservations, the largest face first. Nil when the search can't run: without a picture of finite size, or
// without the vision module. Without a context a shared one renders.
BW_EXPORT Ref<BWArray> VLOQDetectFaces(const Ref<VLImage>&, int orientation, const Ref<VLContext>& = nullptr,
                                       const Ref<BWDictionary>& options = nullptr);
// The points of every region by its name; no points where the observation has no landmarks.
BW_EXPORT Ref<BWDictionary> VLOQDenormalizedLandmarks(const Ref<VLImage>&, int orientation,
                                                      const Ref<OQFaceObservation>&);

// The orientation in the image's properties, 0 when they have none. The four functions below use this orientation.
BW_EXPORT int VLOQgetOrientation(const Ref<VLImage>&);
BW_EXPORT LXPoint VLOQPointInOrientedImage(LXPoint normalized, const Ref<VLImage>&);
BW_EXPORT LXRect VLOQRectInOrientedImage(const LXRect& normalized, const Ref<VLImage>&);
BW_EXPORT Ref<BWArray> VLOQLandmarkInOrientedImage(const Ref<OQFaceLandmarkRegion2D>&, const Ref<VLImage>&);
// For each face a dictionary of three rectangles in whole pixels: "face", "leftEye" and "rightEye". Without
// observations the image is searched. Nil when there are no faces.
BW_EXPORT Ref<BWArray> VLOQOrientedImageLandmarkEyeRegions(const Ref<VLImage>&,
                                                           const Ref<BWArray>& observations = nullptr,
                                                           const Ref<VLContext>& = nullptr);

// Returns a region's bounding box in pixels of the upright image, or the box's area. The box is null if the region has
// no points.
BW_EXPORT LXRect VLOQBoundsOfLandmarkRegion(const Ref<OQFaceLandmarkRegion2D>&, LXSize imageSize);
BW_EXPORT double VLOQAreaOfBoundsOfLandmarkRegion(const Ref<OQFaceLandmarkRegion2D>&, LXSize imageSize);

BW_EXPORT LXPoint VLOQAverage(const Ref<BWArray>& points);      // NaN without points
BW_EXPORT LXRect VLOQBoundingRect(const Ref<BWArray>& points);  // a size of minus infinity without points
