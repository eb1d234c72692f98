#pragma once
#include "Basework/Dictionary.h"

// Why something failed: a code that has its meaning in a domain, and what else there is to tell.
class BWError : public BWObject {
  BW_CLASS(BWError)
  BWError() = default;
  BWError(std::string domain, int64_t code, Ref<BWDictionary> userInfo = nullptr)
      : domain_(std::move(domain)), code_(code), userInfo_(std::move(userInfo)) {}
  // Fills a caller's slot, if there is one.
  static void fill(Ref<BWError>* slot, std::string_view domain, int64_t code, Ref<BWDictionary> userInfo);
  static void fill(Ref<BWError>* slot, std::string_view domain, int64_t code, std::string_view description);
  // Without one the log gets it. That is for who hasn't told the log already.
  static void set(Ref<BWError>* slot, std::string_view domain, int64_t code, Ref<BWDictionary> userInfo = nullptr);
  static void set(Ref<BWError>* slot, std::string_view domain, int64_t code, std::string_view description);
  // A failed call of the operating system, by its error number.
  static void setFromErrno(Ref<BWError>* slot, int number, std::string_view what);

  const std::string& domain() const { return domain_; }
  int64_t code() const { return code_; }
  const Ref<BWDictionary>& userInfo() const { return userInfo_; }
  std::string localizedDescription() const;  // the text under kBWLocalizedDescriptionKey, or one made of the rest
  bool isEqual(const BWObject& other) const override;
  uint64_t hash() const override { return static_cast<uint64_t>(code_); }
  std::string description() const override;

 private:
  std::string domain_;
  int64_t code_ = 0;
  Ref<BWDictionary> userInfo_;
};

inline constexpr const char* kBWLocalizedDescriptionKey = "BWLocalizedDescription";
inline constexpr const char* kBWUnderlyingErrorKey = "BWUnderlyingError";
inline constexpr const char* kBWPOSIXErrorDomain = "BWPOSIXErrorDomain";
