/*
 * Runs a compute function picked by name at run time. The name and the region rules travel inside
 * the argument dictionary, because processing and region queries receive only that dictionary:
 * applyWithExtent puts them in, and processWithInputs and roiForInput read them back. Processing
 * looks up the pipeline, matches the arguments that reflection reports to textures and bytes, and
 * then encodes one dispatch. Calls share only the table of built pipelines, which a mutex guards.
 */
#include "Velorin/kernel/generic-quarn-processor.h"

#include <map>
#include <mutex>

#include "Quarn/Quarn.h"
#include "Velorin/VLVector.h"
#include "core/log.h"

namespace {

// The underscore sets these names apart from the application's arguments in the same dictionary.
// kRegions is no key but the name of a buffer, which processWithInputs fills itself.
constexpr const char *kShader = "_shader", *kMethods = "_roiMethods", *kScaleFactors = "_scaleFactors",
                     *kInsets = "_insetRects", *kClass = "_class", *kRegions = "_regions";

struct Function {
  Ref<QRNComputePipelineState> pipeline;
  std::vector<QRNArgument> arguments;
};

// Built once for each class and name; one that can't be built is tried again.
const Function* functionNamed(const std::string& name, const BWClass& owner, const Ref<QRNLibrary>& library,
                              Ref<BWError>* error) {
  // The lock is held while a pipeline is built, so two threads that want the same function don't
  // build it twice; the second waits and finds it.
  static std::mutex lock;
  // Callers use the returned pointer after the lock is released. That works because a std::map
  // doesn't move its entries when others are added and nothing is erased here. The map is never
  // deleted, so it also outlives static destruction. The class is part of the key because a
  // subclass can override functions() and have another function of the same name.
  static auto& known = *new std::map<std::pair<const BWClass*, std::string>, Function>;
  const std::lock_guard guard(lock);
  const auto found = known.find({&owner, name});
  if (found != known.end()) return &found->second;
  Ref<QRNComputePipelineReflection> reflection;
  const auto pipeline = QRNCreateSystemDefaultDevice()->newComputePipelineStateWithFunction(
      library->newFunctionWithName(name), &reflection, error);
  if (!pipeline) return nullptr;
  return &(known[{&owner, name}] = {pipeline, reflection->arguments()});
}

// The output comes first, then the inputs in order. With two inputs there are 12 floats, and the
// second input's rectangle begins at float 8.
std::vector<float> regionsOf(const VLImageProcessorKernel::Inputs& inputs, const VLImageProcessorOutput& output) {
  std::vector<float> all;
  const auto add = [&](const LXRect& r) {
    for (const double v : {r.x, r.y, r.width, r.height}) all.push_back(static_cast<float>(v));
  };
  add(output.region());
  // A missing input still takes four zeros, so the rectangles after it keep their places.
  for (const auto& input : inputs) add(input ? input->region() : LXRect{});
  return all;
}

// Returns the bytes of a buffer argument; nothing if the value is neither data nor numbers.
std::optional<std::vector<uint8_t>> bytesOf(const BWObject* value) {
  std::vector<float> numbers;
  if (const auto* data = bwCast<BWData>(value)) return std::vector(data->bytes(), data->bytes() + data->length());
  if (const auto* number = bwCast<BWNumber>(value)) {
    // Whole numbers become floats too, so the function must declare such a buffer as float.
    numbers.push_back(static_cast<float>(number->doubleValue()));
  } else if (const auto* vector = bwCast<VLVector>(value)) {
    for (size_t i = 0; i < vector->count(); ++i) numbers.push_back(static_cast<float>(vector->valueAtIndex(i)));
  } else {
    return std::nullopt;
  }
  const auto* bytes = reinterpret_cast<const uint8_t*>(numbers.data());
  return std::vector(bytes, bytes + numbers.size() * sizeof(float));
}

}  // namespace

Ref<QRNLibrary> VLGenericQuarnProcessor::functions() const { return _functions(); }

Ref<VLImage> VLGenericQuarnProcessor::applyWithExtent(const LXRect& extent, std::string_view shader,
                                                      const std::vector<Ref<VLImage>>& inputs,
                                                      const Ref<BWDictionary>& arguments, const Regions& regions,
                                                      Ref<BWError>* error) const {
  if (shader.empty()) return VLImage::emptyImage();
  // The entries go into a new dictionary, so the caller's stays unchanged. The internal keys are
  // set after the copy and replace entries of the same name.
  const auto all = make<BWDictionary>();
  if (arguments) all->addEntriesFrom(*arguments);
  all->set(kShader, shader);
  if (regions.methods) all->set(kMethods, regions.methods);
  if (regions.scaleFactors) all->set(kScaleFactors, regions.scaleFactors);
  if (regions.insets) all->set(kInsets, regions.insets);
  if (regions.like) all->set(kClass, Ref<BWObject>(const_cast<VLImageProcessorKernel*>(regions.like)));
  return VLImageProcessorKernel::applyWithExtent(extent, inputs, all, error);
}

bool VLGenericQuarnProcessor::processWithInputs(const Inputs& inputs, const Ref<BWDictionary>& arguments,
                                                const Ref<VLImageProcessorOutput>& output, Ref<BWError>* error) const {
  const auto fail = [&](std::string_view why) {
    x_log("%s\n", why);
    BWError::set(error, "VLGenericQuarnProcessor", 1, why);
    return false;
  };
  const auto name = as<BWString>((*arguments)[kShader]);
  if (!name) return fail("shader name not specified.");
  Ref<BWError> reason;
  const Function* function = functionNamed(name->str(), isa(), functions(), &reason);
  if (!function) return fail(bwFormat("Failed to initialize %s: %s", name->str(), reason->localizedDescription()));

  // All arguments are found before anything is encoded, so that a missing one leaves no partial work in the command
  // buffer.
  std::vector<std::pair<uint64_t, Ref<QRNTexture>>> textures;
  std::vector<std::pair<uint64_t, std::vector<uint8_t>>> buffers;
  // Counts only the textures that are read. If the list holds a read, a written and another read
  // texture, they get inputs[0], the output and inputs[1].
  size_t next = 0;
  for (const QRNArgument& a : function->arguments) {
    if (a.type == QRNArgumentTypeTexture) {
      if (a.access == QRNArgumentAccessReadWrite) return fail("read write texture unexpected.");
      const bool writes = a.access == QRNArgumentAccessWriteOnly;
      const auto input = !writes && next < inputs.size() ? inputs[next++] : nullptr;
      const Ref<QRNTexture> texture = writes ? output->quarnTexture() : input ? input->quarnTexture() : nullptr;
      if (!texture) return fail(bwFormat("Couldn't find texture at index %lu with name %s", a.index, a.name));
      textures.emplace_back(a.index, texture);
    } else if (a.type == QRNArgumentTypeBuffer && a.name == kRegions) {
      const std::vector<float> regions = regionsOf(inputs, *output);
      const auto* bytes = reinterpret_cast<const uint8_t*>(regions.data());
      buffers.emplace_back(a.index, std::vector(bytes, bytes + regions.size() * sizeof(float)));
    } else if (a.type == QRNArgumentTypeBuffer) {
      const Ref<BWObject> value = (*arguments)[a.name];
      if (!value) return fail(bwFormat("couldn't find data for %s", a.name));
      auto bytes = bytesOf(value.get());
      if (!bytes) return fail(bwFormat("don't know how to decode value for %s", a.name));
      // Empty data passes the check but is not bound, so the function finds nothing from here at
      // that index.
      if (!bytes->empty()) buffers.emplace_back(a.index, std::move(*bytes));
    }
  }

  const auto encoder = output->quarnCommandBuffer()->computeCommandEncoder();
  if (!encoder) return fail("there is no command buffer");
  encoder->setComputePipelineState(function->pipeline);
  for (const auto& [index, texture] : textures) encoder->setTexture(texture, index);
  for (const auto& [index, bytes] : buffers) encoder->setBytes(bytes.data(), bytes.size(), index);
  const LXRect& region = output->region();
  // One thread runs for each output pixel, so a region of 100 by 50 starts 5000 threads in groups
  // of up to 32 by 8. Only the size is passed on; a function that needs the region's origin has to
  // read it from "_regions".
  encoder->dispatchThreads({static_cast<uint64_t>(region.width), static_cast<uint64_t>(region.height), 1}, {32, 8, 1});
  encoder->endEncoding();
  return true;
}

// Without a matching entry the result is the output's rectangle. For {10, 20, 100, 50},
// "halfOutput" gives {5, 10, 50, 25}, and insets of -2 then widen that to {3, 8, 54, 29}.
LXRect VLGenericQuarnProcessor::roiForInput(int input, const Ref<BWDictionary>& arguments, const LXRect& r) const {
  // The arguments are passed on unchanged, so another processor of this class finds itself under
  // the same key. The comparison with `this` ends the recursion there.
  if (const auto* other = bwCast<VLImageProcessorKernel>((*arguments)[kClass].get()); other && other != this)
    return other->roiForInput(input, arguments, r);
  const auto entry = [&](const char* key) {
    const auto all = as<BWArray>((*arguments)[key]);
    return all ? (*all)[static_cast<size_t>(input)] : nullptr;
  };
  const auto scaled = [&](double x, double y) { return LXRect{r.x * x, r.y * y, r.width * x, r.height * y}; };
  LXRect result = r;
  if (const auto method = as<BWString>(entry(kMethods))) {
    if (method->str() == "halfOutput") result = scaled(0.5, 0.5);
    if (method->str() == "doubleOutput") result = scaled(2, 2);
  }
  // Starts again from the output's rectangle, so scale factors replace the method's result, while
  // the insets below apply to whichever came last.
  if (const auto factors = as<VLVector>(entry(kScaleFactors))) result = scaled(factors->X(), factors->Y());
  if (const auto insets = as<VLVector>(entry(kInsets))) result = LXRectInset(result, insets->X(), insets->Y());
  return result;
}

// Adds the function's name, since the class name is the same for the different functions it runs.
std::string VLGenericQuarnProcessor::logDescription(const Ref<BWDictionary>& arguments) const {
  const auto name = as<BWString>((*arguments)[kShader]);
  return "VLGenericQuarnProcessor-" + (name ? name->str() : "nil");
}
