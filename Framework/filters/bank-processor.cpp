/*
 * Connects image processors to the compute functions and the kernel bank. processWithInputs packs
 * textures, arguments and command buffer into a Call and passes it to the processor's process. For
 * a NeighborhoodProcessor, that gets a kernel from the subclass, links it to steps that the input
 * has put off, tells it where and how to read, and encodes it last, when all settings are made.
 * Pipelines are kept in a table that all threads share.
 */
#include "filters/bank-processor.h"

#include <map>
#include <mutex>

#include "Quarn/Quarn.h"
#include "filters/processor-pixels.h"

// Pipelines are cached by the function's name alone, since there is only one device.
Ref<QRNComputePipelineState> pipelineOfFunction(const std::string& name) {
  // A once_flag can be neither copied nor moved, so entries are built in the map and stay there.
  struct Entry {
    std::once_flag made;
    Ref<QRNComputePipelineState> pipeline;
  };
  static std::mutex lock;
  // Never destroyed, so threads that still run at exit can use it. A reference to a map entry
  // stays valid when others are inserted, which allows the unlocking below.
  static auto& entries = *new std::map<std::string, Entry>;
  std::unique_lock guard(lock);
  Entry& entry = entries[name];
  guard.unlock();  // other functions needn't wait until this one is compiled
  // Callers that want the same function wait here until it is made. A nil result is kept too, so a
  // failed name isn't tried again.
  std::call_once(entry.made, [&] {
    entry.pipeline = QRNCreateSystemDefaultDevice()->newComputePipelineStateWithFunction(
        VLImageProcessorKernel::_functions()->newFunctionWithName(name));
  });
  return entry.pipeline;
}

// Returns false without filling in the error if the command buffer or a texture is missing. Needs
// at least one input.
bool BankProcessor::processWithInputs(const Inputs& inputs, const Ref<BWDictionary>& arguments,
                                      const Ref<VLImageProcessorOutput>& output, Ref<BWError>*) const {
  const Ref<QRNCommandBuffer> commands = output->quarnCommandBuffer();
  return commands && inputs[0]->quarnTexture() && output->quarnTexture() &&
         process({arguments, commands, commands->device(), *inputs[0], *output, inputs});
}

QKBOffset BankProcessor::Call::placeInInput(const LXRect& r) const {
  const LXPoint place = placeInMemory(input, r);
  return {static_cast<int64_t>(place.x), static_cast<int64_t>(place.y), 0};
}

void BankProcessor::Call::readOnly(QKBKernel& kernel, const LXRect& rect) const {
  const auto& surroundings = input._surroundings();
  // Reads beyond this part follow the edge mode below. If the region spans x from 0 to 256 and the
  // window from 10 to 100, the kernel gets 90 columns, and column 9 counts as an edge.
  const LXRect part = LXRectIntersection(LXRectIntersection(rect, surroundings.window), input.region());
  const QKBOffset place = placeInInput(part);
  kernel.setClipRectSource({{static_cast<uint64_t>(place.x), static_cast<uint64_t>(place.y), 0},
                            {static_cast<uint64_t>(part.width), static_cast<uint64_t>(part.height), 1}});
  kernel.setEdgeMode(surroundings.clamped ? QKBImageEdgeModeClamp : QKBImageEdgeModeZero);
  kernel.setSourceIsOpaque(surroundings.opaque);
  kernel.setSourceIsGray(surroundings.gray);
  kernel.setSourceHasCurve(input._hasCurveUnderAlpha());
}

void BankProcessor::Call::follow(QKBUnaryImageKernel& kernel, const VLImageProcessorInput::Step& first) const {
  constexpr double kFar = 1 << 24;  // limits infinite results: nothing reads farther
  // Keeps the sizes within 32 bits: for an endless window and an output 256 wide, the width is 256
  // + 2 * 2^24 = 33554688.
  const LXRect part = LXRectIntersection(first.result.window, LXRectInset(output.region(), -kFar, -kFar));
  kernel.setFirst(first.kernel, placeInInput(part), static_cast<uint32_t>(part.width),
                  static_cast<uint32_t>(part.height));
  kernel.setEdgeMode(first.result.clamped ? QKBImageEdgeModeClamp : QKBImageEdgeModeZero);
}

// Always returns true, so a processor that can't go on must return false before it calls this.
bool BankProcessor::Call::encode(const Ref<QKBUnaryImageKernel>& kernel) const {
  constexpr uint32_t kReducedPrecision = 2;
  kernel->setOptions(kReducedPrecision);
  kernel->encodeToCommandBuffer(commands, input.quarnTexture(), output.quarnTexture());
  return true;
}

bool NeighborhoodProcessor::process(const Call& call) const {
  const Ref<QKBUnaryImageKernel> k = kernel(call);
  if (!k) return false;
  const auto& steps = call.input._firstSteps();
  call.readOnly(steps.empty() ? *k : *steps[0].kernel, call.input.region());
  // Each kernel reads the result of the one before. With two steps, the first reads the input, the
  // second follows the first, and k follows the second; without steps, k itself reads the input.
  // Only k writes the output, so only k gets the settings of the destination.
  for (size_t i = 0; i < steps.size(); i++) call.follow(i + 1 < steps.size() ? *steps[i + 1].kernel : *k, steps[i]);
  k->setClampsToAlpha(call.output._clampsToAlpha());
  k->setDestinationHasCurve(call.output._hasCurveUnderAlpha());
  k->setDestinationIsGray(call.output._isGray());
  k->setOrigin(call.placeInInput(LXRectZero));
  k->setOffset(call.placeInInput(call.output.region()));
  return call.encode(k);
}

// Makes the kernel without a Call, which is possible because rowKernel depends on nothing but the
// device and the arguments.
Ref<QKBUnaryImageKernel> RowProcessor::_bankKernel(const Ref<BWDictionary>& arguments) const {
  return rowKernel(QRNCreateSystemDefaultDevice(), *arguments);
}
