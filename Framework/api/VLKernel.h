#pragma once
#include <atomic>
#include <functional>
#include <vector>

#include "Basework/Array.h"
#include "Basework/Data.h"
#include "Basework/Error.h"
#include "Basework/URL.h"
#include "Velorin/VLImage.h"
#include "Velorin/VLKernelMessages.h"

namespace VL {
class Kernel;
enum class KernelKind : uint32_t;
}  // namespace VL

// Options of kernels from libraries. The first has values for the function's constants: numbers or arrays of numbers,
// by name.
inline constexpr const char* kVLKernelFunctionConstants = "kVLKernelFunctionConstants";
inline constexpr const char* kVLKernelOutputFormat = "kVLKernelOutputFormat";  // also an option of applyWithExtent

// Each kernel class has these functions. They make a kernel of its kind from a function in a library that `quarnc
// -vlkernel` has compiled, given as its data or as the URL of its file. The cached forms take a URL, and make each
// kernel once until clearCache().
#define VL_KERNELS_FROM_LIBRARIES(Class)                                  \
  VL_KERNEL_WITH_FUNCTION(Class, kernelWithFunctionName, BWObject, false) \
  VL_KERNEL_WITH_FUNCTION(Class, cachedKernelWithFunctionName, BWURL, true)
#define VL_KERNEL_WITH_FUNCTION(Class, method, Library, cached)                                            \
  static Ref<Class> method(std::string_view name, const Ref<Library>& library,                             \
                           const Ref<BWDictionary>& options = nullptr, Ref<BWError>* error = nullptr) {    \
    return as<Class>(withFunction(class_, name, library, cached, options, error));                         \
  }                                                                                                        \
  static Ref<Class> method(std::string_view name, const Ref<Library>& library, VLFormat outputPixelFormat, \
                           Ref<BWError>* error = nullptr) {                                                \
    return method(name, library, BWDictionary::of({{kVLKernelOutputFormat, outputPixelFormat}}), error);   \
  }                                                                                                        \
  static Ref<Class> method##Constants(std::string_view name, const Ref<Library>& library,                  \
                                      const Ref<BWDictionary>& constants, Ref<BWError>* error = nullptr) { \
    return method(name, library, BWDictionary::of({{kVLKernelFunctionConstants, constants}}), error);      \
  }

// A kernel is a small function that computes one pixel; applied to images and values it gives an image. There are four
// kinds. Colour kernels see the pixels of their images at their own place, warp kernels say where their one image is
// read, blend kernels are colour kernels of two images, and general kernels, which are plain VLKernels, read anywhere.
//
// Kernels live for as long as one of their images does. Any thread may apply any kernel.
class VLKernel : public BWObject {
  BW_CLASS(VLKernel)
  VLKernel();  // internal, for calls through an empty Ref

  // Values of a kernel's parameters in their order: images, samplers, numbers, vectors, colours, data.
  struct Arguments : std::vector<Any> {
    Arguments() = default;
    Arguments(std::initializer_list<Any> list) : std::vector<Any>(list) {}
    Arguments(const Ref<BWArray>& array) : std::vector<Any>(array->begin(), array->end()) {}
  };
  // Region of interest: returns the rectangle of an image argument that is needed to compute `dest`. `index` counts
  // only the images among the arguments.
  using ROICallback = std::function<LXRect(int index, LXRect dest)>;

  // Compiles the first kernel of a text in the kernel language. The object is of the class of its kind. Nil, with
  // messages in the log, if there is none without errors. `functions` can be a library with its compiled function.
  static Ref<VLKernel> kernelWithString(std::string_view text, const Ref<BWData>& functions = nullptr);
  // Compiles all kernels of the text. Messages of the compiler are appended to `messageLog`, as VLKernelMessages.h
  // describes.
  static std::vector<Ref<VLKernel>> kernelsWithString(std::string_view text, const Ref<BWArray>& messageLog = nullptr,
                                                      const Ref<BWData>& functions = nullptr);
  // Returns the same object for the same text, until clearCache().
  static Ref<VLKernel> cachedKernelWithString(std::string_view text);
  static void clearCache();

  // Compiles kernels in the GPU language: functions marked [[stitchable]]. The error says what is wrong with the
  // source, and where.
  static std::vector<Ref<VLKernel>> kernelsWithQuarnString(std::string_view source, Ref<BWError>* = nullptr);
  VL_KERNELS_FROM_LIBRARIES(VLKernel)
  // Empty if the data is no library.
  static std::vector<std::string> kernelNamesFromQuarnLibraryData(const Ref<BWData>&);
  static std::vector<std::string> kernelNamesFromQuarnLibrary(const Ref<BWURL>&);

  std::string name() const;
  VLFormat outputFormat() const;  // 0 for the format of the context
  // The size of the block of pixels that one call of the kernel computes.
  LXSize outputGroupSize() const;
  void setOutputGroupSize(LXSize);
  // Promises about the kernel, which let renders do less. They have no effect on kernels without images, and can't be
  // changed for the library's own kernels.
  virtual bool perservesAlpha() const;  // the result has the alpha of the first image
  virtual void setPerservesAlpha(bool);
  virtual bool preservesRange() const;
  virtual void setPreservesRange(bool);
  virtual bool canReduceOutputChannels() const;
  virtual void setCanReduceOutputChannels(bool);
  // The selector that VLFilter::regionOf gets for this kernel.
  std::string ROISelector() const;
  void setROISelector(std::string_view);
  Ref<BWArray> parameters() const;  // a dictionary for each, with its name, class and size

  // Applies the kernel over the extent. Without a callback, each pixel must only need the images' pixels at its own
  // position. Nil, with the reason in the log, if the arguments don't fit; the empty image for an empty extent.
  virtual Ref<VLImage> applyWithExtent(const LXRect& extent, const ROICallback&, const Arguments&,
                                       const Ref<BWDictionary>& options = nullptr) const;

  std::string description() const override;
  std::string debugDescription() const;

  // For the library: makes the public object of an internal kernel, of the class for its kind.
  static Ref<VLKernel> kernelWithInternalRepresentation(Ref<const VL::Kernel>);
  VL::Kernel* _internalRepresentation() const { return kernel_; }
  static Ref<VLKernel> colorMatrixBiasKernel();

 protected:
  explicit VLKernel(Ref<const VL::Kernel>);
  ~VLKernel() override;
  template <class T, class... A>
  friend Ref<T> make(A&&...);
  friend Ref<VLKernel> kernelOfKind(VL::KernelKind, Ref<const VL::Kernel>);
  static Ref<VLKernel> withFunction(const BWClass&, std::string_view name, const Ref<BWObject>& library, bool cached,
                                    const Ref<BWDictionary>& options, Ref<BWError>*);
  bool readsImages() const;
  // In functions of the GPU language, images and vectors of four numbers have the same type. The first application to
  // images decides which parameters are images.
  void takeImages(const Arguments&) const;

 private:
  VL::Kernel* core() const { return kernel_; }
  mutable std::vector<Ref<VL::Kernel>> versions_;  // includes replaced kernels, which other threads may still use
  mutable std::atomic<VL::Kernel*> kernel_ = nullptr;
};

// Options of applyWithExtent, besides kVLImageAlphaOne. Three numbers each, which say how the device divides its work.
inline constexpr const char* kVLKernelThreadsPerThreadgroup = "kVLKernelThreadsPerThreadgroup";
inline constexpr const char* kVLKernelThreadgroupsPerGrid = "kVLKernelThreadgroupsPerGrid";
