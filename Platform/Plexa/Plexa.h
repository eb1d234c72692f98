// Surfaces: pixel memory that clients, the software renderer and the devices share. The memory of a surface never
// moves. All functions accept nil, and treat it as an empty surface.
#pragma once
#include <functional>
#include <memory>
#include <vector>

#include "Basework/Any.h"

struct PlexaPlane {
  uint64_t width = 0, height = 0, bytesPerRow = 0;
  uint64_t offset = 0, size = 0;  // in bytes, within the surface's memory
  uint32_t bytesPerElement = 0;
  uint32_t elementWidth = 1, elementHeight = 1;  // the number of pixels in an element
};

struct PlexaProperties {
  uint64_t width = 0, height = 0;
  uint32_t pixelFormat = 0;  // a code of four characters
  uint64_t bytesPerRow = 0;
  uint32_t bytesPerElement = 0, elementWidth = 1;
  uint64_t allocSize = 0;          // 0 for height * bytesPerRow
  std::vector<PlexaPlane> planes;  // empty for formats without planes
  void* clientAddress = nullptr;   // the caller's own memory, which must outlive the surface
  bool withoutMemory = false;      // for pixels that are kept elsewhere; the base address is null
  uint64_t protectionOptions = 0;  // not supported: anything but 0 is refused
};

inline constexpr uint64_t kPlexaMaximumWidth = 32768, kPlexaMaximumHeight = 32768, kPlexaMaximumBytesPerRow = 524288;

enum PlexaStatus : uint32_t { kPlexaSuccess = 0, kPlexaError = 0xE00002BC, kPlexaBadArgument = 0xE00002C2 };
enum PlexaLockOptions : uint32_t { kPlexaLockReadOnly = 1, kPlexaLockAvoidSync = 2 };
// The kernel may take back the memory of a volatile surface, which is empty from then on. kPlexaKeepCurrent only
// asks for the state.
enum PlexaPurgeable : uint32_t { kPlexaNonVolatile, kPlexaVolatile, kPlexaEmpty, kPlexaKeepCurrent };
// Can be added to kPlexaVolatile and kPlexaEmpty: the memory is kept for a moment first, in case it is needed again.
inline constexpr uint32_t kPlexaMayBeReusedSoon = 1 << 7;
// Can be added to kPlexaNonVolatile if all pixels will be written, so that it doesn't matter whether they were lost.
inline constexpr uint32_t kPlexaForNewPixels = 1 << 6;

// Keys for PlexaSetValue() and PlexaCopyValue(), and some of their values.
inline constexpr const char* kPlexaName = "PlexaName";
inline constexpr const char* kPlexaAlphaIsOpaque = "PlexaAlphaIsOpaque";
inline constexpr const char* kPlexaColorSpace = "PlexaColorSpace";
inline constexpr const char* kPlexaColorPrimaries = "PlexaColorPrimaries";
inline constexpr const char* kPlexaTransferFunction = "PlexaTransferFunction";
inline constexpr const char* kPlexaGammaLevel = "PlexaGammaLevel";
inline constexpr const char* kPlexaContentHeadroom = "PlexaContentHeadroom";
inline constexpr const char* kPlexaYCbCrMatrix = "PlexaYCbCrMatrix";
inline constexpr const char* kPlexaYCbCrMatrix_ITU_R_601_4_String = "ITU_R_601_4";
inline constexpr const char* kPlexaYCbCrMatrix_ITU_R_709_2_String = "ITU_R_709_2";

class Plexa : public BWObject {
  BW_CLASS(Plexa)
  Plexa();
  struct Contents;
  const std::unique_ptr<Contents> contents;

 protected:
  ~Plexa() override;
};

// Returns nil for sizes beyond the maximum, for planes outside the memory and for compressed formats, and if there
// isn't enough memory. New memory is filled with 0.
Ref<Plexa> PlexaCreate(PlexaProperties);
// Reuses the memory of another surface, with its content, if it is large enough. The other surface must not
// be used any more.
Ref<Plexa> PlexaCreateInPlaceOf(const Ref<Plexa>& spent, PlexaProperties);
uint64_t PlexaGetCapacity(const Ref<Plexa>&);  // the number of bytes that could be reused; 0 for a client's memory
// Calls the block once the surface and its memory are gone. Whatever the block captures lives as long as the surface.
void PlexaAddReleaseBlock(const Ref<Plexa>&, std::function<void()>);

// Pixels may only be accessed between PlexaLock() and PlexaUnlock(). Locks can be nested, and don't
// exclude one another.
PlexaStatus PlexaLock(const Ref<Plexa>&, uint32_t options, uint32_t* seed = nullptr);
PlexaStatus PlexaUnlock(const Ref<Plexa>&, uint32_t options, uint32_t* seed = nullptr);
void* PlexaGetBaseAddress(const Ref<Plexa>&);
void* PlexaGetBaseAddressOfPlane(const Ref<Plexa>&, size_t plane);

uint32_t PlexaGetID(const Ref<Plexa>&);    // unique within the process
uint32_t PlexaGetSeed(const Ref<Plexa>&);  // changes whenever the pixels are written
uint32_t PlexaGetPixelFormat(const Ref<Plexa>&);
uint64_t PlexaGetAllocSize(const Ref<Plexa>&);
uint64_t PlexaGetWidth(const Ref<Plexa>&);
uint64_t PlexaGetHeight(const Ref<Plexa>&);
uint64_t PlexaGetBytesPerRow(const Ref<Plexa>&);
uint32_t PlexaGetBytesPerElement(const Ref<Plexa>&);
size_t PlexaGetPlaneCount(const Ref<Plexa>&);  // 0 for formats without planes
// The layout of a plane. For formats without planes, plane 0 is the whole surface. A plane that doesn't exist is empty.
const PlexaPlane& PlexaGetPlane(const Ref<Plexa>&, size_t plane);

// Requests a state. For kPlexaVolatile, bits 8 to 10 may hold a priority from 0 to 7, which has no effect so far.
// `previous` receives the state before, which is kPlexaEmpty if the pixels were lost.
PlexaStatus PlexaSetPurgeable(const Ref<Plexa>&, uint32_t request, PlexaPurgeable* previous);

void PlexaSetValue(const Ref<Plexa>&, std::string_view key, Any value);
Ref<BWObject> PlexaCopyValue(const Ref<Plexa>&, std::string_view key);
