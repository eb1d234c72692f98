// An image whose pixels are made when they are asked for, in blocks or as one surface.
#pragma once
#include <functional>
#include <vector>

#include "Lattix/BitmapInfo.h"
#include "Lattix/ColorSpace.h"
#include "Lattix/Geometry.h"
#include "Lattix/Properties.h"

class LXImage;
class LXImageProvider;
class Plexa;

// The pixels of one rectangle. Rows count from the top. The memory lives as long as the block.
class LXImageBlock : public BWObject {
  BW_CLASS(LXImageBlock)
  LXImageBlock() = default;
  LXImageBlock(const LXRect& rect, const uint8_t* data, size_t bytesPerRow, std::function<void()> release)
      : rect_(rect), data_(data), bytesPerRow_(bytesPerRow), release_(std::move(release)) {}
  const LXRect& rect() const { return rect_; }
  const uint8_t* data() const { return data_; }  // null when the pixels can't be had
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
  const LXRect& rect() const { return rect_; }  // what the blocks cover together
  size_t count() const { return blocks_.size(); }
  Ref<LXImageBlock> operator[](size_t i) const { return i < blocks_.size() ? blocks_[i] : nullptr; }

 private:
  LXRect rect_;
  std::vector<Ref<LXImageBlock>> blocks_;
};

enum class LXImageComponentType : int32_t { Integer8 = 1, Integer16 = 2, Float32 = 4, Float16 = 5, Packed10 = 6 };

// What a client asks of blocks and surfaces. A provider that can't meet a request answers nil.
inline constexpr const char* kLXImageBlockFormatRequest = "kLXImageBlockFormatRequest";
inline constexpr const char* kLXImageBlockColorSpaceRequest = "kLXImageBlockColorSpaceRequest";
inline constexpr const char* kLXImageBlockSingletonRequest = "kLXImageBlockSingletonRequest";
inline constexpr const char* kLXImageBlockTileRequest = "kLXImageBlockTileRequest";
inline constexpr const char* kLXImageBlockMarkAsReadOnlyRequest = "kLXImageBlockMarkAsReadOnlyRequest";
inline constexpr const char* kLXImageBlockBaseAddressAlignmentRequest = "kLXImageBlockBaseAddressAlignmentRequest";
inline constexpr const char* kLXImageBlockBytesPerRowAlignmentRequest = "kLXImageBlockBytesPerRowAlignmentRequest";
inline constexpr const char* kLXImageSurfaceFormatRequest = "kLXImageSurfaceFormatRequest";

// How a provider's pixels carry alpha. With none of them there is no alpha component.
inline constexpr const char* kLXImageProviderAlphaIsOne = "kLXImageProviderAlphaIsOne";
inline constexpr const char* kLXImageProviderAlphaIsPremultiplied = "kLXImageProviderAlphaIsPremultiplied";
inline constexpr const char* kLXImageProviderAlphaIsNotPremultiplied = "kLXImageProviderAlphaIsNotPremultiplied";
// Properties by which a provider advises its clients.
inline constexpr const char* kLXImageProviderPrefersBandedDecoding = "kLXImageProviderPrefersBandedDecoding";
inline constexpr const char* kLXImageProviderPreferedBandHeight = "kLXImageProviderPreferedBandHeight";

// Pixels of a smaller picture, and where the whole one has them: squares from (x, y) on, which may lie beyond its
// sides.
struct LXImageSquares {
  size_t side = 1;
  int64_t x = 0, y = 0;
  size_t width = 0, height = 0;  // so many squares
  auto operator<=>(const LXImageSquares&) const = default;
};

// What the functions capture is kept as long as the provider lives. They may be called on any thread, also at once.
struct LXImageProviderCallbacks {
  std::function<Ref<LXImageBlockSet>(LXImageProvider&, const LXRect&, const Ref<BWDictionary>& options)>
      copyImageBlockSet;
  std::function<Ref<Plexa>(LXImageProvider&, const Ref<BWDictionary>& options)> copyPlexa;  // may be empty
  std::function<Ref<LXImage>(LXImageProvider&, const LXImageSquares&)> copySmaller;         // may be empty
  std::function<float()> headroom;  // may be empty; 0 when it isn't known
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
  Ref<LXImageProvider> part(const LXRect&) const;  // of an image cut to the rectangle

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

// The options are the three on alpha. Nil for an impossible size, or a space that is neither gray nor RGB.
Ref<LXImageProvider> LXImageProviderCreate(LXSize, LXImageComponentType, const Ref<LXColorSpace>&,
                                           LXImageProviderCallbacks, const Ref<BWDictionary>& options);
// The pixels of a rectangle, clipped to the image. Nil when the provider can't give them so.
Ref<LXImageBlockSet> LXImageProviderCopyImageBlockSet(const Ref<LXImageProvider>&, const LXRect&);
Ref<LXImageBlockSet> LXImageProviderCopyImageBlockSetWithOptions(const Ref<LXImageProvider>&, const LXRect&,
                                                                 const Ref<BWDictionary>& options);
Ref<LXImageBlock> LXImageBlockSetGetImageBlock(const Ref<LXImageBlockSet>&, size_t index);
// The whole image as a surface, which the caller may keep; nil when the provider makes none.
Ref<Plexa> LXImageProviderCopyPlexa(const Ref<LXImageProvider>&, const Ref<BWDictionary>& options);
// The image made smaller: each pixel has the mean light of its square, for which the image's edge pixels go on beyond
// it. Nil when the provider would have to keep all pixels for it, or can't mix them.
Ref<LXImage> LXImageProviderCopySmaller(const Ref<LXImageProvider>&, const LXImageSquares&);
