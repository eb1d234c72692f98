#pragma once
#include <vector>

#include "Basework/Dictionary.h"

// Allows objects of a class as attributes of strings that are read from archives. The layer that defines the attribute
// declares a static object of this type. Plain values and collections of them don't need it.
struct BWAttributeClass {
  explicit BWAttributeClass(const BWClass&);
  const BWClass& type;
  const BWAttributeClass* next;
};

// A string whose parts have attributes, such as a font.
class BWAttributedString : public BWObject {
  BW_CLASS(BWAttributedString)
  struct Run {
    std::string text;
    Ref<BWDictionary> attributes;
  };
  BWAttributedString() = default;
  explicit BWAttributedString(std::vector<Run> runs) : runs_(std::move(runs)) {}
  BWAttributedString(std::string text, Ref<BWDictionary> attributes)
      : runs_{{std::move(text), std::move(attributes)}} {}

  std::string string() const;
  const std::vector<Run>& runs() const { return runs_; }
  bool isEqual(const BWObject& other) const override;
  uint64_t hash() const override { return std::hash<std::string>{}(string()); }
  std::string description() const override;
  Ref<BWObject> copy() const override;
  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

 private:
  std::vector<Run> runs_;
};
