// The images of an OpenCL context: over the surfaces of intermediates, and over the pixels of sources for as long as a
// tile is rendered.
#pragma once
#include "WrapCL/Image.h"
#include "render/textures/device-texture-manager.h"

class LXImage;

namespace VL {

struct ClientTexture;

// Counts for a context's whole lifetime.
struct CLRenderStats {
  uint64_t images = 0, pixelsRendered = 0, bytesUploaded = 0;
  void print() const;
};

// An OpenCL image. A Texture has its address but holds no reference, so somebody else must.
class CLImage : public wrapcl::Image {
 public:
  CLImage(const wrapcl::Device&, const wrapcl::Pixels&, cl_mem_flags access);
  ~CLImage();
  CLImage(const CLImage&) = delete;

  static CLImage& of(const Texture& t) { return *reinterpret_cast<CLImage*>(t.id); }
  Texture as_texture() { return {reinterpret_cast<uint64_t>(this)}; }

  // The memory always has the current pixels. If the image is a copy of it, this updates the copy.
  cl_mem current();
  void pixels_changed() { loaded_ = false; }

 private:
  bool loaded_ = false;
};

// The pixels of one plane. The size may be less than the plane's.
wrapcl::Pixels cl_pixels_of(const Ref<Plexa>&, size_t plane, PixelFormat, ISize);

class CLModernTextureManager final : public DeviceTextureManager {
 public:
  CLModernTextureManager(const Context&, const wrapcl::Device&, CLRenderStats&);

  // Null, with a log message, on failure. The pixels stay in memory as long as the returned object.
  Source texture_for_Plexa(const Ref<Plexa>&, size_t plane, PixelFormat);
  Source texture_for_LXImage(const Ref<LXImage>&, PixelFormat);
  Source texture_for_GL(const ClientTexture&);

 private:
  PixelFormat stored_format(const IntermediateDescriptor&) const override;
  Intermediate over(const Ref<Plexa>&, const IntermediateDescriptor&, ISize) override;
  Intermediate plain(const IntermediateDescriptor&, ISize) override;
  Intermediate intermediate(const wrapcl::Pixels&);
  bool count(const CLImage&, const char* what);

  const Context& context_;
  const wrapcl::Device& device_;
  CLRenderStats& stats_;
};

}  // namespace VL
