#pragma once
#include <string>
#include <string_view>

// Appends the text with XML escapes, for use between tags or in attributes. False, with a part appended, if XML can't
// contain the text: control characters, or bytes that aren't UTF-8.
bool bwAppendXMLText(std::string& out, std::string_view text);
bool bwIsXMLText(std::string_view);  // whether XML can contain the text
