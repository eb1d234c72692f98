// What detectors find. Features never change, and any thread may read them. Their positions grow to the right and
// upwards; VLDetector.h says from where.
#pragma once
#include "Basework/Array.h"
#include "Basework/Dictionary.h"
#include "Lattix/Geometry.h"
#include "Velorin/VLBarcodeDescriptor.h"

inline constexpr const char* VLFeatureTypeFace = "Face";
inline constexpr const char* VLFeatureTypeRectangle = "Rectangle";
inline constexpr const char* VLFeatureTypeQRCode = "QRCode";
inline constexpr const char* VLFeatureTypeText = "Text";

class BW_EXPORT VLFeature : public BWObject {
  BW_CLASS(VLFeature)
  virtual std::string_view type() const { return {}; }
  virtual LXRect bounds() const { return LXRectNull; }
  virtual std::string debugDescription() const;

 protected:
  VLFeature() = default;
  template <class T>
  friend T* bwNil();
};

// "Left" is the side that lies to the left in the upright picture. Check `hasMouthPosition` before you read
// `mouthPosition`, and so on.
class BW_EXPORT VLFaceFeature final : public VLFeature {
  BW_CLASS(VLFaceFeature)
  struct Details {
    bool hasLeftEyePosition = false;
    LXPoint leftEyePosition;
    bool hasRightEyePosition = false;
    LXPoint rightEyePosition;
    bool hasMouthPosition = false;
    LXPoint mouthPosition;
    bool hasFaceAngle = false;
    float faceAngle = 0;
    bool hasTrackingID = false;
    int32_t trackingID = 0;
    bool hasTrackingFrameCount = false;
    int32_t trackingFrameCount = 0;
    bool hasSmile = false, leftEyeClosed = false, rightEyeClosed = false;
    Ref<BWDictionary> landmarks;  // copied by withBounds()
  };
  VLFaceFeature() = default;
  static Ref<VLFaceFeature> withBounds(const LXRect&, const Details&);

  std::string_view type() const override { return VLFeatureTypeFace; }
  LXRect bounds() const override { return bounds_; }
  bool hasLeftEyePosition() const { return details_.hasLeftEyePosition; }
  LXPoint leftEyePosition() const { return details_.leftEyePosition; }
  bool hasRightEyePosition() const { return details_.hasRightEyePosition; }
  LXPoint rightEyePosition() const { return details_.rightEyePosition; }
  bool hasMouthPosition() const { return details_.hasMouthPosition; }
  LXPoint mouthPosition() const { return details_.mouthPosition; }
  bool hasFaceAngle() const { return details_.hasFaceAngle; }
  float faceAngle() const { return details_.faceAngle; }  // degrees by which the head leans clockwise, when upright
  bool hasTrackingID() const { return details_.hasTrackingID; }
  int32_t trackingID() const { return details_.trackingID; }
  bool hasTrackingFrameCount() const { return details_.hasTrackingFrameCount; }
  int32_t trackingFrameCount() const { return details_.trackingFrameCount; }
  // Smiles and closed eyes are only detected if the search asked for them. Otherwise these functions return false.
  bool hasSmile() const { return details_.hasSmile; }
  bool leftEyeClosed() const { return details_.leftEyeClosed; }
  bool rightEyeClosed() const { return details_.rightEyeClosed; }
  // Arrays of points, as VLVectors, by the region names of VLFaceFunctions.h. Empty from the legacy detector.
  const Ref<BWDictionary>& landmarks() const { return details_.landmarks; }
  std::string debugDescription() const override;

 private:
  LXRect bounds_;
  Details details_;
};

// Something rectangular, which perspective may have turned into any quadrilateral.
class BW_EXPORT VLQuadrilateralFeature : public VLFeature {
  BW_CLASS(VLQuadrilateralFeature)
  LXRect bounds() const override { return shape_.bounds; }
  LXPoint topLeft() const { return shape_.topLeft; }
  LXPoint topRight() const { return shape_.topRight; }
  LXPoint bottomLeft() const { return shape_.bottomLeft; }
  LXPoint bottomRight() const { return shape_.bottomRight; }

 protected:
  VLQuadrilateralFeature() = default;
  template <class T>
  friend T* bwNil();
  struct Shape {
    LXRect bounds;
    LXPoint topLeft, topRight, bottomLeft, bottomRight;
  };
  Shape shape_;
};

class BW_EXPORT VLRectangleFeature final : public VLQuadrilateralFeature {
  BW_CLASS(VLRectangleFeature)
  static Ref<VLRectangleFeature> withBounds(const LXRect&, LXPoint topLeft, LXPoint topRight, LXPoint bottomLeft,
                                            LXPoint bottomRight);
  std::string_view type() const override { return VLFeatureTypeRectangle; }
};

// The corners are the symbol's own: `topLeft` is where its top left corner is, even if it lies upside down. The feature
// can be copied and archived.
class BW_EXPORT VLQRCodeFeature final : public VLQuadrilateralFeature {
  BW_CLASS(VLQRCodeFeature)
  struct InternalRepresentation {
    LXRect bounds;
    LXPoint topLeft, topRight, bottomLeft, bottomRight;
    Ref<VLQRCodeDescriptor> descriptor;
  };
  static Ref<VLQRCodeFeature> featureWithInternalRepresentation(const InternalRepresentation&);
  std::string_view type() const override { return VLFeatureTypeQRCode; }
  const Ref<VLQRCodeDescriptor>& symbolDescriptor() const { return descriptor_; }
  // Bytes that are no text come as the characters of Latin-1. Nil without a descriptor, or if its payload is broken.
  Ref<BWString> messageString() const;
  Ref<BWObject> copy() const override;
  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

 private:
  Ref<VLQRCodeDescriptor> descriptor_;
};

// A line, whose sub-features are its words; or a word.
class BW_EXPORT VLTextFeature final : public VLQuadrilateralFeature {
  BW_CLASS(VLTextFeature)
  static Ref<VLTextFeature> withBounds(const LXRect&, LXPoint topLeft, LXPoint topRight, LXPoint bottomLeft,
                                       LXPoint bottomRight, const Ref<BWArray>& subFeatures,
                                       const Ref<BWString>& messageString);
  std::string_view type() const override { return VLFeatureTypeText; }
  const Ref<BWArray>& subFeatures() const { return subFeatures_; }
  const Ref<BWString>& messageString() const { return messageString_; }

 private:
  Ref<BWArray> subFeatures_;
  Ref<BWString> messageString_;
};
