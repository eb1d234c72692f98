// Questions about colour spaces. All functions accept nil.
#pragma once
#include <cstdio>
#include <string>

#include "Lattix/ColorSpace.h"

namespace VL {

// A short description for logs and graph dumps. `quoteNames`: puts texts from profiles in quotes.
std::string description_cs(const LXColorSpace*, bool quoteNames);
void fprintf_cs(FILE*, const LXColorSpace*, bool quoteNames);

// False for objects that aren't colour spaces.
bool ColorSpace_is_RGB(const BWObject*);
bool ColorSpace_is_RGB_or_Gray(const BWObject*);
bool ColorSpace_is_RGB_and_supports_output(const BWObject*);
bool ColorSpace_is_RGB_or_Gray_and_supports_output(const BWObject*);
bool ColorSpace_is_HDR(const LXColorSpace*);
// Whether colours are lost when they are converted to the space and back: gray spaces drop all colour, and printer
// tables those that can't be printed.
bool ColorSpace_loses_colors(const LXColorSpace*);

// Gets a colour space that an application has set for a key. Logs an error for any other object but null, such as a
// colour space's name.
Ref<LXColorSpace> given_ColorSpace(const Ref<BWObject>&, const char* key);

// The smallest of linear sRGB, Display P3 and ITU-R 2020 that contains the space's gamut. If none does, ITU-R 2020.
Ref<LXColorSpace> ColorSpaceLinearGamut(const LXColorSpace&);

// Return the space itself if it is already of the kind that the name says.
Ref<LXColorSpace> ColorSpaceCreateSDRCopy(const Ref<LXColorSpace>&);
Ref<LXColorSpace> ColorSpaceCreatePQBasedCopy(const Ref<LXColorSpace>&);

}  // namespace VL
