// What the library asks and says of colour spaces. No space at all is allowed everywhere.
#pragma once
#include <cstdio>
#include <string>

#include "Lattix/ColorSpace.h"

namespace VL {

// In a word or a few, for logs, graph dumps and descriptions. Texts of profiles are put in quotes when asked.
std::string description_cs(const LXColorSpace*, bool quoteNames);
void fprintf_cs(FILE*, const LXColorSpace*, bool quoteNames);

// False for objects that are no colour space.
bool ColorSpace_is_RGB(const BWObject*);
bool ColorSpace_is_RGB_or_Gray(const BWObject*);
bool ColorSpace_is_RGB_and_supports_output(const BWObject*);
bool ColorSpace_is_RGB_or_Gray_and_supports_output(const BWObject*);
bool ColorSpace_is_HDR(const LXColorSpace*);
// Colours that go into it don't all come back: gray has none, and those that a printer's table can't hold are lost.
bool ColorSpace_loses_colors(const LXColorSpace*);

// What a client has set under the key, if that is a space. Whatever else it is but null, such as a space's name, the
// log tells that it won't do.
Ref<LXColorSpace> given_ColorSpace(const Ref<BWObject>&, const char* key);

// The smallest of linear sRGB, Display P3 and ITU-R 2020 that holds a space's colours, or else the last.
Ref<LXColorSpace> ColorSpaceLinearGamut(const LXColorSpace&);

// The space itself when it is so already.
Ref<LXColorSpace> ColorSpaceCreateSDRCopy(const Ref<LXColorSpace>&);
Ref<LXColorSpace> ColorSpaceCreatePQBasedCopy(const Ref<LXColorSpace>&);

}  // namespace VL
