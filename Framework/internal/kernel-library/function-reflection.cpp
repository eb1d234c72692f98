// Finds out from a function of a GPU library what kernel it is. Parameters for images and for the destination are
// structures, or the members of such.
#include <optional>

#include "core/log.h"
#include "kernel-library/kernel-reflection.h"
#include "kernel-library/quarn-kernel.h"

namespace VL {
namespace {

// One step of input for Reader: either a whole parameter or one member of a structure that was
// taken apart.
struct Element {
  std::string name;
  QRNDataType type;
  bool isTexture = false;  // a parameter of its own, not the part of a sampler or destination
  KernelArgumentType destination = kArgument_nil;
  uint32_t referred = 0;  // bytes that are read through a reference
};

// The half suffix is removed before the comparison, so "velorin::group::destination_h" matches the
// group name and yields its half type. A nil result tells elements_of() to take the structure
// apart.
KernelArgumentType destination_named(std::string_view name) {
  const bool half = name.ends_with("_h");
  if (half) name.remove_suffix(2);
  if (name == "velorin::priv::destination")
    return half ? kArgument_dest_coord_priv_struct_half : kArgument_dest_coord_priv_struct;
  if (name == "velorin::group::destination")
    return half ? kArgument_dest_coord_group_struct_half : kArgument_dest_coord_group_struct;
  return kArgument_nil;
}

std::vector<Element> elements_of(const QRNFunction& function) {
  std::vector<Element> all;
  for (const QRNArgument& a : function.arguments()) {
    if (a.dataType != QRNDataTypeStruct) {
      // The position comes from the address, which works only because a refers to the array's own
      // element and is not a copy.
      const auto place = static_cast<size_t>(&a - function.arguments().data());
      all.push_back(
          {a.name, a.dataType, a.type == QRNArgumentTypeTexture, kArgument_nil, function.referredBytes(place)});
    } else if (const KernelArgumentType destination = destination_named(a.structName)) {
      // A recognised destination structure stays whole, and its type travels with the element so
      // that take() needn't look at the structure's name again.
      all.push_back({a.name, a.dataType, false, destination});
    } else {
      // The members of a structure s become "s.coerce0", "s.coerce1" and so on. take() tells
      // members from whole parameters by that suffix, so the two places must agree on it. A
      // structure without members yields no elements.
      for (size_t i = 0; i < a.members.size(); ++i)
        all.push_back({bwFormat("%s.coerce%zu", a.name, i), a.members[i].dataType});
    }
  }
  return all;
}

// Types whose meaning doesn't depend on other parameters.
KernelArgumentType plain_type(QRNDataType t) {
  switch (t) {
    case QRNDataTypeFloat: return kArgument_float;
    case QRNDataTypeFloat2: return kArgument_float2;
    case QRNDataTypeFloat3: return kArgument_float3;
    case QRNDataTypeFloat4: return kArgument_float4;
    case QRNDataTypeFloat2x2: return kArgument_float2x2;
    case QRNDataTypeFloat3x3: return kArgument_float3x3;
    case QRNDataTypeFloat4x4: return kArgument_float4x4;
    case QRNDataTypeHalf: return kArgument_half;
    case QRNDataTypeHalf2: return kArgument_half2;
    case QRNDataTypeHalf3: return kArgument_half3;
    case QRNDataTypeHalf4: return kArgument_half4;
    case QRNDataTypeHalf2x2: return kArgument_half2x2;
    case QRNDataTypeHalf3x3: return kArgument_half3x3;
    case QRNDataTypeHalf4x4: return kArgument_half4x4;
    case QRNDataTypeInt: return kArgument_int;
    case QRNDataTypeInt2: return kArgument_int2;
    case QRNDataTypeInt3: return kArgument_int3;
    case QRNDataTypeInt4: return kArgument_int4;
    case QRNDataTypeUInt: return kArgument_uint;
    case QRNDataTypeUInt2: return kArgument_uint2;
    case QRNDataTypeUInt3: return kArgument_uint3;
    case QRNDataTypeUInt4: return kArgument_uint4;
    default: return kArgument_nil;
  }
}

// An empty optional means that the type is refused, while None is an accepted result. reflect()
// depends on this difference.
std::optional<KernelReturnType> return_type(QRNDataType t) {
  switch (t) {
    case QRNDataTypeNone:
    case QRNDataTypeUnknown: return KernelReturnType::None;
    case QRNDataTypeFloat2: return KernelReturnType::Float2;
    case QRNDataTypeFloat4: return KernelReturnType::Float4;
    case QRNDataTypeHalf4: return KernelReturnType::Half4;
    default: return std::nullopt;
  }
}

// Reads the elements in order. A sampler is a texture, a sampler state, a matrix and a coordinate; a destination is as
// many of its own parts as the function takes, and stands last.
class Reader {
 public:
  enum Result { Taken, Unsupported, TwoDestinations };
  Result take(const Element& e, bool isLast);

  KernelArguments arguments;
  bool hasSampler = false;
  // Counts the destination parts taken so far and is also the index of the next one expected in
  // kParts and kPartTypes. Zero means no destination yet.
  int destinationParts = 0;

 private:
  // Appends to the three lists together, so that one index describes the same argument in each. A
  // parameter without a name gets the one for its type.
  void add(KernelArgumentType t, std::string name, uint32_t referred = 0) {
    arguments.types.push_back(t);
    arguments.referred.push_back(referred);
    arguments.names.push_back(name.empty() ? KernelArguments::name_for_type(t) : std::move(name));
  }
  // How far the current sampler has come: 1 after its texture, 2 after its state, 3 after its
  // matrix pointer. The coordinate completes it and sets this back to 0.
  int samplerParts_ = 0;
};

// The order of the tests matters, since one data type can mean several things: a float2 may be a
// sampler's coordinate, a destination's coordinate or a plain value. What was taken before and
// whether the element is a member decide.
Reader::Result Reader::take(const Element& e, bool isLast) {
  constexpr KernelArgumentType kParts[] = {kArgument_dest_coord,     kArgument_dest_gid,   kArgument_dest_extent,
                                           kArgument_dest_transform, kArgument_dest_image, kArgument_dest_image_plane};
  constexpr QRNDataType kPartTypes[] = {QRNDataTypeFloat2,   QRNDataTypeUInt2,   QRNDataTypeFloat4,
                                        QRNDataTypeFloat4x4, QRNDataTypeTexture, QRNDataTypeTexture};
  const size_t coerce = e.name.find(".coerce");
  const bool isMember = coerce != e.name.npos;
  if (e.destination) {
    // Relies on the numbering of the enumeration: both group structures must come at or after this
    // value, and the other two before it. A whole structure counts as having delivered its parts
    // at once.
    const bool group = e.destination >= kArgument_dest_coord_group_struct;
    destinationParts = group ? 5 : 6;
    return add(e.destination, e.name), Taken;
  }
  // Must come before the destination test, because a sampler's coordinate is often a member too
  // and would be taken for a destination. For a sampler s, "s.coerce3" is cut back to "s" and one
  // argument stands for four elements.
  if (e.type == QRNDataTypeFloat2 && samplerParts_ == 3) {
    samplerParts_ = 0;
    hasSampler = true;
    return add(kArgument_sampler, e.name.substr(0, coerce)), Taken;
  }
  // A float2 starts a destination if it is a structure's member or the nameless last parameter. A
  // named float2 parameter falls through and becomes a plain value.
  if (e.type == QRNDataTypeFloat2 && (isMember || (isLast && e.name.empty()))) {
    if (destinationParts) return TwoDestinations;
    destinationParts = 1;
    return add(kArgument_dest_coord, e.name), Taken;
  }
  // Further parts must follow in the order of the table: after the coordinate, index 1 accepts
  // only a uint2, then index 2 a float4. The upper bound keeps the index inside the six entries.
  if (destinationParts > 0 && destinationParts < 6 && e.type == kPartTypes[destinationParts] && !e.isTexture)
    return add(kParts[destinationParts++], e.name), Taken;
  if (e.isTexture) return add(kArgument_sampler2D, e.name), Taken;
  switch (e.type) {
    case QRNDataTypeTexture:
      // Once a destination has begun, a texture that wasn't its next part can't start a sampler.
      if (destinationParts) return Unsupported;
      samplerParts_ = 1;
      return Taken;
    case QRNDataTypeSampler: return samplerParts_ == 1 ? samplerParts_ = 2, Taken : Unsupported;
    case QRNDataTypePointer:
      // The same data type closes a sampler's third step or, outside one, stands for a buffer.
      // Only a pointer that is a parameter of its own has a byte count, since elements_of() leaves
      // it 0 for members.
      if (samplerParts_ == 2) return samplerParts_ = 3, Taken;
      return add(isMember ? kArgument_buffer : kArgument_buffer_reference, e.name, e.referred), Taken;
    default: break;
  }
  const KernelArgumentType type = plain_type(e.type);
  if (type == kArgument_nil) return Unsupported;
  return add(type, e.name.substr(0, coerce)), Taken;
}

}  // namespace

// Checks the return type, feeds the elements to a Reader, and derives kind, flags and output size
// from what it collected. After a failure, the fields set so far keep their values.
bool KernelReflection::reflect(const Ref<VLKernelLibrary>& from, std::string_view functionName, Ref<BWError>* error) {
  const auto fail = [&](int code, std::string_view message, std::string_view logged) {
    VLKernelError(error, code, message);
    vl_logger_api().log(BWLog::Error, "%s '%{public}s' %{public}s.",
                        kind == KernelKind::Warp ? "Warp kernel function" : "Function", functionName, logged);
    return false;
  };
  library = from;
  name = function = functionName;
  const Ref<QRNFunction> found = from->functionWithName(name);
  if (!found) {
    std::string names;
    for (const std::string& n : from->functionNames()) names += (names.empty() ? "" : ", ") + n;
    vl_logger_api().log(BWLog::Debug, "Available function names are: %{public}@", names);
    return fail(1,
                std::string("Function does not exist in library data. ") +
                    (names.empty() ? "Check if Quarn library is linked with -vlkernel option." : ""),
                "does not exist");
  }
  const auto result = return_type(found->returnType());
  if (!result)
    return fail(2,
                "Function does not return a supported type, which must be float2 (for VLWarpKernels)or float4 or "
                "half4 (for all other kernels).",
                "has an unsupported return type");
  returnType = *result;
  isStitchable = found->functionType() == QRNFunctionTypeVisible;

  Reader reader;
  const std::vector<Element> elements = elements_of(*found);
  for (const Element& e : elements) {
    // The loop variable must be a reference, because the last element is recognised by its
    // address. back() is valid here, as the body doesn't run for an empty list.
    const Reader::Result taken = reader.take(e, &e == &elements.back());
    if (taken == Reader::TwoDestinations)
      return fail(5, "Function has too many destination parameters.", "has too many destination parameters");
    if (taken == Reader::Unsupported)
      return fail(3, bwFormat("Unsupported type for parameter '%s'.", e.name),
                  bwFormat("has an unsupported type for the parameter '%s'", e.name));
  }
  arguments = std::move(reader.arguments);
  // Runs parallel to the types, with true for half4 alone.
  for (const KernelArgumentType type : arguments.types) halves.push_back(type == kArgument_half4);
  hasSampler = reader.hasSampler;
  if (returnType == KernelReturnType::Float2) {
    // Set before the checks that follow, since fail() reads the kind to word its log message.
    kind = KernelKind::Warp;
    if (hasSampler)
      return fail(5, "VLWarpKernels cannot have velorin:sampler arguments.", "cannot have velorin:sampler arguments");
    if (!reader.destinationParts)
      return fail(6, "VLWarpKernels must have velorin:destination argument.",
                  "does not have a velorin:destination argument");
  } else {
    kind = hasSampler ? KernelKind::General : KernelKind::Color;
  }
  // Without a destination the kernel can't ask where it is, so it counts as position invariant.
  // Otherwise at least one argument was added and back() is valid. The comparison relies on
  // destination types being numbered from kArgument_dest_coord upwards.
  if (!reader.destinationParts)
    flags |= kKernelPositionInvariant;
  else if (arguments.types.back() < kArgument_dest_coord)
    return fail(4, "If specified, destination must be the last parameter of a VLKernel function.",
                "has a destination that is not its last parameter");
  // Five parts are a group destination, or single parts that end before the image plane. Such a
  // kernel gets an output size of 2 by 2.
  if (reader.destinationParts == 5) outputSize = {2, 2};
  return true;
}

// Maps each constant's name to its type as an integer, leaving out kNormalizedConstant. The result
// is empty, not null, if the function can't be found. The library must have been set.
Ref<BWDictionary> KernelReflection::function_constants() const {
  auto all = make<BWDictionary>();
  if (const Ref<QRNFunction> found = library->functionWithName(function))
    for (const QRNFunctionConstant& c : found->functionConstants())
      if (c.name != kNormalizedConstant) all->set(c.name, static_cast<int>(c.type));
  return all;
}

}  // namespace VL
