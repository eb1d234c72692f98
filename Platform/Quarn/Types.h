// Constants that applications and stored files rely on. Their values must never change.
#pragma once
#include <cstdint>

struct QRNSize {
  uint64_t width = 0, height = 0, depth = 1;
  bool operator==(const QRNSize&) const = default;
};
struct QRNOrigin {
  uint64_t x = 0, y = 0, z = 0;
  bool operator==(const QRNOrigin&) const = default;
};
struct QRNRegion {
  QRNOrigin origin;
  QRNSize size;
};

// Pixel formats: number, identifier, bytes of a pixel, what the device can do with it (1 read, 2 write, 4 filter).
// Numbers below 600 that are missing here are formats that the device does not have.
// clang-format off
#define QRN_PIXEL_FORMATS(X) \
  X(1, A8Unorm, 1, 7) \
  X(10, R8Unorm, 1, 7) \
  X(11, R8Unorm_sRGB, 1, 7) \
  X(13, R8Uint, 1, 3) \
  X(20, R16Unorm, 2, 7) \
  X(23, R16Uint, 2, 3) \
  X(25, R16Float, 2, 7) \
  X(30, RG8Unorm, 2, 7) \
  X(31, RG8Unorm_sRGB, 2, 7) \
  X(53, R32Uint, 4, 3) \
  X(54, R32Sint, 4, 3) \
  X(55, R32Float, 4, 7) \
  X(60, RG16Unorm, 4, 7) \
  X(65, RG16Float, 4, 7) \
  X(70, RGBA8Unorm, 4, 7) \
  X(71, RGBA8Unorm_sRGB, 4, 7) \
  X(73, RGBA8Uint, 4, 3) \
  X(80, BGRA8Unorm, 4, 7) \
  X(81, BGRA8Unorm_sRGB, 4, 7) \
  X(90, RGB10A2Unorm, 4, 7) \
  X(94, BGR10A2Unorm, 4, 7) \
  X(103, RG32Uint, 8, 3) \
  X(105, RG32Float, 8, 7) \
  X(110, RGBA16Unorm, 8, 7) \
  X(115, RGBA16Float, 8, 7) \
  X(123, RGBA32Uint, 16, 3) \
  X(125, RGBA32Float, 16, 7) \
  X(240, YCbYCr8Unorm, 2, 5)       /* two pixels in four bytes */ \
  X(241, CbYCrY8Unorm, 2, 5) \
  X(552, BGRA10_XR, 8, 7) \
  X(576, R10Unorm, 2, 7)           /* in the upper bits of 16 */ \
  X(577, R12Unorm, 2, 7) \
  X(578, RG10Unorm, 4, 7) \
  X(579, RG12Unorm, 4, 7) \
  X(588, R10Packed, 0, 5)          /* three values in four bytes; only over surfaces, and not copied */ \
  X(589, RG10Packed, 0, 5) \
  X(601, RGBA8Unorm_sRGBUnderAlpha, 4, 5)  /* multiplied by alpha after the curve; read as light multiplied by it */ \
  X(602, BGRA8Unorm_sRGBUnderAlpha, 4, 5)
// clang-format on

enum QRNPixelFormat : uint32_t {
  QRNPixelFormatInvalid = 0,
#define QRN_FORMAT(number, name, bytes, can) QRNPixelFormat##name = number,
  QRN_PIXEL_FORMATS(QRN_FORMAT)
#undef QRN_FORMAT
};

class QRNDevice;
struct QRNPixelFormatInfo {
  const char* name = nullptr;  // "QRNPixelFormatRGBA8Unorm"; null for a format that the device does not have
  uint32_t flags = 0;          // 1 readable, 2 writable, 4 filterable
  uint32_t bytesPerPixel = 0;
};
QRNPixelFormatInfo QRNPixelFormatGetInfoForDevice(const QRNDevice*, uint32_t format);

// Kinds of values in the shading language: shapes follow one another within each element type.
// clang-format off
#define QRN_DATA_TYPES(X) \
  X(0, None) X(1, Struct) X(2, Array) \
  X(3, Float) X(4, Float2) X(5, Float3) X(6, Float4) \
  X(7, Float2x2) X(8, Float2x3) X(9, Float2x4) X(10, Float3x2) X(11, Float3x3) X(12, Float3x4) \
  X(13, Float4x2) X(14, Float4x3) X(15, Float4x4) \
  X(16, Half) X(17, Half2) X(18, Half3) X(19, Half4) \
  X(20, Half2x2) X(21, Half2x3) X(22, Half2x4) X(23, Half3x2) X(24, Half3x3) X(25, Half3x4) \
  X(26, Half4x2) X(27, Half4x3) X(28, Half4x4) \
  X(29, Int) X(30, Int2) X(31, Int3) X(32, Int4) \
  X(33, UInt) X(34, UInt2) X(35, UInt3) X(36, UInt4) \
  X(37, Short) X(38, Short2) X(39, Short3) X(40, Short4) \
  X(41, UShort) X(42, UShort2) X(43, UShort3) X(44, UShort4) \
  X(45, Char) X(46, Char2) X(47, Char3) X(48, Char4) \
  X(49, UChar) X(50, UChar2) X(51, UChar3) X(52, UChar4) \
  X(53, Bool) X(54, Bool2) X(55, Bool3) X(56, Bool4) \
  X(58, Texture) X(59, Sampler) X(60, Pointer) \
  X(61, Unknown)                   /* what the language has and this list has not */
// clang-format on

enum QRNDataType : uint32_t {
#define QRN_TYPE(number, name) QRNDataType##name = number,
  QRN_DATA_TYPES(QRN_TYPE)
#undef QRN_TYPE
};

enum QRNTextureType : uint32_t { QRNTextureType2D = 2, QRNTextureType2DArray = 3 };
enum QRNTextureUsage : uint32_t {  // bits, which can be combined
  QRNTextureUsageShaderRead = 1,
  QRNTextureUsageShaderWrite = 2,
  QRNTextureUsageRenderTarget = 4,
  QRNTextureUsagePixelFormatView = 16,
};
enum QRNStorageMode : uint32_t { QRNStorageModeShared = 0, QRNStorageModeManaged = 1, QRNStorageModePrivate = 2 };
enum QRNSamplerFilter : uint32_t { QRNSamplerFilterNearest = 0, QRNSamplerFilterLinear = 1 };
enum QRNSamplerAddressMode : uint32_t { QRNSamplerAddressModeClampToEdge = 0, QRNSamplerAddressModeClampToZero = 4 };
enum QRNCommandBufferStatus : uint32_t {
  QRNCommandBufferStatusNotEnqueued = 0,
  QRNCommandBufferStatusCommitted = 2,
  QRNCommandBufferStatusScheduled = 3,
  QRNCommandBufferStatusCompleted = 4,
  QRNCommandBufferStatusError = 5,
};
enum QRNFunctionType : uint32_t {
  QRNFunctionTypeExtern = 0,  // a function of plain linkage, for graphs of the older form
  QRNFunctionTypeKernel = 3,
  QRNFunctionTypeVisible = 5,  // a stitchable function
};
enum QRNArgumentType : uint32_t {
  QRNArgumentTypeBuffer = 0,
  QRNArgumentTypeThreadgroupMemory = 1,
  QRNArgumentTypeTexture = 2,
  QRNArgumentTypeSampler = 3,
  QRNArgumentTypeValue = 27,    // a parameter of a stitchable function that gets the value itself
  QRNArgumentTypePointer = 28,  // a parameter of a stitchable function that gets an address in a buffer
};
enum QRNArgumentAccess : uint32_t {
  QRNArgumentAccessReadOnly = 0,
  QRNArgumentAccessReadWrite = 1,
  QRNArgumentAccessWriteOnly = 2,
};

// What creation does when the binary archives lack the code: compile (0), or fail.
inline constexpr uint32_t QRNStitchedLibraryOptionFailOnBinaryArchiveMiss = 1;
inline constexpr uint32_t QRNOptionFailOnBinaryArchiveMiss = 4;

inline constexpr const char* kQRNErrorDomain = "Quarn";
