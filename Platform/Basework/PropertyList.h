// Trees of dictionaries, arrays, texts, numbers, truth values and data as XML property lists.
#pragma once
#include "Basework/Data.h"

// Nil and an error when the text is damaged or nested deeper than 512 levels. The outer element, the XML declaration
// and the document type may be missing. Dates are read as texts.
Ref<BWObject> bwPropertyListFromData(std::span<const uint8_t> xml, Ref<BWError>* error = nullptr);
// Equal trees give equal bytes: keys are sorted. Nil and an error when something in it has no place in a property list.
Ref<BWData> bwDataFromPropertyList(const Ref<BWObject>& tree, Ref<BWError>* error = nullptr);

// Of up to 64 bits, with or without a sign; nil for any other text.
Ref<BWNumber> bwIntegerFromText(std::string_view text);

inline constexpr const char* kBWPropertyListErrorDomain = "BWPropertyList";
inline constexpr int kBWPropertyListDepth = 512;
