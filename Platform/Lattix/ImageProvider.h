// An image whose pixels are generated on demand, in blocks or as one surface.
#pragma once
#include <functional>
#include <vector>

#include "Basework/Error.h"
#include "Lattix/BitmapInfo.h"
#include "Lattix/ColorSpace.h"
#include "Lattix/Geometry.h"
#include "Lattix/Properties.h"

class LXImage;
class LXImageProvider;
class Plexa;

// The pixels of a rectangle, in which rows count from the top. The memory is valid as long as the block.
class LXImageBlock : public BWObject {
  BW_CLASS(LXImageBlock)
  LXImageBlock() = default;
  LXImageBlock(const LXRect& rect, const uint8_t* data, size_t bytesPerRow, std::function<void()> release)
      : rect_(rect), data_(data), bytesPerRow_(bytesPerRow), release_(std::move(release)) {}
  const LXRect& rect() const { return rect_; }
  const uint8_t* data() const { return data_; }  // null if the pixels aren't available
  size_t bytesPerRow() const { return bytesPerRow_; }

 protected:
  ~LXImageBlock() override {
    if (release_) release_();
  }

 private:
  LXRect rect_;
  const uint8_t* data_ = nullptr;
  size_t bytesPerRow_ = 0;
  std::function<void()> release_;
};

class LXImageBlockSet : public BWObject {
  BW_CLASS(LXImageBlockSet)
  LXImageBlockSet() = default;
  LXImageBlockSet(const LXRect& rect, std::vector<Ref<LXImageBlock>> blocks)
      : rect_(rect), blocks_(std::move(blocks)) {}
  const LXRect& rect() const { return rect_; }  // the area that the blocks cover together
  size_t count() const { return blocks_.size(); }
  Ref<LXImageBlock> operator[](size_t i) const { return i < blocks_.size() ? blocks_[i] : nullptr; }

 private:
  LXRect rect_;
  std::vector<Ref<LXImageBlock>> blocks_;
};

enum class LXImageComponentType : int32_t { Integer8 = 1, Integer16 = 2, Float32 = 4, Float16 = 5, Packed10 = 6 };

// Options for blocks and surfaces. A provider returns nil if it can't meet a request.
inline constexpr const char* kLXImageBlockFormatRequest = "kLXImageBlockFormatRequest";
inline constexpr const char* kLXImageBlockColorSpaceRequest = "kLXImageBlockColorSpaceRequest";
inline constexpr const char* kLXImageBlockSingletonRequest = "kLXImageBlockSingletonRequest";
inline constexpr const char* kLXImageBlockTileRequest = "kLXImageBlockTileRequest";
inline constexpr const char* kLXImageBlockMarkAsReadOnlyRequest = "kLXImageBlockMarkAsReadOnlyRequest";
inline constexpr const char* kLXImageBlockBaseAddressAlignmentRequest = "kLXImageBlockBaseAddressAlignmentRequest";
inline constexpr const char* kLXImageBlockBytesPerRowAlignmentRequest = "kLXImageBlockBytesPerRowAlignmentRequest";
inline constexpr const char* kLXImageSurfaceFormatRequest = "kLXImageSurfaceFormatRequest";

// How the provider's pixels store alpha. Without any of these, there is no alpha component.
inline constexpr const char* kLXImageProviderAlphaIsOne = "kLXImageProviderAlphaIsOne";
inline constexpr const char* kLXImageProviderAlphaIsPremultiplied = "kLXImageProviderAlphaIsPremultiplied";
inline constexpr const char* kLXImageProviderAlphaIsNotPremultiplied = "kLXImageProviderAlphaIsNotPremultiplied";
// Hints from a provider to its users.
inline constexpr const char* kLXImageProviderPrefersBandedDecoding = "kLXImageProviderPrefersBandedDecoding";
inline constexpr const char* kLXImageProviderPreferedBandHeight = "kLXImageProviderPreferedBandHeight";

// A grid of squares over an image, each of which becomes one pixel of a smaller image. The grid begins at (x, y), and
// may extend beyond the image.
struct LXImageSquares {
  size_t side = 1;
  int64_t x = 0, y = 0;
  size_t width = 0, height = 0;  // number of squares
  auto operator<=>(const LXImageSquares&) const = default;
};

// The functions, and what they capture, exist as long as the provider. Any thread may call them, also at the same time.
struct LXImageProviderCallbacks {
  std::function<Ref<LXImageBlockSet>(LXImageProvider&, const LXRect&, const Ref<BWDictionary>& options)>
      copyImageBlockSet;
  std::function<Ref<Plexa>(LXImageProvider&, const Ref<BWDictionary>& options)> copyPlexa;  // optional
  std::function<Ref<LXImage>(LXImageProvider&, const LXImageSquares&)> copySmaller;         // optional
  std::function<float()> headroom;                                                          // optional; 0: unknown
  std::function<Ref<BWError>()> error;                                                      // optional; nil: none
};

class LXImageProvider : public BWObject {
  BW_CLASS(LXImageProvider)
  LXImageProvider();
  LXSize size() const { return size_; }
  size_t pixelSize() const { return pixelSize_; }  // in bytes
  size_t bitsPerComponent() const;
  LXImageComponentType componentType() const { return type_; }
  LXImageAlphaInfo alphaInfo() const { return static_cast<LXImageAlphaInfo>(info_ & kLXBitmapAlphaInfoMask); }
  LXBitmapInfo bitmapInfo() const { return info_; }
  const Ref<LXColorSpace>& colorSpace() const { return space_; }
  const LXImageProviderCallbacks& callbacks() const { return callbacks_; }
  Ref<BWObject> property(std::string_view key) const;
  void setProperty(std::string_view key, Any value);
  Ref<LXImageProvider> part(const LXRect&) const;  // a provider for a part of the image

 protected:
  ~LXImageProvider() override;

 private:
  friend Ref<LXImageProvider> LXImageProviderCreate(LXSize, LXImageComponentType, const Ref<LXColorSpace>&,
                                                    LXImageProviderCallbacks, const Ref<BWDictionary>&);
  LXSize size_;
  size_t pixelSize_ = 0;
  LXImageComponentType type_ = LXImageComponentType::Integer8;
  LXBitmapInfo info_ = 0;
  Ref<LXColorSpace> space_;
  LXImageProviderCallbacks callbacks_;
  LXProperties properties_;
};

// The options are the three keys for alpha. Nil for an invalid size, or a colour space that is neither gray nor RGB.
Ref<LXImageProvider> LXImageProviderCreate(LXSize, LXImageComponentType, const Ref<LXColorSpace>&,
                                           LXImageProviderCallbacks, const Ref<BWDictionary>& options);
// The pixels of a rectangle, clipped to the image. Nil if the provider can't return them with these options.
Ref<LXImageBlockSet> LXImageProviderCopyImageBlockSet(const Ref<LXImageProvider>&, const LXRect&);
Ref<LXImageBlockSet> LXImageProviderCopyImageBlockSetWithOptions(const Ref<LXImageProvider>&, const LXRect&,
                                                                 const Ref<BWDictionary>& options);
Ref<LXImageBlock> LXImageBlockSetGetImageBlock(const Ref<LXImageBlockSet>&, size_t index);
// The whole image as a surface, which the caller may keep. Nil if the provider doesn't support that.
Ref<Plexa> LXImageProviderCopyPlexa(const Ref<LXImageProvider>&, const Ref<BWDictionary>& options);
// A smaller image: each pixel is the average, in linear light, of its square. Outside the image, its edge pixels are
// repeated. Nil if the provider would have to keep all pixels for that, or can't average them.
Ref<LXImage> LXImageProviderCopySmaller(const Ref<LXImageProvider>&, const LXImageSquares&);
// Why the provider could return no pixels when it was last asked. Nil if it could, or doesn't know.
Ref<BWError> LXImageProviderGetError(const Ref<LXImageProvider>&);
