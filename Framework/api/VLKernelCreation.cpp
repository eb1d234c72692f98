// Kernel objects from texts in the kernel language.
#include <map>
#include <mutex>

#include "Velorin/VLBlendKernel.h"
#include "Velorin/VLConstants.h"
#include "Velorin/VLWarpKernel.h"
#include "core/log.h"
#include "core/signpost.h"
#include "core/usage-event.h"
#include "kernel-library/kernel-reflection.h"

// Defined in VLKernel.cpp. The friend declaration inside VLKernel doesn't make the name visible to
// ordinary lookup, so it is repeated here, and the signatures must agree.
Ref<VLKernel> kernelOfKind(VL::KernelKind, Ref<const VL::Kernel>);

// Reports nothing for a count of 0. The lambda copies the pointers, not the characters; callers
// pass literals and names from class records, which outlive the call.
static void reportCreation(const char* kind, const char* method, size_t count) {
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

// The first kernel of the text, which must be of the wanted kind unless that is General.
static Ref<VLKernel> firstKernel(std::string_view text, VL::KernelKind wanted, const char* className) {
  using VL::KernelKind;
  const VL::Signpost interval(vl_signpost_log_kernel(), 1, "kernelWithString", "%s", className);
  // The formatted name is a temporary that lives until the end of this condition, long enough for
  // the message in isText.
  if (!isText(text, bwFormat("+[%s kernelWithString:]", className).c_str())) return nullptr;
  // Texts of old applications were written for plain kernels.
  const VL::KernelPool pool(BWString::box(text), wanted == KernelKind::General);
  const auto fail = [&](const char* why) -> Ref<VLKernel> {
    vl_logger_compile().log(BWLog::Error, "[%{public}s kernelWithString:] failed %s", className, why);
    return nullptr;
  };
  if (pool.hasErrors()) return fail("due to error parsing kernel source.");
  if (!pool.count()) return fail("because no valid kernels were in the string.");
  VL::KernelReflection r;
  if (!r.reflect(pool, 0)) return nullptr;

  // A blend kernel is compiled as a colour kernel. That it takes exactly two images is checked
  // later, by VLBlendKernel::kernelWithString.
  const KernelKind needed = wanted == KernelKind::Blend ? KernelKind::Color : wanted;
  if (needed != KernelKind::General && r.kind != needed) {
    const char* base = needed == KernelKind::Warp ? "VLWarpKernel" : "VLColorKernel";
    vl_logger_compile().log(BWLog::Error,
                            "[%s kernelWithString:] failed because '%{public}s', the first kernel in the string, does "
                            "not conform to the calling convensions of a %s.",
                            base, r.name, base);
    return nullptr;
  }
  // Only a warning: the kernel is still made.
  if (r.name.starts_with('_'))
    vl_logger_api().log(BWLog::Info, "WARNING: Client VLKL function name %{public}s must not start with '_'\n", r.name);
  // Reflection doesn't decide on Blend here, so that kind comes from the request. Otherwise the
  // kind that was found counts, which is how VLKernel::kernelWithString can return a colour or
  // warp kernel.
  const auto kernel = kernelOfKind(wanted == KernelKind::Blend ? wanted : r.kind, r.makeKernel());
  reportCreation(kernel->isa().name, "kernelWithString", 1);
  return kernel;
}

Ref<VLKernel> VLKernel::kernelWithString(std::string_view text) {
  return firstKernel(text, VL::KernelKind::General, class_.name);
}
Ref<VLColorKernel> VLColorKernel::kernelWithString(std::string_view text) {
  return as<VLColorKernel>(firstKernel(text, VL::KernelKind::Color, class_.name));
}
Ref<VLWarpKernel> VLWarpKernel::kernelWithString(std::string_view text) {
  return as<VLWarpKernel>(firstKernel(text, VL::KernelKind::Warp, class_.name));
}

Ref<VLBlendKernel> VLBlendKernel::kernelWithString(std::string_view text, ExtentType extentType) {
  const auto kernel = as<VLBlendKernel>(firstKernel(text, VL::KernelKind::Blend, class_.name));
  const auto parameters = kernel->parameters();
  const auto isImage = [](const Ref<BWObject>& p) {
    return (*as<BWDictionary>(p))[kVLAttributeClass]->description() == "VLSampler";
  };
  // The count is tested first, so that the elements are read only if both exist.
  if (parameters->count() != 2 || !isImage((*parameters)[0]) || !isImage((*parameters)[1])) return nullptr;
  // The cast relies on firstKernel, which refuses a first kernel that isn't a colour kernel when a
  // blend kernel is wanted.
  static_cast<VL::ColorKernel*>(kernel->_internalRepresentation())
      ->set_extentType(static_cast<VL::ColorKernel::BlendKernelExtentType>(extentType));
  return kernel;
}

std::vector<Ref<VLKernel>> VLKernel::kernelsWithString(std::string_view text, const Ref<BWArray>& messageLog) {
  const VL::Signpost interval(vl_signpost_log_kernel(), 1, "kernelsWithString", "%s", class_.name);
  if (!isText(text, "+[VLKernel kernelsWithString:andVLKernelLibrary:messageLog:]")) return {};
  const VL::KernelPool pool(BWString::box(text), false, messageLog.get());
  std::vector<Ref<VLKernel>> kernels;
  // Unlike firstKernel, this goes on after errors and leaves out kernels that can't be reflected.
  // If the second of three fails, the result has two, so its indices needn't match the pool's.
  for (int i = 0; i < pool.count(); ++i)
    if (VL::KernelReflection r; r.reflect(pool, i)) kernels.push_back(kernelOfKind(r.kind, r.makeKernel()));
  reportCreation(class_.name, "kernelsWithString", kernels.size());
  return kernels;
}

// Kernels by what they were asked for as, and their text. Nil for a text that made none.

namespace {
struct Cache {
  std::mutex lock;
  std::map<std::string, Ref<VLKernel>, std::less<>> kernels;
};
// Made on first use and never destroyed, so that it remains usable while static objects are
// destroyed at exit.
Cache& cache() {
  static auto& c = *new Cache;
  return c;
}
}  // namespace

// Holds the lock while create() compiles, so that threads asking for the same key get one object;
// requests for other keys wait meanwhile. create() must not use this cache itself, since a
// std::mutex can't be locked twice by one thread. A nil result is stored too, and a bad text isn't
// compiled again until clearCache().
template <class Create>
static Ref<VLKernel> cached(const std::string& key, const Create& create) {
  Cache& c = cache();
  std::lock_guard guard(c.lock);
  const auto found = c.kernels.find(key);
  return found != c.kernels.end() ? found->second : c.kernels.emplace(key, create()).first->second;
}

Ref<VLKernel> VLKernel::cachedKernelWithString(std::string_view text) {
  if (text.empty()) return nullptr;
  return cached(bwFormat("any %s", text), [&]() -> Ref<VLKernel> { return kernelWithString(text); });
}
Ref<VLBlendKernel> VLBlendKernel::cachedKernelWithString(std::string_view text, ExtentType extentType) {
  // The prefix and the extent type keep entries apart: the same text can be cached as a plain
  // kernel and once for each extent type, for example under "blend 1 " and "blend 2 " before the
  // text.
  return as<VLBlendKernel>(cached(bwFormat("blend %u %s", extentType, text),
                                  [&]() -> Ref<VLKernel> { return kernelWithString(text, extentType); }));
}

void VLKernel::clearCache() {
  Cache& c = cache();
  std::lock_guard guard(c.lock);
  // Drops only the cache's own references. Objects that callers still hold stay valid, but the
  // next request for their text makes a new one.
  c.kernels.clear();
}
