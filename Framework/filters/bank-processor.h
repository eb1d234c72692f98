// What the kernel-bank forms of filters are written with: processors that hand their one input to a kernel of the bank.
// Filters offer them by `withBankForm`.
#pragma once
#include <cstring>

#include "Quarn/KernelBank.h"
#include "Velorin/VLImageProcessorKernel.h"
#include "filters/filter-kit.h"

class QRNComputePipelineState;

// The pipeline of a compute function from the .qrn files, made on first use and kept. Nil when there is no such
// function, or no device.
Ref<QRNComputePipelineState> pipelineOfFunction(const std::string& name);

// Plain values as a processor's arguments.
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
  // One call, with all that it needs.
  struct Call {
    const Ref<BWDictionary>& arguments;
    const Ref<QRNCommandBuffer> commands;
    const Ref<QRNDevice> device;
    VLImageProcessorInput& input;
    VLImageProcessorOutput& output;
    const Inputs& inputs;  // with those after the first, if there are any

    // Where a rectangle of the picture has its first pixel in the input's texture.
    QKBOffset placeInInput(const LXRect&) const;
    void readOnly(QKBKernel&, const LXRect&) const;  // that rectangle of the input is the kernel's picture
    void follow(QKBUnaryImageKernel&, const VLImageProcessorInput::Step& first) const;  // its picture is that result
    bool encode(const Ref<QKBUnaryImageKernel>&) const;
  };
  virtual bool process(const Call&) const = 0;
};

// Each pixel of the result comes from those around it in the input.
class NeighborhoodProcessor : public BankProcessor {
 public:
  bool allowCompressedInputsAndOutputs() const final { return true; }
  bool _suppliesEdges() const final { return true; }

 protected:
  virtual Ref<QKBUnaryImageKernel> kernel(const Call&) const = 0;

 private:
  bool process(const Call&) const final;
};

// One whose kernel reads each row once and follows from the arguments alone. Two in succession may run in one pass.
class RowProcessor : public NeighborhoodProcessor {
 protected:
  virtual Ref<QKBUnaryImageKernel> rowKernel(const Ref<QRNDevice>&, const BWDictionary& arguments) const = 0;

 private:
  Ref<QKBUnaryImageKernel> kernel(const Call& call) const final { return rowKernel(call.device, *call.arguments); }
  Ref<QKBUnaryImageKernel> _bankKernel(const Ref<BWDictionary>& arguments) const final;
};

// The result tells of the rectangle that is the argument "region".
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
