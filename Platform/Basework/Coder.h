#pragma once
#include <vector>

#include "Basework/Data.h"

// What may be read: an object of one of these classes, or of a class below one of them.
using BWClassSet = std::vector<const BWClass*>;

// Writes the values of one object under keys, and reads them. The archive is a property list with sorted keys, so equal
// objects give equal bytes.
//
// Reading trusts nothing: a class is checked before an object of it is made. Whatever is missing, damaged or refused
// reads as nil or 0, and the keys beside it are still read.
class BWCoder {
 public:
  void encodeObject(const Any& value, std::string_view key);  // nil writes nothing
  void encodeBool(bool value, std::string_view key) { encodeObject(value, key); }
  void encodeInteger(int64_t value, std::string_view key) { encodeObject(value, key); }
  void encodeDouble(double value, std::string_view key) { encodeObject(value, key); }
  // For a class that can't be archived: the archive as a whole fails.
  void fail(std::string why);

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
  BWCoder(int depth, std::string* fault, Ref<BWDictionary> fields = make<BWDictionary>())
      : depth_(depth), fault_(fault), fields_(std::move(fields)) {}
  Ref<BWObject> stored(const Ref<BWObject>& value, int depth);
  bool restore(const Ref<BWObject>& stored, const BWClassSet& allowed, Ref<BWObject>& value);

  const int depth_;
  std::string* const fault_;
  const Ref<BWDictionary> fields_;
};

// One object, and all that it holds. Nil and an error when something in it can't be archived.
Ref<BWData> bwArchivedData(const Ref<BWObject>& root, Ref<BWError>* error = nullptr);
Ref<BWObject> bwUnarchivedObject(const BWClassSet& allowed, std::span<const uint8_t> archive,
                                 Ref<BWError>* error = nullptr);

inline constexpr const char* kBWArchiveErrorDomain = "BWArchive";
