#pragma once
#include <vector>

#include "Velorin/VLImage.h"
#include "Velorin/VLImageProcessorInOut.h"

class QKBUnaryImageKernel;
class QRNLibrary;

// Runs your own code as a step of a recipe. It reads whole rectangles of the input images and writes one of the result,
// on the CPU or on the device. Each class has one shared object without state, which all threads use:
//
//   class Sorter : public VLImageProcessorKernel {
//     VL_PROCESSOR(Sorter)
//     bool processWithInputs(const Inputs& inputs, const Ref<BWDictionary>& arguments,
//                            const Ref<VLImageProcessorOutput>& output, Ref<BWError>* error) const override { … }
//   };
//   auto sorted = Sorter::shared().applyWithExtent(image->extent(), {image}, {{"key", 1}});
class VLImageProcessorKernel : public BWObject {
 public:
  static BWClass class_;
  const BWClass& isa() const override { return class_; }
  using Inputs = std::vector<Ref<VLImageProcessorInput>>;

  // Appends the step; its code runs when the image is rendered. Nil, with an error, if the class asks for an
  // unsupported format. Arguments can be numbers, texts, data, vectors, colours, images, pipelines, processors,
  // VLImageProcessorArguments, and arrays and dictionaries of them. Results with other arguments can't be cached, since
  // the library can't compare them.
  Ref<VLImage> applyWithExtent(const LXRect& extent, const std::vector<Ref<VLImage>>& inputs,
                               const Ref<BWDictionary>& arguments = nullptr, Ref<BWError>* error = nullptr) const;

  // Fills the output's region; pixels that it leaves out are transparent. Returns false, with an error, if it fails.
  virtual bool processWithInputs(const Inputs&, const Ref<BWDictionary>& arguments, const Ref<VLImageProcessorOutput>&,
                                 Ref<BWError>*) const = 0;

  // Region of interest: the rectangle of an input that is needed to compute a rectangle of the output. If there are
  // several, the processor is called once for each, and finds the output as its last call left it.
  virtual LXRect roiForInput(int input, const Ref<BWDictionary>& arguments, const LXRect& outputRect) const;
  virtual std::vector<LXRect> roiTileArrayForInput(int input, const Ref<BWDictionary>& arguments,
                                                   const LXRect& outputRect) const;

  // R8, RG8, BGRA8, A2RGB10, A2BGR10, Rh, RGh, RGBAh, Rf, RGf, RGBAf; or 0 for the format of the context. Inputs can
  // also have the YCC420 formats of up to 10 bits or half floats.
  virtual VLFormat formatForInputAtIndex(int input, const Ref<BWDictionary>& arguments) const;
  virtual VLFormat outputFormat(const Ref<BWDictionary>& arguments) const;
  virtual bool skipFormatChecks() const { return false; }
  virtual bool outputIsOpaque() const { return false; }
  // Whether the processor can write only as many channels as the first input has.
  virtual bool canReduceOutputChannels() const { return false; }
  // Whether a call may compute only a part of the extent.
  virtual bool allowPartialOutputRegion() const { return true; }
  virtual bool synchronizeInputs() const { return true; }  // whether to wait until the device has finished the inputs
  virtual bool allowCompressedInputsAndOutputs() const { return false; }
  virtual bool canOutputLossyCompressed() const { return false; }
  virtual std::string logDescription(const Ref<BWDictionary>& arguments) const;

  // For the library's own processors on the device, which respect `_surroundings()` of their first input. With
  // `_readsSources`, that input can have any format, even the one in which a source stores it, unless the processor
  // names a format. With `_suppliesEdges`, it has no pixels beyond the image's edges.
  virtual bool _readsSources() const { return false; }
  virtual bool _suppliesEdges() const { return false; }
  // The processor is called for parts of the first input's region of interest that fit into memory. Each call adds its
  // result to that of the earlier ones, which it finds in its output.
  virtual bool _joinsParts() const { return false; }
  // Whether it does more than fill its output, so that every render must run it.
  virtual bool _hasEffects() const { return false; }
  // A kernel of the device's bank that does all of the work. Two such processors can run as one pass.
  virtual Ref<QKBUnaryImageKernel> _bankKernel(const Ref<BWDictionary>& arguments) const;
  static Ref<QRNLibrary> _functions();  // has the compute functions of all filters

 protected:
  // Returns the shared object. The first call makes it; the module that has its code then stays loaded.
  static const VLImageProcessorKernel& only(const BWClass&, VLImageProcessorKernel* (*create)());
};

// The base class of your own kinds of arguments.
class VLImageProcessorArgument : public BWObject {
 public:
  static BWClass class_;
  const BWClass& isa() const override { return class_; }
  // Returns an object that identifies the argument in digests. It must be of another allowed class, and equal for
  // arguments that have the same effect.
  virtual Ref<BWObject> VLImageProcessorDigestObject() const = 0;
};

// Declares the class record of a processor, and shared(). The record is hidden, because two plug-ins may have classes
// of the same name.
#define VL_PROCESSOR(Self)                                                                                     \
 public:                                                                                                       \
  [[gnu::visibility("hidden")]] static inline constinit BWClass class_{#Self, &VLImageProcessorKernel::class_, \
                                                                       nullptr, nullptr, bwInLibrary};         \
  const BWClass& isa() const override { return class_; }                                                       \
  static const Self& shared() {                                                                                \
    return static_cast<const Self&>(only(class_, []() -> VLImageProcessorKernel* { return new Self; }));       \
  }
