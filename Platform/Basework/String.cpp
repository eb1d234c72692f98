/*
 * Reads numbers and truth values out of the text, and compares strings byte by byte.
 */
#include "Basework/String.h"

#include "Basework/Number.h"

BW_CLASS_IMPLEMENT(BWString, BWObject)

int64_t BWString::integerValue() const { return BWNumber::truncated(doubleValue()); }

bool BWString::boolValue() const {
  // The first character after blanks, signs and zeros decides: "007" is judged by its 7, "000" has
  // none left and is false.
  const size_t start = text_.find_first_not_of(" \t+-0");
  return start != std::string::npos && std::string_view("YyTt123456789").find(text_[start]) != std::string_view::npos;
}

bool BWString::isEqual(const BWObject& other) const {
  auto* s = bwCast<BWString>(&other);
  return s && s->text_ == text_;
}

Ref<BWObject> BWString::copy() const { return const_cast<BWString*>(this); }
