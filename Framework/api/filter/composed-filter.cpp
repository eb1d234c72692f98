/*
 * Names, copies and archives filters whose contents belong to a registered name, not to their
 * class. An archive holds that name, the keys of cleared inputs and what VLFilter stores. Decoding
 * makes a new filter by the name, takes over its contents, reads the stored values over its
 * defaults and clears inputs last, as defaults would otherwise stand where nil was set.
 */
#include "Velorin/filter/composed-filter.h"

#include "Basework/Coder.h"
#include "Velorin/VLConstants.h"
#include "Velorin/filter/cleared-inputs.h"
#include "Velorin/filter/filter-registry.h"

static constexpr const char *kRegisteredName = "VLRegisteredName", *kCleared = "VLClearedInputs";

void VLComposedFilter::setRegisteredName(std::string_view name) {
  registeredName_ = name;
  setName(name);
}

Ref<BWDictionary> VLComposedFilter::withRegisteredName(Ref<BWDictionary> attributes) const {
  // Fills in just the names that are absent, and does so in the dictionary passed in, not in a
  // copy.
  if (!registeredName_.empty())
    for (const char* key : {kVLAttributeFilterName, kVLAttributeFilterDisplayName})
      if (!(*attributes)[key]) attributes->set(key, registeredName_);
  return attributes;
}

Ref<BWObject> VLComposedFilter::copy() const {
  auto filter = Ref<VLComposedFilter>::adopt(static_cast<VLComposedFilter*>(isa().create()));
  // This takes over contents and inputs; names and the enabled state have to be carried over
  // separately.
  filter->become(*this);
  filter->registeredName_ = registeredName_;
  filter->setName(name());
  filter->setEnabled(isEnabled());
  return filter;
}

void VLComposedFilter::encodeWithCoder(BWCoder& coder) const {
  if (registeredName_.empty())
    return coder.fail("A generator's filter can be archived only when it was made by a registered name.");
  coder.encodeObject(registeredName_, kRegisteredName);
  coder.encodeObject(clearedInputs(*this, registeredName_), kCleared);
  VLFilter::encodeWithCoder(coder);
}

bool VLComposedFilter::initWithCoder(BWCoder& coder) {
  const auto made = as<VLComposedFilter>(filterFromOutside(coder.decode<BWString>(kRegisteredName)->str()));
  // The name may now make a filter of another class, whose contents become() can't take over.
  if (!made || &made->isa() != &isa() || made->registeredName_.empty()) return false;
  become(*made);
  setRegisteredName(made->registeredName_);
  if (!VLFilter::initWithCoder(coder)) return false;
  clearInputs(*this, coder.decodeObject({&BWArray::class_, &BWString::class_}, kCleared));
  return true;
}
