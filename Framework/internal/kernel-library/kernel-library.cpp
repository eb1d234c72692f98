/*
 * Makes kernel libraries from data, a URL or source text, and hands out their functions. Data and
 * URLs are loaded at once, while source is compiled either at once or when a function or the list
 * of names is first wanted. Both ways with source share the object's once flag, so it is compiled
 * at most once. The digest is taken from the input and not from the compiled result. A cache for
 * the whole process, guarded by a mutex, keeps results by URL.
 */
#include "kernel-library/kernel-library.h"

#include <map>
#include <mutex>

#include "core/hash.h"
#include "core/log.h"
#include "kernel-library/kernel-error.h"
#include "kernel-library/kernel-source.h"

BW_CLASS_IMPLEMENT(VLKernelLibrary, BWObject)

namespace {

const Ref<QRNDevice>& device() {
  static const Ref<QRNDevice>& none = *new Ref<QRNDevice>;
  return VL_ENABLE_QUARN_GPU() ? QRNCreateSystemDefaultDevice() : none;
}

// Gives the factories one way to fail: it fills the error and returns null. Without a device, the
// message speaks of an unsupported system and the cause is dropped.
Ref<VLKernelLibrary> refuse(Ref<BWError>* error, const Ref<BWError>& cause) {
  const bool usable = static_cast<bool>(device());
  VL::VLKernelError(
      error, 1,
      usable ? "Could not initialize kernel library." : "Could not initialize kernel library on unsupported system.",
      usable ? cause : nullptr, VL::kKernelLibraryErrorDomain);
  return nullptr;
}

Ref<QRNLibrary> compile(const Ref<QRNDevice>& device, const std::string& source, Ref<BWError>* error) {
  const quarn::Header header = VL::runtime_header();
  return device->newLibraryWithSource(VL::behind_runtime_header(source, "kernel"), {"-w", header.text, header.file},
                                      error);
}

uint64_t digestOf(std::string_view bytes) {
  VL::XXHashHelper hash(VL::XXHashHelper::Kind::Lasting);
  hash.addstr(bytes);
  return hash.digest();
}

void logFailure(const Ref<BWError>& error) {
  vl_logger_compile().log(BWLog::Error, "Could not initialize kernel library with Quarn source: %{public}@",
                          error->localizedDescription());
}

struct Cache {
  // Holds either a library or the error that prevented it, so that failures are remembered too.
  struct Entry {
    Ref<VLKernelLibrary> library;
    Ref<BWError> error;
  };
  std::mutex lock;
  std::map<std::string, Entry> libraries;
};
Cache& cache() {
  static auto& c = *new Cache;
  return c;
}

}  // namespace

Ref<VLKernelLibrary> VLKernelLibrary::libraryWithData(const Ref<BWData>& data, Ref<BWError>* error) {
  Ref<BWError> cause;
  auto made = make<VLKernelLibrary>();
  made->library_ = device()->newLibraryWithData(data, &cause);
  if (!made->library_) return refuse(error, cause);
  made->digest_ = digestOf(data->text());
  return made;
}

Ref<VLKernelLibrary> VLKernelLibrary::libraryWithURL(const Ref<BWURL>& url, Ref<BWError>* error) {
  Ref<BWError> cause;
  auto made = make<VLKernelLibrary>();
  made->library_ = device()->newLibraryWithURL(url, &cause);
  if (!made->library_) return refuse(error, cause);
  made->url_ = url;
  // Hashes the address, not the contents, so two libraries from the same URL have equal digests.
  made->digest_ = digestOf(url->absoluteString());
  return made;
}

Ref<VLKernelLibrary> VLKernelLibrary::libraryWithSource(std::string_view source, Ref<BWError>* error) {
  auto made = libraryWithSourceOnDemand(std::string(source));
  Ref<BWError> cause;
  // Uses the flag that library() uses, so a later request for a function finds the work done. Here
  // the device follows the settings, whereas library() takes the system's device regardless.
  std::call_once(made->compiled_, [&] { made->library_ = compile(device(), made->source_, &cause); });
  if (made->library_) return made;
  logFailure(cause);
  Ref<BWError> inner;
  // The compiler's error is wrapped twice, here and in refuse(), so the final description holds
  // both messages and then the compiler's text.
  VL::VLKernelError(&inner, 3, "Failed compiling provided Quarn source, could not initialize kernel library", cause,
                    VL::kKernelLibraryErrorDomain);
  return refuse(error, inner);
}

Ref<VLKernelLibrary> VLKernelLibrary::libraryWithSourceOnDemand(std::string source) {
  auto made = make<VLKernelLibrary>();
  made->digest_ = digestOf(source);
  made->source_ = std::move(source);
  return made;
}

Ref<VLKernelLibrary> VLKernelLibrary::cachedLibraryWithURL(const Ref<BWURL>& url, Ref<BWError>* error) {
  Cache& c = cache();
  std::lock_guard guard(c.lock);
  // An entry that exists is left alone, so a URL that failed before is not tried again and gives
  // its stored error.
  const auto [entry, isNew] = c.libraries.try_emplace(url->absoluteString());
  // Loading happens under the lock. A second thread that asks for the same URL waits and then
  // finds the finished entry, but requests for other URLs wait as well.
  if (isNew) entry->second.library = libraryWithURL(url, &entry->second.error);
  if (error && entry->second.error) *error = entry->second.error;
  return entry->second.library;
}

void VLKernelLibrary::clearCache() {
  Cache& c = cache();
  std::lock_guard guard(c.lock);
  c.libraries.clear();
}

const Ref<QRNLibrary>& VLKernelLibrary::library() const {
  // Libraries from data or a URL have no source and already hold library_. For the others the
  // first caller compiles while concurrent callers wait. A failure is logged once and not retried.
  if (!source_.empty())
    std::call_once(compiled_, [this] {
      Ref<BWError> error;
      // The software renderer needs these functions too, even if the settings turn the device off.
      library_ = compile(QRNCreateSystemDefaultDevice(), source_, &error);
      if (!library_) logFailure(error);
    });
  return library_;
}

Ref<QRNFunction> VLKernelLibrary::functionWithName(std::string_view name) const {
  return library()->newFunctionWithName(name);
}

Ref<QRNFunction> VLKernelLibrary::functionWithName(std::string_view name,
                                                   const Ref<QRNFunctionConstantValues>& constants) const {
  Ref<BWError> error;
  auto function = library()->newFunctionWithName(name, constants, &error);
  if (!function)
    vl_logger_compile().log(BWLog::Error, "Failed creating function from library %{public}@",
                            error->localizedDescription());
  return function;
}

std::vector<std::string> VLKernelLibrary::functionNames() const {
  auto names = library()->externFunctionNames();
  return names.empty() ? library()->functionNames() : names;
}
