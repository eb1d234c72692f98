// What commands work on: textures, buffers, samplers. Texture rows run from the top.
#pragma once
#include <memory>
#include <string>

#include "Quarn/Device.h"

class Plexa;
namespace quarn {
struct Image;
struct Storage;
}  // namespace quarn

struct QRNTextureDescriptor {
  QRNTextureType textureType = QRNTextureType2D;
  uint32_t pixelFormat = 0;
  uint64_t width = 0, height = 0, arrayLength = 1;
  uint32_t usage = QRNTextureUsageShaderRead;
  QRNStorageMode storageMode = QRNStorageModeShared;
};

// An image in memory of its own, over a plane of a surface, or over slices of another texture.
class QRNTexture : public BWObject {
  BW_CLASS(QRNTexture)
  QRNTexture() = default;
  QRNTexture(const QRNTextureDescriptor& d, std::shared_ptr<const quarn::Image> image)
      : descriptor_(d), image_(std::move(image)) {}

  Ref<QRNDevice> device() const { return isNil() ? nullptr : QRNCreateSystemDefaultDevice(); }
  QRNTextureType textureType() const { return descriptor_.textureType; }
  uint32_t pixelFormat() const { return descriptor_.pixelFormat; }
  uint64_t width() const { return descriptor_.width; }
  uint64_t height() const { return descriptor_.height; }
  uint64_t depth() const { return isNil() ? 0 : 1; }
  uint64_t arrayLength() const { return isNil() ? 0 : descriptor_.arrayLength; }
  uint32_t usage() const { return descriptor_.usage; }
  QRNStorageMode storageMode() const { return descriptor_.storageMode; }
  Ref<Plexa> plexa() const;  // the surface that has the texture's memory, or nil
  uint64_t plexaPlane() const;

  // The same memory in another format of the same size, as one slice (2-D) or several (array); nil when it can't be.
  Ref<QRNTexture> newTextureViewWithPixelFormat(uint32_t format) const;
  Ref<QRNTexture> newTextureViewWithPixelFormat(uint32_t format, QRNTextureType, uint64_t firstSlice,
                                                uint64_t sliceCount) const;

  struct Memory {
    const uint8_t* first;
    uint64_t bytesPerRow;
  };
  Memory memory() const;  // memory of the first slice, to tell whether textures share it

  // Copies pixels at once, without waiting for command queues. Pixels outside the texture are skipped.
  void getBytes(void* bytes, uint64_t bytesPerRow, const QRNRegion&, uint64_t slice = 0) const;
  void replaceRegion(const QRNRegion&, const void* bytes, uint64_t bytesPerRow, uint64_t slice = 0);

  const std::string& label() const { return label_; }
  void setLabel(std::string_view label) {
    if (!isNil()) label_ = label;
  }
  std::string description() const override;
  const quarn::Image* image() const { return image_.get(); }

 private:
  QRNTextureDescriptor descriptor_;
  std::shared_ptr<const quarn::Image> image_;
  std::string label_;
};

// Memory for programs. It starts as zeroes.
class QRNBuffer : public BWObject {
  BW_CLASS(QRNBuffer)
  QRNBuffer() = default;
  QRNBuffer(uint64_t length, std::shared_ptr<quarn::Storage> storage) : length_(length), storage_(std::move(storage)) {}
  Ref<QRNDevice> device() const { return isNil() ? nullptr : QRNCreateSystemDefaultDevice(); }
  void* contents() const;
  uint64_t length() const { return length_; }
  const std::string& label() const { return label_; }
  void setLabel(std::string_view label) {
    if (!isNil()) label_ = label;
  }

 private:
  uint64_t length_ = 0;
  std::shared_ptr<quarn::Storage> storage_;
  std::string label_;
};

struct QRNSamplerDescriptor {
  QRNSamplerFilter minFilter = QRNSamplerFilterNearest, magFilter = QRNSamplerFilterNearest;
  QRNSamplerAddressMode sAddressMode = QRNSamplerAddressModeClampToEdge,
                        tAddressMode = QRNSamplerAddressModeClampToEdge;
  bool normalizedCoordinates = true;
  std::string label;
};

class QRNSamplerState : public BWObject {
  BW_CLASS(QRNSamplerState)
  QRNSamplerState() = default;
  explicit QRNSamplerState(QRNSamplerDescriptor d) : descriptor_(std::move(d)) {}
  const QRNSamplerDescriptor& descriptor() const { return descriptor_; }
  const std::string& label() const { return descriptor_.label; }

 private:
  QRNSamplerDescriptor descriptor_;
};
