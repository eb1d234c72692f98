#include "Basework/Coder.h"

#include <algorithm>

#include "Basework/Array.h"
#include "Basework/PropertyList.h"

// Texts, numbers, data, arrays and dictionaries stand for themselves. Any other object is a dictionary of its fields
// with the name of its class under this key; so is nil in an array, without a class, and a dictionary that has the key
// itself.
static constexpr const char* kClass = "$class";
static constexpr const char* kEntries = "$entries";

void BWObject::encodeWithCoder(BWCoder& coder) const { coder.fail(bwFormat("%s can't be archived", isa().name)); }

void BWCoder::fail(std::string why) {
  if (fault_->empty()) *fault_ = std::move(why);
}

void BWCoder::encodeObject(const Any& value, std::string_view key) {
  if (value) fields_->set(key, stored(value, depth_ + 1));
}

Ref<BWObject> BWCoder::stored(const Ref<BWObject>& value, int depth) {
  if (depth > kBWPropertyListDepth) {
    fail("nested too deeply");
    return nullptr;
  }
  if (!value) return BWDictionary::of({{kClass, ""}});
  const BWClass& c = value->isa();
  if (&c == &BWString::class_ || &c == &BWNumber::class_ || &c == &BWData::class_) return value;
  if (auto array = as<BWArray>(value)) {
    auto out = make<BWArray>();
    for (auto& item : *array) out->push_back(stored(item, depth + 1));
    return out;
  }
  if (auto dictionary = as<BWDictionary>(value)) {
    auto out = make<BWDictionary>();
    for (auto& [key, item] : *dictionary) out->set(key, stored(item, depth + 1));
    if (!(*out)[kClass]) return out;
    return BWDictionary::of({{kClass, BWDictionary::class_.name}, {kEntries, out}});
  }
  BWCoder fields(depth, fault_);
  value->encodeWithCoder(fields);
  fields.fields_->set(kClass, c.name);
  return fields.fields_;
}

static bool allows(const BWClassSet& allowed, const BWClass& c) {
  return std::any_of(allowed.begin(), allowed.end(), [&](auto* one) { return c.isSubclassOf(*one); });
}

Ref<BWObject> BWCoder::decodeObject(const BWClassSet& allowed, std::string_view key) {
  Ref<BWObject> value;
  const auto stored = (*fields_)[key];
  return stored && restore(stored, allowed, value) ? value : nullptr;
}

// False when something in it is refused or can't be read.
bool BWCoder::restore(const Ref<BWObject>& stored, const BWClassSet& allowed, Ref<BWObject>& value) {
  auto fields = as<BWDictionary>(stored);
  if (fields && (*fields)[kClass]) {
    const std::string name = (*fields)[kClass]->description();
    if (name.empty()) return true;
    if (name != BWDictionary::class_.name) {
      const BWClass* c = BWClass::named(name);
      if (!c || !c->create || !allows(allowed, *c)) {
        fail(bwFormat("\"%s\" is not expected here", name));
        return false;
      }
      value = Ref<BWObject>::adopt(c->create());
      BWCoder coder(depth_ + 1, fault_, fields);
      if (value->initWithCoder(coder)) return true;
      fail(bwFormat("damaged \"%s\"", name));
      return false;
    }
    fields = as<BWDictionary>((*fields)[kEntries]);
    if (!fields) return false;
  }
  const BWClass& c = fields ? BWDictionary::class_ : stored->isa();
  if (!allows(allowed, c)) {
    fail(bwFormat("\"%s\" is not expected here", c.name));
    return false;
  }
  Ref<BWObject> item;
  if (fields) {
    auto out = make<BWDictionary>();
    for (auto& [key, one] : *fields) {
      item = nullptr;
      if (!restore(one, allowed, item)) return false;
      out->set(key, item);
    }
    value = out;
  } else if (auto array = as<BWArray>(stored)) {
    auto out = make<BWArray>();
    for (auto& one : *array) {
      item = nullptr;
      if (!restore(one, allowed, item)) return false;
      out->push_back(item);
    }
    value = out;
  } else {
    value = stored;
  }
  return true;
}

Ref<BWData> bwArchivedData(const Ref<BWObject>& root, Ref<BWError>* error) {
  std::string fault;
  BWCoder coder(0, &fault);
  coder.encodeObject(root, "root");
  if (fault.empty()) return bwDataFromPropertyList(coder.fields_, error);
  BWError::set(error, kBWArchiveErrorDomain, 1, fault);
  return nullptr;
}

Ref<BWObject> bwUnarchivedObject(const BWClassSet& allowed, std::span<const uint8_t> archive, Ref<BWError>* error) {
  const auto fields = as<BWDictionary>(bwPropertyListFromData(archive, error));
  if (!fields) return nullptr;
  std::string fault;
  BWCoder coder(0, &fault, fields);
  auto value = coder.decodeObject(allowed, "root");
  if (!value)
    BWError::set(error, kBWArchiveErrorDomain, 2, fault.empty() ? "There is no object in the archive" : fault);
  return value;
}
