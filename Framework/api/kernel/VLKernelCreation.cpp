// Compiles kernels from texts in the kernel language.
#include <map>
#include <mutex>

#include "Velorin/VLBlendKernel.h"
#include "Velorin/VLConstants.h"
#include "Velorin/VLWarpKernel.h"
#include "Velorin/kernel/kernel-creation.h"
#include "core/log.h"
#include "core/signpost.h"
#include "core/usage-event.h"
#include "kernel-library/kernel-reflection.h"

void reportKernelCreation(const char* kind, const char* method, size_t count) {
  // The closure holds kind and method as pointers, so the strings must live until it has run. The
  // callers pass class names and literals.
  if (count)
    VL::reportUsage("CreateVLKernel", [=] {
      return BWDictionary::of({{"kernelType", kind}, {"kernelMethod", method}, {"kernelCount", count}});
    });
}

static bool isText(std::string_view text, const char* method) {
  if (!text.empty()) return true;
  vl_logger_compile().log(BWLog::Error, "%{public}s passed an empty or nil string.", method);
  return false;
}

// Takes the kernel's function from the application's library, by its name, or else from the text. Returns false if the
// library's function is of another kind than the wanted one.
static bool takeFunction(VL::KernelReflection& r, const VL::KernelPool& pool, const Ref<VLKernelLibrary>& library,
                         VL::KernelKind wanted = VL::KernelKind::General) {
  // A function missing from the library is no error, as the text then supplies it. A wanted kind
  // of General accepts a library function of whatever kind.
  VL::KernelReflection function;
  if (!library || !function.reflect(library, r.name)) {
    r.take_function(pool);
  } else if (wanted != VL::KernelKind::General && function.kind != wanted) {
    // Callers turn Blend into Color beforehand, so Warp and Color are the kinds that get here.
    const char* name = wanted == VL::KernelKind::Warp ? "VLWarpKernel" : "VLColorKernel";
    vl_logger_api().log(BWLog::Error,
                        "[%s kernelWithString:fromQuarnLibraryData:] Function '%{public}s' does not conform to the "
                        "calling conventions of a %s.",
                        name, r.name, name);
    return false;
  } else {
    r.take_function(function);
  }
  return true;
}

// The first kernel of the text, which must be of the wanted kind unless that is General.
static Ref<VLKernel> firstKernel(std::string_view text, VL::KernelKind wanted, const char* className,
                                 const Ref<BWData>& library = nullptr) {
  using VL::KernelKind;
  const VL::Signpost interval(vl_signpost_log_kernel(), 1,
                              library ? "kernelWithString:fromQuarnLibraryData" : "kernelWithString", "%s", className);
  if (!isText(text, bwFormat("+[%s kernelWithString:]", className).c_str())) return nullptr;
  // Corrects known faulty kernels of old applications, which were written for plain VLKernels.
  const VL::KernelPool pool(BWString::box(text), wanted == KernelKind::General && !library);
  // Returns a null kernel, so that a failing step can log and leave in one statement.
  const auto fail = [&](const char* why) -> Ref<VLKernel> {
    vl_logger_compile().log(BWLog::Error, "[%{public}s kernelWithString:] failed %s", className, why);
    return nullptr;
  };
  if (pool.hasErrors()) return fail("due to error parsing kernel source.");
  if (!pool.count()) return fail("because no valid kernels were in the string.");
  VL::KernelReflection r;
  // Index 0 is the first kernel, and further kernels in the text are ignored.
  if (!r.reflect(pool, 0)) return nullptr;

  // A blend kernel is a color kernel that takes two images, so its text is checked as Color here.
  // VLBlendKernel::kernelWithString checks the parameters afterwards.
  const KernelKind needed = wanted == KernelKind::Blend ? KernelKind::Color : wanted;
  if (needed != KernelKind::General && r.kind != needed) {
    const char* base = needed == KernelKind::Warp ? "VLWarpKernel" : "VLColorKernel";
    vl_logger_compile().log(BWLog::Error,
                            "[%s kernelWithString:] failed because '%{public}s', the first kernel in the string, does "
                            "not conform to the calling convensions of a %s.",
                            base, r.name, base);
    return nullptr;
  }
  // The library is opened only after the text has passed its checks. If the data can't be opened,
  // the null library makes takeFunction fall back to the text.
  if (!takeFunction(r, pool, library ? VLKernelLibrary::libraryWithData(library) : nullptr, needed)) return nullptr;
  // A leading underscore is merely logged, and the kernel is still made.
  if (r.name.starts_with('_'))
    vl_logger_api().log(BWLog::Info, "WARNING: Client VLKL function name %{public}s must not start with '_'\n", r.name);
  // The reflected kind of a blend kernel is Color, so the wanted kind has to choose the class
  // there. Otherwise the reflected kind decides, and a color kernel requested through VLKernel
  // comes back as a VLColorKernel.
  const auto kernel = kernelOfKind(wanted == KernelKind::Blend ? wanted : r.kind, r.makeKernel());
  reportKernelCreation(kernel->isa().name, "kernelWithString", 1);
  return kernel;
}

Ref<VLKernel> VLKernel::kernelWithString(std::string_view text, const Ref<BWData>& library) {
  return firstKernel(text, VL::KernelKind::General, class_.name, library);
}
Ref<VLColorKernel> VLColorKernel::kernelWithString(std::string_view text, const Ref<BWData>& library) {
  // firstKernel has already refused kernels of other kinds, so the cast only narrows the type.
  return as<VLColorKernel>(firstKernel(text, VL::KernelKind::Color, class_.name, library));
}
Ref<VLWarpKernel> VLWarpKernel::kernelWithString(std::string_view text, const Ref<BWData>& library) {
  return as<VLWarpKernel>(firstKernel(text, VL::KernelKind::Warp, class_.name, library));
}

Ref<VLBlendKernel> VLBlendKernel::kernelWithString(std::string_view text, ExtentType extentType) {
  const auto kernel = as<VLBlendKernel>(firstKernel(text, VL::KernelKind::Blend, class_.name));
  if (!kernel) return nullptr;
  // The number and classes of the parameters can be read only once the kernel exists, so this
  // check follows its creation. Two images pass, whereas two images and a number make three
  // parameters and are refused.
  const auto parameters = kernel->parameters();
  const auto isImage = [](const Ref<BWObject>& p) {
    return (*as<BWDictionary>(p))[kVLAttributeClass]->description() == "VLSampler";
  };
  if (parameters->count() != 2 || !isImage((*parameters)[0]) || !isImage((*parameters)[1])) {
    vl_logger_compile().log(BWLog::Error,
                            "[%s kernelWithString:] failed because '%{public}s', the first kernel in the string, takes "
                            "something other than two images.",
                            class_.name, kernel->name());
    return nullptr;
  }
  // The cast relies on firstKernel having accepted nothing but a color kernel. The extent type is
  // part of the kernel's state, which is why the cached variant has it in its key.
  static_cast<VL::ColorKernel*>(kernel->_internalRepresentation())
      ->set_extentType(static_cast<VL::ColorKernel::BlendKernelExtentType>(extentType));
  return kernel;
}

static Ref<BWDictionary> dictionaryOf(const VL::CompileMessage& m) {
  using M = VL::CompileMessage;
  // A kind other than the four named here is reported as a note.
  const char* type = m.kind == M::Remark    ? kVLKernelMessageTypeRemark
                     : m.kind == M::Warning ? kVLKernelMessageTypeWarning
                     : m.kind == M::Error   ? kVLKernelMessageTypeError
                     : m.kind == M::Fatal   ? kVLKernelMessageTypeFatal
                                            : kVLKernelMessageTypeNote;
  return BWDictionary::of({{kVLKernelMessageType, type},
                           {kVLKernelMessageLineNumber, m.line},
                           {kVLKernelMessageOffset, m.offset},
                           {kVLKernelMessageDescription, m.text}});
}

std::vector<Ref<VLKernel>> VLKernel::kernelsWithString(std::string_view text, const Ref<BWArray>& messageLog,
                                                       const Ref<BWData>& libraryData) {
  const VL::Signpost interval(vl_signpost_log_kernel(), 1,
                              libraryData ? "kernelsWithString:fromQuarnLibraryData" : "kernelsWithString", "%s",
                              class_.name);
  if (!isText(text, "+[VLKernel kernelsWithString:andVLKernelLibrary:messageLog:]")) return {};
  // Unlike firstKernel, this method doesn't stop at errors in the text. The messages are appended
  // to the caller's log, if there is one, and the kernels that the pool holds are still tried.
  VL::CompileMessages messages;
  const VL::KernelPool pool(BWString::box(text), true, &messages);
  if (messageLog)
    for (const VL::CompileMessage& m : messages) messageLog->push_back(dictionaryOf(m));
  const auto library = libraryData ? VLKernelLibrary::libraryWithData(libraryData) : nullptr;
  std::vector<Ref<VLKernel>> kernels;
  // A kernel that can't be reflected is skipped, so the result can be shorter than the pool and
  // its indices need not match the order in the text. The usage report below counts the pool, not
  // the result.
  for (int i = 0; i < pool.count(); ++i)
    if (VL::KernelReflection r; r.reflect(pool, i) && takeFunction(r, pool, library))
      kernels.push_back(kernelOfKind(r.kind, r.makeKernel()));
  const bool withLibrary = library || VL_USE_QRN_DAG_FOR_VLKL_SRC();
  reportKernelCreation(class_.name, withLibrary ? "kernelsWithString_andQuarnLibrary" : "kernelsWithString",
                       static_cast<size_t>(pool.count()));
  return kernels;
}

// The cache of kernels. Its keys are the requested kind of kernel and the text or function.

namespace {
// The map may be touched only while the lock is held. Its entries keep their kernels alive until
// clearCache.
struct Cache {
  struct Entry {
    Ref<VLKernel> kernel;  // nil if no kernel could be made
    Ref<BWError> error;
  };
  std::mutex lock;
  std::map<std::string, Entry, std::less<>> kernels;
};
Cache& cache() {
  // The cache is allocated once and never destroyed, so it can still be used while static objects
  // are torn down at exit.
  static auto& c = *new Cache;
  return c;
}
}  // namespace

// Returns the kernel stored under the key and calls create only for a new key. Failures are stored
// as well: a later request gets the same null kernel and the same error without another attempt,
// until clearCache. The error is left untouched if the entry has none.
Ref<VLKernel> cachedKernel(const std::string& key, const std::function<Ref<VLKernel>(Ref<BWError>*)>& create,
                           Ref<BWError>* error) {
  Cache& c = cache();
  // The lock is held while create runs, so threads that ask for the same key at once share one
  // kernel. Therefore create must not call cachedKernel or clearCache, since std::mutex can't be
  // locked twice by one thread.
  std::lock_guard guard(c.lock);
  const auto [entry, isNew] = c.kernels.try_emplace(key);
  if (isNew) entry->second.kernel = create(&entry->second.error);
  if (error && entry->second.error) *error = entry->second.error;
  // Callers share this object, so a property set by one of them changes the kernel for the others.
  return entry->second.kernel;
}

template <class Kernel>
static Ref<Kernel> cachedOfClass(std::string_view text) {
  const VL::Signpost interval(vl_signpost_log_kernel(), 1, "cachedKernelWithString", "%s", Kernel::class_.name);
  if (text.empty()) return nullptr;
  // The class name is part of the key because the same text can succeed for one class and fail for
  // another. The text of a warp kernel gives a kernel under VLKernel, but null under
  // VLColorKernel.
  return as<Kernel>(cachedKernel(bwFormat("%s %s", Kernel::class_.name, text),
                                 [&](Ref<BWError>*) -> Ref<VLKernel> { return Kernel::kernelWithString(text); }));
}
Ref<VLKernel> VLKernel::cachedKernelWithString(std::string_view text) { return cachedOfClass<VLKernel>(text); }
Ref<VLColorKernel> VLColorKernel::cachedKernelWithString(std::string_view text) {
  return cachedOfClass<VLColorKernel>(text);
}
Ref<VLWarpKernel> VLWarpKernel::cachedKernelWithString(std::string_view text) {
  return cachedOfClass<VLWarpKernel>(text);
}
Ref<VLBlendKernel> VLBlendKernel::cachedKernelWithString(std::string_view text, ExtentType extentType) {
  const VL::Signpost interval(vl_signpost_log_kernel(), 1, "cachedKernelWithString:extentType", "%s", class_.name);
  // The extent type in the key keeps kernels apart that share a text but differ in that setting.
  // An empty text is not caught here, so kernelWithString logs it and its null result is stored.
  return as<VLBlendKernel>(cachedKernel(bwFormat("blend %u %s", extentType, text), [&](Ref<BWError>*) -> Ref<VLKernel> {
    return kernelWithString(text, extentType);
  }));
}

void VLKernel::clearCache() {
  {
    // The inner block releases this lock before the library cache is cleared, so the lock isn't
    // held during that call. Kernels already handed out live on through their own references.
    Cache& c = cache();
    std::lock_guard guard(c.lock);
    c.kernels.clear();
  }
  VLKernelLibrary::clearCache();
}
