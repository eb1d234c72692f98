// The device runs programs for GPUs on all cores of the CPU. There is one device, and it creates all other objects.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "Basework/Object.h"
#include "Quarn/Types.h"

class BWData;
class BWError;
class BWURL;
class QRNBinaryArchive;
class QRNBuffer;
class QRNCommandQueue;
class QRNComputePipelineReflection;
class QRNComputePipelineState;
class QRNFunction;
class QRNLibrary;
class QRNSamplerState;
class QRNTexture;
class Plexa;
struct QRNBinaryArchiveDescriptor;
struct QRNCompileOptions;
struct QRNComputePipelineDescriptor;
struct QRNImageFilterFunctionInfo;
struct QRNSamplerDescriptor;
struct QRNStitchedLibraryDescriptor;
struct QRNTextureDescriptor;

class QRNDevice : public BWObject {
  BW_CLASS(QRNDevice)
  QRNDevice() = default;

  std::string name() const;
  uint64_t registryID() const { return isNil() ? 0 : 1; }
  bool isLowPower() const { return false; }
  bool isRemovable() const { return false; }
  bool isHeadless() const { return false; }
  bool hasUnifiedMemory() const { return !isNil(); }
  bool supportsFamily(int family) const { return !isNil() && family <= 1006; }
  bool canCompile() const;       // false where the compiler is not installed; programs then come from archives only
  void prepareCompiler() const;  // starts to open the compiler, on another thread
  bool supportsDynamicLibraries() const { return false; }
  int readWriteTextureSupport() const { return isNil() ? 0 : 2; }  // the tier of support, of which 2 is the highest

  uint64_t maxTextureWidth2D() const { return isNil() ? 0 : 32768; }
  uint64_t maxTextureHeight2D() const { return isNil() ? 0 : 32768; }
  uint64_t maxComputeTextures() const { return isNil() ? 0 : 32; }
  uint64_t maxComputeSamplers() const { return isNil() ? 0 : 32; }
  uint64_t maxBufferLength() const;
  uint64_t plexaReadOnlyTextureAlignmentBytes() const { return 4; }
  uint64_t plexaTextureAlignmentBytes() const { return 4; }
  uint64_t sharedMemorySize() const;  // the memory of the machine
  uint64_t dedicatedMemorySize() const { return 0; }

  Ref<QRNCommandQueue> newCommandQueue();
  Ref<QRNBuffer> newBufferWithLength(uint64_t length);  // nil when there is no memory for it
  Ref<QRNTexture> newTextureWithDescriptor(const QRNTextureDescriptor&);
  Ref<QRNTexture> newTextureWithDescriptor(const QRNTextureDescriptor&, const Ref<Plexa>& surface, uint64_t plane);
  Ref<QRNSamplerState> newSamplerStateWithDescriptor(const QRNSamplerDescriptor&);

  Ref<QRNLibrary> newLibraryWithSource(std::string_view source, const QRNCompileOptions&, Ref<BWError>* = nullptr);
  Ref<QRNLibrary> newLibraryWithData(const Ref<BWData>&, Ref<BWError>* = nullptr);
  Ref<QRNLibrary> newLibraryWithURL(const Ref<BWURL>&, Ref<BWError>* = nullptr);
  // The functions stitched as the graphs say, one function for each graph.
  Ref<QRNLibrary> newLibraryWithDescriptor(const QRNStitchedLibraryDescriptor&, Ref<BWError>* = nullptr);
  // Stitches functions as older descriptions of graphs say. The library has one function, "vlKernelMain", which calls
  // functions[i] as infos[i] says, in order.
  Ref<QRNLibrary> newLibraryWithImageFilterFunctionsSPI(const std::vector<Ref<QRNFunction>>& functions,
                                                        const std::vector<QRNImageFilterFunctionInfo>& infos,
                                                        Ref<BWError>* = nullptr);

  Ref<QRNComputePipelineState> newComputePipelineStateWithFunction(const Ref<QRNFunction>&, Ref<BWError>* = nullptr);
  Ref<QRNComputePipelineState> newComputePipelineStateWithFunction(const Ref<QRNFunction>&,
                                                                   Ref<QRNComputePipelineReflection>* reflection,
                                                                   Ref<BWError>* = nullptr);
  Ref<QRNComputePipelineState> newComputePipelineStateWithDescriptor(const QRNComputePipelineDescriptor&,
                                                                     uint32_t options,
                                                                     Ref<QRNComputePipelineReflection>* reflection,
                                                                     Ref<BWError>* = nullptr);
  // Called on another thread, with the new pipeline state or with an error.
  using PipelineHandler = std::function<void(const Ref<QRNComputePipelineState>&, const Ref<BWError>&)>;
  void newComputePipelineStateWithFunction(const Ref<QRNFunction>&, PipelineHandler);

  Ref<QRNBinaryArchive> newBinaryArchiveWithDescriptor(const QRNBinaryArchiveDescriptor&, Ref<BWError>* = nullptr);
};

// Nil if the CPU doesn't support x86-64-v3.
const Ref<QRNDevice>& QRNCreateSystemDefaultDevice();
std::vector<Ref<QRNDevice>> QRNCopyAllDevices();
