// All types of counted objects: value, identifier, printed name, and role, which groups types that are treated alike.
// The values must not change, because digests contain them.
#pragma once
#include <algorithm>
#include <cstdint>

// clang-format off
#define VL_TYPES(X) \
  X(0, Nil, "Nil", Other) \
  X(1, Unknown, "Unknown", Other) \
  X(2, AffineImage, "AffineImage", Image) \
  X(3, LXImage, "LXImage", Source) \
  X(4, ColorMatchImage, "ColorMatchImage", Image) \
  X(5, ColorMatrixImage, "ColorMatrixImage", Image) \
  X(6, CropImage, "CropImage", Image) \
  X(7, ClampImage, "ClampImage", Image) \
  X(8, ClampToAlphaImage, "ClampToAlphaImage", Image) \
  X(9, FillImage, "FillImage", Image) \
  X(10, GammaImage, "GammaImage", Image) \
  X(11, ColorKernelImage, "ColorKernelImage", Image) \
  X(12, WarpKernelImage, "WarpKernelImage", Image) \
  X(13, GeneralKernelImage, "GeneralKernelImage", Image) \
  X(14, SRGBImage, "SRGBImage", Image) \
  X(15, NoopImage, "NoopImage", Image) \
  X(16, PremultiplyImage, "PremultiplyImage", Image) \
  X(17, ProcessorImage, "ProcessorImage", Image) \
  X(18, ProviderImage, "ProviderImage", Source) \
  X(19, SurfaceImage, "SurfaceImage", Source) \
  X(20, SampleModeImage, "SampleModeImage", Image) \
  X(21, SetPropsImage, "SetPropsImage", Image) \
  X(22, SwitchImage, "SwitchImage", Image) \
  X(23, SwizzleImage, "SwizzleImage", Image) \
  X(24, TagColorSpaceImage, "TagColorSpaceImage", Image) \
  X(25, TextureImage, "TextueImage", Source) \
  X(27, Node, "Unknown", Other) \
  X(28, AffineNode, "AffineNode", Node) \
  X(29, LXNode, "LXNode", Leaf) \
  X(30, ClampNode, "ClampNode", Node) \
  X(31, ClampToAlphaNode, "ClampToAlphaNode", Node) \
  X(32, ClampToZeroToOneNode, "ClampToZeroToOneNode", Node) \
  X(33, ColorMatrixNode, "ColorMatrixNode", Node) \
  X(34, CropNode, "CropNode", Node) \
  X(35, FillNode, "FillNode", Node) \
  X(36, GammaNode, "GammaNode", Node) \
  X(37, CurveNode, "CurveNode", Node) \
  X(38, SRGBNode, "SRGBNode", Node) \
  X(39, NoopNode, "NoopNode", Node) \
  X(40, PremultiplyNode, "PremultiplyNode", Node) \
  X(41, ProcessorNode, "ProcessorNode", Node) \
  X(42, ConvertNode, "ConvertNode", Node) \
  X(44, ProviderNode, "ProviderNode", Leaf) \
  X(45, SampleModeNode, "SampleModeNode", Node) \
  X(46, SurfaceNode, "SurfaceNode", Leaf) \
  X(47, SwizzleNode, "SwizzleNode", Node) \
  X(48, TextureNode, "TextureNode", Leaf) \
  X(49, ColorKernelNode, "ColorKernelNode", KernelNode) \
  X(50, WarpKernelNode, "WarpKernelNode", KernelNode) \
  X(51, GeneralKernelNode, "GeneralKernelNode", KernelNode) \
  X(52, ProgramNode, "ProgramNode", Node) \
  X(54, OptimizedRenderGraph, "Unknown", Node) \
  X(55, Bitmap, "Bitmap", Other) \
  X(56, BitmapSampler, "BitmapSampler", Other) \
  X(57, Buffer, "Buffer", Other) \
  X(58, Vector, "Vector", Other) \
  X(59, Color, "Color", Other) \
  X(60, TextureSampler, "TextureSampler", Other) \
  X(61, Kernel, "Unknown", Other) \
  X(62, ColorKernel, "ColorKernel", Other) \
  X(63, WarpKernel, "WarpKernel", Other) \
  X(64, GeneralKernel, "GeneralKernel", Other) \
  X(66, ProgramBase, "Unknown", Other) \
  X(67, QuarnMainProgram, "MainProgram", Other) \
  X(68, QuarnDAG, "QuarnDAG", Other) \
  X(69, SWMainProgram, "Unknown", Other) \
  X(71, GLMainProgram, "MainProgram", Other) \
  X(72, CLMainProgram, "MainProgram", Other) \
  X(74, CLContext, "CLContext", Other) \
  X(75, SWContext, "Unknown", Other) \
  X(76, GLContext, "GLContext", Other) \
  X(77, QuarnContext, "QuarnContext", Other) \
  X(78, SurfaceCacheEntry, "SurfaceCacheEntry", Other) \
  X(79, TileTask, "TileTask", Other) \
  X(80, RenderTask, "RenderTask", Other) \
  X(81, RenderToBitmap, "RenderToBitmap", Other) \
  X(82, RenderToPixelBuffer, "RenderToPixelBuffer", Other) \
  X(83, RenderToSurface, "RenderToSurface", Other) \
  X(84, RenderToGLTexture, "RenderToGLTexture", Other) \
  X(85, RenderToQRNTexture, "RenderToQRNTexture", Other) \
  X(86, RenderToPixelBufferProvider, "RenderToPixelBufferProvider", Other) \
  X(87, RenderToSurfaceProvider, "RenderToSurfaceProvider", Other) \
  X(88, RenderToQRNTextureProvider, "RenderToQRNTextureProvider", Other)
// clang-format on

namespace VL {

// The enumerators, the names and the roles are all generated from the list, so a new type takes
// one new line there. The numbers 26, 43, 53, 65, 70 and 73 belong to no type. Using a number
// twice doesn't compile, because `role_of` would get the same case label twice.
enum class Type : uint32_t {
#define VL_TYPE(value, identifier, ...) identifier = value,
  VL_TYPES(VL_TYPE)
#undef VL_TYPE
};

// The order matters: `is_any_TypeNode` accepts `Node` and whatever follows it. A role that isn't
// for render nodes has to stand before `Node`.
enum class TypeRole : uint8_t {
  Other,
  Image,
  Source,  // an image that reads pixels from a source
  Node,
  Leaf,  // a render node that reads pixels from a source
  KernelNode,
};

// One more than the highest value, so 88 gives 89. It is the size of a table indexed by type, not
// the number of types, since it includes the gaps. Taking the maximum makes it independent of the
// order of the list.
inline constexpr uint32_t kTypeCount = std::max({
#define VL_TYPE(value, ...) value,
                                           VL_TYPES(VL_TYPE)
#undef VL_TYPE
                                       }) +
                                       1;

// A number that was cast to `Type` but belongs to none, such as 26, matches no case and gets
// `Other`, so all the tests below are false for it.
constexpr TypeRole role_of(Type t) {
  switch (t) {
// The qualifiers keep two meanings of a word apart: `Type::Node` is the type with the value 27,
// `TypeRole::Node` a group of types.
#define VL_TYPE(value, identifier, name, role) \
  case Type::identifier: return TypeRole::role;
    VL_TYPES(VL_TYPE)
#undef VL_TYPE
  }
  return TypeRole::Other;
}
// True for the values 2 to 25. Sources have to be named here, because they have a role of their
// own.
constexpr bool is_any_TypeImage(Type t) { return role_of(t) == TypeRole::Image || role_of(t) == TypeRole::Source; }
// False for `Type::Node` itself, whose role is `Other`, but true for `ProgramNode` and
// `OptimizedRenderGraph`.
constexpr bool is_any_TypeNode(Type t) { return role_of(t) >= TypeRole::Node; }
// True for `LXImage`, `ProviderImage`, `SurfaceImage` and `TextureImage`.
constexpr bool is_raster_TypeImage(Type t) { return role_of(t) == TypeRole::Source; }
// Despite its name, this tests for render nodes: it is true for `SurfaceNode` and false for
// `SurfaceImage`, which `is_raster_TypeImage` accepts.
constexpr bool is_image_type(Type t) { return role_of(t) == TypeRole::Leaf; }
// Only the nodes count, so `ColorKernelNode` passes, while `ColorKernelImage` and `ColorKernel`
// don't.
constexpr bool is_kernel_node(Type t) { return role_of(t) == TypeRole::KernelNode; }

// Names don't identify a type: three types print as "MainProgram", and several in the list, such
// as `Kernel`, are themselves called "Unknown".
const char* name_for_type(Type);  // "Unknown" for a value without a name

}  // namespace VL
