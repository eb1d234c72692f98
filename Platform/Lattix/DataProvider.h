// Where an image's bytes come from: data in memory, memory that must be locked while it is read, or bytes made on
// demand.
#pragma once
#include <functional>

#include "Basework/Data.h"

// What the functions capture is kept as long as the provider lives. They may be called on any thread.
struct LXDataProviderCallbacks {
  std::function<const void*()> getBytePointer;          // null when the bytes can't be had now
  std::function<void(const void*)> releaseBytePointer;  // once for each pointer given
  // Writes up to `count` bytes and returns how many.
  std::function<size_t(void* buffer, size_t position, size_t count)> getBytesAtPosition;
};

class LXDataProvider : public BWObject {
  BW_CLASS(LXDataProvider)
  LXDataProvider() = default;
  LXDataProvider(size_t size, LXDataProviderCallbacks callbacks) : size_(size), callbacks_(std::move(callbacks)) {}
  explicit LXDataProvider(Ref<BWData> data) : size_(data->length()), data_(std::move(data)) {}
  size_t size() const { return size_; }
  const Ref<BWData>& data() const { return data_; }  // nil when it works by its functions
  const LXDataProviderCallbacks& callbacks() const { return callbacks_; }

 private:
  size_t size_ = 0;
  LXDataProviderCallbacks callbacks_;
  Ref<BWData> data_;
};

// Give either the two pointer functions or the one that writes bytes.
Ref<LXDataProvider> LXDataProviderCreateDirect(size_t size, LXDataProviderCallbacks);
Ref<LXDataProvider> LXDataProviderCreateWithData(const Ref<BWData>&);  // nil for nil
size_t LXDataProviderGetSize(const Ref<LXDataProvider>&);
Ref<BWData> LXDataProviderCopyData(const Ref<LXDataProvider>&);  // all bytes, or nil
// The bytes in place, until they are given back; null when the provider has none in memory.
const uint8_t* LXDataProviderRetainBytePtr(const Ref<LXDataProvider>&);
void LXDataProviderReleaseBytePtr(const Ref<LXDataProvider>&, const void* bytes);
