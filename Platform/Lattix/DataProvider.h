// The source of an image's bytes: data in memory, memory that must be locked while it is read, or a function that
// generates them on demand.
#pragma once
#include <functional>

#include "Basework/Data.h"

// The functions, and what they capture, exist as long as the provider. Any thread may call them.
struct LXDataProviderCallbacks {
  std::function<const void*()> getBytePointer;          // null if the bytes aren't available
  std::function<void(const void*)> releaseBytePointer;  // called once for each pointer
  // Writes up to `count` bytes, and returns how many.
  std::function<size_t(void* buffer, size_t position, size_t count)> getBytesAtPosition;
};

class LXDataProvider : public BWObject {
  BW_CLASS(LXDataProvider)
  LXDataProvider() = default;
  LXDataProvider(size_t size, LXDataProviderCallbacks callbacks) : size_(size), callbacks_(std::move(callbacks)) {}
  explicit LXDataProvider(Ref<BWData> data) : size_(data->length()), data_(std::move(data)) {}
  size_t size() const { return size_; }
  const Ref<BWData>& data() const { return data_; }  // nil if it uses callbacks
  const LXDataProviderCallbacks& callbacks() const { return callbacks_; }

 private:
  size_t size_ = 0;
  LXDataProviderCallbacks callbacks_;
  Ref<BWData> data_;
};

// Set either the two functions for pointers or the one that writes bytes.
Ref<LXDataProvider> LXDataProviderCreateDirect(size_t size, LXDataProviderCallbacks);
Ref<LXDataProvider> LXDataProviderCreateWithData(const Ref<BWData>&);  // nil if the data is nil
size_t LXDataProviderGetSize(const Ref<LXDataProvider>&);
Ref<BWData> LXDataProviderCopyData(const Ref<LXDataProvider>&);  // all bytes, or nil
// A pointer to the bytes, which is valid until it is released. Null if they aren't in memory.
const uint8_t* LXDataProviderRetainBytePtr(const Ref<LXDataProvider>&);
void LXDataProviderReleaseBytePtr(const Ref<LXDataProvider>&, const void* bytes);
