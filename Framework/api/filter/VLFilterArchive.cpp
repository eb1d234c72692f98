// Filters in archives: their inputs, name, version and whether they are enabled.
#include <mutex>

#include "Basework/AffineTransform.h"
#include "Basework/Coder.h"
#include "Basework/Null.h"
#include "Basework/Value.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLVector.h"
#include "Velorin/filter/filter-registry.h"
#include "Velorin/filter/stored-color-space.h"
#include "core/log.h"

static std::string keyOf(const char* prefix, std::string_view input) {
  return std::string(prefix) + std::string(input);
}
static constexpr const char *kValue = "VL_", *kSpace = "VLCS_", *kName = "VLName", *kEnabled = "VLEnabled",
                            *kVersion = "VLVersion";

static void tellOfUserInfo(const char* method) {
  static std::once_flag told;
  std::call_once(told, [&] {
    vl_logger_api().log(BWLog::Info, "%{public}s option VLUserInfo is no longer encoded for security.", method);
  });
}

void VLFilter::encodeWithCoder(BWCoder& coder) const {
  if (!mayComeFromOutside(isa())) return BWObject::encodeWithCoder(coder);  // no reader would make it again
  for (const auto& key : inputKeys()) {
    const auto value = valueForKey(key);
    if (const auto space = as<LXColorSpace>(value))
      coder.encodeObject(storedColorSpace(space), keyOf(kSpace, key));
    else
      coder.encodeObject(value, keyOf(kValue, key));
  }
  if (userInfo()) tellOfUserInfo("-[VLFilter encodeWithCoder:]");
  if (name() != isa().name) coder.encodeObject(name(), kName);
  if (!isEnabled()) coder.encodeBool(false, kEnabled);
  coder.encodeObject(valueForUndefinedKey(kVLInputVersionKey), kVersion);
}

bool VLFilter::initWithCoder(BWCoder& coder) {
  if (!mayComeFromOutside(isa())) return false;
  static const BWClassSet kForms{&BWData::class_, &BWString::class_, &BWArray::class_, &BWDictionary::class_,
                                 &BWNumber::class_};
  for (const auto& key : inputKeys()) {
    if (coder.containsValueForKey(keyOf(kSpace, key))) {
      setValue(restoredColorSpace(coder.decodeObject(kForms, keyOf(kSpace, key))), key);
      continue;
    }
    BWClassSet allowed{
        &BWNumber::class_, &VLImage::class_,      &VLColor::class_, &VLVector::class_, &BWAffineTransform::class_,
        &BWArray::class_,  &BWDictionary::class_, &BWValue::class_, &BWData::class_,   &BWString::class_,
        &BWURL::class_,    &BWNull::class_,       &VLFilter::class_};
    const auto* input = VLFilterClassInfo::of(isa()).input(key);
    if (const BWClass* own = input ? archivedClassOf(input->declaration->className) : nullptr) allowed.push_back(own);
    if (const auto value = coder.decodeObject(allowed, keyOf(kValue, key))) setValue(value, key);
  }
  if (coder.containsValueForKey("VLUserInfo")) tellOfUserInfo("-[VLFilter initWithCoder:]");
  if (const auto name = coder.decode<BWString>(kName)) setName(name->str());
  if (coder.containsValueForKey(kEnabled)) setEnabled(coder.decodeBool(kEnabled));
  if (const auto version = coder.decode<BWNumber>(kVersion)) setValue(version, kVLInputVersionKey);
  return true;
}
