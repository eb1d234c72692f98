/*
 * Serves image bytes either from a held data object or through callbacks, and callers needn't know
 * which. Copying tries the held data first, then a pointer, then the function that writes bytes.
 * Each pointer taken has to be given back through the same provider.
 */
#include "Lattix/DataProvider.h"

BW_CLASS_IMPLEMENT(LXDataProvider, BWObject)

Ref<LXDataProvider> LXDataProviderCreateDirect(size_t size, LXDataProviderCallbacks callbacks) {
  if (!callbacks.getBytePointer && !callbacks.getBytesAtPosition) return nullptr;
  return make<LXDataProvider>(size, std::move(callbacks));
}

Ref<LXDataProvider> LXDataProviderCreateWithData(const Ref<BWData>& data) {
  return data ? make<LXDataProvider>(data) : nullptr;
}

size_t LXDataProviderGetSize(const Ref<LXDataProvider>& p) { return p->size(); }

Ref<BWData> LXDataProviderCopyData(const Ref<LXDataProvider>& p) {
  if (!p || p->data()) return p->data();
  if (const uint8_t* bytes = LXDataProviderRetainBytePtr(p)) {
    auto copy = BWData::withBytes(bytes, p->size());
    LXDataProviderReleaseBytePtr(p, bytes);
    return copy;
  }
  uint8_t* bytes = nullptr;
  auto copy = p->callbacks().getBytesAtPosition ? BWData::withLength(p->size(), &bytes) : nullptr;
  for (size_t done = 0; copy && done < p->size();) {
    const size_t count = p->callbacks().getBytesAtPosition(bytes + done, done, p->size() - done);
    // The function may write less than was asked for, so the loop goes on from `done`. A count of
    // 0 would repeat forever, and one above the rest would move `done` past the end; either one
    // drops the whole copy.
    if (count == 0 || count > p->size() - done) return nullptr;
    done += count;
  }
  return copy;
}

const uint8_t* LXDataProviderRetainBytePtr(const Ref<LXDataProvider>& p) {
  if (p->data()) return p->data()->bytes();
  return p->callbacks().getBytePointer ? static_cast<const uint8_t*>(p->callbacks().getBytePointer()) : nullptr;
}

void LXDataProviderReleaseBytePtr(const Ref<LXDataProvider>& p, const void* bytes) {
  // A provider with held data has no callbacks, so this does nothing for it.
  if (bytes && p->callbacks().releaseBytePointer) p->callbacks().releaseBytePointer(bytes);
}
