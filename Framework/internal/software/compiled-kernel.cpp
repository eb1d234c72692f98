/*
 * Runs a kernel's GPU function on the processor for a row of up to 128 pixels. make() chains small
 * adapter calls around the function, which load coordinates and colours from one block of memory
 * and store the result in it, and it fixes where each input lies in that block. run() fills the
 * block at those offsets, binds textures and buffers in the same order, calls the pipeline and
 * copies the result to the row's planes. A change of order or layout in one of the two needs the
 * same change in the other.
 */
#include "software/compiled-kernel.h"

#include <cstring>

#include "Basework/Error.h"
#include "Basework/Process/ThreadLocal.h"
#include "Quarn/Stitching.h"
#include "core/log.h"
#include "kernel/argument-bytes.h"
#include "kernel/processor-form.h"
#include "software/bitmap-sampler.h"
#include "software/kernel-runtime.h"

namespace VL {
namespace {

// Adapters around the kernel's function. The planes of a row are kRowLength floats apart.
constexpr const char* kRowText = R"(
using namespace quarn;
#define PLANES(p, i, n) p[i + n * 128]
[[stitchable]] float2 place(device const float* p, uint2 i) { return float2(PLANES(p, i.x, 0), PLANES(p, i.x, 1)); }
[[stitchable]] float4 color(device const float* p, uint2 i) {
  return float4(PLANES(p, i.x, 0), PLANES(p, i.x, 1), PLANES(p, i.x, 2), PLANES(p, i.x, 3));
}
[[stitchable]] half4 color_h(device const float* p, uint2 i) { return half4(color(p, i)); }
[[stitchable]] void keep2(device float* p, float2 v, uint2 i) { PLANES(p, i.x, 0) = v.x, PLANES(p, i.x, 1) = v.y; }
[[stitchable]] void keep4(device float* p, float4 v, uint2 i) {
  PLANES(p, i.x, 0) = v.x, PLANES(p, i.x, 1) = v.y, PLANES(p, i.x, 2) = v.z, PLANES(p, i.x, 3) = v.w;
}
[[stitchable]] void keep4_h(device float* p, half4 v, uint2 i) { keep4(p, float4(v), i); }

// Kernels that make four pixels at once run for each of them, and only that one is kept.
[[stitchable]] float2 group_place(float2 p) { return floor(p * 0.5) * 2.0 + 0.5; }
[[stitchable]] float4 own_value(float4 v, float2 p) {
  int2 odd = int2(floor(p)) & 1;
  return float4(v[odd.x + 2 * odd.y], 0, 0, 1);
}
[[stitchable]] half4 own_value_h(half4 v, float2 p) { return half4(own_value(float4(v), p)); }
[[stitchable]] float4 own_texel(uint2 i) { return float4(i.x, 0, 1, 1); }
[[stitchable]] float4x4 to_own_texel(float2 p, uint2 i) {
  return float4x4(float4(1, 0, i.x - floor(p.x), 0), float4(0, 1, -floor(p.y), 0), float4(0), float4(2, 2, 0, 0));
}
)";
static_assert(kRowLength == 128 && kRowLength == kQRNCallThreads);

// Byte offsets in the block. A plane takes 128 * 4 = 512 bytes, so x lies at 0, y at 512, the four
// result planes from 1024 and the inputs from 3072.
constexpr uint32_t kPlane = kRowLength * sizeof(float), kPlace = 0, kResult = 2 * kPlane, kInputs = 6 * kPlane,
                   kSlot = 64;
constexpr uint32_t kRoom = 64;     // compiled code reads a little beyond its last pixel
constexpr size_t kMostBound = 32;  // at most this many textures, and as many buffers

bool isData(KernelArgumentType t) { return t == kArgument_buffer || t == kArgument_buffer_reference; }

Ref<QRNFunction> rowFunction(const char* name) {
  // The text is compiled at the first call and the library is kept until the process ends; later
  // calls just look up a name.
  static const Ref<QRNLibrary>& library = *new Ref<QRNLibrary>([] {
    Ref<BWError> error;
    auto made = QRNCreateSystemDefaultDevice()->newLibraryWithSource(kRowText, {}, &error);
    if (!made) vl_logger_compile().log(BWLog::Error, "%{public}s", error->localizedDescription());
    return made;
  }());
  return library->newFunctionWithName(name);
}

// Collects calls of functions, and compiles them to one pipeline.
class Calls {
 public:
  using Argument = QRNImageFilterArgumentInfo;
  static Argument buffer(uint32_t offset) { return {Argument::Buffer, 0, offset}; }
  static Argument output(size_t call) { return {Argument::FunctionOutput, call, 0}; }
  static constexpr Argument kThread{Argument::ThreadPositionInGrid, 0, 0};

  // Returns a reference to the output of the new call, to be passed as an argument of calls that
  // are added later.
  Argument add(Ref<QRNFunction> f, std::vector<Argument> arguments) {
    functions_.push_back(std::move(f));
    arguments_.push_back(std::move(arguments));
    return output(functions_.size() - 1);
  }
  Ref<QRNComputePipelineState> pipeline(Ref<BWError>* error) const {
    std::vector<QRNImageFilterFunctionInfo> infos;
    // The infos point into arguments_ instead of copying it, and belong to functions_ by index, so
    // both lists must stay unchanged until the library is made.
    for (const auto& a : arguments_) infos.push_back({0, a.size(), a.data()});
    const Ref<QRNDevice>& device = QRNCreateSystemDefaultDevice();
    const Ref<QRNLibrary> library = device->newLibraryWithImageFilterFunctionsSPI(functions_, infos, error);
    return library ? device->newComputePipelineStateWithFunction(library->newFunctionWithName("vlKernelMain"), error)
                   : nullptr;
  }

 private:
  std::vector<Ref<QRNFunction>> functions_;
  std::vector<std::vector<Argument>> arguments_;
};

// Runs the row form for a single pixel.
void onePixel(const SWRendererFunctionNode& node, const SWRendererFunctionArgument* arguments,
              SWRendererFunctionOutput* outputs, SamplerObj* samplers, void*, const IPoint& p, unsigned long index) {
  using In = SWRendererFunctionInputNode;
  std::vector<SWRow::Input> inputs;
  // For a single pixel, each plane is one float long, so the four members of a vec4 can serve as
  // the planes.
  const auto planesOf = [](vec4& v) -> RowPlanes { return {{&v.x, &v.y, &v.z, &v.w}}; };
  for (const In& in : node.inputs) {
    SWRow::Input& row = inputs.emplace_back();
    if (in.kind == In::kOutput)
      row.planes = planesOf(outputs[in.index].value);
    else if (in.kind == In::kSampler || in.kind == In::kBuilderOutput)
      row.sampler = samplers + in.index;
    else
      row.slot = arguments + in.index;
  }
  // The builder appends the coordinate after a kernel's other inputs, so the last input gives x
  // and y.
  const RowPlanes& place = inputs.back().planes;
  node.function.row({inputs.data(), planesOf(outputs[index].value), place.component[0], place.component[1], 1, nullptr,
                     p, node.function.function});
}

}  // namespace

uint32_t quarn_format_for_sampling(PixelFormat f) {
  switch (f) {
    case kVLFormatR8: return QRNPixelFormatR8Unorm;
    case kVLFormatRG8: return QRNPixelFormatRG8Unorm;
    case kVLFormatRGBA8: return QRNPixelFormatRGBA8Unorm;
    case kVLFormatBGRA8: return QRNPixelFormatBGRA8Unorm;
    case kVLFormatRGBA16: return QRNPixelFormatRGBA16Unorm;
    case kVLFormatRh: return QRNPixelFormatR16Float;
    case kVLFormatRGBAh: return QRNPixelFormatRGBA16Float;
    case kVLFormatRf: return QRNPixelFormatR32Float;
    case kVLFormatRGBAf: return QRNPixelFormatRGBA32Float;
    default: return 0;
  }
}

std::unique_ptr<const CompiledKernel> CompiledKernel::make(const Kernel& kernel, const Ref<QRNFunction>& function) {
  const KernelReturnType returns = kernel.returnType();
  // A kernel with an output of 2x2 computes four pixels per call. For the position (5.5, 2.5),
  // group_place gives (4.5, 2.5), the first pixel of the group, and own_value picks component 1 +
  // 2 * 0 = 1 of the result.
  const bool group = kernel.outputSize() == ISize{2, 2};
  if (!function || !fits_processor(kernel)) return nullptr;
  std::unique_ptr<CompiledKernel> made(new CompiledKernel);
  Calls calls;
  const auto pixel = calls.add(rowFunction("place"), {Calls::buffer(kPlace), Calls::kThread});
  const auto place = group ? calls.add(rowFunction("group_place"), {pixel}) : pixel;
  std::vector<Calls::Argument> arguments;
  uint32_t end = kInputs;
  // Buffer 0 is the block itself, so the kernel's own buffers are numbered from 1.
  uint64_t textures = 0, buffers = 1;
  const auto texture = [&] {
    arguments.push_back({Calls::Argument::Texture2D, textures, 0});
    return textures++;
  };
  for (int32_t i = 0; i < kernel.num_apply_arguments(); i++) {
    const KernelArgumentType type = kernel.argument_type(i);
    // Records the type and offset for run(), which goes through the inputs in this same order.
    made->inputs_.push_back({type, end});
    if (type == kArgument_sample) {
      arguments.push_back(calls.add(rowFunction(kernel.takes_half_color(i) ? "color_h" : "color"),
                                    {Calls::buffer(end), Calls::kThread}));
      // A colour differs from pixel to pixel and takes four planes, 2048 bytes. Other inputs are
      // the same for the whole row and take one slot of 64 bytes.
      end += 4 * kPlane;
      continue;
    }
    // A sampler becomes four arguments: texture, sampler, a pointer to its transform and extent,
    // and the place. The inner call of texture() runs before the outer push_back, which puts the
    // texture ahead of the sampler.
    if (type == kArgument_sampler) arguments.push_back({Calls::Argument::Sampler, texture(), 0});
    if (type == kArgument_sampler2D)
      texture();
    else if (isData(type))
      arguments.push_back({Calls::Argument::Buffer, buffers++, 0});
    else
      arguments.push_back(Calls::buffer(end));
    if (type == kArgument_sampler) arguments.push_back(place);
    end += kSlot;
  }
  // Arguments beyond those that are applied mean that the kernel takes the coordinate as well.
  if (kernel.num_arguments() > kernel.num_apply_arguments()) arguments.push_back(place);
  made->writes_ = returns == KernelReturnType::None;
  if (made->writes_) {
    // A kernel that returns nothing writes to a texture of one row instead. The matrix carries
    // offsets from the pixel to its texel: for pixel (300, 7) at thread 44, they are 44 - 300 =
    // -256 and -7, which lead to texel (44, 0).
    arguments.insert(arguments.end(), {Calls::kThread, calls.add(rowFunction("own_texel"), {Calls::kThread}),
                                       calls.add(rowFunction("to_own_texel"), {pixel, Calls::kThread})});
    texture();
  }
  // run() keeps its bindings in arrays of kMostBound entries without checking again, so larger
  // kernels have to be refused here. The counts include the block and the texture for written
  // pixels.
  if (textures > kMostBound || buffers > kMostBound) return nullptr;
  auto result = calls.add(function, std::move(arguments));
  if (!made->writes_) {
    const bool half = returns == KernelReturnType::Half4;
    if (group) result = calls.add(rowFunction(half ? "own_value_h" : "own_value"), {result, pixel});
    // The storing call must accept the type that the kernel returns: two floats, four halves or
    // four floats.
    calls.add(rowFunction(returns == KernelReturnType::Float2 ? "keep2"
                          : half                              ? "keep4_h"
                                                              : "keep4"),
              {Calls::buffer(kResult), result, Calls::kThread});
  }
  made->size_ = end + kRoom;
  Ref<BWError> error;
  made->pipeline_ = calls.pipeline(&error);
  if (made->pipeline_) return made;
  vl_logger_compile().log(BWLog::Error, "Kernel '%{public}s' can't be compiled for the processor: %{public}s",
                          kernel.name(), error->localizedDescription());
  return nullptr;
}

SWFunction CompiledKernel::function(const char* name) const {
  // The object takes the place of a function pointer. row() gets it back from SWRow::function, and
  // onePixel hands it on in the same way.
  return {const_cast<CompiledKernel*>(this), onePixel, name, row};
}

bool CompiledKernel::row(const SWRow& r) { return static_cast<const CompiledKernel*>(r.function)->run(r); }

bool CompiledKernel::run(const SWRow& row) const {
  struct alignas(64) Line {
    uint8_t bytes[64];
  };
  // The memory is kept between calls and grows when a kernel needs more, so it can hold values of
  // an earlier row or another kernel. The size is rounded up to whole lines: 3136 bytes take 49.
  auto& memory = bwThreadLocal<std::vector<Line>>();
  if (memory.size() * sizeof(Line) < size_) memory.resize((size_ + sizeof(Line) - 1) / sizeof(Line));
  uint8_t* block = memory.data()->bytes;
  // Only the pixels of this row are copied, but planes stay kPlane bytes apart even if the row is
  // shorter.
  const size_t length = static_cast<size_t>(row.count) * sizeof(float);
  std::memcpy(block + kPlace, row.x, length);
  std::memcpy(block + kPlace + kPlane, row.y, length);

  QRNCallTexture textures[kMostBound];
  void* buffers[kMostBound] = {block};
  size_t count = 0, bufferCount = 1;
  // Textures are numbered in the order of these calls, which has to be the order in which make()
  // counted them.
  const auto bind = [&](const PixelSampler* pixels) {
    // Programs only bind BitmapSamplers.
    const auto& b = *static_cast<const BitmapSampler*>(pixels);
    textures[count++] = {
        b.pixels, b.width, b.height, b.rowBytes, quarn_format_for_sampling(b.format), !b.sampling().nearest};
  };
  // Advances together with inputs_. The node's list has the coordinate as one more entry at its
  // end, which is not reached here; x and y were copied above.
  const SWRow::Input* in = row.inputs;
  for (const Input& i : inputs_) {
    uint8_t* to = block + i.offset;
    if (i.type == kArgument_sample) {
      for (int c = 0; c < 4; c++) std::memcpy(to + c * kPlane, in->planes.component[c], length);
    } else if (i.type == kArgument_sampler) {
      const SamplerObj& s = *in->sampler;
      const mat3& m = s.transform;
      // Each row of the matrix is padded to four floats, and the extent follows: 16 floats,
      // exactly the 64 bytes of a slot.
      const float rows[16] = {m.m0, m.m1, m.m2, 0, m.m3,       m.m4,       m.m5,       0,
                              0,    0,    1,    0, s.extent.x, s.extent.y, s.extent.z, s.extent.w};
      std::memcpy(to, rows, sizeof rows);
      bind(s.sampler);
    } else if (i.type == kArgument_sampler2D) {
      bind(static_cast<const SWRendererFunctionArgument*>(in->slot)->as<const PixelSampler*>());
    } else if (isData(i.type)) {
      buffers[bufferCount++] = static_cast<const SWRendererFunctionArgument*>(in->slot)->as<void*>();
    } else if (!in->slot) {
      // If an image is a single pixel, its colour is passed in place of a vector of four.
      const auto& c = in->planes.component;
      // The value is the same for the whole row, so the first pixel's is enough.
      copy_argument(Vector(*c[0], *c[1], *c[2], *c[3]), i.type, to);
    } else {
      // Copies a full slot whatever the type, so an argument must have at least kSlot readable
      // bytes.
      std::memcpy(to, in->slot, kSlot);
    }
    in++;
  }
  auto* written = reinterpret_cast<vec4*>(block + kResult);
  if (writes_) {
    // Pixels that the kernel doesn't write become zero; otherwise they would show what an earlier
    // call left there. The 128 vectors of 16 bytes fill exactly the space of the four result
    // planes.
    std::fill_n(written, row.count, vec4{});
    textures[count++] = {written, kRowLength, 1, 4 * kPlane, QRNPixelFormatRGBA32Float};
  }
  // On false, computeRow computes the row again pixel by pixel.
  if (!QRNCall(*pipeline_, {textures, count}, {buffers, bufferCount}, static_cast<uint32_t>(row.count))) return false;
  if (writes_) {
    // The texture holds whole vectors one after the other, which have to be split into planes.
    for (int i = 0; i < row.count; i++) storeInRow(row.output, i, written[i]);
    return true;
  }
  const int planes = row.output.component[2] ? 4 : 2;
  for (int c = 0; c < planes; c++) std::memcpy(row.output.component[c], block + kResult + c * kPlane, length);
  return true;
}

}  // namespace VL
