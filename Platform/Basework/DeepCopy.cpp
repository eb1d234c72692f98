/*
 * Copies arrays and dictionaries by recursion and other objects by their own copy(); where that
 * yields null, the original object itself goes into the result.
 */
#include "Basework/DeepCopy.h"

#include "Basework/Array.h"
#include "Basework/Dictionary.h"

Ref<BWObject> bwDeepCopy(const Ref<BWObject>& object) {
  if (const auto* dictionary = bwCast<BWDictionary>(object.get())) {
    const auto copy = make<BWDictionary>();
    for (const auto& [key, value] : *dictionary) copy->set(key, bwDeepCopy(value));
    return copy;
  }
  if (const auto* array = bwCast<BWArray>(object.get())) {
    const auto copy = make<BWArray>();
    for (const auto& value : *array) copy->push_back(bwDeepCopy(value));
    return copy;
  }
  const Ref<BWObject> copy = object->copy();
  return copy ? copy : object;
}
