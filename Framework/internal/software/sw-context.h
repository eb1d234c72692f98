// The software renderer: computes each program's region on the CPU, in bands of rows and on several threads.
#pragma once
#include <algorithm>

#include "device/context.h"
#include "software/bitmap-sampler.h"

namespace VL {

class SWTextureManager;
struct roiKey;

class SWContext : public Context, InstanceCounted<Type::SWContext> {
 public:
  static constexpr Type kType = Type::SWContext;
  explicit SWContext(const ContextOptions&);
  explicit SWContext(const Context&);  // the software shadow of another context, see Context::shadow()

  Type type() const override { return kType; }
  const BackendTraits& traits() const override { return kSoftwareTraits; }
  bool is_cpu() const override { return true; }
  const char* name() const override { return "sw"; }
  std::string deviceName() const override;  // the CPU's name
  BWDictionary* switch_dictionary() const override;
  void invalidate_switch_dictionary() override { switchDictionary_ = nullptr; }

  void setPriority(int32_t p) override { priority_ = std::clamp(p, -1, 1); }
  int32_t priority() const override { return priority_; }

  bool format_is_directly_supported_for_input(PixelFormat) const override;
  bool format_is_directly_supported_for_output(PixelFormat, DestinationType) const override;
  bool supports_edge_mode(EdgeMode m) const override { return m == EdgeMode::Clamp; }
  bool supports_sample_mode(SampleMode, PixelFormat) const override { return true; }
  bool supportsDeferredLXImage() const override { return true; }
  size_t surface_rowbytes_alignment_for_input(PixelFormat) const override { return 16; }
  size_t surface_rowbytes_alignment_for_output(PixelFormat) const override { return 16; }

  uint64_t max_texture_size() const override;
  uint64_t max_input_image_size() const override { return max_texture_size(); }
  uint64_t max_output_image_size() const override { return max_texture_size(); }
  uint64_t max_texture_image_units() const override { return UINT32_MAX; }
  uint64_t max_fragment_uniform_vectors() const override { return UINT32_MAX; }
  uint64_t max_fragment_uniform_size() const override { return UINT32_MAX; }
  uint64_t max_device_memory() const override;
  uint64_t max_render_load_bytes() const override { return render_load_or(512 << 20); }

  Ref<MainProgram> createMainProgram(const ProgramRequest&, ObjectArray& arguments) override;
  void createArguments(const MainProgram&, const ProgramRequest&, ObjectArray& arguments) override;
  Affine sampler_transform_for_extent(const LXRect& r) const override { return {1, 0, 0, 1, -r.x, -r.y}; }

  // Nothing to bind: programs read their inputs directly.
  bool bind_lximage(LXImage*, const TextureDescriptor&, SamplerSlot) override { return true; }
  bool bind_surface(Plexa*, int32_t, const TextureDescriptor&, bool, SamplerSlot) override { return true; }
  bool bind_texture(const ClientTexture&, SamplerSlot) override { return true; }
  bool bind_intermediate(const Texture&, SamplerSlot) override { return true; }

  // Destinations stay until they are unset. A surface is locked until then.
  bool set_bitmap_destination(Bitmap*, LXSize, const TextureDescriptor&, uint64_t xmul) override;
  bool set_surface_destination(Plexa*, LXSize, const TextureDescriptor&) override;
  bool set_texture_destination(const Texture&, LXSize) override { return false; }
  void unset_destination() override;
  const BitmapSampler* destination() const { return destination_.get(); }

  // Both render functions return when the pixels are written.
  void render_root_node(TileTask&, const parentROI&, Closure scheduled, Closure completed) override;
  void render_intermediate_node(TileTask&, const parentROI&, intermediate_t&, bool, Closure completed) override;
  void after_render() override;
  void waitForCompletion() override {}
  TextureManager& texture_manager() override;

  // Computes a tile of a program. Pixel (0, 0) of the destination is the origin of `place`, and nothing outside of
  // `place` is written. Returns why nothing was rendered, or an empty text. If there is a task, the time spent on
  // reading sources is added to it.
  std::string render_node(const parentROI&, const LXRect& place, const BitmapSampler& destination, TileTask* = nullptr);

 protected:
  ~SWContext() override;
  // The surface with a region of another program's result, which begins at its first pixel. Nil if there is none.
  virtual Ref<Plexa> intermediate_surface(const roiKey&);

 private:
  class Inputs;
  void render_timed(TileTask&, const parentROI&, const LXRect& place, const BitmapSampler&);

  const std::unique_ptr<SWTextureManager> textures_;
  Ref<Bitmap> destinationBitmap_;
  Ref<Plexa> destinationSurface_;
  Ref<BitmapSampler> destination_;
  mutable Ref<BWDictionary> switchDictionary_;
  std::atomic<int32_t> priority_{0};
};

}  // namespace VL
