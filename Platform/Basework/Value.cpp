/*
 * Stores a structure as raw bytes beside the text that encodes its type, and compares, prints and
 * archives the two together.
 */
#include "Basework/Value.h"

#include "Basework/Coder.h"

BW_CLASS_IMPLEMENT(BWValue, BWObject)

Ref<BWValue> BWValue::withBytes(const void* bytes, size_t size, std::string_view objCType) {
  auto v = make<BWValue>();
  v->type_ = objCType;
  // Copies the bytes, so the caller's memory may go away afterwards.
  v->bytes_.assign(static_cast<const uint8_t*>(bytes), static_cast<const uint8_t*>(bytes) + size);
  return v;
}

bool BWValue::isEqual(const BWObject& other) const {
  auto* v = bwCast<BWValue>(&other);
  // Equal bytes under different type encodings are different values.
  return v && v->type_ == type_ && v->bytes_ == bytes_;
}

std::string BWValue::description() const {
  std::string out = "<";
  for (uint8_t b : bytes_) out += bwFormat("%02x", b);
  return out + "> " + type_;
}

Ref<BWObject> BWValue::copy() const { return const_cast<BWValue*>(this); }

void BWValue::encodeWithCoder(BWCoder& coder) const {
  // The keys "type" and "bytes" must match those in initWithCoder.
  coder.encodeObject(type_, "type");
  coder.encodeObject(BWData::withBytes(bytes(), size()), "bytes");
}

bool BWValue::initWithCoder(BWCoder& coder) {
  const auto type = coder.decode<BWString>("type");
  const auto data = coder.decode<BWData>("bytes");
  type_ = type->str();
  bytes_.assign(data->bytes(), data->bytes() + data->length());
  return type && data;
}
