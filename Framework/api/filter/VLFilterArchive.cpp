// Filters in archives: their inputs, name, version and whether they are enabled.
#include <algorithm>
#include <mutex>

#include "Basework/AffineTransform.h"
#include "Basework/AttributedString.h"
#include "Basework/Coder.h"
#include "Basework/Null.h"
#include "Basework/Value.h"
#include "Codexa/Metadata.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLVector.h"
#include "Velorin/filter/composed-filter.h"
#include "Velorin/filter/filter-registry.h"
#include "Velorin/filter/stored-color-space.h"
#include "core/log.h"
#include "core/stack.h"

// Puts the prefix before the key of an input: kValue and "inputRadius" give "VL_inputRadius". The
// prefix keeps inputs apart from the filter's own entries, and tells a stored colour space from
// other values.
static std::string keyOf(const char* prefix, std::string_view input) {
  return std::string(prefix) + std::string(input);
}
static constexpr const char *kValue = "VL_", *kSpace = "VLCS_", *kName = "VLName", *kEnabled = "VLEnabled",
                            *kVersion = "VLVersion";

static void tellOfUserInfo(const char* method) {
  // Both the encoder and the decoder come here and share this flag, so the message appears once in
  // a process, with the name of the method that was first.
  static std::once_flag told;
  std::call_once(told, [&] {
    vl_logger_api().log(BWLog::Info, "%{public}s option VLUserInfo is no longer encoded for security.", method);
  });
}

BWClassSet archivedClassesOf(std::string_view declaredClass) {
  BWClassSet classes{&BWNumber::class_,
                     &VLImage::class_,
                     &VLColor::class_,
                     &VLVector::class_,
                     &BWAffineTransform::class_,
                     &BWArray::class_,
                     &BWDictionary::class_,
                     &BWValue::class_,
                     &BWData::class_,
                     &BWString::class_,
                     &BWURL::class_,
                     &BWNull::class_,
                     &VLFilter::class_,
                     &BWAttributedString::class_,
                     &LXImageMetadata::class_};
  // A name that belongs to no class, such as an alias, adds nothing, and the general classes above
  // remain.
  const BWClass* own = BWClass::named(declaredClass);
  if (own && own != &BWObject::class_) classes.push_back(own);  // BWObject would allow any class
  return classes;
}

static BWClassSet archivedClassesOf(const VLFilter& filter, const std::string& key) {
  const auto* input = VLFilterClassInfo::of(filter.isa()).input(key);
  return archivedClassesOf(input ? input->declaration->className : "");
}

// Searches a value, and the lists within it, for the first object whose class isn't allowed;
// nullptr if none is found. Lists aren't checked themselves, only what they hold. `levels` bounds
// the descent: with 1, the items of an array are checked, but not those of an array inside it. The
// result points into `value` and is valid only as long as that lives.
const BWObject* refusedIn(const Ref<BWObject>& value, const BWClassSet& classes, int levels) {
  const BWObject* refused = nullptr;
  const auto look = [&](const Ref<BWObject>& item) {
    if (!refused && levels) refused = refusedIn(item, classes, levels - 1);
  };
  if (const auto list = as<BWArray>(value)) {
    for (const auto& item : *list) look(item);
  } else if (const auto entries = as<BWDictionary>(value)) {
    for (const auto& entry : *entries) look(entry.second);
  } else if (value && std::ranges::none_of(classes, [&](const BWClass* c) { return value->isa().isSubclassOf(*c); })) {
    refused = value.get();
  }
  return refused;
}

void VLFilter::encodeWithCoder(BWCoder& coder) const {
  if (!mayComeFromOutside(isa())) return BWObject::encodeWithCoder(coder);  // readers may not make this filter
  const auto* composed = bwCast<VLComposedFilter>(this);
  for (const auto& key : inputKeys()) {
    // Inputs that still are as the composed filter was made get no entry. The decoder leaves
    // inputs without an entry alone, so they keep what the new filter has.
    if (composed && composed->isAsMade(key)) continue;
    const auto value = valueForKey(key);
    // Must come before the check of the classes, because colour spaces aren't on the general list.
    // They are stored in a simpler form, and their own prefix tells initWithCoder to convert them
    // back.
    if (const auto space = as<LXColorSpace>(value))
      coder.encodeObject(storedColorSpace(space), keyOf(kSpace, key));
    else if (const BWObject* refused = refusedIn(value, archivedClassesOf(*this, key)))
      return coder.fail(bwFormat("%s can't be archived as the \"%s\" of %s", refused->isa().name, key, isa().name));
    else
      VL::with_stack_room([&] { coder.encodeObject(value, keyOf(kValue, key)); });
  }
  if (userInfo()) tellOfUserInfo("-[VLFilter encodeWithCoder:]");
  // Name and enabled flag are written only if they differ from what a new filter has, and a
  // missing entry means just that.
  if (name() != isa().name) coder.encodeObject(name(), kName);
  if (!isEnabled()) coder.encodeBool(false, kEnabled);
  coder.encodeObject(valueForUndefinedKey(kVLInputVersionKey), kVersion);
}

bool VLFilter::initWithCoder(BWCoder& coder) {
  if (!mayComeFromOutside(isa())) return false;
  // The classes that may appear in the stored form of a colour space. restoredColorSpace makes the
  // object from them.
  static const BWClassSet kForms{&BWData::class_, &BWString::class_, &BWArray::class_, &BWDictionary::class_,
                                 &BWNumber::class_};
  for (const auto& key : inputKeys()) {
    if (coder.containsValueForKey(keyOf(kSpace, key))) {
      setValue(restoredColorSpace(coder.decodeObject(kForms, keyOf(kSpace, key))), key);
      continue;
    }
    Ref<BWObject> value;  // may contain hundreds of nested filters
    VL::with_stack_room([&] { value = coder.decodeObject(archivedClassesOf(*this, key), keyOf(kValue, key)); });
    if (value) setValue(value, key);
  }
  if (coder.containsValueForKey("VLUserInfo")) tellOfUserInfo("-[VLFilter initWithCoder:]");
  if (const auto name = coder.decode<BWString>(kName)) setName(name->str());
  // Only disabled filters have this entry, so its presence is tested first; otherwise a missing
  // entry could be mistaken for false.
  if (coder.containsValueForKey(kEnabled)) setEnabled(coder.decodeBool(kEnabled));
  if (const auto version = coder.decode<BWNumber>(kVersion)) setValue(version, kVLInputVersionKey);
  return true;
}
