// Renders through OpenCL on the CPU: each program is one kernel, run over its rectangle. All contexts share the device;
// each has a queue of its own.
#pragma once
#include <optional>

#include "Plexa/SurfaceLock.h"
#include "Work/Group.h"
#include "core/kernel-stats.h"
#include "device/context.h"
#include "opencl/cl-texture-manager.h"

namespace VL {

class CLMainProgram;
class CLModernKernel;
class Completion;
class TextureSampler;

bool can_use_clsw();  // whether OpenCL contexts can be created; the log tells once why not

class CLModernContext final : public Context, InstanceCounted<Type::CLContext> {
 public:
  static constexpr Type kType = Type::CLContext;

  // Only create a context if can_use_clsw() returns true.
  explicit CLModernContext(const ContextOptions&);
  CLModernContext(const CLModernContext&);

  Type type() const override { return kType; }
  const BackendTraits& traits() const override { return kOpenCLTraits; }
  bool is_cpu() const override { return true; }
  const char* name() const override { return "cpu"; }
  std::string deviceName() const override;
  const void* queue_address() const override { return queue_.get(); }
  BWDictionary* switch_dictionary() const override;
  void invalidate_switch_dictionary() override;

  bool format_is_directly_supported_for_input(PixelFormat) const override;
  bool format_is_directly_supported_for_output(PixelFormat, DestinationType) const override;
  bool supports_edge_mode(EdgeMode m) const override { return m == EdgeMode::Black || m == EdgeMode::Clamp; }
  bool supports_sample_mode(SampleMode, PixelFormat) const override { return true; }
  uint32_t supported_compute_features() const override;
  bool supportsDeferredLXImage() const override { return true; }
  size_t surface_rowbytes_alignment_for_input(PixelFormat) const override { return 4; }
  // Rows of any other alignment than a pixel's are copied.
  size_t surface_rowbytes_alignment_for_output(PixelFormat) const override { return 1; }

  uint64_t max_texture_size() const override;
  uint64_t max_input_image_size() const override { return max_texture_size(); }
  uint64_t max_output_image_size() const override { return max_texture_size(); }
  uint64_t max_texture_image_units() const override { return device_.readImages; }
  uint64_t max_fragment_uniform_vectors() const override { return device_.constantArguments; }
  uint64_t max_fragment_uniform_size() const override { return device_.parameterBytes; }
  uint64_t max_render_load_bytes() const override { return render_load_or(512 << 20); }
  uint64_t max_device_memory() const override;

  Ref<MainProgram> createMainProgram(const ProgramRequest&, ObjectArray& arguments) override;
  void createArguments(const MainProgram&, const ProgramRequest&, ObjectArray& arguments) override;
  size_t kernel_argument_size(KernelArgumentType) const override;
  Affine sampler_transform_for_extent(const LXRect& r) const override { return {1, 0, 0, 1, -r.x, -r.y}; }

  // Each of these functions sets two parameters of the kernel that is being bound: the pixels, and how they are read.
  bool bind_lximage(LXImage*, const TextureDescriptor&, SamplerSlot) override;
  bool bind_surface(Plexa*, int32_t plane, const TextureDescriptor&, bool keep, SamplerSlot) override;
  bool bind_texture(const ClientTexture&, SamplerSlot) override;  // an OpenGL texture
  bool bind_intermediate(const Texture&, SamplerSlot) override;
  TextureAccess texture_access(const ClientTexture&) const override;

  bool set_bitmap_destination(Bitmap*, LXSize, const TextureDescriptor&, uint64_t xmul) override;
  bool set_surface_destination(Plexa*, LXSize, const TextureDescriptor&) override;
  bool set_texture_destination(const Texture&, LXSize) override { return false; }
  void unset_destination() override;
  DestinationDescriptor destination_descriptor() const override { return {destinationFormat_}; }

  // The root's pixels are there when it returns; intermediates are only put on the queue.
  void render_root_node(TileTask&, const parentROI&, Closure scheduled, Closure completed) override;
  void render_intermediate_node(TileTask&, const parentROI&, intermediate_t&, bool, Closure completed) override;
  void after_render() override;
  void waitForCompletion() override;
  TextureManager& texture_manager() override { return textures_; }

 private:
  struct Pass;

  ~CLModernContext() override;
  void init();
  bool set_destination(const wrapcl::Pixels&, PixelFormat, const char* kind);
  bool bind_source(DeviceTextureManager::Source, SamplerSlot);

  // `place` is the rectangle that the image holds. The returned texts say why nothing was rendered, or are empty.
  void render_node(Completion, const parentROI&, CLImage&, const LXRect& place);
  std::string start(Pass&, const parentROI&, cl_mem output, const LXRect& place, const IRect& part);
  std::string bind_arguments(Pass&, const parentROI&, cl_mem output, const LXRect& place, const IRect& part);
  std::string enqueueForRect(Pass&, const IRect& part);
  void complete_later(std::unique_ptr<Pass>);

  const wrapcl::Device& device_;
  wrapcl::Owned<cl_command_queue> queue_;
  CLRenderStats stats_;
  std::optional<KernelStats> kernelStats_;  // while times are printed
  CLModernTextureManager textures_;
  mutable Ref<BWDictionary> switchDictionary_;

  std::optional<SurfaceLock> destinationLock_;
  std::optional<CLImage> destination_;
  PixelFormat destinationFormat_ = kVLFormatNil;

  const CLModernKernel* kernel_ = nullptr;           // the kernel whose arguments are being bound
  std::vector<DeviceTextureManager::Source> bound_;  // the sources that were bound to it
  const work::Group withDriver_;                     // passes whose end the driver has yet to report
};

}  // namespace VL
