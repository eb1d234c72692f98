#pragma once
#include <string>
#include <string_view>

// Appends the text as it stands in an XML document, between tags or between quotes. False, with a part appended, when
// it holds something that XML can't: a control character, or bytes that are not UTF-8.
bool bwAppendXMLText(std::string& out, std::string_view text);
bool bwIsXMLText(std::string_view);  // nothing of that kind is in it
