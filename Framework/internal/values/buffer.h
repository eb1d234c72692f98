// The bytes of a kernel's data argument.
#pragma once
#include "Basework/Data.h"
#include "core/object.h"

namespace VL {

class Buffer final : public Object, InstanceCounted<Type::Buffer> {
 public:
  static constexpr Type kType = Type::Buffer;
  explicit Buffer(Ref<BWData> bytes) : data(std::move(bytes)) {}

  Type type() const override { return kType; }
  std::string description() const override;
  void print(FILE*, int indent) const override;  // up to 32 bytes in hexadecimal, others by length and digest

  void copy_to(void* destination) const;

  const Ref<BWData> data;  // may be nil
};

}  // namespace VL
