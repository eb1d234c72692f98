// Filter generators in files: a property list with the objects by number, and connections and exported keys that name
// those numbers.
#include <algorithm>
#include <map>

#include "Basework/AffineTransform.h"
#include "Basework/Coder.h"
#include "Basework/Formats/XML.h"
#include "Basework/PropertyList.h"
#include "Lattix/Color/ColorInSRGB.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLFilterGenerator.h"
#include "Velorin/VLVector.h"
#include "Velorin/filter/cleared-inputs.h"
#include "Velorin/filter/composed-filter.h"
#include "Velorin/filter/filter-registry.h"
#include "Velorin/filter/stored-color-space.h"
#include "core/log.h"

// Written to each archive. read() accepts no other number.
static constexpr int kVersion = 1;
static constexpr size_t kMostParts = 10'000;  // limits the time, because each part is compared with all others
static constexpr const char *kFilterClass = "VLFilter", *kValue = "objectValue";
// Keys of a filter, present if the application set them.
static constexpr const char *kGivenName = "givenName", *kEnabled = "enabled", *kCleared = "clearedInputs";
// The key for the forms of input values that differ from the declared class.
static constexpr const char* kValueClasses = "valueClasses";

static constexpr const char *kExportedOrder = "exportedOrder", *kCustomAttributes = "customAttributes",
                            *kClassAttributes = "classAttributes", *kUserInfo = "userInfo";

[[noreturn]] static void raise(const char* why) { throw BWException("VLFilterGenerator", why); }

// Pairs each suffix with its member, so that encoded() and decoded() agree. For the key
// "inputTransform" the first entry is "inputTransform_m11".
static constexpr std::pair<const char*, double BWAffineTransform::Struct::*> kTransform[] = {
    {"_m11", &BWAffineTransform::Struct::m11}, {"_m12", &BWAffineTransform::Struct::m12},
    {"_m21", &BWAffineTransform::Struct::m21}, {"_m22", &BWAffineTransform::Struct::m22},
    {"_tX", &BWAffineTransform::Struct::tX},   {"_tY", &BWAffineTransform::Struct::tY}};

// Writes numbers with all digits that they need. Six digits would move a crop of a large picture, and make the infinite
// rectangle finite.
static std::string textOf(const VLVector& v) {
  std::string text = "[";
  for (size_t i = 0; i < v.count(); ++i) text += (i ? " " : "") + BWNumber::box(v.valueAtIndex(i))->description();
  return text + "]";
}

// Returns the class that tells a reader how a value of this class is stored. Numbers need none; BWObject stands for an
// archive.
static const BWClass& formOf(const BWClass* c) {
  for (const BWClass* form : {&BWString::class_, &BWData::class_, &VLVector::class_, &VLColor::class_,
                              &LXColorSpace::class_, &BWAffineTransform::class_})
    if (c && c->isSubclassOf(*form)) return *form;
  return BWObject::class_;
}

// Converts a value to its form in the file: plain text or numbers where possible, otherwise an archive. Nil for images.
static Ref<BWObject> encoded(const Ref<BWObject>& value, const std::string& key, std::string_view declaredClass) {
  if (!value || as<VLImage>(value)) return nullptr;
  const auto text = as<BWString>(value);
  // Text with characters that XML can't hold isn't returned here. It goes on to the archive below,
  // and decoded() recognises it because it finds data instead of text.
  if (as<BWNumber>(value) || as<BWData>(value) || (text && bwIsXMLText(*text))) return value;
  if (const auto vector = as<VLVector>(value)) return BWString::box(textOf(*vector));
  // Colours of different colour spaces are brought to sRGB first, so the text needs no mention of
  // a space.
  if (const auto color = as<VLColor>(value))
    return BWString::box(VLColor::colorWithLXColor(LXColorCreateCopyInSRGB(color->lxColor()))->stringRepresentation());
  if (const auto space = as<LXColorSpace>(value)) return storedColorSpace(space);
  const auto transform = as<BWAffineTransform>(value);
  if (!transform) {
    Ref<BWError> error;
    // The same class list applies when the file is read, so a value that the reader would refuse
    // is left out now, with a message. `error` is only filled if archiving was tried, hence the
    // two texts.
    const BWObject* refused = refusedIn(value, archivedClassesOf(declaredClass));
    const auto archive = refused ? nullptr : bwArchivedData(value, &error);
    if (!archive)
      vl_logger_filter().log(
          BWLog::Error, "The generator is saved without %{public}s. %s", key,
          refused ? bwFormat("No file may hold a %s there.", refused->isa().name) : error->localizedDescription());
    return archive;
  }
  auto parts = make<BWDictionary>();
  // Stored in single precision, which is also how decoded() reads the parts.
  for (const auto& [suffix, member] : kTransform)
    parts->set(key + suffix, static_cast<float>(transform->transformStruct().*member));
  return parts;
}

// The file says in which form the value is stored. But the declared class decides what an archive may contain.
static Ref<BWObject> decoded(const Ref<BWObject>& stored, const std::string& key, const BWClass& form,
                             std::string_view declaredClass) {
  if (as<BWNumber>(stored)) return stored;
  // Data that is itself the value must be returned before the test for an archive below, or it
  // would be unarchived.
  if (&form == &BWData::class_) return as<BWData>(stored);
  const auto text = as<BWString>(stored);
  if (text && &form == &BWString::class_) return text;
  if (text && &form == &VLVector::class_) return VLVector::vectorWithString(*text);
  if (text && &form == &VLColor::class_) return VLColor::colorWithString(*text);
  if (&form == &LXColorSpace::class_) return restoredColorSpace(stored);
  if (const auto archive = as<BWData>(stored)) return bwUnarchivedObject(archivedClassesOf(declaredClass), *archive);
  const auto parts = as<BWDictionary>(stored);
  if (!parts || &form != &BWAffineTransform::class_) return nullptr;
  BWAffineTransform::Struct m;
  for (const auto& [suffix, member] : kTransform) m.*member = (*parts)[key + suffix]->floatValue();
  return make<BWAffineTransform>(m);
}

// Values that applications attach, such as the default of a slider, may be colours. Property lists can't hold these, so
// they are stored as an archive, under a key of their own.
static std::string archiveKeyOf(const std::string& key) { return key + "Archive"; }

// Tries whether a property list can hold the value by writing one and dropping the result.
// Attributes with a colour among them fail this and go under a key such as
// "customAttributesArchive".
static void store(const Ref<BWObject>& value, const std::string& key, BWDictionary& in) {
  Ref<BWError> ignored;
  const bool isPlain = !value || bwDataFromPropertyList(value, &ignored);
  const auto archive = isPlain || refusedIn(value, archivedClassesOf({})) ? nullptr : bwArchivedData(value, &ignored);
  if (archive)
    in.set(archiveKeyOf(key), archive);
  else
    in.set(key, value);  // if a property list can't hold the value, writing the list reports that
}

// The archive takes precedence. store() writes only one of the two keys for a value, so the order
// matters only for files made elsewhere.
static Ref<BWObject> storedValue(const BWDictionary& in, const std::string& key) {
  const auto archive = as<BWData>(in[archiveKeyOf(key)]);
  return archive ? bwUnarchivedObject(archivedClassesOf({}), *archive) : in[key];
}

// Whether values of the class are encoded when they flow to filters, because property lists can't hold them.
static bool hasFormOfItsOwn(std::string_view className) {
  return className == VLVector::class_.name || className == VLColor::class_.name ||
         className == LXColorSpace::class_.name || className == BWAffineTransform::class_.name;
}

static std::string declaredClassOf(const BWDictionary& attributes, const std::string& key) {
  return (*as<BWDictionary>(attributes[key]))[kVLAttributeClass]->description();
}

// Returns the entry of an object in the file. Nil for a filter that can't be made by name, or not by a file.
static Ref<BWObject> archived(const Ref<BWObject>& object) {
  auto entry = make<BWDictionary>();
  const auto filter = as<VLFilter>(object);
  entry->set("objectClass", filter ? kFilterClass : object->isa().name);
  if (!filter) {
    if (hasFormOfItsOwn(object->isa().name))
      entry->set(kValue, encoded(object, kValue, {}));
    else
      store(object, kValue, *entry);
    return entry;
  }
  const auto composed = as<VLComposedFilter>(filter);
  const auto attributes = filter->attributes();
  // A composed filter is known by the name under which it was registered, others by the name in
  // their attributes.
  const auto name = composed ? Any(composed->registeredName()) : Any((*attributes)[kVLAttributeFilterName]);
  // Nil leaves a gap among the numbered objects, which archive() notices by counting them and
  // reports as an obstacle.
  if (name->description().empty() || !mayComeFromOutside(name->description())) return nullptr;
  auto values = make<BWDictionary>(), forms = make<BWDictionary>();
  for (const auto& key : filter->inputKeys()) {
    // Not stored, so that the reader keeps what the filter has when it is made by name.
    if (composed && composed->isAsMade(key)) continue;
    const auto value = filter->valueForKey(key);
    const auto declaredClass = declaredClassOf(*attributes, key);
    const auto stored = encoded(value, key, declaredClass);
    values->set(key, stored);
    const BWClass& form = formOf(&value->isa());
    // Notes the form only where a reader would guess wrongly from the declared class. A vector in
    // an input declared as VLColor is noted as VLVector, as its text would otherwise be parsed as
    // a colour. Numbers are recognised without a note.
    if (stored && !as<BWNumber>(stored) && &form != &formOf(BWClass::named(declaredClass))) forms->set(key, form.name);
  }
  values->set(kVLInputVersionKey, as<BWNumber>(filter->valueForUndefinedKey(kVLInputVersionKey)));
  entry->set("filterName", name);
  // Left out while the filter goes by its registered name, so the entry shows that a name was
  // given.
  if (filter->name() != name->description()) entry->set(kGivenName, filter->name());
  if (!filter->isEnabled()) entry->set(kEnabled, false);
  // restored() hands this entry to clearInputs once the other values are set.
  entry->set(kCleared, clearedInputs(*filter, name->description()));
  entry->set("filterKeyDefinitions", values);
  if (forms->count()) entry->set(kValueClasses, forms);
  return entry;
}

// Files contain no images. Logs those that will be missing when the file is read, as neither a connection nor an
// exported key supplies them.
static void tellOfLostImages(const VLFilterGenerator& generator, const Ref<VLFilter>& filter) {
  const auto isSupplied = [&](const std::string& key) {
    for (const auto& c : generator.connections())
      if (c->targetObject() == filter && c->targetKey() == key) return true;
    for (const auto& [name, entries] : generator.exportedKeys())
      for (const auto& e : entries)
        if (e.object == filter && e.key == key) return true;
    return false;
  };
  for (const auto& key : filter->inputKeys())
    if (as<VLImage>(filter->valueForKey(key)) && !isSupplied(key))
      vl_logger_filter().log(BWLog::Error, "The generator is saved without the image of %{public}s.", key);
}

// Counts the objects, connections and exported keys.
static size_t partsIn(const BWDictionary& archive) {
  const auto exported = as<BWDictionary>(archive["exportedKeys"]);
  size_t parts = as<BWDictionary>(archive["objects"])->count() + as<BWArray>(archive["connections"])->count();
  for (const auto& [name, list] : *exported) parts += 1 + as<BWArray>(list)->count();
  return parts;
}

// Builds the property list that files and coders share. If it returns nil, `obstacle` says why;
// otherwise `obstacle` is left alone.
Ref<BWDictionary> VLFilterGenerator::archive(const char*& obstacle) const {
  if (isNil()) {
    obstacle = "There is no generator to save.";
    return nullptr;
  }
  constexpr const char* kTooLarge = "A generator of more than 10,000 parts can't be saved.";
  // A first check that needs no objects, because numbering them compares each with all others. It
  // never refuses what the full count at the end would accept, as that only adds to these two
  // numbers. For example, 6,000 connections pass here but fail at the end if they join 5,000
  // objects.
  if (connections_.size() + exported_.size() > kMostParts) {
    obstacle = kTooLarge;
    return nullptr;
  }
  std::map<const BWObject*, size_t> numbers;
  const auto all = objects(numbers);
  for (const auto& object : all)
    if (const auto filter = as<VLFilter>(object)) tellOfLostImages(*this, filter);
  // The end of a connection may be nil. It then has no number, and read() turns the missing number
  // back into nil.
  const auto numberOf = [&](const Ref<BWObject>& o) { return o ? Any(numbers.at(o.get())) : Any(nullptr); };
  auto objects = make<BWDictionary>(), exported = make<BWDictionary>();
  auto order = make<BWArray>();  // stored separately, because files sort the entries of a dictionary
  // The keys are the numbers as text, "0", "1" and so on, and the connections and exported keys
  // below refer to them.
  for (size_t i = 0; i < all.size(); ++i) objects->set(std::to_string(i), archived(all[i]));
  // An object for which archived() returned nil has no entry. Saving without it would leave
  // connections that name a missing object, so the whole archive is given up.
  if (objects->count() != all.size()) {
    obstacle =
        "A generator can't be saved with another generator's filter that has no registered name, nor with one that no "
        "file may make.";
    return nullptr;
  }
  auto connections = make<BWArray>();
  for (const auto& c : connections_) {
    const auto key = [](const std::string& k) -> Any { return k.empty() ? Any(nullptr) : Any(k); };
    const auto entry = BWDictionary::of({{"sourceObject", numberOf(c->sourceObject())},
                                         {"sourceKey", key(c->sourceKey())},
                                         {"targetObject", numberOf(c->targetObject())},
                                         {"targetKey", key(c->targetKey())},
                                         {"connectionType", static_cast<uint32_t>(c->type())}});
    store(c->userInfo(), kUserInfo, *entry);
    connections->push_back(entry);
  }
  for (const auto& [name, entries] : exported_) {
    auto list = make<BWArray>();
    for (const auto& e : entries)
      list->push_back(BWDictionary::of(
          {{kVLFilterGeneratorExportedKeyTargetObject, numberOf(e.object)}, {kVLFilterGeneratorExportedKey, e.key}}));
    exported->set(name, list);
    order->push_back(BWString::box(name));
  }
  const auto archive = BWDictionary::of({{"archive_version", kVersion},
                                         {"objects", objects},
                                         {"connections", connections},
                                         {"exportedKeys", exported},
                                         {kExportedOrder, order}});
  store(customAttributes_, kCustomAttributes, *archive);
  store(classAttributes_, kClassAttributes, *archive);
  store(userInfo_, kUserInfo, *archive);
  // The exact count, by the same function that read() uses, so a generator that is saved isn't
  // refused for its size when it is read.
  if (partsIn(*archive) <= kMostParts) return archive;
  obstacle = kTooLarge;
  return nullptr;
}

// Makes an object from its entry in a file. Nil, and `unknown` set, for a filter that isn't there, or that no file may
// make.
static Ref<BWObject> restored(const Ref<BWDictionary>& entry, bool& unknown) {
  const auto className = as<BWString>((*entry)["objectClass"]), name = as<BWString>((*entry)["filterName"]);
  if (!className || className->str() != kFilterClass) {
    const auto value = storedValue(*entry, kValue);
    if (!className || !hasFormOfItsOwn(className->str())) return value;
    // For a plain value its own class serves both as the form and as the declared class.
    return decoded(value, kValue, formOf(BWClass::named(className->str())), className->str());
  }
  const auto filter = name ? filterFromOutside(*name) : nullptr;
  if (!filter) {
    // Only noted here, so that read() can go on with the other objects; it raises the exception at
    // its end.
    unknown = true;
    return nullptr;
  }
  if (const auto given = as<BWString>((*entry)[kGivenName])) filter->setName(*given);
  if (const auto enabled = as<BWNumber>((*entry)[kEnabled])) filter->setEnabled(enabled->boolValue());
  const auto attributes = filter->attributes();
  const auto values = as<BWDictionary>((*entry)["filterKeyDefinitions"]),
             forms = as<BWDictionary>((*entry)[kValueClasses]);
  if (const auto version = as<BWNumber>((*values)[kVLInputVersionKey])) filter->setValue(version, kVLInputVersionKey);
  for (const auto& [key, value] : *values) {
    // Skips keys that the filter doesn't have, for which setValue would throw. It normally skips
    // the version too, which was set above.
    if (std::ranges::find(filter->inputKeys(), key) == filter->inputKeys().end()) continue;
    const auto declaredClass = declaredClassOf(*attributes, key);
    // An input without a noted form is stored in the form of its declared class.
    const auto form = as<BWString>((*forms)[key]);
    filter->setValue(decoded(value, key, formOf(BWClass::named(form ? form->str() : declaredClass)), declaredClass),
                     key);
  }
  // Must follow the loop, which could otherwise set a cleared input again.
  clearInputs(*filter, (*entry)[kCleared]);
  return filter;
}

// Fills the generator from a property list, and raises an exception if that can't be used. It
// expects a generator without connections and exported keys, because it adds to those that are
// there. Version and size are checked before any object is made.
void VLFilterGenerator::read(const BWDictionary& archive) {
  const auto version = as<BWNumber>(archive["archive_version"]);
  if (!version || version->integerValue() != kVersion) raise("Invalid version of the filter generator archive");
  if (partsIn(archive) > kMostParts) raise("Too many parts in the filter generator archive");
  // Until a folder is set, _fileNamed finds no files. A generator from a coder stays that way; one
  // from a file gets its folder after this method.
  folder_ = std::nullopt;
  const auto stored = as<BWDictionary>(archive["objects"]);
  bool unknown = false;
  std::vector<Ref<BWObject>> objects;  // nil for missing ones, so that the others keep their numbers
  for (size_t i = 0; i < stored->count(); ++i)
    objects.push_back(restored(as<BWDictionary>((*stored)[std::to_string(i)]), unknown));
  // Finds an object by its number. No number gives nil, and so does a filter that couldn't be
  // made, but a number outside the list raises: with three objects, 0 to 2 are valid.
  const auto at = [&](const Ref<BWObject>& index) -> Any {
    if (!index) return nullptr;
    const int64_t i = index->integerValue();
    if (i < 0 || static_cast<size_t>(i) >= objects.size()) raise("Invalid object in filter generator archive");
    return objects[static_cast<size_t>(i)];
  };
  const auto text = [](const Ref<BWObject>& o) { return as<BWString>(o)->str(); };

  const auto connections = as<BWArray>(archive["connections"]);
  for (const auto& entry : *connections) {
    const auto c = as<BWDictionary>(entry);
    const auto made = connectObject(at((*c)["sourceObject"]), text((*c)["sourceKey"]), at((*c)["targetObject"]),
                                    text((*c)["targetKey"]), storedValue(*c, kUserInfo));
    // No connection is made if both ends are nil, for instance if both were filters that couldn't
    // be made.
    if (made) made->setType(static_cast<int32_t>((*c)["connectionType"]->integerValue()));
  }
  const auto exported = as<BWDictionary>(archive["exportedKeys"]);
  for (const auto& [name, list] : *exported) {
    const auto entries = as<BWArray>(list);
    for (const auto& entry : *entries) {
      const auto e = as<BWDictionary>(entry);
      exportKey(text((*e)[kVLFilterGeneratorExportedKey]), at((*e)[kVLFilterGeneratorExportedKeyTargetObject]), name);
    }
  }
  std::map<std::string, size_t> places;
  const auto order = as<BWArray>(archive[kExportedOrder]);
  // The size before each insertion is the place of the name, so places count from 0. If a name
  // occurs twice, its first place holds.
  for (const auto& name : *order) places.emplace(text(name), places.size());
  // Names missing from the order go behind the others, sorted by name. With the order (b, a) and
  // the exported names a, b and c, the keys are (1, a), (0, b) and (2, c), which gives b, a, c.
  const auto placeOf = [&](const auto& e) {
    const auto place = places.find(e.first);
    return std::pair(place == places.end() ? places.size() : place->second, std::string_view(e.first));
  };
  if (!places.empty()) std::ranges::sort(exported_, {}, placeOf);  // older files have no order
  // Replaced only if the file has them, as setAttributesForExportedKey needs a dictionary to write
  // to. The class attributes below may become nil, which registerFilterName allows for.
  if (const auto custom = as<BWDictionary>(storedValue(archive, kCustomAttributes))) customAttributes_ = custom;
  classAttributes_ = as<BWDictionary>(storedValue(archive, kClassAttributes));
  userInfo_ = storedValue(archive, kUserInfo);
  // Comes last, so the rest of the graph is already in place when the exception is thrown.
  if (unknown) raise("Unknown filer in filter generator archive");
}

// If the file can't be read as a property list, this logs the reason and returns an empty
// generator, not nil. A property list with unusable contents raises an exception from read()
// instead.
Ref<VLFilterGenerator> VLFilterGenerator::filterGeneratorWithContentsOfURL(const Ref<BWURL>& url) {
  auto generator = make<VLFilterGenerator>();
  Ref<BWError> error;
  const auto data =
      url->isFileURL() ? BWData::withContentsOfFile(url->path(), BWData::Reading::Copied, &error) : nullptr;
  if (const auto archive = data ? as<BWDictionary>(bwPropertyListFromData(*data, &error)) : nullptr) {
    generator->read(*archive);
    // Must come after read(), which resets the folder. The path has to be canonical, since
    // _fileNamed compares it with resolved paths: if /pics is a link to /data/pics, a generator in
    // /pics gets the folder /data/pics.
    generator->folder_ = std::filesystem::canonical(std::filesystem::absolute(url->path()).parent_path());
  } else {
    vl_logger_filter().log(BWLog::Error, "No filter generator can be read from %@: %s", url,
                           error->localizedDescription());
  }
  return generator;
}

// Returns true only if the archive could be built, converted to data and written to a file URL.
// The first two failures are logged here with their reason, as is a URL that doesn't name a file.
bool VLFilterGenerator::writeToURL(const Ref<BWURL>& url) const {
  Ref<BWError> error;
  const char* obstacle = nullptr;
  const auto dictionary = archive(obstacle);
  if (!dictionary) {
    vl_logger_filter().log(BWLog::Error, "%s", obstacle);
    return false;
  }
  const auto data = bwDataFromPropertyList(dictionary, &error);
  if (!data) {
    vl_logger_filter().log(BWLog::Error, "failed to write dictionary: \n%@", dictionary);
    vl_logger_filter().log(BWLog::Error, "%@", error);
  }
  if (!url->isFileURL())
    vl_logger_filter().log(BWLog::Error, "A generator can only be saved in a file, not at %@.", url);
  return data && url->isFileURL() && data->writeToFile(url->path());
}

static constexpr const char* kArchive = "VLFilterGeneratorArchive";

void VLFilterGenerator::encodeWithCoder(BWCoder& coder) const {
  const char* obstacle = nullptr;
  const auto dictionary = archive(obstacle);
  if (!dictionary) return coder.fail(obstacle);
  // An archive holds the same property list as a file, so objects that have no place in one are refused here too.
  Ref<BWError> error;
  // The data is dropped; the conversion only shows whether a property list can hold all the
  // objects.
  if (!bwDataFromPropertyList(dictionary, &error)) return coder.fail(error->localizedDescription());
  coder.encodeObject(dictionary, kArchive);
}

// Only the classes of a property list are admitted here; objects inside nested archives are
// checked when read() unpacks them. Unusable contents end in an exception from read(), so this
// never returns false.
bool VLFilterGenerator::initWithCoder(BWCoder& coder) {
  const auto archive = coder.decodeObject(
      {&BWDictionary::class_, &BWArray::class_, &BWString::class_, &BWNumber::class_, &BWData::class_}, kArchive);
  read(*as<BWDictionary>(archive));
  return true;
}
