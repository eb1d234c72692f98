#pragma once
#include "Basework/Dictionary.h"

// An error: a code, its domain, and further information.
class BWError : public BWObject {
  BW_CLASS(BWError)
  BWError() = default;
  BWError(std::string domain, int64_t code, Ref<BWDictionary> userInfo = nullptr)
      : domain_(std::move(domain)), code_(code), userInfo_(std::move(userInfo)) {}
  // Sets the caller's error, if `slot` isn't null.
  static void fill(Ref<BWError>* slot, std::string_view domain, int64_t code, Ref<BWDictionary> userInfo);
  static void fill(Ref<BWError>* slot, std::string_view domain, int64_t code, std::string_view description);
  // If `slot` is null, the error is logged instead. Use fill() if you have already logged it.
  static void set(Ref<BWError>* slot, std::string_view domain, int64_t code, Ref<BWDictionary> userInfo = nullptr);
  static void set(Ref<BWError>* slot, std::string_view domain, int64_t code, std::string_view description);
  // Sets an error for a failed system call, from its errno.
  static void setFromErrno(Ref<BWError>* slot, int number, std::string_view what);

  const std::string& domain() const { return domain_; }
  int64_t code() const { return code_; }
  const Ref<BWDictionary>& userInfo() const { return userInfo_; }
  // The text under kBWLocalizedDescriptionKey, or else one built from domain and code.
  std::string localizedDescription() const;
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
