#pragma once
#include <vector>

#include "Velorin/VLImage.h"
#include "Velorin/VLImageProcessorInOut.h"

class QKBUnaryImageKernel;
class QRNLibrary;

// A step of a client's own code in a recipe. It gets whole rectangles of its images and writes one of its result, on
// the processor or on the device. A class has one object without state, which all threads use:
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

  // Nothing runs before the image is rendered. Nil, with an error, when the class asks for a format that it can't have.
  // Arguments are numbers, texts, data, vectors, colours, images, pipelines, processors, VLImageProcessorArguments, or
  // arrays and dictionaries of them: of others the caches can't tell whether they are the same.
  Ref<VLImage> applyWithExtent(const LXRect& extent, const std::vector<Ref<VLImage>>& inputs,
                               const Ref<BWDictionary>& arguments = nullptr, Ref<BWError>* error = nullptr) const;

  // Fills the output's region; what it leaves out is clear. False when that failed.
  virtual bool processWithInputs(const Inputs&, const Ref<BWDictionary>& arguments, const Ref<VLImageProcessorOutput>&,
                                 Ref<BWError>*) const = 0;

  // The part of an input that a rectangle of the output needs; or several, and then the processor is called for each
  // and finds the output as it left it.
  virtual LXRect roiForInput(int input, const Ref<BWDictionary>& arguments, const LXRect& outputRect) const;
  virtual std::vector<LXRect> roiTileArrayForInput(int input, const Ref<BWDictionary>& arguments,
                                                   const LXRect& outputRect) const;

  // R8, RG8, BGRA8, Rh, RGh, RGBAh, Rf, RGf, RGBAf; 0 for that of the context.
  virtual VLFormat formatForInputAtIndex(int input, const Ref<BWDictionary>& arguments) const;
  virtual VLFormat outputFormat(const Ref<BWDictionary>& arguments) const;
  virtual bool skipFormatChecks() const { return false; }
  virtual bool outputIsOpaque() const { return false; }
  virtual bool canReduceOutputChannels() const { return false; }  // writes as few channels as its first input has
  virtual bool allowPartialOutputRegion() const { return true; }  // may be asked for a part of its extent
  virtual bool synchronizeInputs() const { return true; }         // starts when the device is done with its inputs
  virtual bool allowCompressedInputsAndOutputs() const { return false; }
  virtual bool canOutputLossyCompressed() const { return false; }
  virtual std::string logDescription(const Ref<BWDictionary>& arguments) const;

  // For the library's own, which work on the device and heed `_surroundings()` of their first input. That then comes in
  // any format unless they name one, even as a source stores it; and only as far as the picture goes.
  virtual bool _readsSources() const { return false; }
  virtual bool _suppliesEdges() const { return false; }
  // Called for each part of the region that it needs of its first input, of a size that suits the memory, it joins the
  // part's result to that of those before, which it finds in its output.
  virtual bool _joinsParts() const { return false; }
  virtual bool _hasEffects() const { return false; }  // does more than fill its output, for each render
  // The kernel of the device's bank that is all there is to do. Two such processors may run as one.
  virtual Ref<QKBUnaryImageKernel> _bankKernel(const Ref<BWDictionary>& arguments) const;
  static Ref<QRNLibrary> _functions();  // the compute functions of all filters

 protected:
  // What `shared` answers: made on the first call, and kept with the module that has its code.
  static const VLImageProcessorKernel& only(const BWClass&, VLImageProcessorKernel* (*create)());
};

// The base of a client's own kinds of argument.
class VLImageProcessorArgument : public BWObject {
 public:
  static BWClass class_;
  const BWClass& isa() const override { return class_; }
  // An argument of another kind that is equal where two of these have the same effect.
  virtual Ref<BWObject> VLImageProcessorDigestObject() const = 0;
};

// The record is hidden, and has the one object: two plug-ins may well have a class of one name.
#define VL_PROCESSOR(Self)                                                                                     \
 public:                                                                                                       \
  [[gnu::visibility("hidden")]] static inline constinit BWClass class_{#Self, &VLImageProcessorKernel::class_, \
                                                                       nullptr, nullptr, bwInLibrary};         \
  const BWClass& isa() const override { return class_; }                                                       \
  static const Self& shared() {                                                                                \
    return static_cast<const Self&>(only(class_, []() -> VLImageProcessorKernel* { return new Self; }));       \
  }
