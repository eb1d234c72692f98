/*
 * Checks what an application passes to a kernel, converts it to the core's objects, and reads the
 * options about the result's pixels. The checks, messages, conversions and descriptions all start
 * from ruleOf, which maps a parameter type to a rule. argumentsOf ties them together: it verifies
 * the whole list first and converts afterwards, because object_for_argument relies on what
 * verify_argument_type has established.
 */
#include "Velorin/kernel/kernel-arguments.h"

#include <cmath>
#include <cstring>

#include "Velorin/VLColor.h"
#include "Velorin/VLConstants.h"
#include "Velorin/VLSampler.h"
#include "Velorin/VLVector.h"
#include "core/log.h"
#include "values/buffer.h"
#include "values/color.h"
#include "values/vector.h"

using namespace VL;

namespace {

// Groups the parameter types by the objects they accept. A new kind needs a case in
// verify_argument_type, object_for_argument and describe_argument_type.
enum class Takes : uint8_t { Nothing, Image, Leaf, Number, Vector, Integer, Integers, Color, Data };
// The argument that a parameter accepts: its kind, how many numbers it has, and the message about any other argument.
struct Rule {
  Takes takes = Takes::Nothing;
  // How many numbers the parameter has, which is not always how many the object must have: a 3x3
  // matrix has 9 here, but fits also accepts 6.
  uint32_t size = 0;
  const char* expected = "";
};

// A type without a case gets the default rule, so verify_argument_type refuses whatever is passed
// for it and the message has no expectation to show.
Rule ruleOf(KernelArgumentType t) {
  switch (t) {
    case kArgument_sample:
    case kArgument_sampler: return {Takes::Image, 0, "Expected a VLImage or a VLSampler. "};
    case kArgument_sampler2D: return {Takes::Leaf, 0, "Expected a leaf VLImage. "};
    case kArgument_float:
    case kArgument_half: return {Takes::Number, 1, "Expected an BWNumber or a VLVector of count 1. "};
    case kArgument_float2:
    case kArgument_half2: return {Takes::Vector, 2, "Expected a VLVector of count 2 or more. "};
    case kArgument_float3:
    case kArgument_half3: return {Takes::Vector, 3, "Expected a VLVector of count 3 or more. "};
    case kArgument_float4:
    case kArgument_half4: return {Takes::Vector, 4, "Expected a VLVector of count 4 or more. "};
    case kArgument_float2x2:
    case kArgument_half2x2: return {Takes::Vector, 4, "Expected a VLVector of count 4. "};
    case kArgument_float3x3:
    case kArgument_half3x3: return {Takes::Vector, 9, "Expected a VLVector of count 6 or 9. "};
    case kArgument_float4x4:
    case kArgument_half4x4: return {Takes::Vector, 16, "Expected a VLVector of count 16. "};
    case kArgument_int:
    case kArgument_uint: return {Takes::Integer, 1, "Expected an BWNumber. "};
    case kArgument_int2:
    case kArgument_uint2: return {Takes::Integers, 2, "Expected an BWArray of count 2 of BWNumbers. "};
    case kArgument_int3:
    case kArgument_uint3: return {Takes::Integers, 3, "Expected an BWArray of count 3 of BWNumbers. "};
    case kArgument_int4:
    case kArgument_uint4: return {Takes::Integers, 4, "Expected an BWArray of count 4 of BWNumbers. "};
    case kArgument_color: return {Takes::Color, 4, "Expected a VLColor or VLVector. "};
    case kArgument_buffer:
    case kArgument_buffer_reference: return {Takes::Data, 0, "Expected an BWData. "};
    default: return {};
  }
}

// Lists the exceptions to an exact count. A float2 accepts a vector of five numbers, of which
// vectorOf reads the first two, while a 2x2 matrix needs exactly 4 and a 4x4 matrix exactly 16.
bool fits(KernelArgumentType t, size_t count) {
  switch (t) {
    case kArgument_float2:
    case kArgument_half2: return count >= 2;
    case kArgument_float3:
    case kArgument_half3: return count >= 3;
    case kArgument_float4:
    case kArgument_half4: return count == 3 || count == 4;
    case kArgument_float3x3:
    case kArgument_half3x3: return count == 6 || count == 9;
    default: return count == ruleOf(t).size;
  }
}

// For these types a colour, or an image of one pixel, can take the place of a vector. A 2x2 matrix
// also has four numbers but is left out, so it accepts neither.
bool isFourNumbers(KernelArgumentType t) { return t == kArgument_float4 || t == kArgument_half4; }

// Null means that the object is neither an image nor a sampler, and verify_argument_type uses that
// as its refusal.
VL::Image* imageOf(const BWObject* o) {
  if (auto* image = bwCast<VLImage>(o)) return image->_internalRepresentation();
  if (auto* sampler = bwCast<VLSampler>(o)) return sampler->_internalRepresentation();
  return nullptr;
}

// Compares the area, with a tolerance for rounding, so an extent of 2 by 0.5 counts as well.
// Without an image the rectangle is zero and the answer is false.
bool isOnePixel(const BWObject* o) {
  auto* image = bwCast<VLImage>(o);
  const LXRect e = image ? image->extent() : LXRect{};
  return image && std::fabs(e.width * e.height - 1) < 1e-10;
}

// Only these four types count. An image of another type is refused, and so is an object that isn't
// a VLImage, which is treated as Type::Nil.
bool isLeaf(const BWObject* o) {
  auto* image = bwCast<VLImage>(o);
  switch (image ? image->_internalRepresentation()->type() : Type::Nil) {
    case Type::LXImage:
    case Type::ProviderImage:
    case Type::SurfaceImage:
    case Type::TextureImage: return true;
    default: return false;
  }
}

// The parameter decides how many numbers are read, not the vector, so surplus ones are dropped.
Ref<Object> vectorOf(const VLVector& v, KernelArgumentType t) {
  const auto f = [&](size_t i) { return static_cast<float>(v.valueAtIndex(i)); };
  switch (ruleOf(t).size) {
    case 1: return make<Vector>(f(0));
    case 2: return make<Vector>(f(0), f(1));
    case 3: return make<Vector>(f(0), f(1), f(2));
    case 4: return make<Vector>(f(0), f(1), f(2), f(3));
    default:
      // Only the 3x3 and 4x4 matrices get here. Six numbers are read as an affine transform;
      // otherwise the vector's own count is used, which fits has limited to 9 or 16.
      if (v.count() == 6) return make<Vector>(v.LXAffineTransformValue());
      return make<Vector>(v._values(), v.count());
  }
}

// Pads an application's data with zeros to the length of the kernel's structure, because some compilers leave out its
// end.
Ref<BWData> filled(Ref<BWData> data, size_t length) {
  // Data that is long enough is passed on without a copy. A structure of 32 bytes given 20 gets a
  // new buffer of 32, into which the 20 are copied, so the application's data is not written to.
  if (data->length() >= length) return data;
  uint8_t* bytes = nullptr;
  auto whole = BWData::withLength(length, &bytes);
  // Empty data may have no address, and memcpy must not get a null pointer even for a length of 0.
  if (whole && data->length()) std::memcpy(bytes, data->bytes(), data->length());
  return whole;
}

}  // namespace

bool verify_argument_type(const BWObject* o, KernelArgumentType t, bool onePixelImages) {
  const Rule rule = ruleOf(t);
  auto* vector = bwCast<VLVector>(o);
  switch (rule.takes) {
    case Takes::Nothing: return false;
    case Takes::Image: return imageOf(o);
    case Takes::Leaf: return isLeaf(o);
    case Takes::Number: return o && (o->isKindOf<BWNumber>() || (vector && vector->count() == 1));
    case Takes::Integer: return o && o->isKindOf<BWNumber>();
    case Takes::Color: return vector || (o && o->isKindOf<VLColor>());
    case Takes::Data: return o && o->isKindOf<BWData>();
    case Takes::Vector:
      // The caller decides about images of one pixel. VLWarpKernel passes false, so there they are
      // refused.
      if (isFourNumbers(t) && o && (o->isKindOf<VLColor>() || (onePixelImages && isOnePixel(o)))) return true;
      return vector && fits(t, vector->count());
    case Takes::Integers: {
      auto* array = bwCast<BWArray>(o);
      // The count must match exactly, unlike that of some vectors. The class of each item matters
      // because object_for_argument calls intValue on the items without testing them.
      return array && array->count() == rule.size &&
             std::all_of(array->begin(), array->end(), [](const auto& n) { return n->template isKindOf<BWNumber>(); });
    }
  }
  return false;
}

std::string expected_argument_type(KernelArgumentType t) { return ruleOf(t).expected; }

// Apart from null, this expects an object that verify_argument_type has accepted: data and arrays
// are used without testing the cast.
Ref<Object> object_for_argument(const BWObject* o, KernelArgumentType t, size_t referred) {
  if (!o) return nullptr;
  auto* vector = bwCast<VLVector>(o);
  switch (ruleOf(t).takes) {
    case Takes::Nothing: return nullptr;
    case Takes::Image:
    case Takes::Leaf: return Ref<Object>(imageOf(o));
    case Takes::Number: return vector ? vectorOf(*vector, t) : make<Vector>(o->floatValue());
    // The number stays an integer here instead of becoming a float. Unsigned parameters take the
    // same path, through a signed int.
    case Takes::Integer: return make<Vector>(std::array{o->intValue()});
    case Takes::Data: return make<Buffer>(filled(const_cast<BWData*>(bwCast<BWData>(o)), referred));
    case Takes::Vector:
    case Takes::Color:
      // This serves float4 and half4 parameters as well as colour parameters, so a VLColor reaches
      // the core as a colour in both cases.
      if (auto* color = bwCast<VLColor>(o)) return make<VL::Color>(color->lxColor());
      // An image of one pixel ends here, because argumentsOf converts it before calling this
      // function.
      if (!vector) return nullptr;
      if (t != kArgument_color) return vectorOf(*vector, t);
      // A vector of three numbers gets an alpha of 1: (0.2, 0.4, 0.6) becomes (0.2, 0.4, 0.6, 1).
      return make<VL::Color>(static_cast<float>(vector->X()), static_cast<float>(vector->Y()),
                             static_cast<float>(vector->Z()),
                             vector->count() >= 4 ? static_cast<float>(vector->W()) : 1.0f);
    case Takes::Integers: {
      const auto& array = *bwCast<BWArray>(o);
      int32_t values[4] = {};
      for (size_t i = 0; i < array.count() && i < 4; ++i) values[i] = array[i]->intValue();
      return make<Vector>(std::span(values, ruleOf(t).size));
    }
  }
  return nullptr;
}

// The size is the rule's, so a 3x3 matrix is described with 9 numbers although 6 are accepted too.
void describe_argument_type(KernelArgumentType t, BWDictionary& to) {
  const Rule rule = ruleOf(t);
  const auto add = [&](const char* name, const char* sizeKey = nullptr) {
    to.set(kVLAttributeClass, name);
    if (sizeKey) to.set(sizeKey, rule.size);
  };
  switch (rule.takes) {
    case Takes::Nothing:
      // This type has no rule, so it can't be passed as an argument, but it still gets a class in
      // the description.
      if (t == kArgument_image_chroma) add("VLSampler");
      break;
    case Takes::Image: add("VLSampler"); break;
    case Takes::Leaf: add("Sampler2D"); break;
    case Takes::Number:
    case Takes::Integer: add("BWNumber"); break;
    case Takes::Vector: add("VLVector", "VLVectorSize"); break;
    case Takes::Integers: add("BWArray", "BWArrayCount"); break;
    case Takes::Color: add("VLColor", "VLVectorSize"); break;
    case Takes::Data: add("BWData"); break;
  }
}

// The formats that a kernel may ask for its results.
static constexpr PixelFormat kOutputFormats[] = {VL::kVLFormatR8, VL::kVLFormatRG8, VL::kVLFormatRGBA8,
                                                 VL::kVLFormatRh, VL::kVLFormatRGh, VL::kVLFormatRGBAh,
                                                 VL::kVLFormatRf, VL::kVLFormatRGf, VL::kVLFormatRGBAf};

static PixelFormat validOutputFormat(PixelFormat f) {
  // Zero means that no format was asked for and passes without a message. An unlisted format is
  // logged and replaced, so it doesn't make the call fail.
  if (!f || std::ranges::find(kOutputFormats, f) != std::end(kOutputFormats)) return f;
  std::string names;
  for (const PixelFormat known : kOutputFormats)
    names += std::string(names.empty() ? "" : ", ") + "kVLFormat" + name_for_format(known);
  vl_logger_api().log(BWLog::Info,
                      "kVLKernelOutputFormat value (%{public}s) is not supported.Use one of these formats instead: %@",
                      name_for_format(f), names);
  return VL::kVLFormatNil;
}

static PixelFormat outputFormatOf(const Kernel& kernel, const Ref<BWDictionary>& options) {
  const PixelFormat asked =
      validOutputFormat(static_cast<PixelFormat>((*options)[kVLKernelOutputFormat]->integerValue()));
  const PixelFormat declared = validOutputFormat(kernel.outputFormat());
  // Logged only if both formats are present and differ; the option wins over the kernel's
  // declaration.
  if (asked && declared && asked != declared)
    vl_logger_api().log(BWLog::Info,
                        "Kernel '%{public}s' declares the output format %s; %s is taken, as the option says.",
                        kernel.name(), name_for_format(declared), name_for_format(asked));
  const PixelFormat f = asked ? asked : declared;
  // Done after the choice, so it applies to the option and the declaration alike. BGRA8 is not in
  // kOutputFormats; asking for RGBA8 is how a kernel gets it.
  return f == VL::kVLFormatRGBA8 ? VL::kVLFormatBGRA8 : f;
}

// The options are passed on as they are told; nothing here compares them with actual pixels.
VL::KnownPixels knownPixels(const Kernel& kernel, const Ref<BWDictionary>& options) {
  return {.format = outputFormatOf(kernel, options),
          .alphaOne = (*options)[kVLImageAlphaOne]->boolValue(),
          .headroom = (*options)[kVLImageContentHeadroom]->floatValue(),
          .leastAlpha = (*options)[kLeastAlpha]->floatValue()};
}

bool argumentsOf(const Kernel& kernel, const VLKernel::Arguments& arguments, bool onePixelImages, const char* method,
                 ObjectArray& objects) {
  // The counts must agree before the loops, which use the same index for the arguments and the
  // kernel's parameters.
  const int expected = kernel.num_apply_arguments(), given = static_cast<int>(arguments.size());
  if (given != expected) {
    vl_logger_api().log(BWLog::Error,
                        "%{public}s argument count mismatch for kernel '%{public}s', expected %d but saw %d.", method,
                        kernel.name(), expected, given);
    return false;
  }
  for (int i = 0; i < given; ++i) {
    const BWObject* o = arguments[static_cast<size_t>(i)].get();
    const KernelArgumentType t = kernel.argument_type(i);
    // The first misfit ends the check, so a call logs one message even if several arguments are
    // wrong.
    if (verify_argument_type(o, t, onePixelImages)) continue;
    vl_logger_api().log(BWLog::Error,
                        "%{public}s type mismatch for kernel '%{public}s' parameter %d. %{public}sGot %{public}@.",
                        method, kernel.name(), i, expected_argument_type(t), o ? o->isa().name : "(null)");
    return false;
  }
  // Conversion starts only when the whole list has passed, so `objects` is untouched if the result
  // is false.
  objects.reserve(arguments.size());
  for (int i = 0; i < given; ++i) {
    const Any& o = arguments[static_cast<size_t>(i)];
    const KernelArgumentType t = kernel.argument_type(i);
    // An image of one pixel stands for a colour, so its pixel is repeated everywhere.
    const auto pixel = isFourNumbers(t) ? as<VLImage>(o) : nullptr;
    // The referred length matters only for data, which is padded up to it.
    objects.push_back(pixel ? Ref<Object>(pixel->imageByClampingToExtent()->_internalRepresentation())
                            : object_for_argument(o.get(), t, kernel.referred_bytes(i)));
  }
  return true;
}
