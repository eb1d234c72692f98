// Surfaces: pixel memory that clients, the software renderer and the devices share. A surface keeps its address for
// life. Every function takes no surface as an empty one.
#pragma once
#include <functional>
#include <memory>
#include <vector>

#include "Basework/Any.h"

struct PlexaPlane {
  uint64_t width = 0, height = 0, bytesPerRow = 0;
  uint64_t offset = 0, size = 0;  // in the surface's memory
  uint32_t bytesPerElement = 0;
  uint32_t elementWidth = 1, elementHeight = 1;  // pixels that one element holds
};

struct PlexaProperties {
  uint64_t width = 0, height = 0;
  uint32_t pixelFormat = 0;  // a code of four characters
  uint64_t bytesPerRow = 0;
  uint32_t bytesPerElement = 0, elementWidth = 1;
  uint64_t allocSize = 0;          // 0 for height times bytesPerRow
  std::vector<PlexaPlane> planes;  // none for pixels that lie together
  void* clientAddress = nullptr;   // memory of the caller's, which outlives the surface
  bool withoutMemory = false;      // stands for pixels that are kept elsewhere; its address is null
  uint64_t protectionOptions = 0;  // none is supported: anything but 0 is refused
};

inline constexpr uint64_t kPlexaMaximumWidth = 32768, kPlexaMaximumHeight = 32768, kPlexaMaximumBytesPerRow = 524288;

enum PlexaStatus : uint32_t { kPlexaSuccess = 0, kPlexaError = 0xE00002BC, kPlexaBadArgument = 0xE00002C2 };
enum PlexaLockOptions : uint32_t { kPlexaLockReadOnly = 1, kPlexaLockAvoidSync = 2 };
// KeepCurrent only asks. A volatile surface may lose its pixels to other uses of the memory; it is empty from then on.
enum PlexaPurgeable : uint32_t { kPlexaNonVolatile, kPlexaVolatile, kPlexaEmpty, kPlexaKeepCurrent };
// With such a request: the memory is given up only when it has not been taken back for a moment.
inline constexpr uint32_t kPlexaMayBeReusedSoon = 1 << 7;
// With kPlexaNonVolatile: all pixels will be written, so whatever the memory holds is as good as the old ones.
inline constexpr uint32_t kPlexaForNewPixels = 1 << 6;

// Keys of values, and what some of them may be.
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

// Nil for sizes beyond the maximum, planes outside the memory, compressed formats, or when there is no memory. The
// pixels of new memory are 0.
Ref<Plexa> PlexaCreate(PlexaProperties);
// Takes the memory of another surface where that is large enough, with what it holds. Nobody may use the other then.
Ref<Plexa> PlexaCreateInPlaceOf(const Ref<Plexa>& spent, PlexaProperties);
uint64_t PlexaGetCapacity(const Ref<Plexa>&);  // the bytes that another surface would find there; 0 for a client's
// Runs the block once the surface and its memory are gone. What the block holds lives as long as the surface.
void PlexaAddReleaseBlock(const Ref<Plexa>&, std::function<void()>);

// Pixels are touched only between the two. Locks nest and don't exclude one another.
PlexaStatus PlexaLock(const Ref<Plexa>&, uint32_t options, uint32_t* seed = nullptr);
PlexaStatus PlexaUnlock(const Ref<Plexa>&, uint32_t options, uint32_t* seed = nullptr);
void* PlexaGetBaseAddress(const Ref<Plexa>&);
void* PlexaGetBaseAddressOfPlane(const Ref<Plexa>&, size_t plane);

uint32_t PlexaGetID(const Ref<Plexa>&);    // another for each surface of the process
uint32_t PlexaGetSeed(const Ref<Plexa>&);  // another after each lock for writing
uint32_t PlexaGetPixelFormat(const Ref<Plexa>&);
uint64_t PlexaGetAllocSize(const Ref<Plexa>&);
uint64_t PlexaGetWidth(const Ref<Plexa>&);
uint64_t PlexaGetHeight(const Ref<Plexa>&);
uint64_t PlexaGetBytesPerRow(const Ref<Plexa>&);
uint32_t PlexaGetBytesPerElement(const Ref<Plexa>&);
size_t PlexaGetPlaneCount(const Ref<Plexa>&);  // 0 for pixels that lie together
// The layout of a plane. Pixels that lie together are plane 0; a plane that doesn't exist is empty.
const PlexaPlane& PlexaGetPlane(const Ref<Plexa>&, size_t plane);

// Asks for a state, a volatile one with its priority from 0 to 7 in bits 8 to 10. The previous state tells whether the
// pixels were lost.
PlexaStatus PlexaSetPurgeable(const Ref<Plexa>&, uint32_t request, PlexaPurgeable* previous);

void PlexaSetValue(const Ref<Plexa>&, std::string_view key, Any value);
Ref<BWObject> PlexaCopyValue(const Ref<Plexa>&, std::string_view key);
