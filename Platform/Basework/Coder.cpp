#include "Basework/Coder.h"

#include <algorithm>
#include <map>

#include "Basework/Array.h"
#include "Basework/Formats/XML.h"
#include "Basework/PropertyList.h"

// Strings, numbers, data, arrays and dictionaries are stored as themselves. Any other object is a dictionary of
// its fields, with its class under this key. So are nil in an array, with an empty class, and dictionaries that
// contain this key.
static constexpr const char* kClass = "$class";
static constexpr const char* kEntries = "$entries";
// For strings that XML can't contain, for example with control characters.
static constexpr const char* kBytes = "$bytes";
// Shared objects are in a list of their own, and replaced by references. The root then has another key, so that older
// versions of the library find none, rather than reading filters without their images.
static constexpr const char *kShared = "$shared", *kNumber = "$number", *kRoot = "root", *kRootOfShared = "$root";

struct BWCoder::Archive {
  struct Shared {
    Ref<BWObject> object;  // keeps the object alive, so that no other can get its address
    Ref<BWDictionary> fields;
    std::vector<Ref<BWDictionary>> places;
  };
  std::string fault;
  std::vector<Shared> shared;
  std::map<const BWObject*, size_t> numbers;

  Ref<BWArray> listShared();
};

// Builds the list of shared objects. An object that is referenced once is stored inline instead.
Ref<BWArray> BWCoder::Archive::listShared() {
  auto list = make<BWArray>();
  for (const Shared& one : shared) {
    if (one.places.size() == 1) {
      one.places[0]->addEntriesFrom(*one.fields);
      continue;
    }
    for (const auto& place : one.places) place->set(kNumber, list->count());
    list->push_back(one.fields);
  }
  return list;
}

void BWObject::encodeWithCoder(BWCoder& coder) const { coder.fail(bwFormat("%s can't be archived", isa().name)); }

void BWCoder::fail(std::string why) {
  if (archive_.fault.empty()) archive_.fault = std::move(why);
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
  if (const auto text = as<BWString>(value); text && !bwIsXMLText(*text))
    return BWDictionary::of(
        {{kClass, BWString::class_.name}, {kBytes, BWData::withBytes(text->c_str(), text->str().length())}});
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
  return storedObject(value, depth);
}

Ref<BWDictionary> BWCoder::storedObject(const Ref<BWObject>& object, int depth) {
  const bool isOfShared = isOfShared_ || sharesObject_;
  auto known = isOfShared ? archive_.numbers.end() : archive_.numbers.find(object.get());
  if (known == archive_.numbers.end()) {
    BWCoder coder(depth, archive_, make<BWDictionary>(), isOfShared);
    object->encodeWithCoder(coder);
    coder.fields_->set(kClass, object->isa().name);
    if (isOfShared || !coder.sharesObject_) return coder.fields_;
    known = archive_.numbers.emplace(object.get(), archive_.shared.size()).first;
    archive_.shared.push_back({object, coder.fields_, {}});
  }
  return archive_.shared[known->second].places.emplace_back(BWDictionary::of({{kClass, kShared}}));
}

static bool allows(const BWClassSet& allowed, const BWClass& c) {
  return std::any_of(allowed.begin(), allowed.end(), [&](auto* one) { return c.isSubclassOf(*one); });
}

Ref<BWObject> BWCoder::decodeObject(const BWClassSet& allowed, std::string_view key) {
  Ref<BWObject> value;
  const auto stored = (*fields_)[key];
  return stored && restore(stored, allowed, value) ? value : nullptr;
}

bool BWCoder::restoreObject(const Ref<BWDictionary>& fields, const BWClassSet& allowed, Ref<BWObject>& value,
                            bool isShared) {
  const std::string name = (*fields)[kClass]->description();
  const BWClass* c = BWClass::named(name);
  if (!c || !c->create || !allows(allowed, *c)) {
    fail(c ? bwFormat("\"%s\" is not expected here", name) : bwFormat("this program has no class \"%s\"", name));
    return false;
  }
  value = Ref<BWObject>::adopt(c->create());
  BWCoder coder(depth_ + 1, archive_, fields, isOfShared_ || isShared);
  if (value->initWithCoder(coder) && (coder.sharesObject_ || !isShared)) return true;
  fail(bwFormat("damaged \"%s\"", name));
  return false;
}

// Creates a shared object at its first reference that allows its class. A damaged one isn't tried again.
bool BWCoder::restoreShared(const BWDictionary& place, const BWClassSet& allowed, Ref<BWObject>& value) {
  const auto number = static_cast<uint64_t>(place[kNumber]->integerValue());
  if (number >= archive_.shared.size()) {
    fail("a reference to nothing");
    return false;
  }
  Archive::Shared& one = archive_.shared[number];
  if (!one.object) {
    Ref<BWObject> made;
    const bool isWhole = restoreObject(one.fields, allowed, made, true);
    if (made) one.fields = nullptr;
    if (!isWhole) return false;
    one.object = made;
  }
  if (!allows(allowed, one.object->isa())) {
    fail(bwFormat("\"%s\" is not expected here", one.object->isa().name));
    return false;
  }
  value = one.object;
  return true;
}

// Creates the object that `stored` describes, with all its parts. False if a part is forbidden or can't be read.
bool BWCoder::restore(const Ref<BWObject>& stored, const BWClassSet& allowed, Ref<BWObject>& value) {
  auto fields = as<BWDictionary>(stored);
  if (fields && (*fields)[kClass]) {
    const std::string name = (*fields)[kClass]->description();
    if (name.empty()) return true;
    if (name == kShared && !isOfShared_) return restoreShared(*fields, allowed, value);
    if (const auto bytes = as<BWData>((*fields)[kBytes]); bytes && name == BWString::class_.name)
      return restore(BWString::box(bytes->text()), allowed, value);
    if (name != BWDictionary::class_.name) return restoreObject(fields, allowed, value, false);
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
  BWCoder::Archive archive;
  BWCoder coder(0, archive);
  if (!root) coder.fail("There is no object to archive");
  coder.encodeObject(root, kRoot);
  if (archive.fault.empty()) {
    const auto shared = archive.listShared();
    if (!shared->count()) return bwDataFromPropertyList(coder.fields_, error);
    return bwDataFromPropertyList(BWDictionary::of({{kShared, shared}, {kRootOfShared, (*coder.fields_)[kRoot]}}),
                                  error);
  }
  BWError::set(error, kBWArchiveErrorDomain, 1, archive.fault);
  return nullptr;
}

Ref<BWObject> bwUnarchivedObject(const BWClassSet& allowed, std::span<const uint8_t> data, Ref<BWError>* error) {
  const auto fields = as<BWDictionary>(bwPropertyListFromData(data, error));
  if (!fields) return nullptr;
  BWCoder::Archive archive;
  const auto shared = as<BWArray>((*fields)[kShared]);
  for (const auto& one : *shared) archive.shared.push_back({nullptr, as<BWDictionary>(one), {}});
  BWCoder coder(0, archive, fields);
  auto value = coder.decodeObject(allowed, shared ? kRootOfShared : kRoot);
  if (!value)
    BWError::set(error, kBWArchiveErrorDomain, 2,
                 archive.fault.empty() ? "There is no object in the archive" : archive.fault);
  return value;
}
