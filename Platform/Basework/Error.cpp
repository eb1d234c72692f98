/*
 * Builds error objects and stores them in the slot that a caller offers. Without a slot, fill()
 * does nothing, while set() logs the text and drops the error. A plain description travels in a
 * dictionary with one entry, from which localizedDescription() reads it back before it adds the
 * text of the underlying error.
 */
#include "Basework/Error.h"

#include <system_error>

#include "Basework/Log.h"

BW_CLASS_IMPLEMENT(BWError, BWObject)

static Ref<BWDictionary> described(std::string_view text) {
  return BWDictionary::of({{kBWLocalizedDescriptionKey, text}});
}

void BWError::fill(Ref<BWError>* slot, std::string_view domain, int64_t code, Ref<BWDictionary> userInfo) {
  if (slot) *slot = make<BWError>(std::string(domain), code, std::move(userInfo));
}

void BWError::fill(Ref<BWError>* slot, std::string_view domain, int64_t code, std::string_view description) {
  // The test comes first so that no dictionary is built when nobody takes the error.
  if (slot) fill(slot, domain, code, described(description));
}

void BWError::set(Ref<BWError>* slot, std::string_view domain, int64_t code, Ref<BWDictionary> userInfo) {
  // Stays null if the caller gave a slot, so the error is either handed over or logged, not both.
  Ref<BWError> untaken;
  fill(slot ? slot : &untaken, domain, code, std::move(userInfo));
  if (untaken) BWLog("org.velorin", "api").log(BWLog::Error, "%{public}s", untaken->localizedDescription());
}

void BWError::set(Ref<BWError>* slot, std::string_view domain, int64_t code, std::string_view description) {
  set(slot, domain, code, described(description));
}

void BWError::setFromErrno(Ref<BWError>* slot, int number, std::string_view what) {
  set(slot, kBWPOSIXErrorDomain, number, bwFormat("%s: %s", what, std::generic_category().message(number)));
}

std::string BWError::localizedDescription() const {
  if (isNil()) return "";
  const auto given = as<BWString>((*userInfo_)[kBWLocalizedDescriptionKey]);
  const std::string text = given ? given->str() : bwFormat("The operation failed. (%s error %d.)", domain_, code_);
  const std::string cause = as<BWError>((*userInfo_)[kBWUnderlyingErrorKey])->localizedDescription();
  // Without a cause, `cause` is empty, and any text ends with that, so nothing is added. A text
  // that already ends with its cause doesn't get it twice.
  return text.ends_with(cause) ? text : text + " " + cause;
}

bool BWError::isEqual(const BWObject& other) const {
  auto* e = bwCast<BWError>(&other);
  return e && e->code_ == code_ && e->domain_ == domain_ && bwEqual(e->userInfo_.get(), userInfo_.get());
}

std::string BWError::description() const {
  return bwFormat("Error Domain=%s Code=%d \"%s\"", domain_, code_, localizedDescription());
}
