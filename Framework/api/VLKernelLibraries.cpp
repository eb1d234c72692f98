// Kernel objects from functions of the GPU language.
#include "Velorin/VLBlendKernel.h"
#include "Velorin/VLConstants.h"
#include "Velorin/VLWarpKernel.h"
#include "Velorin/private/kernel-creation.h"
#include "core/hash.h"
#include "core/log.h"
#include "core/signpost.h"
#include "kernel-library/kernel-reflection.h"
#include "kernel-library/quarn-kernel.h"

using VL::KernelKind;

namespace {

constexpr const char* kMethod = "+[VLKernel kernelWithFunctionName:fromVLKernelLibrary:options:error:]";

// Returns false whatever happens, so a check that returns bool can end with `return fail(...)`.
// Functions that return a reference need their own `return nullptr` after it. The log line is
// written for each failure, and names kMethod whichever entry point was called.
bool fail(Ref<BWError>* error, int code, std::string_view message, const Ref<BWError>& cause = nullptr) {
  VL::VLKernelError(error, code, message, cause);
  vl_logger_api().log(BWLog::Error, "%{public}s %{public}s", kMethod, message);
  return false;
}

const char* nameOf(KernelKind k) {
  // Indexed by the enumerator minus 1, so the kinds must count from 1 in this order: the value 2
  // gives "VLColorKernel". A new kind needs a name here too.
  constexpr const char* kNames[] = {"VLKernel", "VLColorKernel", "VLWarpKernel", "VLBlendKernel"};
  return kNames[static_cast<size_t>(k) - 1];
}

// What a class refuses, with the code of its error.
bool isOfKind(KernelKind wanted, KernelKind kind, Ref<BWError>* error) {
  // Pairs without a row are accepted. General never stands in the first column, so a caller who
  // wants a plain VLKernel gets a kernel of whatever kind the function has.
  constexpr struct {
    KernelKind wanted, kind;
    int code;
  } kRefused[] = {{KernelKind::Warp, KernelKind::Color, 12},    {KernelKind::Color, KernelKind::Warp, 13},
                  {KernelKind::Warp, KernelKind::General, 14},  {KernelKind::Color, KernelKind::General, 15},
                  {KernelKind::Blend, KernelKind::General, 16}, {KernelKind::Blend, KernelKind::Color, 17},
                  {KernelKind::Blend, KernelKind::Warp, 18}};
  for (const auto& r : kRefused)
    if (r.wanted == wanted && r.kind == kind)
      return fail(
          error, r.code,
          bwFormat("Cannot initialize %s because the kernel appears to be a %s.", nameOf(wanted), nameOf(kind)));
  return true;
}

// Each constant that the function has must have a value of its type.
bool hasConstants(const BWDictionary& types, const BWDictionary& values, Ref<BWError>* error) {
  // The loop runs over the function's constants, not the caller's values, so surplus values are
  // ignored. The first constant that fails ends the check.
  for (const auto& [name, type] : types) {
    const int64_t code = type->integerValue();
    const Ref<BWObject> value = values[name];
    // `why` is itself a format with one %s, for the constant's name. The finished text is then
    // passed as an argument, so a percent sign in a name isn't read as a format again.
    const auto refuse = [&, &name = name](int number, const char* why) {
      return fail(error, number, bwFormat("Cannot initialize kernel because %s", bwFormat(why, name)));
    };
    if (code < QRNDataTypeFloat || code > QRNDataTypeBool4)
      return fail(error, 8,
                  bwFormat("Cannot initialize kernel because constant QRNDataType %lu is not supported.", code));
    if (!value) return refuse(9, "the constant value for %s was not specified.");
    // From Int on, types come in groups of four, a scalar and then its vectors: offsets 0 and 4
    // from Int are scalars, offset 5 is a vector. The test for >= is needed because a code 4 below
    // Int would also leave the remainder 0.
    const bool isScalar = code == QRNDataTypeFloat || code == QRNDataTypeHalf ||
                          (code >= QRNDataTypeInt && (code - QRNDataTypeInt) % 4 == 0);
    if (isScalar) {
      if (!as<BWNumber>(value)) return refuse(10, "%s requires a constant value to be an BWNumbers.");
      continue;
    }
    const auto array = as<BWArray>(value);
    if (!array || !std::all_of(array->begin(), array->end(), [](const auto& v) { return as<BWNumber>(v); }))
      return refuse(11, "%s requires a constant value to be an BWArray of BWNumbers.");
  }
  return true;
}

Ref<VLKernel> functionKernel(KernelKind wanted, std::string_view name, const Ref<VLKernelLibrary>& library,
                             const Ref<BWDictionary>& options, Ref<BWError>* error) {
  if (!VL_ENABLE_QUARN_DAG()) {
    fail(error, 7, "Cannot initialize kernel with Quarn DAG compiler disabled.");
    return nullptr;
  }
  VL::KernelReflection r;
  if (!r.reflect(library, name, error)) return nullptr;
  const auto constants = as<BWDictionary>((*options)[kVLKernelFunctionConstants]);
  // The types are asked for only if the caller gave a dictionary of constants; without one,
  // hasConstants() is skipped. An empty dictionary is still checked, so a function with a constant
  // of a supported type then fails with code 9.
  const auto types = constants ? r.function_constants() : nullptr;
  r.outputFormat =
      VL::format_modernize(static_cast<VL::PixelFormat>((*options)[kVLKernelOutputFormat]->intValue()), kMethod);

  const auto& parameters = r.arguments.types;
  // Counts the parameters whose type sorts before kArgument_dest_coord; there must be exactly two,
  // both of type t and first in the list. So (float4, float4, dest_coord) passes, and (float4,
  // half4) fails for either t. Testing the count first also guarantees that elements 0 and 1
  // exist.
  const auto colors = [&](VL::KernelArgumentType t) {
    const size_t own = static_cast<size_t>(
        std::count_if(parameters.begin(), parameters.end(), [](auto p) { return p < VL::kArgument_dest_coord; }));
    return own == 2 && parameters[0] == t && parameters[1] == t;
  };
  // Must precede isOfKind(), which would refuse a colour function for a blend kernel with code 17.
  // The kind changes only on request: wanted as General, the same function stays a colour kernel.
  if (wanted == KernelKind::Blend && r.kind == KernelKind::Color &&
      (colors(VL::kArgument_float4) || colors(VL::kArgument_half4)))
    r.kind = KernelKind::Blend;
  if (!isOfKind(wanted, r.kind, error)) return nullptr;
  if (types && !hasConstants(*types, *constants, error)) return nullptr;
  // Passes the kind that was found, not the one that was wanted, since the two differ when General
  // is wanted.
  return kernelOfKind(r.kind, r.makeKernel(constants, types));
}

// An object that is neither data nor a URL gives nil and leaves the error unset, which
// kernelNamesFromQuarnLibrary() relies on. `cached` matters only for URLs.
Ref<VLKernelLibrary> libraryOf(const Ref<BWObject>& from, bool cached, Ref<BWError>* error) {
  if (const auto data = as<BWData>(from)) return VLKernelLibrary::libraryWithData(data, error);
  const auto url = as<BWURL>(from);
  if (!url) return nullptr;
  return cached ? VLKernelLibrary::cachedLibraryWithURL(url, error) : VLKernelLibrary::libraryWithURL(url, error);
}

Ref<VLKernel> functionKernel(KernelKind wanted, std::string_view name, const Ref<BWObject>& from,
                             const Ref<BWDictionary>& options, Ref<BWError>* error) {
  const VL::Signpost interval(vl_signpost_log_kernel(), 1, "kernelWithFunctionName:fromQuarnLibrary", "%s %s",
                              nameOf(wanted), name);
  Ref<BWError> cause;
  // The library's static type selects the overload above; as a Ref<BWObject> it would call this
  // function again. Only a failure to load is wrapped in code 6, while later errors go straight to
  // the caller.
  if (const auto library = libraryOf(from, false, &cause)) return functionKernel(wanted, name, library, options, error);
  fail(error, 6, bwFormat("Cannot initialize kernel with given library %s.", as<BWURL>(from) ? "URL" : "data"), cause);
  return nullptr;
}

}  // namespace

Ref<VLKernel> VLKernel::kernelWithFunctionName(std::string_view name, const Ref<BWObject>& library,
                                               const Ref<BWDictionary>& options, Ref<BWError>* error) {
  return functionKernel(KernelKind::General, name, library, options, error);
}
Ref<VLColorKernel> VLColorKernel::kernelWithFunctionName(std::string_view name, const Ref<BWObject>& library,
                                                         const Ref<BWDictionary>& options, Ref<BWError>* error) {
  return as<VLColorKernel>(functionKernel(KernelKind::Color, name, library, options, error));
}
Ref<VLWarpKernel> VLWarpKernel::kernelWithFunctionName(std::string_view name, const Ref<BWObject>& library,
                                                       const Ref<BWDictionary>& options, Ref<BWError>* error) {
  return as<VLWarpKernel>(functionKernel(KernelKind::Warp, name, library, options, error));
}
Ref<VLBlendKernel> VLBlendKernel::kernelWithFunctionName(std::string_view name, const Ref<BWObject>& library,
                                                         const Ref<BWDictionary>& options, Ref<BWError>* error) {
  return as<VLBlendKernel>(functionKernel(KernelKind::Blend, name, library, options, error));
}

Ref<VLKernel> VLKernel::cachedKernelWithFunctionName(std::string_view name, const Ref<BWURL>& url,
                                                     const Ref<BWDictionary>& options, Ref<BWError>* error) {
  Ref<BWError> cause;
  // The library is fetched even if the kernel is already cached, because its digest is part of the
  // key.
  const auto library = libraryOf(url, true, &cause);
  if (!library) {
    fail(error, 6, "Cannot initialize kernel with given library URL.", cause);
    return nullptr;
  }
  // The key must cover everything that changes the resulting kernel: name, library, constants and
  // output format. An option that functionKernel() starts to read must be added here, or calls
  // that differ only in it would share a kernel.
  VL::XXHashHelper hash;
  hash.addstr(name);
  hash.add(library->digest());
  VL::add_constants_to_digest(hash, as<BWDictionary>((*options)[kVLKernelFunctionConstants]).get(), nullptr);
  hash.add((*options)[kVLKernelOutputFormat]->integerValue());
  return cachedKernel(
      bwFormat("%016llX", hash.digest()),
      [&](Ref<BWError>* slot) { return functionKernel(KernelKind::General, name, library, options, slot); }, error);
}

std::vector<Ref<VLKernel>> VLKernel::kernelsWithQuarnString(std::string_view source, Ref<BWError>* error) {
  const VL::Signpost interval(vl_signpost_log_kernel(), 1, "kernelsWithQuarnString", "%s", class_.name);
  Ref<BWError> cause;
  std::vector<Ref<VLKernel>> kernels;
  const auto library = VLKernelLibrary::libraryWithSource(source, &cause);
  if (!library) {
    fail(error, 13, "Cannot initialize a library with the provided Quarn source", cause);
    return kernels;
  }
  const std::vector<std::string> names = library->functionNames();
  // A function that fails is skipped, and its error goes to `cause` alone. If one of three fails,
  // the caller gets two kernels and an untouched `error`.
  for (const std::string& name : names)
    if (auto kernel = functionKernel(KernelKind::General, name, library, nullptr, &cause))
      kernels.push_back(std::move(kernel));
  // Tells a source without functions (12) from one whose functions all failed (14). isOfKind()
  // uses the codes 12 to 14 for refused kinds, so only the message is unambiguous.
  if (names.empty())
    fail(error, 12, "Cannot find a valid stitchable Quarn function in the source", cause);
  else if (kernels.empty())
    fail(error, 14, "Cannot find a valid Quarn function in the source", cause);
  else
    reportKernelCreation(class_.name, "kernelsWithQuarnString", names.size());
  return kernels;
}

std::vector<std::string> VLKernel::kernelNamesFromQuarnLibrary(const Ref<BWObject>& from) {
  Ref<BWError> error;
  if (const auto library = libraryOf(from, false, &error)) return library->functionNames();
  // Without an error parameter, the log is the only place that tells a failure from a library
  // without functions. A nil error here means that libraryOf() tried no loader, as the argument
  // was of another class.
  vl_logger_api().log(BWLog::Error, "[VLKernel kernelNamesFromQuarnLibrary:] %{public}s",
                      error ? "error creating Quarn library: " + error->localizedDescription()
                            : std::string("passed an incorrect Quarn library argument"));
  return {};
}
