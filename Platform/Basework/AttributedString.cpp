#include "Basework/AttributedString.h"

#include <algorithm>

BW_CLASS_IMPLEMENT(BWAttributedString, BWObject)

std::string BWAttributedString::string() const {
  std::string all;
  for (auto& run : runs_) all += run.text;
  return all;
}

bool BWAttributedString::isEqual(const BWObject& other) const {
  auto* s = bwCast<BWAttributedString>(&other);
  return s && std::equal(runs_.begin(), runs_.end(), s->runs_.begin(), s->runs_.end(), [](auto& a, auto& b) {
           return a.text == b.text && bwEqual(a.attributes.get(), b.attributes.get());
         });
}

std::string BWAttributedString::description() const {
  std::string all;
  for (auto& run : runs_) all += run.text + run.attributes->description();
  return all;
}

Ref<BWObject> BWAttributedString::copy() const { return const_cast<BWAttributedString*>(this); }
