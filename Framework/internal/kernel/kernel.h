// Kernels: small functions that compute one pixel, with the properties that the render graph and the renderers
// need. Built-in ones are constant objects that `vlkgen` generates from .vlkl files; others are made from an
// application's text.
#pragma once
#include <span>
#include <string>
#include <vector>

#include "core/geometry.h"
#include "core/object.h"
#include "format/pixel-format.h"
#include "kernel/software-function.h"

class BWDictionary;

namespace VL {

class QuarnKernel;
class XXHashHelper;

// Value and printed name.
// clang-format off
#define VL_KERNEL_ARGUMENT_TYPES(X) \
  X(0, nil) X(1, sample) X(2, sampler) X(3, image_chroma) X(4, sampler2D) \
  X(5, float) X(6, float2) X(7, float3) X(8, float4) X(9, float2x2) X(10, float3x3) X(11, float4x4) \
  X(12, half) X(13, half2) X(14, half3) X(15, half4) X(16, half2x2) X(17, half3x3) X(18, half4x4) \
  X(19, int) X(20, int2) X(21, int3) X(22, int4) X(23, uint) X(24, uint2) X(25, uint3) X(26, uint4) \
  X(27, color) X(28, buffer) X(29, buffer_reference) X(30, dest_coord) \
  X(31, dest_coord_priv_struct) X(32, dest_coord_priv_struct_half) \
  X(33, dest_coord_group_struct) X(34, dest_coord_group_struct_half) \
  X(35, dest_gid) X(36, dest_extent) X(37, dest_transform) X(38, dest_image) X(39, dest_image_plane) \
  X(40, sampler_transform) X(41, sampler_transform_and_extent) X(42, sampler_transform_row0) \
  X(43, sampler_transform_row1) X(44, vertex_transform) X(45, vertex_transform_packed) \
  X(46, vertex_transform_row0) X(47, vertex_transform_row1)
// clang-format on

// kArgument_sample, kArgument_float4, ... Values from 30 up are supplied by the system, never by the kernel's caller.
enum KernelArgumentType : int32_t {
#define VL_ARGUMENT_TYPE(value, name) kArgument_##name = value,
  VL_KERNEL_ARGUMENT_TYPES(VL_ARGUMENT_TYPE)
#undef VL_ARGUMENT_TYPE
};
constexpr bool is_texture(KernelArgumentType t) { return t >= kArgument_sample && t <= kArgument_sampler2D; }
constexpr bool is_uniform(KernelArgumentType t) { return t >= kArgument_float && t <= kArgument_color; }
constexpr bool is_image_argument(KernelArgumentType t) { return t == kArgument_sample || t == kArgument_sampler; }

enum class KernelReturnType : uint32_t { None = 0, Float2 = 1, Float4 = 2, Half4 = 3 };  // None: writes its destination
enum class KernelKind : uint32_t { General = 1, Color = 2, Warp = 3, Blend = 4 };

// Bits of `flags`.
enum KernelFlags : uint32_t {
  kKernelPositionInvariant = 1 << 0,  // the result does not depend on the output position
  kKernelPreservesAlpha = 1 << 1,     // output alpha is that of image input 0
  kKernelWritesImagePlane = 1 << 2,   // writes a second plane of its destination
  kKernelHalfColorInputs = 1 << 4,
  kKernelPreservesRange = 1 << 5,  // the output stays in the range of the inputs
  kKernelCanReduceOutputChannels = 1 << 6,
  kKernelPreservesColorSpace = 1 << 7,  // colour space and headroom are those of image input 0
};

// The parameters of a kernel that was built at run time. Parameters that the system supplies have no name.
struct KernelArguments {
  std::vector<KernelArgumentType> types;
  std::vector<std::string> names;
  std::vector<uint32_t> referred;  // for arguments taken by reference: the size of the data that is read; else 0

  static const char* name_for_type(KernelArgumentType);  // null for a value without a name
  void print_names(FILE*) const;
  void print_types(FILE*) const;
};

// Kernels get the pixel's position as their last argument. Precompiled ones declare it; to others it is appended.
enum class DestCoord : uint8_t { Appended, Declared };

// The parts of a kernel that is built at run time.
struct KernelParts {
  const char* name;
  const char* source = nullptr;       // in the kernel language
  const char* quarnSource = nullptr;  // in the GPU language
  bool borrowsTexts = false;          // the caller keeps both texts alive; otherwise they are copied
  KernelArguments arguments = {};
  uint32_t flags = 0;
  KernelReturnType returnType = KernelReturnType::Float4;
  PixelFormat outputFormat = kVLFormatNil;
  ISize outputSize{1, 1};
  bool usesSamplers = false;
  DestCoord destCoord = DestCoord::Appended;
};

// What a built-in kernel object refers to; all of it constant data.
struct BuiltinKernel {
  const char* name;
  const char* source;
  SWFunction software;
  KernelReturnType returnType;
  std::span<const KernelArgumentType> types;
  const char* const* names;  // of the parameters that the caller supplies
  uint32_t flags = 0;
  PixelFormat outputFormat = kVLFormatNil;
  uint32_t guides = 0;  // a bit for each image argument whose colours don't appear in the result
};

class Kernel : public Object {
 public:
  explicit Kernel(const KernelParts&);
  constexpr explicit Kernel(const BuiltinKernel& k)
      : Object(Constant()),
        name_(k.name),
        source_(k.source),
        software_(k.software),
        returnType_(k.returnType),
        types_(k.types),
        staticNames_(k.names),
        flags_(k.flags),
        outputFormat_(k.outputFormat),
        guides_(k.guides) {}

  Type type() const override { return Type::Kernel; }
  void print(FILE*, int) const override {}

  // The built-in kernel of a swizzle. Logs an error and returns null for unknown values.
  static const Kernel* builtin(SwizzleType);

  const char* name() const { return name_; }
  const char* source() const { return source_; }            // kernel language, or null
  const char* quarnSource() const { return quarnSource_; }  // GPU language, or null
  // Empty for kernels that can't run on the CPU. Kernels built at run time compile it on the first call.
  virtual const SWFunction& software() const { return software_; }
  KernelReturnType returnType() const { return returnType_; }
  PixelFormat outputFormat() const { return outputFormat_; }  // the format in which the output is stored; Nil: any
  ISize outputSize() const { return outputSize_; }            // the block of pixels that one call computes
  const char* roi_selector() const;                           // null if there is none

  bool position_invariant() const { return flags_ & kKernelPositionInvariant; }
  bool preserves_alpha() const { return flags_ & kKernelPreservesAlpha; }
  bool writes_image_plane() const { return flags_ & kKernelWritesImagePlane; }
  bool half_color_inputs() const { return flags_ & kKernelHalfColorInputs; }
  // Whether one sample argument takes a colour in half precision, since an application's function may mix both kinds.
  virtual bool takes_half_color(int32_t) const { return half_color_inputs(); }
  bool preserves_range() const { return flags_ & kKernelPreservesRange; }
  bool can_reduce_output_channels() const { return flags_ & kKernelCanReduceOutputChannels; }
  bool preserves_colorspace() const { return flags_ & kKernelPreservesColorSpace; }
  // Whether an image argument only controls the effect, as masks and displacement maps do.
  bool is_guide(int32_t i) const { return i < 32 && guides_ >> i & 1; }

  bool is_builtin() const { return !owned_; }

  // Parameters, in order. An index that names none gives nil, or null for a name.
  int32_t num_arguments() const { return static_cast<int32_t>(types_.size()); }
  KernelArgumentType argument_type(int32_t i) const {
    return i >= 0 && i < num_arguments() ? types_[static_cast<size_t>(i)] : kArgument_nil;
  }
  const char* argument_name(int32_t i) const;
  // Size of the data that is read through a reference; 0 for pointers and values.
  size_t referred_bytes(int32_t i) const;
  int32_t num_apply_arguments() const;  // number of arguments that the caller supplies
  int32_t num_image_arguments() const;
  int32_t num_sample_arguments() const;
  int32_t index_of_nth_image_argument(int32_t n) const;  // or -1
  int32_t index_of_first_image_argument() const { return index_of_nth_image_argument(0); }

  // For building a kernel, before it is shared. No effect on built-in kernels.
  void set_output_size(uint64_t width, uint64_t height);
  void set_preserves_alpha(bool on) { set_flag(kKernelPreservesAlpha, on); }
  void set_preserves_range(bool on) { set_flag(kKernelPreservesRange, on); }
  void set_preserves_colorspace(bool on) { set_flag(kKernelPreservesColorSpace, on); }
  void set_can_reduce_output_channels(bool on) { set_flag(kKernelCanReduceOutputChannels, on); }
  void set_half_color_inputs(bool on) { set_flag(kKernelHalfColorInputs, on); }
  void set_roi_selector(const char*);

  // Overridden by kernels whose code is a function of a GPU library (kernel-library/quarn-kernel.h).
  virtual const BWDictionary* quarnConstants() const { return nullptr; }
  virtual uint64_t quarnConstantsDigest() const { return 0; }
  virtual void add_to_digest(XXHashHelper&) const;  // what tells this kernel from any other
  virtual const QuarnKernel* quarn_kernel() const { return nullptr; }

 protected:
  ~Kernel() override;

 private:
  struct Owned;
  void set_flag(uint32_t flag, bool on);

  const char* name_;
  const char* source_ = nullptr;
  const char* quarnSource_ = nullptr;
  SWFunction software_;
  KernelReturnType returnType_;
  std::span<const KernelArgumentType> types_;
  const char* const* staticNames_ = nullptr;
  uint32_t flags_ = 0;
  PixelFormat outputFormat_ = kVLFormatNil;
  uint32_t guides_ = 0;
  ISize outputSize_{1, 1};
  Owned* owned_ = nullptr;  // what a kernel built at run time keeps
};

// Computes the colour of a pixel from the colours of its inputs at the same position.
class ColorKernel : public Kernel {
 public:
  static constexpr Type kType = Type::ColorKernel;
  // For kernels that blend a foreground (image input 0) with a background: the extent of the result, and the result
  // where one of the two is empty.
  enum BlendKernelExtentType : uint32_t { kExtentUnion, kExtentIntersection, kExtentForeground, kExtentBackground };
  enum BlendKernelBehaviorBit : uint32_t {
    kBackgroundIfForegroundEmpty = 1,
    kForegroundIfBackgroundEmpty = 2,
    kEmptyIfForegroundEmpty = 4,
    kEmptyIfBackgroundEmpty = 8,
  };

  explicit ColorKernel(const KernelParts& parts) : Kernel(parts), usesSamplers_(parts.usesSamplers) {}
  constexpr explicit ColorKernel(const BuiltinKernel& k, BlendKernelExtentType extentType = kExtentUnion,
                                 uint32_t blendBehavior = 0)
      : Kernel(k), extentType_(extentType), blendBehavior_(blendBehavior) {}
  Type type() const override { return kType; }

  bool uses_samplers() const { return usesSamplers_; }
  BlendKernelExtentType extentType() const { return extentType_; }
  uint32_t blendBehavior() const { return blendBehavior_; }
  // No effect on built-in kernels.
  virtual void set_extentType(BlendKernelExtentType);
  virtual void set_blendBehavior(BlendKernelBehaviorBit, bool on);

 private:
  BlendKernelExtentType extentType_ = kExtentUnion;
  uint32_t blendBehavior_ = 0;
  bool usesSamplers_ = false;
};

// Computes the position at which its one input is read.
class WarpKernel : public Kernel {
 public:
  static constexpr Type kType = Type::WarpKernel;
  explicit WarpKernel(const KernelParts&);
  constexpr explicit WarpKernel(const BuiltinKernel& k) : Kernel(k) {}
  Type type() const override { return kType; }
};

// May read its inputs anywhere.
class GeneralKernel : public Kernel {
 public:
  static constexpr Type kType = Type::GeneralKernel;
  explicit GeneralKernel(const KernelParts& parts) : Kernel(parts) {}
  constexpr explicit GeneralKernel(const BuiltinKernel& k) : Kernel(k) {}
  Type type() const override { return kType; }
};

// All built-in kernels, in no particular order.
std::span<const Kernel* const> builtin_kernels();

// For generated code: the objects are constant data, which nothing makes or destroys, and the linker collects their
// list.
#define VL_BUILTIN_KERNEL [[clang::no_destroy]]
#define VL_LIST_KERNEL(name) \
  __attribute__((section("vl_kernels"), used, retain)) static const Kernel* const name##_listed = &name;

}  // namespace VL
