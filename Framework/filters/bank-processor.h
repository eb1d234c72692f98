// For filters that also have a form for the kernel bank: processors that pass their input to a kernel of the bank. See
// `withBankForm`.
#pragma once
#include <cstring>

#include "Quarn/KernelBank.h"
#include "Velorin/VLImageProcessorKernel.h"
#include "filters/filter-kit.h"

class QRNComputePipelineState;

// Returns the pipeline of a compute function in the .qrn files. It is made on first use and kept. Nil if there is no
// such function, or no device.
Ref<QRNComputePipelineState> pipelineOfFunction(const std::string& name);

// Convert plain values to arguments of a processor.
template <class T>
Ref<BWData> dataOf(const T& value) {
  return BWData::withBytes(&value, sizeof value);
}
template <class T>
T valueIn(const Ref<BWDictionary>& arguments, const char* key) {
  T value;
  std::memcpy(&value, as<BWData>((*arguments)[key])->bytes(), sizeof value);
  return value;
}

class BankProcessor : public VLImageProcessorKernel {
 public:
  bool processWithInputs(const Inputs&, const Ref<BWDictionary>& arguments, const Ref<VLImageProcessorOutput>&,
                         Ref<BWError>*) const final;
  bool synchronizeInputs() const final { return false; }
  bool _readsSources() const final { return true; }

 protected:
  // What a processor gets for one call.
  struct Call {
    const Ref<BWDictionary>& arguments;
    const Ref<QRNCommandBuffer> commands;
    const Ref<QRNDevice> device;
    VLImageProcessorInput& input;
    VLImageProcessorOutput& output;
    const Inputs& inputs;  // all inputs; `input` is the first one

    // The position of a rectangle's first pixel in the input's texture.
    QKBOffset placeInInput(const LXRect&) const;
    void readOnly(QKBKernel&, const LXRect&) const;  // makes the kernel read only that rectangle of the input
    // Makes the kernel read the result of `first`.
    void follow(QKBUnaryImageKernel&, const VLImageProcessorInput::Step& first) const;
    bool encode(const Ref<QKBUnaryImageKernel>&) const;
  };
  virtual bool process(const Call&) const = 0;
};

// Computes each pixel from those around it in the input.
class NeighborhoodProcessor : public BankProcessor {
 public:
  bool allowCompressedInputsAndOutputs() const final { return true; }
  bool _suppliesEdges() const final { return true; }

 protected:
  virtual Ref<QKBUnaryImageKernel> kernel(const Call&) const = 0;

 private:
  bool process(const Call&) const final;
};

// For kernels that read each row once and only depend on the arguments. Two in succession can run as one pass.
class RowProcessor : public NeighborhoodProcessor {
 protected:
  virtual Ref<QKBUnaryImageKernel> rowKernel(const Ref<QRNDevice>&, const BWDictionary& arguments) const = 0;

 private:
  Ref<QKBUnaryImageKernel> kernel(const Call& call) const final { return rowKernel(call.device, *call.arguments); }
  Ref<QKBUnaryImageKernel> _bankKernel(const Ref<BWDictionary>& arguments) const final;
};

// Measures the rectangle that the argument "region" gives.
class RegionProcessor : public BankProcessor {
 public:
  LXRect roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect&) const override {
    return regionOf(arguments);
  }
  bool allowPartialOutputRegion() const final { return false; }

 protected:
  static LXRect regionOf(const Ref<BWDictionary>& arguments) {
    return as<VLVector>((*arguments)["region"])->LXRectValue();
  }
};
