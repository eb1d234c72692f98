#pragma once
#include <vector>

#include "Basework/Data.h"

// The classes that may be read; their subclasses are allowed as well.
using BWClassSet = std::vector<const BWClass*>;

// Writes the values of an object under keys, and reads them. The archive is a property list with sorted keys, so equal
// objects give equal bytes.
//
// Reading is safe for untrusted data: a class is checked before an object is created. Missing, damaged or forbidden
// values read as nil or 0, and other keys are still read.
class BWCoder {
 public:
  void encodeObject(const Any& value, std::string_view key);  // nil writes nothing
  void encodeBool(bool value, std::string_view key) { encodeObject(value, key); }
  void encodeInteger(int64_t value, std::string_view key) { encodeObject(value, key); }
  void encodeDouble(double value, std::string_view key) { encodeObject(value, key); }
  // Call this for an object that can't be archived. Then the whole archive fails.
  void fail(std::string why);
  // Call this first, when writing and when reading, for large immutable objects. The archive stores such an object only
  // once, and everything that refers to it gets the same object.
  void shareObject() { sharesObject_ = true; }

  bool containsValueForKey(std::string_view key) const { return static_cast<bool>((*fields_)[key]); }
  Ref<BWObject> decodeObject(const BWClassSet& allowed, std::string_view key);
  template <class T>
  Ref<T> decode(std::string_view key) {
    return as<T>(decodeObject({&T::class_}, key));
  }
  bool decodeBool(std::string_view key) { return decode<BWNumber>(key)->boolValue(); }
  int64_t decodeInteger(std::string_view key) { return decode<BWNumber>(key)->integerValue(); }
  double decodeDouble(std::string_view key) { return decode<BWNumber>(key)->doubleValue(); }

 private:
  friend Ref<BWData> bwArchivedData(const Ref<BWObject>&, Ref<BWError>*);
  friend Ref<BWObject> bwUnarchivedObject(const BWClassSet&, std::span<const uint8_t>, Ref<BWError>*);
  struct Archive;
  BWCoder(int depth, Archive& archive, Ref<BWDictionary> fields = make<BWDictionary>(), bool isOfShared = false)
      : depth_(depth), archive_(archive), fields_(std::move(fields)), isOfShared_(isOfShared) {}
  Ref<BWObject> stored(const Ref<BWObject>& value, int depth);
  Ref<BWDictionary> storedObject(const Ref<BWObject>&, int depth);
  bool restore(const Ref<BWObject>& stored, const BWClassSet& allowed, Ref<BWObject>& value);
  bool restoreObject(const Ref<BWDictionary>& fields, const BWClassSet& allowed, Ref<BWObject>& value, bool isShared);
  bool restoreShared(const BWDictionary& place, const BWClassSet& allowed, Ref<BWObject>& value);

  const int depth_;
  Archive& archive_;
  const Ref<BWDictionary> fields_;
  const bool isOfShared_;  // inside a shared object, which can't refer to other shared ones
  bool sharesObject_ = false;
};

// Archives an object and everything it refers to. Nil, with an error, if something can't be archived.
Ref<BWData> bwArchivedData(const Ref<BWObject>& root, Ref<BWError>* error = nullptr);
Ref<BWObject> bwUnarchivedObject(const BWClassSet& allowed, std::span<const uint8_t> archive,
                                 Ref<BWError>* error = nullptr);

inline constexpr const char* kBWArchiveErrorDomain = "BWArchive";
