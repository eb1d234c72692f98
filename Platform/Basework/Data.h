#pragma once
#include <cstddef>
#include <functional>
#include <span>

#include "Basework/Error.h"

// Bytes that do not change once others can see them.
class BWData : public BWObject {
  BW_CLASS(BWData)
  BWData() = default;
  static Ref<BWData> withBytes(const void* bytes, size_t length);
  // Over memory that the caller keeps until `release` is called.
  static Ref<BWData> withBytesNoCopy(const void* bytes, size_t length, std::function<void()> release = nullptr);
  // Zeroes, for the caller to fill before anyone else sees them; nil when there is not that much memory.
  static Ref<BWData> withLength(size_t length, uint8_t** bytes);
  enum class Reading { Copied, Mapped };
  // Mapped bytes show what others write into the file later; a file that is replaced as a whole keeps its old bytes.
  static Ref<BWData> withContentsOfFile(const std::string& path, Reading = Reading::Copied,
                                        Ref<BWError>* error = nullptr);
  // Replaces the file as a whole: readers see the old bytes or the new ones, never a part.
  bool writeToFile(const std::string& path, Ref<BWError>* error = nullptr) const;

  const uint8_t* bytes() const { return bytes_.data(); }
  size_t length() const { return bytes_.size(); }
  operator std::span<const uint8_t>() const { return bytes_; }
  std::string_view text() const { return {reinterpret_cast<const char*>(bytes_.data()), bytes_.size()}; }
  // Shares the memory; clipped to what there is.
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
