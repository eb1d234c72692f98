// Renders with OpenGL: each program draws one rectangle. The backend has an OpenGL context of its own, which shares its
// objects with the application's, if there is one. Only the last pass into the application's framebuffer is drawn in
// the application's context. A pass into a destination is complete when it returns, so no other thread still uses
// OpenGL when the application closes its display.
#pragma once
#include <variant>

#include "device/context.h"
#include "opengl/gl-drawable.h"
#include "opengl/gl-quad.h"
#include "opengl/gl-texture-manager.h"
#include "render/textures/sampler-binding.h"

namespace VL {

class Completion;

class GLContext final : public Context, InstanceCounted<Type::GLContext> {
 public:
  static constexpr Type kType = Type::GLContext;

  // Each may be nil.
  struct ShareContextInfo {
    Ref<LXLContext> client;
    Ref<LXLPixelFormat> pixelFormat;
    Ref<LXLContext> share;  // shares its objects with the new one if there is no client
  };
  // Null if the driver creates no context.
  static Ref<GLContext> create(const ShareContextInfo&, const ContextOptions&);
  Ref<GLContext> clone() const;
  GLContext(const ContextOptions&, Ref<LXLContext> client, Ref<LXLContext> own);
  GLContext(const GLContext&, Ref<LXLContext> own);

  Type type() const override { return kType; }
  const BackendTraits& traits() const override { return kOpenGLTraits; }
  bool is_cpu() const override { return false; }
  const char* name() const override { return "opengl"; }
  std::string deviceName() const override { return renderer_.empty() ? "Unknown OpenGL Device" : renderer_; }
  const Ref<LXLContext>& client() const { return client_; }
  const GLDevice& device() const { return *device_; }
  void setPriority(int32_t p) override {
    if (p == 1 || p == -1) priority_ = p;
  }
  int32_t priority() const override { return priority_; }
  void insert_event_marker(std::string_view) const;

  bool format_is_directly_supported_for_input(PixelFormat) const override;
  bool format_is_directly_supported_for_output(PixelFormat, DestinationType) const override;
  bool supports_sRGB_texture_for_format(PixelFormat, uint8_t usage) const override;
  bool supports_edge_mode(EdgeMode m) const override { return m == EdgeMode::Clamp; }
  bool supports_sample_mode(SampleMode, PixelFormat) const override { return true; }
  uint32_t supported_compute_features() const override;
  bool supportsDeferredLXImage() const override { return true; }
  size_t surface_rowbytes_alignment_for_input(PixelFormat) const override { return kRowAlignment; }
  size_t surface_rowbytes_alignment_for_output(PixelFormat) const override { return kRowAlignment; }

  uint64_t max_texture_size() const override { return limits_.textureSize; }
  uint64_t max_input_image_size() const override { return limits_.textureSize; }
  uint64_t max_output_image_size() const override { return limits_.outputSize; }
  uint64_t max_texture_image_units() const override { return limits_.textureUnits; }
  uint64_t max_fragment_uniform_vectors() const override { return limits_.uniformVectors; }
  uint64_t max_fragment_uniform_size() const override { return limits_.uniformVectors * 16; }
  uint64_t max_render_load_bytes() const override { return render_load_or(256 << 20); }
  uint64_t max_device_memory() const override { return limits_.memory; }

  Ref<MainProgram> createMainProgram(const ProgramRequest&, ObjectArray& arguments) override;
  void createArguments(const MainProgram&, const ProgramRequest&, ObjectArray& arguments) override;
  std::function<void()> first_run(const ProgramNode&, bool isRoot) override;
  void clear_caches() override;
  Affine sampler_transform_for_extent(const LXRect& r) const override { return {1, 0, 0, 1, -r.x, -r.y}; }

  // The slot's argument is the texture unit.
  bool bind_lximage(LXImage*, const TextureDescriptor&, SamplerSlot) override;
  bool bind_surface(Plexa*, int32_t plane, const TextureDescriptor&, bool keep, SamplerSlot) override;
  bool bind_texture(const ClientTexture&, SamplerSlot) override;
  bool bind_intermediate(const Texture&, SamplerSlot) override;
  TextureAccess texture_access(const ClientTexture&) const override;

  bool set_bitmap_destination(Bitmap*, LXSize, const TextureDescriptor&, uint64_t xmul) override;
  bool set_surface_destination(Plexa*, LXSize, const TextureDescriptor&) override;
  bool set_texture_destination(const Texture&, LXSize) override;
  using Context::set_texture_destination;
  void set_texture_holds_light() { destination_.holdsLight = true; }
  bool set_user_destination() override;
  PixelFormat user_destination_format() const override;
  // Sets where the next image appears in the application's framebuffer, in the application's coordinates. Returns the
  // size in pixels that the image should have.
  LXSize set_user_rectangle(const LXRect&, const LXSize& source);
  bool is_user_destination_srgb() const;  // can be called at any time
  void unset_destination() override;
  DestinationDescriptor destination_descriptor() const override { return destination_.descriptor; }

  void render_root_node(TileTask&, const parentROI&, Closure scheduled, Closure completed) override;
  void render_intermediate_node(TileTask&, const parentROI&, intermediate_t&, bool, Closure completed) override;
  void after_render() override;
  void waitForCompletion() override;
  TextureManager& texture_manager() override { return *textures_; }

 protected:
  ~GLContext() override;

 private:
  static constexpr size_t kRowAlignment = 16;
  struct Limits {
    uint64_t textureSize = 0, outputSize = 0, textureUnits = 0, uniformVectors = 0, memory = 0;
  };
  struct Destination {
    std::variant<std::monostate, MemoryRows, Ref<Plexa>, Texture, GLDrawable> where;
    LXSize size;
    DestinationDescriptor descriptor;
    bool holdsLight = false;  // if the application's texture decodes sRGB on reading, encode on writing
    // For the application's framebuffer: a rectangle in its coordinates, and the size in pixels of the
    // image drawn there.
    LXRect clientRect{};
    LXSize clientPicture{};
  };
  // A program that is ready to be drawn, and where.
  struct Pass {
    GLQuad quad;
    Affine toProgram;  // from the pixels of the whole destination
    IRect pixels;
    Drawn drawn;
  };
  struct DrawOptions {
    bool encodes = false, blends = false, halves = false;
  };

  // The formats of the textures that a pass draws to. For a surface with two planes: luma, chroma of each pixel, and
  // subsampled chroma.
  struct Target {
    std::vector<GLFormatInfo> formats;
    DrawOptions options;
  };
  // A small texture that replaces an input in first_run().
  struct StandIn {
    GLFormatInfo format;
    ISize size;
    GLuint sampler;
  };

  void init(Ref<LXLContext> own);
  void update_limits(const LXLContext&);
  bool set_memory_destination(decltype(Destination::where), LXSize, const TextureDescriptor&);
  void finish_callers_work();
  bool bind(GLTextureRef, SamplerSlot);
  bool bind(GLInput, int32_t unit);

  // `place` is the rectangle that the destination holds; none for the application's framebuffer.
  void render_node(Completion&, const parentROI&, const std::optional<LXRect>& place,
                   const std::function<bool(const Pass&)>& draw);
  // Returns why they can't be bound, or an empty text.
  std::string bind_arguments(Completion&, const parentROI&, const GLMainProgram&, std::span<const GLint> locations,
                             Pass&);
  Target target_of(const ProgramNode&, bool isRoot) const;
  StandIn stand_in(const parentROI& pass, const TextureSampler&, KernelArgumentType) const;
  double piece_side() const;
  bool draw(const GLQuad&, std::span<const Texture>, const IRect&, const Affine& toProgram, DrawOptions);
  bool draw_into(const Pass&, MemoryRows);
  bool draw_into(const Pass&, const Ref<Plexa>&);
  bool draw_into(const Pass&, const Texture&);
  bool draw_into(const Pass&, const GLDrawable&);
  bool draw_into(const Pass&, std::monostate) { return false; }
  bool draw_into(const Pass&, GLIntermediate&);
  bool draw_into_memory(const Pass&, MemoryRows, bool blends);
  bool draw_into_planes(const Pass&, const Ref<Plexa>&);
  bool reduce_chroma(const GLTexture& from, const GLTexture& to, const IRect& pixels, const Affine& toPixelsOfFirst);

  const Ref<LXLContext> client_;
  std::shared_ptr<GLDevice> device_;
  std::unique_ptr<GLTextureManager> textures_;
  std::optional<GLProgram> chromaCopy_;
  Limits limits_;
  std::string renderer_;
  std::atomic<int32_t> priority_{0};

  Destination destination_;
  bool callersWorkIsDone_ = false;
  std::vector<GLInput> bound_;  // for the pass whose arguments are being bound
};

}  // namespace VL
