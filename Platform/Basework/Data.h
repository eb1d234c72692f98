#pragma once
#include <cstddef>
#include <functional>
#include <span>

#include "Basework/Error.h"

// Bytes that are immutable once they are shared.
class BWData : public BWObject {
  BW_CLASS(BWData)
  BWData() = default;
  static Ref<BWData> withBytes(const void* bytes, size_t length);
  // Uses the caller's memory, which must stay valid until `release` is called.
  static Ref<BWData> withBytesNoCopy(const void* bytes, size_t length, std::function<void()> release = nullptr);
  // Allocates zeroed memory, which the caller fills before it shares the data. Nil if there isn't enough memory.
  static Ref<BWData> withLength(size_t length, uint8_t** bytes);
  enum class Reading { Copied, Mapped };
  // Mapped data change if the file is modified in place. If the file is replaced, they keep the old bytes.
  static Ref<BWData> withContentsOfFile(const std::string& path, Reading = Reading::Copied,
                                        Ref<BWError>* error = nullptr);
  // Replaces the file atomically: readers see either the old bytes or the new ones.
  bool writeToFile(const std::string& path, Ref<BWError>* error = nullptr) const;

  const uint8_t* bytes() const { return bytes_.data(); }
  size_t length() const { return bytes_.size(); }
  operator std::span<const uint8_t>() const { return bytes_; }
  std::string_view text() const { return {reinterpret_cast<const char*>(bytes_.data()), bytes_.size()}; }
  // Shares the memory. The range is clipped to the existing bytes.
  Ref<BWData> subdata(size_t offset, size_t length) const;
  bool isEqual(const BWObject& other) const override;
  uint64_t hash() const override;
  std::string description() const override;
  Ref<BWObject> copy() const override;

 protected:
  ~BWData() override;

 private:
  std::span<const uint8_t> bytes_;
  std::function<void()> release_;
};
