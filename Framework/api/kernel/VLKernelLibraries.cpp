// Makes kernels from functions of the GPU language.
#include "Velorin/VLBlendKernel.h"
#include "Velorin/VLWarpKernel.h"
#include "Velorin/kernel/kernel-creation.h"
#include "core/hash.h"
#include "core/log.h"
#include "core/signpost.h"
#include "kernel-library/kernel-reflection.h"
#include "kernel-library/quarn-kernel.h"

using VL::KernelKind;

namespace {

constexpr const char* kMethod = "+[VLKernel kernelWithFunctionName:fromVLKernelLibrary:options:error:]";

// Records the error and logs it, with the description of the cause after the message if there is
// one. The result is false so that checks returning bool can end with this call.
bool fail(Ref<BWError>* error, int code, std::string_view message, const Ref<BWError>& cause = nullptr) {
  VL::VLKernelError(error, code, message, cause);
  const std::string why = cause ? " " + cause->localizedDescription() : "";
  vl_logger_api().log(BWLog::Error, "%{public}s %{public}s%{public}s", kMethod, message, why);
  return false;
}

const char* nameOf(KernelKind k) {
  constexpr const char* kNames[] = {"VLKernel", "VLColorKernel", "VLWarpKernel", "VLBlendKernel"};
  // The names must stand in the order of the enumerators, the first of which has to be 1.
  return kNames[static_cast<size_t>(k) - 1];
}

// Whether a class of kernels accepts a function of this kind. If not, sets the error.
bool isOfKind(KernelKind wanted, KernelKind kind, Ref<BWError>* error) {
  constexpr struct {
    KernelKind wanted, kind;
    int code;
  } kRefused[] = {{KernelKind::Warp, KernelKind::Color, 12},    {KernelKind::Color, KernelKind::Warp, 13},
                  {KernelKind::Warp, KernelKind::General, 14},  {KernelKind::Color, KernelKind::General, 15},
                  {KernelKind::Blend, KernelKind::General, 16}, {KernelKind::Blend, KernelKind::Color, 17},
                  {KernelKind::Blend, KernelKind::Warp, 18}};
  // Pairs that aren't in the table are accepted. A wanted kind of General has no row, so it takes
  // every kind, and a new refusal needs a row with its own code.
  for (const auto& r : kRefused)
    if (r.wanted == wanted && r.kind == kind)
      return fail(
          error, r.code,
          bwFormat("Cannot initialize %s because the kernel appears to be a %s.", nameOf(wanted), nameOf(kind)));
  return true;
}

// Whether there is a value of the right type for each constant of the function.
bool hasConstants(const BWDictionary& types, const BWDictionary& values, Ref<BWError>* error) {
  // The loop goes by the constants that the function declares, so extra entries among the values
  // are ignored. It stops at the first constant that fails.
  for (const auto& [name, type] : types) {
    const int64_t code = type->integerValue();
    const Ref<BWObject> value = values[name];
    // The text in why is itself a format and needs one %s for the constant's name. The name is
    // captured by an initializer because C++17 doesn't let a lambda capture a structured binding
    // directly.
    const auto refuse = [&, &name = name](int number, const char* why) {
      return fail(error, number, bwFormat("Cannot initialize kernel because %s", bwFormat(why, name)));
    };
    // The item count decides the form of the value: 0 means an unsupported type, 1 asks for a
    // number, and more ask for an array of that many numbers.
    const size_t items = VL::items_of_constant(code);
    if (!items)
      return fail(error, 8,
                  bwFormat("Cannot initialize kernel because constant QRNDataType %lu is not supported.", code));
    if (!value) return refuse(9, "the constant value for %s was not specified.");
    if (items == 1) {
      if (!as<BWNumber>(value)) return refuse(10, "%s requires a constant value to be an BWNumbers.");
      continue;
    }
    const auto array = as<BWArray>(value);
    if (!array || !std::all_of(array->begin(), array->end(), [](const auto& v) { return as<BWNumber>(v); }))
      return refuse(11, "%s requires a constant value to be an BWArray of BWNumbers.");
    if (array->count() != items)
      return refuse(11, bwFormat("%%s requires a constant value to be an BWArray of %d BWNumbers.", items).c_str());
  }
  return true;
}

// A copy, because the first render reads the values, and the application may change its own before that.
Ref<BWDictionary> copyOf(const Ref<BWDictionary>& constants) {
  if (!constants) return nullptr;
  const auto copy = make<BWDictionary>();
  // Arrays are copied along with the dictionary, while other values are shared with the
  // application's one.
  for (const auto& [name, value] : *constants) copy->set(name, as<BWArray>(value) ? value->copy() : value);
  return copy;
}

// Reflects the function, settles its kind, checks the constants, and then makes the kernel. The
// kind is checked before the constants, so a function that fails both reports the kind. Passing
// General as the wanted kind gives a kernel of whatever class suits the function.
Ref<VLKernel> functionKernel(KernelKind wanted, std::string_view name, const Ref<VLKernelLibrary>& library,
                             const Ref<BWDictionary>& options, Ref<BWError>* error) {
  if (!VL_ENABLE_QUARN_DAG()) {
    fail(error, 7, "Cannot initialize kernel with Quarn DAG compiler disabled.");
    return nullptr;
  }
  VL::KernelReflection r;
  if (!r.reflect(library, name, error)) return nullptr;
  const auto constants = copyOf(as<BWDictionary>((*options)[kVLKernelFunctionConstants]));
  // The declared constants are looked up only if values were given. Otherwise types stays null and
  // the check below is skipped.
  const auto types = constants ? r.function_constants() : nullptr;
  r.outputFormat =
      VL::format_modernize(static_cast<VL::PixelFormat>((*options)[kVLKernelOutputFormat]->intValue()), kMethod);

  const auto& parameters = r.arguments.types;
  const auto colors = [&](VL::KernelArgumentType t) {
    // Counts the parameters whose type sorts before kArgument_dest_coord. The types half4, half4,
    // dest_coord count as two and match, while half4, float4 match neither of the two calls below.
    // The count is tested first, so that both elements exist when they are read.
    const size_t own = static_cast<size_t>(
        std::count_if(parameters.begin(), parameters.end(), [](auto p) { return p < VL::kArgument_dest_coord; }));
    return own == 2 && parameters[0] == t && parameters[1] == t;
  };
  // A color function becomes a blend kernel only if one was asked for. Through the other classes
  // the same function stays a color kernel.
  if (wanted == KernelKind::Blend && r.kind == KernelKind::Color &&
      (colors(VL::kArgument_float4) || colors(VL::kArgument_half4)))
    r.kind = KernelKind::Blend;
  if (!isOfKind(wanted, r.kind, error)) return nullptr;
  if (types && !hasConstants(*types, *constants, error)) return nullptr;
  return kernelOfKind(r.kind, r.makeKernel(constants, types));
}

// Whatever changes the resulting kernel must go into the hash, or two different requests would
// share one cache entry. The library is represented by its digest, and the 64-bit hash is written
// as 16 hexadecimal digits.
std::string cacheKeyForFunctionName(KernelKind wanted, std::string_view name, const VLKernelLibrary& library,
                                    const BWDictionary& options) {
  VL::XXHashHelper hash;
  hash.add(wanted);
  hash.addstr(name);
  hash.add(library.digest());
  VL::add_constants_to_digest(hash, as<BWDictionary>(options[kVLKernelFunctionConstants]).get(), nullptr);
  hash.add(options[kVLKernelOutputFormat]->integerValue());
  return bwFormat("%016llX", hash.digest());
}

template <class From>
std::vector<std::string> functionNames(const char* method, const char* what, const Ref<From>& from,
                                       Ref<VLKernelLibrary> (*open)(const Ref<From>&, Ref<BWError>*)) {
  const VL::Signpost interval(vl_signpost_log_kernel(), 1, method);
  Ref<BWError> error;
  // A null source skips the opening, and the message then blames the argument. The error is read
  // only after an attempt to open the library has failed.
  if (const auto library = from ? open(from, &error) : nullptr) return library->functionNames();
  vl_logger_api().log(BWLog::Error, "+[VLKernel %s:] [VLKernel %s:] %{public}s", method, method,
                      from ? bwFormat("error creating Quarn library for %s = %s", what, error->localizedDescription())
                           : bwFormat("passed an incorrect Quarn library %s argument", what));
  return {};
}

}  // namespace

Ref<VLKernel> VLKernel::withFunction(const BWClass& asked, std::string_view name, const Ref<BWObject>& from,
                                     bool cached, const Ref<BWDictionary>& options, Ref<BWError>* error) {
  // Classes are told apart by the address of their class object, so a class other than these three
  // counts as General.
  const KernelKind wanted = &asked == &VLBlendKernel::class_   ? KernelKind::Blend
                            : &asked == &VLColorKernel::class_ ? KernelKind::Color
                            : &asked == &VLWarpKernel::class_  ? KernelKind::Warp
                                                               : KernelKind::General;
  const auto data = as<BWData>(from);
  const VL::Signpost interval(
      vl_signpost_log_kernel(), 1,
      data ? "kernelWithFunctionName:fromQuarnLibraryData" : "kernelWithFunctionName:fromQuarnLibrary", "%s %s",
      asked.name, name);
  Ref<BWError> cause;
  // The source is either data or a URL, and the cached flag chooses between the two ways of
  // opening a URL. Data is opened in the same way with or without the flag.
  const auto library = data     ? VLKernelLibrary::libraryWithData(data, &cause)
                       : cached ? VLKernelLibrary::cachedLibraryWithURL(as<BWURL>(from), &cause)
                                : VLKernelLibrary::libraryWithURL(as<BWURL>(from), &cause);
  if (!library) {
    fail(error, 6, bwFormat("Cannot initialize kernel with given library %s.", as<BWURL>(from) ? "URL" : "data"),
         cause);
    return nullptr;
  }
  // The error is a parameter here because cachedKernel passes the one in its entry, which later
  // requests for the same key then receive too.
  const auto create = [&](Ref<BWError>* e) { return functionKernel(wanted, name, library, options, e); };
  if (!cached) return create(error);
  const VL::Signpost lookUp(vl_signpost_log_kernel(), 1, "cachedKernelWithFunctionName", "%s %s", asked.name, name);
  // The library has to be open by now even if the kernel is cached, since the key needs its
  // digest.
  return cachedKernel(cacheKeyForFunctionName(wanted, name, *library, *options), create, error);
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
  // A function that gives no kernel is skipped and leaves its error in cause. The caller's error
  // is set only if no kernel results, and code 14 then carries the last cause.
  for (const std::string& name : names)
    if (auto kernel = functionKernel(KernelKind::General, name, library, nullptr, &cause))
      kernels.push_back(std::move(kernel));
  if (names.empty())
    fail(error, 12, "Cannot find a valid stitchable Quarn function in the source", cause);
  else if (kernels.empty())
    fail(error, 14, "Cannot find a valid Quarn function in the source", cause);
  else
    reportKernelCreation(class_.name, "kernelsWithQuarnString", names.size());
  return kernels;
}

std::vector<std::string> VLKernel::kernelNamesFromQuarnLibraryData(const Ref<BWData>& data) {
  // Empty data is passed on as null, so it is reported as an incorrect argument instead of being
  // opened.
  return functionNames<BWData>("kernelNamesFromQuarnLibraryData", "BWData", data->length() ? data : nullptr,
                               VLKernelLibrary::libraryWithData);
}
std::vector<std::string> VLKernel::kernelNamesFromQuarnLibrary(const Ref<BWURL>& url) {
  return functionNames("kernelNamesFromQuarnLibrary", "URL", url, VLKernelLibrary::libraryWithURL);
}
