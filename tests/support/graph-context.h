// A context for building render graphs, which renders nothing. Tests can change the features that it supports.
#pragma once
#include <set>

#include "Basework/Dictionary.h"
#include "device/context.h"
#include "device/main-program.h"

namespace VL {

// Answers the questions that graph building asks a context, and refuses or ignores the work of
// rendering. The public fields hold the answers that a test may change: they feed the type,
// traits, format support, some limits, the switches and the destination. Other answers are fixed.
// Binding an input or setting a destination reports false, the render calls do nothing, and asking
// for the texture manager ends the process.
class GraphContext : public Context {
 public:
  explicit GraphContext(const ContextOptions& o = {}) : Context(o) {}

  // Selects the traits as well as the type; is_cpu stays true whatever is set here.
  Type kind = Type::SWContext;
  // Formats listed here are refused for input and for output alike.
  std::set<PixelFormat> unsupported;
  uint64_t textureUnits = 16;
  // memory copies load when the object is built, so load must be declared first. A test that later
  // changes load leaves memory at 1 << 30 bytes, which is 1 GiB.
  uint64_t load = 1 << 30, memory = load;
  DestinationDescriptor destination;
  // switch_dictionary hands out a plain pointer to this, null by default, so the dictionary must
  // stay alive while that pointer is in use.
  Ref<BWDictionary> options;
  // While this is empty, createMainProgram returns null.
  std::function<Ref<MainProgram>(const ProgramRequest&, ObjectArray&)> makeProgram;

  Type type() const override { return kind; }
  const BackendTraits& traits() const override {
    // Types other than these three get the software traits.
    return kind == Type::QuarnContext ? kDeviceTraits
           : kind == Type::CLContext  ? kOpenCLTraits
           : kind == Type::GLContext  ? kOpenGLTraits
                                      : kSoftwareTraits;
  }
  bool is_cpu() const override { return true; }
  const char* name() const override { return "graph"; }
  std::string deviceName() const override { return "none"; }
  BWDictionary* switch_dictionary() const override { return options.get(); }
  bool format_is_directly_supported_for_input(PixelFormat f) const override { return !unsupported.contains(f); }
  bool format_is_directly_supported_for_output(PixelFormat f, DestinationType) const override {
    return !unsupported.contains(f);
  }
  bool supports_edge_mode(EdgeMode) const override { return true; }
  bool supports_sample_mode(SampleMode, PixelFormat) const override { return true; }
  bool supportsDeferredLXImage() const override { return false; }
  size_t surface_rowbytes_alignment_for_input(PixelFormat) const override { return 1; }
  size_t surface_rowbytes_alignment_for_output(PixelFormat) const override { return 1; }
  uint64_t max_texture_size() const override { return 16384; }
  uint64_t max_input_image_size() const override { return 16384; }
  uint64_t max_output_image_size() const override { return 16384; }
  uint64_t max_texture_image_units() const override { return textureUnits; }
  uint64_t max_fragment_uniform_vectors() const override { return 1024; }
  uint64_t max_fragment_uniform_size() const override { return 16384; }
  uint64_t max_render_load_bytes() const override { return load; }
  uint64_t max_device_memory() const override { return memory; }
  Ref<MainProgram> createMainProgram(const ProgramRequest& r, ObjectArray& a) override {
    return makeProgram ? makeProgram(r, a) : nullptr;
  }
  void createArguments(const MainProgram&, const ProgramRequest&, ObjectArray&) override {}
  Affine sampler_transform_for_extent(const LXRect&) const override { return {}; }
  DestinationDescriptor destination_descriptor() const override { return destination; }

  bool bind_lximage(LXImage*, const TextureDescriptor&, SamplerSlot) override { return false; }
  bool bind_surface(Plexa*, int32_t, const TextureDescriptor&, bool, SamplerSlot) override { return false; }
  bool bind_texture(const ClientTexture&, SamplerSlot) override { return false; }
  bool bind_intermediate(const Texture&, SamplerSlot) override { return false; }
  bool set_bitmap_destination(Bitmap*, LXSize, const TextureDescriptor&, uint64_t) override { return false; }
  bool set_surface_destination(Plexa*, LXSize, const TextureDescriptor&) override { return false; }
  bool set_texture_destination(const Texture&, LXSize) override { return false; }
  void unset_destination() override {}
  void after_render() override {}
  // The closures are dropped without being called, here and for intermediate nodes, so a test must
  // not wait for them.
  void render_root_node(TileTask&, const parentROI&, Closure, Closure) override {}
  void render_intermediate_node(TileTask&, const parentROI&, intermediate_t&, bool, Closure) override {}
  void waitForCompletion() override {}
  // The signature demands a reference, and there is no manager to refer to.
  TextureManager& texture_manager() override { std::abort(); }
};

}  // namespace VL
