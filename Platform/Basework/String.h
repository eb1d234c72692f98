/*
 * Wraps one std::string as an object whose text is set at construction and then only read, which
 * lets a copy be the same object.
 */
#pragma once
#include "Basework/Format.h"
#include "Basework/Object.h"

// An immutable UTF-8 string.
class BWString : public BWObject {
  BW_CLASS(BWString)
  BWString() = default;
  explicit BWString(std::string s) : text_(std::move(s)) {}
  // Null gives nil, which stays distinct from an empty string; a std::string can't be built from
  // null.
  static Ref<BWString> box(const char* s) { return s ? make<BWString>(s) : nullptr; }
  static Ref<BWString> box(std::string_view s) { return make<BWString>(std::string(s)); }
  static Ref<BWString> box(const std::string& s) { return make<BWString>(s); }
  template <class... A>
  static Ref<BWString> withFormat(std::string_view format, const A&... a) {
    return make<BWString>(bwFormat(format, a...));
  }

  const std::string& str() const { return text_; }
  const char* c_str() const { return text_.c_str(); }
  // The view points into this object's text, so it must not outlive the object.
  operator std::string_view() const { return text_; }
  double doubleValue() const override { return bwDoubleFromText(text_); }
  int64_t integerValue() const override;
  bool boolValue() const override;  // true for "YES", "true" and numbers other than 0, as in settings
  bool isEqual(const BWObject& other) const override;
  // Hashes the same text that isEqual compares, so equal strings have equal hashes.
  uint64_t hash() const override { return std::hash<std::string>{}(text_); }
  std::string description() const override { return text_; }
  Ref<BWObject> copy() const override;

 private:
  std::string text_;
};
