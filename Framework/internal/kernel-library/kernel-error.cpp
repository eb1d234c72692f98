/*
 * Builds an error whose description joins the message with that of its cause.
 */
#include "kernel-library/kernel-error.h"

namespace VL {

void VLKernelError(Ref<BWError>* error, int code, std::string_view message, const Ref<BWError>& cause,
                   const char* domain) {
  std::string whole(message);
  // One step is enough for a chain of causes, as a cause made here already carries the
  // descriptions below it.
  if (cause) whole += "\n" + cause->localizedDescription();
  const auto info = BWDictionary::of({{"VLNonLocalizedDescriptionKey", message}, {kBWLocalizedDescriptionKey, whole}});
  if (cause) info->set(kBWUnderlyingErrorKey, cause);
  BWError::fill(error, domain, code, info);  // callers write their own log messages
}

}  // namespace VL
