#pragma once
#include "Basework/Object.h"

// A shared object for "explicitly nothing", where nil means "not set".
class BWNull : public BWObject {
  BW_CLASS(BWNull)
  BWNull() = default;
  static const Ref<BWNull>& null();
  bool isEqual(const BWObject& other) const override { return other.isKindOf<BWNull>(); }
  uint64_t hash() const override { return 0; }
  std::string description() const override { return "<null>"; }
  Ref<BWObject> copy() const override;
  void encodeWithCoder(BWCoder&) const override {}
  bool initWithCoder(BWCoder&) override { return true; }
};
