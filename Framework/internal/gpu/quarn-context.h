// Renders on the device: each program is one dispatch, in a command buffer of its own. The renders of a context run one
// after another on its queue, as does an application's own work on that queue.
#pragma once
#include "Work/Group.h"
#include "device/context.h"
#include "gpu/quarn-utilities.h"

namespace VL {

class KernelArchive;
class QuarnProgram;
class QuarnTextureManager;
class SurfaceUse;
struct ThreadGrid;

class QuarnContext : public Context, InstanceCounted<Type::QuarnContext> {
 public:
  static constexpr Type kType = Type::QuarnContext;
  // The index at which a destination's second plane is bound. Programs with generated source have it right after their
  // inputs instead.
  static constexpr uint64_t kPlaneTexture = 31;
  // Key in the user dictionary of an application's command buffer: the memory that the buffer will fill, as
  // PixelMemory values.
  static constexpr const char* kPromised = "org.velorin.promised";

  // The label must outlive the context. Without a queue nothing can be rendered.
  QuarnContext(Ref<QRNCommandQueue>, const char* label, const ContextOptions&);
  QuarnContext(const Context&, const char* label);  // the GPU shadow of another context, with a queue of its own
  QuarnContext(const QuarnContext&);                // a copy that uses the same queue

  // Contexts for the other kind of renderer, see Context::shadow(). The caller must hold the context's turn.
  static Ref<Context> QRNShadow(Context&);  // nil without a device
  Ref<Context> SWShadow();

  Type type() const override { return kType; }
  const BackendTraits& traits() const override { return kDeviceTraits; }
  bool is_cpu() const override { return false; }
  const char* name() const override;
  std::string deviceName() const override;
  const void* queue_address() const override { return queue_.get(); }
  const Ref<QRNCommandQueue>& queue() const { return queue_; }
  const Ref<QRNDevice>& device() const { return device_; }
  const char* label() const { return label_; }
  // Programs that were compiled ahead of time. A new context has all named archives; later ones can be added.
  const std::shared_ptr<KernelArchive>& archive() const { return archive_; }
  void add_archive(const std::string& name);
  BWDictionary* switch_dictionary() const override;
  void invalidate_switch_dictionary() override { switchDictionary_ = nullptr; }
  // No effect on the pixels, since the device compresses nothing.
  void setLossyIntermediates(bool on) override { lossyIntermediates_ = on; }
  bool lossyIntermediates() const override { return lossyIntermediates_; }
  void setPriority(int32_t p) override { VLQuarnCommandQueueSetPriority(queue_, p); }
  int32_t priority() const override { return 1 - queue_->GPUPriority(); }

  bool format_is_directly_supported_for_input(PixelFormat) const override;
  bool format_is_directly_supported_for_output(PixelFormat, DestinationType) const override;
  bool supports_sRGB_texture_for_format(PixelFormat, uint8_t usage) const override;
  bool supports_edge_mode(EdgeMode m) const override { return m == EdgeMode::Black || m == EdgeMode::Clamp; }
  bool supports_sample_mode(SampleMode, PixelFormat) const override { return true; }
  uint32_t supported_compute_features() const override;
  bool supportsDeferredLXImage() const override { return true; }
  size_t surface_rowbytes_alignment_for_input(PixelFormat) const override { return limits_.readAlignment; }
  size_t surface_rowbytes_alignment_for_output(PixelFormat) const override { return limits_.writeAlignment; }
  PixelFormat supported_plane_format(PixelFormat, uint64_t plane) const;  // for a format with two planes

  uint64_t max_texture_size() const override { return limits_.textureSize; }
  uint64_t max_input_image_size() const override { return limits_.textureSize; }
  uint64_t max_output_image_size() const override { return limits_.textureSize; }
  uint64_t max_texture_image_units() const override { return kPlaneTexture - 1; }  // two are left for the destination
  uint64_t max_fragment_uniform_vectors() const override { return limits_.bufferLength; }
  uint64_t max_fragment_uniform_size() const override { return limits_.bufferLength; }
  uint64_t max_render_load_bytes() const override { return render_load_or(256 << 20); }
  uint64_t max_device_memory() const override {
    return limits_.dedicatedMemory ? limits_.dedicatedMemory : limits_.sharedMemory;
  }

  uint8_t kernel_links(const Kernel&) const override;
  Ref<MainProgram> createMainProgram(const ProgramRequest&, ObjectArray& arguments) override;
  void createArguments(const MainProgram&, const ProgramRequest&, ObjectArray& arguments) override;
  Affine sampler_transform_for_extent(const LXRect& r) const override { return {1, 0, 0, 1, -r.x, -r.y}; }

  // A `Texture` holds the address of a QRNTexture for each plane.
  bool bind_lximage(LXImage*, const TextureDescriptor&, SamplerSlot) override;
  bool bind_surface(Plexa*, int32_t plane, const TextureDescriptor&, bool keep, SamplerSlot) override;
  bool bind_texture(const ClientTexture&, SamplerSlot) override;
  bool bind_intermediate(const Texture&, SamplerSlot) override;
  TextureAccess texture_access(const ClientTexture&) const override;

  // After this, renders are encoded into the application's command buffer until the destination is unset. The
  // application commits it.
  void set_command_buffer(Ref<QRNCommandBuffer> b) { clientBuffer_ = std::move(b); }
  // The buffer of the node that is being rendered.
  const Ref<QRNCommandBuffer>& current_command_buffer() const { return current_; }
  bool has_client_command_buffer() const { return static_cast<bool>(clientBuffer_); }
  bool set_bitmap_destination(Bitmap*, LXSize, const TextureDescriptor&, uint64_t xmul) override;
  bool set_surface_destination(Plexa*, LXSize, const TextureDescriptor&) override;
  bool set_texture_destination(const Texture&, LXSize) override;
  bool set_texture_destination(std::function<Texture()>, LXSize) override;
  void unset_destination() override;
  DestinationDescriptor destination_descriptor() const override { return destination_.descriptor; }
  void readback_bitmap(Bitmap*, const output_swizzle_info&) override;
  bool convert_on_device(const void*, uint64_t rowBytes, ISize, const Ref<Plexa>&, ConvertType) const override;

  LXRect plain_destination() const override;
  void render_root_node(TileTask&, const parentROI&, Closure scheduled, Closure completed) override;
  void render_intermediate_node(TileTask&, const parentROI&, intermediate_t&, bool synchronizeInputs,
                                Closure completed) override;
  void after_render() override;
  void waitForCompletion() override;
  TextureManager& texture_manager() override;

 protected:
  ~QuarnContext() override;

 private:
  struct Destination {
    Ref<QRNTexture> planes[2];
    DestinationDescriptor descriptor;
    std::function<Texture()> provider;  // called when the pixels are needed
    bool readBack = false;              // a bitmap to whose memory the device can't write
  };
  struct BoundTexture {
    Ref<QRNTexture> texture;
    Ref<QRNSamplerState> sampler;
  };
  // Where one dispatch writes.
  struct Output {
    const Ref<QRNTexture> (&planes)[2];
    const LXRect place;  // the rectangle in working space that these planes hold
  };

  template <class From>  // `From` is ContextOptions, or another context
  QuarnContext(const From&, Ref<QRNCommandQueue>, const char* label);
  void begin_pass(const parentROI&, bool own);
  bool comes_too_early(ProgramNode&) const;  // whether the program would read pixels that aren't there yet
  void commit(Ref<QRNCommandBuffer>);
  void hand_over();
  void finish(TileTask&, const parentROI&, Ref<Plexa> result, std::string reason, std::vector<SurfaceUse>,
              Closure completed);
  // These return why nothing was rendered, or an empty text.
  std::string render_node(TileTask&, const parentROI&, const Output&, std::vector<SurfaceUse>& sources);
  std::string bind_arguments(TileTask&, const parentROI&, const QuarnProgram&, const Output&, ISize threads,
                             std::vector<uint8_t>& buffer, std::vector<SurfaceUse>& sources);
  void clear(const Output&, const LXRect& part);
  void encode(TileTask&, const QuarnProgram&, const Ref<QRNComputePipelineState>&, const Output&, ISize threads,
              const ThreadGrid&, const std::vector<uint8_t>& buffer);

  const Ref<QRNCommandQueue> queue_;
  const Ref<QRNDevice> device_;
  const char* const label_;
  const VLQuarnDeviceLimits limits_;
  const std::shared_ptr<KernelArchive> archive_;
  const std::unique_ptr<QuarnTextureManager> textures_;
  Ref<QRNSamplerState> samplers_[2][2];  // [SampleMode][EdgeMode]
  mutable Ref<BWDictionary> switchDictionary_;
  std::atomic<bool> lossyIntermediates_{false};

  Destination destination_;
  Ref<QRNCommandBuffer> clientBuffer_, current_;
  const work::Group pending_;                // work that the device hasn't finished
  std::vector<Ref<QRNCommandBuffer>> kept_;  // encoded, and run by the thread that waits for the render
  std::vector<BoundTexture> bound_;          // inputs of the dispatch that is being encoded
  bool rendered_ = false;                    // whether the destination's pixels were rendered
};

}  // namespace VL
