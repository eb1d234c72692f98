// Every kind of counted core object: its value, its name in the code, and its name as printed. The values are fixed:
// digests feed them.
#pragma once
#include <cstdint>

// clang-format off
#define VL_TYPES(X) \
  X(0, Nil, "Nil") \
  X(1, Unknown, "Unknown") \
  X(2, AffineImage, "AffineImage") \
  X(3, LXImage, "LXImage") \
  X(4, ColorMatchImage, "ColorMatchImage") \
  X(5, ColorMatrixImage, "ColorMatrixImage") \
  X(6, CropImage, "CropImage") \
  X(7, ClampImage, "ClampImage") \
  X(8, ClampToAlphaImage, "ClampToAlphaImage") \
  X(9, FillImage, "FillImage") \
  X(10, GammaImage, "GammaImage") \
  X(11, ColorKernelImage, "ColorKernelImage") \
  X(12, WarpKernelImage, "WarpKernelImage") \
  X(13, GeneralKernelImage, "GeneralKernelImage") \
  X(14, SRGBImage, "SRGBImage") \
  X(15, NoopImage, "NoopImage") \
  X(16, PremultiplyImage, "PremultiplyImage") \
  X(17, ProcessorImage, "ProcessorImage") \
  X(18, ProviderImage, "ProviderImage") \
  X(19, SurfaceImage, "SurfaceImage") \
  X(20, SampleModeImage, "SampleModeImage") \
  X(21, SetPropsImage, "SetPropsImage") \
  X(22, SwitchImage, "SwitchImage") \
  X(23, SwizzleImage, "SwizzleImage") \
  X(24, TagColorSpaceImage, "TagColorSpaceImage") \
  X(25, TextureImage, "TextueImage") \
  X(27, Node, "Unknown") \
  X(28, AffineNode, "AffineNode") \
  X(29, LXNode, "LXNode") \
  X(30, ClampNode, "ClampNode") \
  X(31, ClampToAlphaNode, "ClampToAlphaNode") \
  X(32, ClampToZeroToOneNode, "ClampToZeroToOneNode") \
  X(33, ColorMatrixNode, "ColorMatrixNode") \
  X(34, CropNode, "CropNode") \
  X(35, FillNode, "FillNode") \
  X(36, GammaNode, "GammaNode") \
  X(37, CurveNode, "CurveNode") \
  X(38, SRGBNode, "SRGBNode") \
  X(39, NoopNode, "NoopNode") \
  X(40, PremultiplyNode, "PremultiplyNode") \
  X(41, ProcessorNode, "ProcessorNode") \
  X(42, ConvertNode, "ConvertNode") \
  X(44, ProviderNode, "ProviderNode") \
  X(45, SampleModeNode, "SampleModeNode") \
  X(46, SurfaceNode, "SurfaceNode") \
  X(47, SwizzleNode, "SwizzleNode") \
  X(48, TextureNode, "TextureNode") \
  X(49, ColorKernelNode, "ColorKernelNode") \
  X(50, WarpKernelNode, "WarpKernelNode") \
  X(51, GeneralKernelNode, "GeneralKernelNode") \
  X(52, ProgramNode, "ProgramNode") \
  X(54, OptimizedRenderGraph, "Unknown") \
  X(55, Bitmap, "Bitmap") \
  X(56, BitmapSampler, "BitmapSampler") \
  X(57, Buffer, "Buffer") \
  X(58, Vector, "Vector") \
  X(59, Color, "Color") \
  X(60, TextureSampler, "TextureSampler") \
  X(61, Kernel, "Unknown") \
  X(62, ColorKernel, "ColorKernel") \
  X(63, WarpKernel, "WarpKernel") \
  X(64, GeneralKernel, "GeneralKernel") \
  X(66, ProgramBase, "Unknown") \
  X(67, QuarnMainProgram, "MainProgram") \
  X(68, QuarnDAG, "QuarnDAG") \
  X(69, SWMainProgram, "Unknown") \
  X(71, GLMainProgram, "MainProgram") \
  X(72, CLMainProgram, "MainProgram") \
  X(74, CLContext, "CLContext") \
  X(75, SWContext, "Unknown") \
  X(76, GLContext, "GLContext") \
  X(77, QuarnContext, "QuarnContext") \
  X(78, SurfaceCacheEntry, "SurfaceCacheEntry") \
  X(79, TileTask, "TileTask") \
  X(80, RenderTask, "RenderTask") \
  X(81, RenderToBitmap, "RenderToBitmap") \
  X(82, RenderToPixelBuffer, "RenderToPixelBuffer") \
  X(83, RenderToSurface, "RenderToSurface") \
  X(84, RenderToGLTexture, "RenderToGLTexture") \
  X(85, RenderToQRNTexture, "RenderToQRNTexture") \
  X(86, RenderToPixelBufferProvider, "RenderToPixelBufferProvider") \
  X(87, RenderToSurfaceProvider, "RenderToSurfaceProvider") \
  X(88, RenderToQRNTextureProvider, "RenderToQRNTextureProvider")
// clang-format on

namespace VL {

enum class Type : uint32_t {
#define VL_TYPE(value, identifier, name) identifier = value,
  VL_TYPES(VL_TYPE)
#undef VL_TYPE
};
inline constexpr uint32_t kTypeCount = 89;

const char* name_for_type(Type);  // "Unknown" for a value without a name
bool is_any_TypeImage(Type);
bool is_any_TypeNode(Type);
bool is_raster_TypeImage(Type);  // images that read pixels from a source
bool is_image_type(Type);        // render nodes that do

}  // namespace VL
