// Reads and writes trees of dictionaries, arrays, strings, numbers, booleans and data as XML property lists.
#pragma once
#include "Basework/Data.h"

// Nil, with an error, if the text is damaged or has more than 512 levels. The outer element, the XML declaration and
// the document type are optional. Dates are read as strings.
Ref<BWObject> bwPropertyListFromData(std::span<const uint8_t> xml, Ref<BWError>* error = nullptr);
// Keys are sorted, so equal trees give equal bytes. Nil, with an error, if property lists can't contain
// one of the objects.
Ref<BWData> bwDataFromPropertyList(const Ref<BWObject>& tree, Ref<BWError>* error = nullptr);

// A signed or unsigned integer of up to 64 bits. Nil for any other text.
Ref<BWNumber> bwIntegerFromText(std::string_view text);

inline constexpr const char* kBWPropertyListErrorDomain = "BWPropertyList";
inline constexpr int kBWPropertyListDepth = 512;
