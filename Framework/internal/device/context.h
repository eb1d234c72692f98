// The abstract render context: what a render needs to know of its backend, and what all backends share. The public
// VLContext owns one; images and nodes ask it while a render graph is built.
#pragma once
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "Basework/Object.h"
#include "Lattix/ColorSpace.h"
#include "Work/FairMutex.h"
#include "core/geometry.h"
#include "core/modes.h"
#include "core/object.h"
#include "device/backend-traits.h"
#include "device/render-types.h"
#include "format/pixel-format.h"

class BWDictionary;
class LXImage;
class Plexa;

namespace VL {

class Bitmap;
struct ClientTexture;
struct ContextCaches;
class Kernel;
class MainProgram;
class Node;
class ProgramNode;
struct ProgramRequest;
class TextureManager;
class intermediate_t;
class TileTask;
enum KernelArgumentType : int32_t;
enum class DestinationType : int32_t { Bitmap = 0, Surface = 1 };

// Options of a new context. Only the colour spaces can be changed later.
struct ContextOptions {
  Ref<LXColorSpace> outputColorSpace;   // nil: device RGB
  Ref<LXColorSpace> workingColorSpace;  // nil: the default working space
  bool colorManaged = true;             // false: no conversion to a working space
  PixelFormat workingFormat = kVLFormatRGBAh;
  bool outputPremultiplied = true;
  bool allowLowPower = false;
  uint64_t memoryLimitMB = 0;               // for one render; 0: no limit
  uint64_t intermediateMemoryTargetMB = 0;  // 0: no limit
  uint64_t surfacePoolId = 0;
  bool cpuOnly = false;  // software renderer only: it hands no render to a GPU

  ContextOptions();
  ContextOptions(const ContextOptions&);
  ~ContextOptions();
};

class Context : public Object {
 public:
  explicit Context(const ContextOptions&);
  explicit Context(const Context&);  // for shadow(): copies the settings; index and caches are new
  void print(FILE*, int) const override {}

  uint32_t index() const { return index_; }  // from 1, never used twice
  virtual const BackendTraits& traits() const = 0;
  virtual bool is_cpu() const = 0;
  virtual const char* name() const = 0;  // "sw", ...
  virtual std::string deviceName() const = 0;
  virtual const void* queue_address() const { return nullptr; }  // address of the device's queue, for debug output

  // A context without colour management has no working space and never gets one.
  Ref<LXColorSpace> outputColorSpace() const;
  Ref<LXColorSpace> workingColorSpace() const;
  void updateColorSpace(Ref<LXColorSpace>);
  void updateWorkingSpace(Ref<LXColorSpace>);
  static Ref<LXColorSpace> defaultWorkingSpace();
  static Ref<LXColorSpace> defaultOutputRGBSpace();
  static Ref<LXColorSpace> defaultOutputGraySpace();

  const PixelFormat workingFormat;
  const bool outputPremultiplied, allowLowPower, cpuOnly;
  const uint64_t memoryLimitMB, intermediateMemoryTargetMB, surfacePoolId;

  // Settings may only be changed between renders, but any thread may read them and the colour spaces at any time.
  void setClientName(std::string);
  std::string clientName() const;
  void setAllowClampToAlpha(bool v) { allowClampToAlpha_ = v; }
  bool allowClampToAlpha() const { return allowClampToAlpha_; }
  void setHLGOpticalScale(float v) { hlgOpticalScale_ = v; }
  float HLGOpticalScale() const { return hlgOpticalScale_; }
  void setQuality(float);  // -1 to 1
  float quality() const { return quality_; }
  void setDownsampleQuality(bool v) { downsampleQuality_ = v; }
  bool downsampleQuality() const { return downsampleQuality_; }
  void setCacheVolatility(int32_t);  // -1 (never cached) to 8
  int32_t cacheVolatility() const { return cacheVolatility_; }
  virtual void setLossyIntermediates(bool) {}
  virtual bool lossyIntermediates() const { return false; }
  virtual void setPriority(int32_t);
  virtual int32_t priority() const { return 0; }
  void setAbortflag(bool v) { aborted_ = v ? frame_.load() : 0, *aborts_ += v; }
  bool abortflag() const { return aborted_ == frame_ || othersAborts() != othersSeen_; }
  // After this, aborting `other` also aborts the current frame of this context, and with `forGood` all later frames.
  void abortWith(const Context& other, bool forGood);
  bool abortsForGood() const { return abortsForGood_; }
  // Returns a test for work that outlasts the render call: whether the current frame was aborted, even if others have
  // begun since.
  std::function<bool()> abortTest() const;
  void setDefaultBlendingEnabled(bool v) { blending_ = v; }
  bool defaultBlendingEnabled() const { return blending_; }
  // Describes this context to the chooser of a switch image.
  virtual BWDictionary* switch_dictionary() const { return nullptr; }
  virtual void invalidate_switch_dictionary() {}
  std::map<ImageIndex, int32_t> choices;  // the child that each switch image shows in the current frame

  // For drawing to a destination of the application.
  void setCTM(const LXAffineTransform&);
  LXAffineTransform CTM() const;
  void setBounds(const LXRect&);
  virtual LXRect bounds() const;
  void set_lxcontext(Ref<BWObject> c) { lxContext_ = std::move(c); }
  BWObject* lxcontext() const { return lxContext_.get(); }

  // The request being rendered; the public layer and the tiling write it.
  uint64_t frameNumber = 0, tileCounter = 0;
  LXRect renderRect = LXRectNull, currentTileRect = LXRectNull;
  enum class RenderMode : uint32_t { Render = 0, PrepareOnly = 1 };
  RenderMode renderMode = RenderMode::Render;
  bool isAwaited = false;                  // the caller of the current render waits until it is done
  std::string refusal;                     // why this context can't render a part of the picture; the render fails
  void refuse(std::string reason);         // logs the reason; the first one is kept
  std::atomic<bool> deviceRemoved{false};  // every later render fails
  void beginFrame(const LXRect&);          // begins a request for that rectangle
  void endFrame();                         // surfaces that were kept for the frame may now be evicted
  // Held during a frame and while settings change. It comes back unlocked if waiting for it would deadlock.
  using Turn = std::unique_lock<work::FairMutex>;
  Turn takeTurn();

  // For a render whose caller didn't ask for the error: logs a lack of memory as a fault. Other errors are ignored.
  static void AbortIfUnhandledError(const std::string& description);

  // The context of the other kind that takes over some renders: a GPU's for the software renderer, and the other way
  // round. `make` creates it on the first call. Each call copies the current settings to it.
  Ref<Context> shadow(const std::function<Ref<Context>()>& make);
  Ref<Context> shadow() const;  // nil if it was never made

  // Which formats the backend reads and writes. "Directly" means without a swizzle or conversion.
  virtual bool format_is_directly_supported_for_input(PixelFormat) const = 0;
  virtual bool format_is_directly_supported_for_output(PixelFormat, DestinationType) const = 0;
  input_swizzle_info swizzler_for_input(PixelFormat) const;
  output_swizzle_info swizzler_for_output(PixelFormat, DestinationType) const;
  bool format_is_supported_for_input(PixelFormat f) const { return swizzler_for_input(f).format != kVLFormatNil; }
  bool format_is_supported_for_output(PixelFormat f, DestinationType t) const {
    return swizzler_for_output(f, t).format != kVLFormatNil;
  }
  enum SRGBUsage : uint8_t { kSRGBRead = 1, kSRGBWrite = 2, kSRGBReadWrite = 3, kSRGBReadUnderAlpha = 4 };
  virtual bool supports_sRGB_texture_for_format(PixelFormat, uint8_t usage) const { return false; }
  virtual bool supports_edge_mode(EdgeMode) const = 0;
  virtual bool supports_sample_mode(SampleMode, PixelFormat) const = 0;
  virtual uint32_t supported_compute_features() const { return 0; }
  virtual bool supportsDeferredLXImage() const = 0;
  virtual size_t surface_rowbytes_alignment_for_input(PixelFormat) const = 0;
  virtual size_t surface_rowbytes_alignment_for_output(PixelFormat) const = 0;

  // Limits of the device, and of the memory for a render.
  virtual uint64_t max_texture_size() const = 0;  // for width and height
  virtual uint64_t max_input_image_size() const = 0;
  virtual uint64_t max_output_image_size() const = 0;
  virtual uint64_t max_texture_image_units() const = 0;  // textures that one program may read
  virtual uint64_t max_fragment_uniform_vectors() const = 0;
  virtual uint64_t max_fragment_uniform_size() const = 0;
  virtual uint64_t max_render_load_bytes() const = 0;
  virtual uint64_t max_device_memory() const = 0;
  uint64_t bytesLimit() const;  // what a render may keep in intermediates
  uint64_t protectionOptions() const { return 0; }

  // How a kernel can be linked into a program. All kernels of a program must have one way in common.
  enum KernelLink : uint8_t { kLinkExtern = 1, kLinkStitchable = 2, kLinkSource = 4, kLinkAny = 7 };
  virtual uint8_t kernel_links(const Kernel&) const { return kLinkAny; }
  // Create the program of a program node, and append its arguments to `arguments`, which begin with the vertex
  // transform. createArguments() does only the latter, for a program that was found in the cache.
  virtual Ref<MainProgram> createMainProgram(const ProgramRequest&, ObjectArray& arguments) = 0;
  virtual void createArguments(const MainProgram&, const ProgramRequest&, ObjectArray& arguments) = 0;
  // Some drivers generate machine code only when a program first runs, for the formats that it reads and writes. For
  // those, this returns a function that runs the program over no pixels, to warm it up. Call that while you hold the
  // context's turn; the render graph may be gone by then. `isRoot`: the program writes the current destination.
  virtual std::function<void()> first_run(const ProgramNode&, bool isRoot) { return {}; }
  // Part of a program's cache key: all that decides its code besides the nodes, such as the kind of output.
  uint64_t program_variant(const IntermediateDescriptor&) const { return 0; }
  Ref<MainProgram> findCachedMainProgram(ProgramDigest) const;
  void cacheMainProgram(ProgramDigest, Ref<MainProgram>);
  void clearMainProgramCache();
  ContextCaches& caches() const { return *caches_; }  // see device/context-caches.h
  virtual void clear_caches();                        // render graphs and surfaces; programs stay
  virtual size_t kernel_argument_size(KernelArgumentType) const;

  // Bind an input of a program; false if that fails. With `keep`, the surface's texture stays for later renders.
  virtual bool bind_lximage(LXImage*, const TextureDescriptor&, SamplerSlot) = 0;
  virtual bool bind_surface(Plexa*, int32_t plane, const TextureDescriptor&, bool keep, SamplerSlot) = 0;
  virtual bool bind_texture(const ClientTexture&, SamplerSlot) = 0;
  virtual bool bind_intermediate(const Texture&, SamplerSlot) = 0;
  // How a texture of the application can be read.
  enum class TextureAccess { None, OtherDevice, Direct };
  virtual TextureAccess texture_access(const ClientTexture&) const { return TextureAccess::None; }
  // Maps working coordinates to those in which a texture of that extent is sampled.
  virtual Affine sampler_transform_for_extent(const LXRect&) const = 0;

  // Set the destination of the next render; false if it can't be rendered to.
  virtual bool set_bitmap_destination(Bitmap*, LXSize, const TextureDescriptor&, uint64_t xmul) = 0;
  virtual bool set_surface_destination(Plexa*, LXSize, const TextureDescriptor&) = 0;
  virtual bool set_texture_destination(const Texture&, LXSize) = 0;
  virtual bool set_texture_destination(std::function<Texture()>, LXSize) { return false; }
  virtual bool set_user_destination() { return false; }                         // the application's own framebuffer
  virtual PixelFormat user_destination_format() const { return kVLFormatNil; }  // nil if unknown
  virtual void unset_destination() = 0;
  virtual DestinationDescriptor destination_descriptor() const { return {}; }
  virtual void readback_bitmap(Bitmap*, const output_swizzle_info&) {}

  // For convert nodes: converts pixels on the device into the surface's top left corner. They are copied before this
  // returns. False if the CPU must convert them instead.
  virtual bool convert_on_device(const void* pixels, uint64_t rowBytes, ISize, const Ref<Plexa>&, ConvertType) const {
    return false;
  }

  // Rendering. Each closure is called exactly once: `scheduled` when the work is with the device, `completed` when it
  // is done.
  using Closure = std::function<void()>;
  bool pre_render() { return true; }  // false: this tile is not rendered
  virtual void after_render() = 0;
  // The whole destination if an image processor may write to it directly, as the root node. Otherwise null.
  virtual LXRect plain_destination() const { return LXRectNull; }
  virtual void render_root_node(TileTask&, const parentROI&, Closure scheduled, Closure completed) = 0;
  virtual void render_intermediate_node(TileTask&, const parentROI&, intermediate_t&, bool synchronizeInputs,
                                        Closure completed) = 0;
  virtual void waitForCompletion() = 0;
  virtual TextureManager& texture_manager() = 0;

 protected:
  ~Context() override;
  // How many bytes a render may load: the application's limit, or else the lesser of `usualBytes` and a quarter of the
  // device's memory.
  uint64_t render_load_or(uint64_t usualBytes) const;

 private:
  Context(const auto& fixed, uint32_t index);  // sets the constant members
  void copySettings(const Context&);
  uint64_t othersAborts() const { return others_ ? others_->load() : 0; }
  template <class T>
  T setting(const T&) const;
  template <class T>
  void change(T& setting, T to);

  const uint32_t index_;
  work::FairMutex turn_;
  mutable std::mutex shadowLock_;
  Ref<Context> shadow_;
  const std::unique_ptr<ContextCaches> caches_;
  mutable std::mutex settingsLock_;  // guards the settings that aren't atomic
  Ref<LXColorSpace> output_, working_;
  std::string clientName_;
  LXRect bounds_ = LXRectInfinite;
  LXAffineTransform ctm_;
  Ref<BWObject> lxContext_;
  std::atomic<float> hlgOpticalScale_{0}, quality_{0};
  std::atomic<bool> allowClampToAlpha_{true}, downsampleQuality_{true}, blending_{false};
  std::atomic<uint64_t> frame_{1}, aborted_{0};
  using Aborts = std::shared_ptr<std::atomic<uint64_t>>;
  const Aborts aborts_ = std::make_shared<std::atomic<uint64_t>>(0);  // how often this context was aborted
  Aborts others_;                                                     // abort count of the context given to abortWith()
  std::atomic<uint64_t> othersSeen_{0};
  bool abortsForGood_ = false;
  std::atomic<int32_t> cacheVolatility_{1};
};

// The format with Y', Cb and Cr in each pixel that is rendered first for surfaces with separate planes for Y' and CbCr.
PixelFormat side_by_side(const Context&, PixelFormat planes);

}  // namespace VL
